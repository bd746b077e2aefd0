#pragma once

#include "tags/ape/items.h"
#include "tags/base_tag.h"

// The APE tag at the end of a file. Only an ID3v1 tag may follow it, which is kept. New tags have version 2.
// Unrelated items are kept unchanged. Functions that change a damaged tag throw a runtime_error with the
// reason. Option: "APEWriteAPE1Tag" writes new tags as version 1.
class TagAPEv2 : public BaseTag
{
public:
    using BaseTag::BaseTag;

    XStr GetTypeName() const override { return L"APE"; }
    void SetOption(std::wstring_view name) override;
    bool IsPresent() override;
    bool Read(NTag &tag, bool addTagVersion) override;
    bool Merge(const NTag &tag) override;
    bool RemoveFields(const XStrList &names) override;
    bool Remove() override;

    int64_t TrailingTagSize();   // total size of all APE and ID3v1 tags at the end of the file

private:
    struct Stored;
    bool Load(Stored &stored);
    bool LoadAt(int64_t end, Stored &stored);
    bool LoadToChange(Stored &stored);
    bool Store(const Stored &stored);

    bool writeVersion1_ = false;
};
