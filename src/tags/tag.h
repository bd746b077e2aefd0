#pragma once

#include "core/memory.h"
#include "core/text/string_list.h"
#include "core/text/text.h"

#include <vector>

// One field of a file's tags: a text, or bytes. Several values of one field stand in one text, parted by
// carriage returns. Names that begin with "_" are the engine's own: pictures, checksums, chunks of a WAV
// file.
struct STInternalTag {
    XStr Name;
    XStr Value;
    XMem Data;

    bool operator==(const STInternalTag &) const = default;
};

// The tags of one file, in order. Every tag format is read into one and written from one. Names are compared
// without regard to the case and may stand more than once; the first of a name wins.
class NTag
{
public:
    uint64_t UserData = 0;
    std::vector<STInternalTag> Tags;

    void Add(XStr name, XStr value);
    void AddData(XStr name, XMem bytes);
    void AddBytes(XStr name, const void *bytes, size_t size);
    void SetValue(std::wstring_view name, std::wstring_view value);
    void Put(STInternalTag element);   // replaces the first element of that name, or appends
    void AddAlbumArt(int type, std::wstring_view description, XMem bytes);   // under the next number

    // With albumArtLoose the names of pictures are compared without their descriptions.
    STInternalTag *Find(std::wstring_view name, bool albumArtLoose = false);
    const STInternalTag *Find(std::wstring_view name, bool albumArtLoose = false) const;
    bool Contains(std::wstring_view name) const { return Find(name) != nullptr; }
    XStr GetValue(std::wstring_view name) const;
    XStr GetFirstValue(std::wstring_view name) const;
    bool IsCompilation() const;
    STInternalTag *FindAlbumArt(int number, XStr *typeText = nullptr, XStr *description = nullptr);
    const STInternalTag *FindAlbumArt(int number, XStr *typeText = nullptr,
                                      XStr *description = nullptr) const;
    XStrList DescribeContents(const XStrList &checksums = {}) const;

    void RemoveAt(size_t index);
    bool RemoveByName(std::wstring_view name);
    XStr TakeValue(std::wstring_view name);
    enum Keep { KeepRiff = 2, KeepCDTOC = 4, KeepAlbumArt = 8, KeepCRC = 16 };
    void RemoveInternal(int keepFlags);
    void RemoveDataElements();
    // Drops the pictures of that type and, when one is given, of that description; numbers the rest anew.
    bool RemoveAlbumArt(std::wstring_view typeText, std::wstring_view description);

    void MergeFrom(const NTag &other, bool overwrite, bool albumArtLoose = false);
    void MergeMoveFrom(NTag &other, bool overwrite, bool albumArtLoose = false);

    // The blob in which tags travel between processes and modules.
    XMem ToRaw() const;
    void FromRaw(const void *data, size_t size);
    void FromRaw(const XMem &blob) { FromRaw(blob.data(), blob.size()); }
    void FromRawUTF8(const void *data, size_t size);
    XStr ToDebugText() const;

private:
    void RemoveNumberedAlbumArt(std::wstring_view name);
};

bool IsAlbumArtName(std::wstring_view name);
std::wstring_view AlbumArtCompareKey(std::wstring_view name);   // a picture's name without its description
void SplitAlbumArtName(std::wstring_view name, XStr &typeText, XStr &description);
XStr MakeAlbumArtName(int number, std::wstring_view typeText, std::wstring_view description);
XStr AlbumArtTypeSuffix(int type);
int AlbumArtTypeFromName(std::wstring_view typeText);

void ParseNumberAndTotal(std::wstring_view text, int64_t &number, int64_t &total);
void SplitNumberAndTotal(std::wstring_view text, XStr &numberText, XStr &totalText);
XStr FormatNumberAndTotal(const NTag &tag, std::wstring_view name);
XStr HexDumpText(const void *bytes, size_t count, std::wstring_view label);

int SortTagPairCount();
const wchar_t *SortTagPairName(int index);
const wchar_t *SortTagPairSortName(int index);

// Formats know the tempo as "Tempo" or as "BPM". Some give its unit, which others do not take: "120 BPM".
bool IsTempoField(std::wstring_view name);
XStr TempoWithoutUnit(XStr tempo);

// Whether the field keeps one text with line breaks of its own instead of several values.
bool IsSingleValueTagField(std::wstring_view name);
