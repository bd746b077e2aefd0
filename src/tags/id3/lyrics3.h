#pragma once

#include "tags/base_tag.h"

// The Lyrics3 tag before the ID3v1 tag of old MP3 files. Version 1 has only lyrics. Version 2 also has the
// full texts of fields that ID3v1 truncates.
//
// New values are never written to it, since only old programs read it. An edited field is removed from it, so
// that its old value does not reappear. Another tag of the file must store the new one.
class TagLyrics3 : public BaseTag
{
public:
    using BaseTag::BaseTag;

    XStr GetTypeName() const override { return L"Lyrics3"; }
    bool IsPresent() override;
    bool Read(NTag &tag, bool addTagVersion) override;
    bool Merge(const NTag &tag) override;
    bool RemoveFields(const XStrList &names) override;
    bool Remove() override;

private:
    struct Stored;
    bool Load(Stored &stored);
};
