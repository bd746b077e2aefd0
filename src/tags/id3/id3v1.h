#pragma once

#include "tags/base_tag.h"

// The ID3v1 tag in the last 128 bytes of a file. Version 1.1 has a track number, which shortens the comment
// by two bytes. Option: "ID3v1Write10" writes version 1.0.
class TagID3v1 : public BaseTag
{
public:
    using BaseTag::BaseTag;

    XStr GetTypeName() const override { return L"ID3v1"; }
    void SetOption(std::wstring_view name) override;
    bool IsPresent() override;
    bool Read(NTag &tag, bool addTagVersion) override;
    bool Merge(const NTag &tag) override;
    bool RemoveFields(const XStrList &names) override;
    bool Remove() override;

private:
    bool Store(const XMem &old, const XMem &block);

    bool write10_ = false;
};
