#pragma once

#include "tags/base_tag.h"
#include "tags/id3/fields.h"

// The ID3v2 tag at a place of a file, most often its start. Versions 2.2 to 2.4 are read. A new tag gets
// version 2.3 or, with the option "ID3v2WriteV24", 2.4; a file that has one keeps its version.
// Options: "ID3v2EncodeUni" and "ID3v2EncodeUTF8" (else Latin-1, where that suffices), "ID3v2WriteV24",
// "WriteFullDateInYearTag", "WriteStrictYearDate", "TPE2Orchestra", "TIT1Style".
class TagID3v2 : public BaseTag
{
public:
    explicit TagID3v2(int descriptor = -1, int64_t position = 0) : BaseTag(descriptor), position_(position) {}
    explicit TagID3v2(const XFile &file) : BaseTag(file), position_(0) {}
    explicit TagID3v2(PendingEdit &edit, int64_t position = 0) : BaseTag(edit), position_(position) {}
    explicit TagID3v2(XMediaFile &source, int64_t position = 0) : BaseTag(source), position_(position) {}
    TagID3v2(std::wstring_view path, bool writable, int64_t position = 0)
        : BaseTag(path, writable), position_(position)
    {
    }

    size_t MaxPadding = 0;   // free space in a tag that has to move the audio anyway
    size_t Alignment = 1;    // of the tag's size

    // Changes throw a runtime_error that says why when the tag is none that they can change.
    // 0 without a tag, and for one that claims more than the file holds, unless its frames show where it
    // ends.
    int64_t GetTagSize();

    XStr GetTypeName() const override { return L"ID3v2"; }
    void SetOption(std::wstring_view name) override;
    bool IsPresent() override { return ClaimedSize() != 0; }
    bool Read(NTag &tag, bool addTagVersion) override;
    bool Merge(const NTag &tag) override { return Change(tag, {}); }
    bool RemoveFields(const XStrList &names) override { return Change({}, names); }
    bool Change(const NTag &tag, const XStrList &removed) override;
    bool Remove() override;
    // Where the header claims audio that stands behind the tag: a file that grows may make that seem true.
    bool CorrectSize() { return Change({}, {}); }

    // The same for a tag in memory, as other file formats embed it. No bytes stand for no tag.
    bool ReadFrom(std::span<const uint8_t> bytes, NTag &tag, bool addTagVersion) const;
    void ChangeIn(XMem &bytes, const NTag &tag, const XStrList &removed = {}) const;

private:
    int64_t ClaimedSize();   // what the header says
    bool StartsAudioAt(int64_t position);
    bool FindEnd(XMem &bytes, int64_t behind);
    // The bytes that belong to the tag, with their size in the header.
    bool LoadTag(XMem &bytes);
    bool LoadTagToChange(XMem &bytes);   // throws when it isn't known where the tag ends
    std::vector<XStr> ToFieldValues(const STInternalTag &element) const;
    void MergeFields(id3parser::tag &parsed, const NTag &tag) const;
    bool RemoveFieldsFrom(id3parser::tag &parsed, const XStrList &names) const;   // whether there was one

    int64_t position_;
    bool isEndKnown_ = true;
    size_t mostFree_ = 0;   // free space that is no reason to move the audio
    bool writeV24_ = false;
    bool fullDate_ = false;
    ID3FieldOptions fieldOptions_;
};

// The module options that decide for one conversion what TPE2 and TIT1 mean. What is not given is left to
// the user's settings.
struct ID3v2OptionOverrides {
    enum Mode : uint32_t { NotGiven, Off, On };
    Mode TPE2 = NotGiven;
    Mode TIT1 = NotGiven;

    bool Set(std::wstring_view name, int64_t value);   // false for other names
    void Apply(TagID3v2 &tag) const;
};
