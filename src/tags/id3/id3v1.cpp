/*
 * Converts between the fields of an NTag and the fixed 128-byte block of an ID3v1 tag. ToTag
 * decodes a block, and ChangeBlock applies changed fields to the bytes of the old one. Merge and
 * RemoveFields both load the block, pass it through ChangeBlock and hand the result to Store,
 * which replaces the end of the file. An empty block stands for a missing tag throughout, so the
 * same path also creates and deletes tags.
 */
#include "tags/id3/id3v1.h"

#include "tags/common_names.h"
#include "tags/dates.h"
#include "tags/genres.h"
#include "tags/shift_jis.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr size_t BlockSize = 128;
// The comment covers bytes 97 to 126, so a track number in byte 126 and the zero before it take
// its last two bytes.
constexpr size_t YearAt = 93, CommentAt = 97, TrackAt = 126, GenreAt = 127;
constexpr uint8_t NoGenre = 255;

constexpr struct {
    const wchar_t *Field;
    size_t Offset;
    size_t Width;
} TextFields[] = {
    {L"Title", 3, 30},    {L"Artist", 33, 30},         {L"Album", 63, 30},
    {L"Year", YearAt, 4}, {L"Comment", CommentAt, 30},
};

bool HasTrack(const XMem &block)
{
    // Without the zero in byte 125, byte 126 is the 30th character of a long comment.
    return block[TrackAt - 1] == 0 && block[TrackAt] != 0;
}

NTag ToTag(const XMem &block)
{
    NTag tag;
    if (block.empty())
        return tag;
    const auto textOf = [&block](const auto &field) {
        const std::string_view text(reinterpret_cast<const char *>(&block[field.Offset]), field.Width);
        // A text that fills its field has no terminator. find() then returns npos, and substr()
        // keeps the whole width.
        return text.substr(0, text.find('\0'));
    };
    // Names often have no kana, by which a text is recognised.
    const bool hasShiftJIS =
        std::ranges::any_of(TextFields, [&](const auto &field) { return IsShiftJIS(textOf(field)); });
    for (const auto &field : TextFields) {
        const std::string_view text = textOf(field);
        const bool isInShiftJIS = hasShiftJIS && IsShiftJIS(text, 0);
        XStr value = SplitFieldValues(field.Field, isInShiftJIS ? FromShiftJIS(text) : DecodeTagText(text));
        value.Trim();
        if (!value.IsEmpty())
            tag.Add(field.Field, value);
    }
    if (const std::wstring_view genre = GenreName(block[GenreAt]); !genre.empty())
        tag.Add(L"Genre", genre);
    if (HasTrack(block))
        tag.Add(L"Track", XStr::FromInt64(block[TrackAt]));
    return tag;
}

// Changes the fields that the tag contains. Others keep their bytes, whatever encoding these have. Returns no
// bytes if the resulting ID3v1 tag would be empty.
XMem ChangeBlock(XMem block, const NTag &tag, bool write10)
{
    if (block.empty()) {
        block = {'T', 'A', 'G'};
        block.resize(BlockSize);
        // Zero is a valid genre code, so a block with only zeros would state a genre.
        block[GenreAt] = NoGenre;
    }
    const NTag stored = ToTag(block);
    // Kept here because writing the comment below overwrites both bytes of the track.
    int64_t track = HasTrack(block) ? block[TrackAt] : 0;
    if (tag.Contains(L"Track") &&
        !tag.GetValue(L"Track").StartsWith(L"/")) {   // there is no place for totals
        // Without an old track, this byte may belong to the comment and has to stay.
        if (track != 0)
            block[TrackAt] = 0;
        track = write10 ? 0 : tag.GetValue(L"Track").ToInt64();
    }
    for (const auto &field : TextFields) {
        const STInternalTag *const element = tag.Find(field.Field);
        // Encoding an unchanged text again could alter its bytes.
        if (!element || element->Value == stored.GetValue(field.Field))
            continue;
        const XStr value = JoinFieldValues(*element);
        std::string text = (field.Offset == YearAt ? YearWithoutDate(value) : value).ToAnsi();
        // Cuts longer texts and fills shorter ones with zeros, so that nothing of the old text
        // remains.
        text.resize(field.Width);
        std::ranges::copy(text, &block[field.Offset]);
    }
    // Must follow the texts. A number that doesn't fit in a byte, such as 300, is not stored.
    if (track >= 1 && track <= 255) {
        block[TrackAt - 1] = 0;
        block[TrackAt] = static_cast<uint8_t>(track);
    }
    if (tag.Contains(L"Genre")) {
        const int genre = GenreCode(tag.GetFirstValue(L"Genre"));
        block[GenreAt] = genre < 0 ? NoGenre : static_cast<uint8_t>(genre);
    }
    // The genre is compared separately, since its empty value is 255.
    const bool empty = block[GenreAt] == NoGenre && std::all_of(&block[3], &block[GenreAt], [](uint8_t byte) {
                           return byte == 0 || byte == ' ';
                       });
    return empty ? XMem() : block;
}

}   // namespace

void TagID3v1::SetOption(std::wstring_view name)
{
    write10_ = write10_ || name == L"ID3v1Write10";
}

bool TagID3v1::IsPresent()
{
    XMem block;
    return ReadID3v1Block(block) && !block.empty();
}

bool TagID3v1::Read(NTag &tag, bool addTagVersion)
{
    tag.Tags.clear();
    XMem block;
    bool isTruncated = false;
    if (!ReadID3v1Block(block, &isTruncated) || isTruncated)
        return false;
    tag = ToTag(block);
    if (addTagVersion && !tag.Tags.empty())
        tag.Add(L"TagVersion", HasTrack(block) ? L"ID3v1.1" : L"ID3v1.0");
    return true;
}

bool TagID3v1::Store(const XMem &old, const XMem &block)
{
    const int64_t size = FileSize();
    // Without an old block, this inserts at the end of the file. An empty new block deletes the
    // old one.
    return size >= 0 && Replace(size - std::ssize(old), std::ssize(old), block);
}

bool TagID3v1::Merge(const NTag &tag)
{
    XMem block;
    NTag unique;   // if several elements have the same name, the last one is used
    unique.MergeFrom(tag, true);
    UseFieldNames(unique, CommonNames::Synonyms);
    return ReadID3v1Block(block) && Store(block, ChangeBlock(block, unique, write10_));
}

bool TagID3v1::RemoveFields(const XStrList &names)
{
    XMem block;
    if (!ReadID3v1Block(block))
        return false;
    const NTag stored = ToTag(block);
    NTag emptied;
    // Names that aren't stored are skipped, so that a file without them isn't written. An empty
    // value makes ChangeBlock clear the field.
    for (const XStr &name : names)
        if (const XStr field = FieldOfCommonName(name, CommonNames::Synonyms); stored.Contains(field))
            emptied.Add(field, {});
    return emptied.Tags.empty() || Store(block, ChangeBlock(block, emptied, write10_));
}

bool TagID3v1::Remove()
{
    XMem block;
    return ReadID3v1Block(block) && (block.empty() || Store(block, {}));
}
