#pragma once

#include "tags/base_tag.h"
#include "tags/id3/fields.h"

// The ID3v2 tag at an offset of a file, usually at its start. Versions 2.2 to 2.4 can be read. An existing
// tag keeps its version, except that 2.2 becomes 2.3. A new one has version 2.3, or 2.4 with the option
// "ID3v2WriteV24". Options: "ID3v2EncodeUni" and "ID3v2EncodeUTF8" (otherwise Latin-1 if possible),
// "ID3v2WriteV24", "WriteFullDateInYearTag", "WriteStrictYearDate", "TPE2Orchestra", "TIT1Style".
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

    size_t MaxPadding = 0;   // free space for a tag that requires moving the audio
    size_t Alignment = 1;    // of the size of the tag

    // Returns the size of the tag. Returns 0 if there is no tag, or if its size exceeds the file and the
    // frames don't show where it ends. Functions that change the tag throw a runtime_error with the reason if
    // they can't do it.
    int64_t GetTagSize();

    // Looks for a tag at the end of the file, before so many other bytes. Returns its size, or 0 if there is
    // none. Otherwise, this object then reads and changes that tag.
    int64_t FindAtEnd(int64_t bytesAfterTag);
    void MoveToStart();

    // Returns the field whose frame stores a value of this name, such as "Label" for "publisher".
    static XStr FieldOfName(const XStr &name);

    XStr GetTypeName() const override { return L"ID3v2"; }
    void SetOption(std::wstring_view name) override;
    bool IsPresent() override { return ClaimedSize() != 0; }
    bool Read(NTag &result, bool addTagVersion) override;
    bool Merge(const NTag &changes) override { return Change(changes, {}); }
    bool RemoveFields(const XStrList &names) override { return Change({}, names); }
    bool Change(const NTag &changes, const XStrList &removed) override;
    bool Remove() override;
    // Like Merge, for texts that were read from an ID3v1 tag, whose encoding may be unknown.
    bool AddID3v1Fields(const NTag &changes);

    // Do the same for a tag in memory, as embedded in other formats. Empty bytes mean that there is no tag.
    // ReadFrom returns false if the tag is damaged, with the fields that could be read.
    bool ReadFrom(std::span<const uint8_t> bytes, NTag &result, bool addTagVersion) const;
    void ChangeIn(XMem &bytes, const NTag &changes, const XStrList &removed = {}) const;

private:
    int MaxTags() const { return isAtEnd_ ? 1 : 10; }   // that are processed, one after the other
    int64_t ClaimedSize();                              // the size in the header
    bool StartsAudioAt(int64_t position);
    // Reads the frames up to the audio, and corrects the size in the header. False if no audio follows them.
    bool LoadUpToAudio(XMem &bytes, int64_t available);
    // Reads the bytes of the tag, with a corrected size in the header.
    bool LoadTag(XMem &bytes);
    bool LoadTagToChange(XMem &bytes);   // throws if the end of the tag is unknown
    std::vector<XStr> ToFieldValues(const STInternalTag &element, size_t oldCount) const;
    void MergeFields(id3parser::tag &parsed, const NTag &changes) const;
    // Returns whether there was one of the fields.
    bool RemoveFieldsFrom(id3parser::tag &parsed, const XStrList &names) const;

    int64_t position_;
    bool isAtEnd_ = false;   // of the file, where other programs find only tags with a footer
    bool isEndKnown_ = true;
    size_t maxFree_ = 0;   // free space that doesn't justify moving the audio
    bool writeV24_ = false;
    ID3FieldOptions fieldOptions_;
};

// Module options that set the meaning of TPE2 and TIT1 for one conversion. For MP3 files, options that are
// not given are taken from the user's settings.
struct ID3v2OptionOverrides {
    enum Mode : uint32_t { NotGiven, Off, On };
    Mode TPE2 = NotGiven;
    Mode TIT1 = NotGiven;

    bool Set(std::wstring_view name, int64_t value);   // returns false for other names
    void Apply(TagID3v2 &id3) const;
};
