#pragma once

#include "tags/ape/items.h"
#include "tags/base_tag.h"

// The APE tag at the end of a file. What follows it is kept, usually an ID3v1 tag with or without a Lyrics3
// tag. New tags have version 2. Unrelated items are kept unchanged. If the end of the tag is missing, Read
// returns false, but the tag contains the fields before it. Functions that change a damaged tag throw a
// runtime_error with the reason. Option: "APEWriteAPE1Tag" writes new tags as version 1.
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

    // If there is no tag at the end, so many bytes before it are searched for one.
    static constexpr int64_t ShortSearch = 1 << 16, LongSearch = 32 << 20;
    int64_t MaxSearched = LongSearch;

    // Returns the total size of all APE, Lyrics3 and ID3v1 tags at the end, before so many other bytes.
    int64_t TrailingTagSize(int64_t bytesAfterTags = 0);

private:
    struct Stored;
    bool Load(Stored &stored);
    bool LoadAt(int64_t end, Stored &stored);
    bool FindElsewhere(int64_t end, Stored &stored);
    bool LoadElsewhere(int64_t position, int64_t end, Stored &stored);
    bool LoadToChange(Stored &stored);
    void NoteCovers(const Stored &stored);
    bool Store(Stored &stored);

    bool writeVersion1_ = false;
    // With their file names. Change removes all pictures before it adds the new ones.
    std::vector<XMem> oldCovers_;
};
