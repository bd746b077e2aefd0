#pragma once

#include "core/memory.h"
#include "core/text/string_list.h"
#include "core/text/text.h"

#include <vector>

// A field of a tag: text or binary data. Several values of a field are stored in one text, separated by
// carriage returns. Names with a leading "_" are for internal data, such as pictures, checksums and chunks of
// WAV files.
struct STInternalTag {
    XStr Name;
    XStr Value;
    XMem Data;
    // The carriage returns separate values, even if the field usually has a single text with line breaks.
    bool HasSeveralValues = false;

    bool operator==(const STInternalTag &other) const
    {
        return Name == other.Name && Value == other.Value && Data == other.Data;
    }
};

// The tags of a file in their order. All tag formats are converted to and from this class. Names ignore case.
// A name may occur several times; the first element counts, but most tag formats store the last one.
class NTag
{
public:
    uint64_t UserData = 0;
    std::vector<STInternalTag> Tags;

    void Add(XStr name, XStr value);
    void AddValues(XStr name, XStrList values);   // as one element
    // Adds a value to those of the field, which becomes the last element.
    void AddValue(XStr name, XStr value, bool first = false);
    void AddData(XStr name, XMem bytes);
    void AddBytes(XStr name, const void *bytes, size_t size);
    void SetValue(std::wstring_view name, std::wstring_view value);
    void Put(STInternalTag element);   // replaces the first element with that name, or appends
    // The picture's number is the count of pictures.
    void AddAlbumArt(int type, std::wstring_view description, XMem bytes);

    // With albumArtLoose, pictures are compared without their descriptions.
    STInternalTag *Find(std::wstring_view name, bool albumArtLoose = false);
    const STInternalTag *Find(std::wstring_view name, bool albumArtLoose = false) const;
    bool Contains(std::wstring_view name) const { return Find(name) != nullptr; }
    XStr GetValue(std::wstring_view name) const;
    XStr GetFirstValue(std::wstring_view name) const;
    bool IsCompilation() const;
    XStr DiscNumber() const;   // 1 if it is missing: only some songs of the album may have it
    STInternalTag *FindAlbumArt(int number, XStr *typeText = nullptr, XStr *description = nullptr);
    const STInternalTag *FindAlbumArt(int number, XStr *typeText = nullptr,
                                      XStr *description = nullptr) const;
    XStrList DescribeContents(const XStrList &checksums = {}) const;

    void RemoveAt(size_t index);
    bool RemoveByName(std::wstring_view name);
    XStr TakeValue(std::wstring_view name);   // removes the field; the text is empty for pictures
    enum Keep { KeepRiff = 2, KeepCDTOC = 4, KeepAlbumArt = 8, KeepCRC = 16, KeepID3Frames = 32 };
    void RemoveInternal(int keepFlags);
    void RemoveDataElements();
    // Removes pictures of this type (and description, unless it is empty) and renumbers the others.
    bool RemoveAlbumArt(std::wstring_view typeText, std::wstring_view description);

    void MergeFrom(const NTag &other, bool overwrite, bool albumArtLoose = false);
    void MergeMoveFrom(NTag &other, bool overwrite, bool albumArtLoose = false);

    // Convert to and from the binary format in which processes and modules exchange tags.
    XMem ToRaw() const;
    void FromRaw(const void *data, size_t size);
    void FromRaw(const XMem &blob) { FromRaw(blob.data(), blob.size()); }
    void FromRawUTF8(const void *data, size_t size);
    XStr ToDebugText() const;

private:
    void RemoveNumberedAlbumArt(std::wstring_view name);
};

bool IsAlbumArtName(std::wstring_view name);
std::wstring_view AlbumArtCompareKey(std::wstring_view name);   // the picture's name without description
XStr NumberedAlbumArtName(std::wstring_view name);   // the name without type and description: "_albumart_2"
void SplitAlbumArtName(std::wstring_view name, XStr &typeText, XStr &description);
XStr MakeAlbumArtName(int number, std::wstring_view typeText, std::wstring_view description);
XStr AlbumArtTypeSuffix(int type);
int AlbumArtTypeFromName(
    std::wstring_view typeText);   // that of a front cover for unknown names; see PictureTypeNumber

void ParseNumberAndTotal(std::wstring_view text, int64_t &number, int64_t &total);
void SplitNumberAndTotal(std::wstring_view text, XStr &numberText, XStr &totalText);
// Whether the number of a track or disc is no mere number, as those of a record's sides, "A1" and "3b", or
// "1-03" for a song of the first disc.
bool HasMoreThanNumber(std::wstring_view text);
XStr FormatNumberAndTotal(const NTag &tag, std::wstring_view name);
XStr HexDumpText(const void *bytes, size_t count, std::wstring_view label);

int SortTagPairCount();
const wchar_t *SortTagPairName(int index);
const wchar_t *SortTagPairSortName(int index);
// Removes the sort names that the tag has in common with another one, although the names themselves differ:
// after an edit, players would still sort the song by the old name.
void RemoveOtherSortNames(const NTag &other, NTag &tag);

// Some formats call the tempo "Tempo", others "BPM". Some add a unit that others don't accept: "120 BPM".
bool IsTempoField(std::wstring_view name);
XStr TempoWithoutUnit(XStr tempo);

// Returns whether the field usually has a single text that may contain line breaks, instead of several
// values.
bool IsSingleValueTagField(std::wstring_view name);
XStrList ValuesOf(const STInternalTag &field);
