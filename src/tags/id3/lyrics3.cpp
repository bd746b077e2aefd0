/*
 * Finds the Lyrics3 tag near the end of a file, reads its fields, and changes it only by taking
 * fields or the whole tag out. Each public method calls Load, which fills a fresh Stored, so
 * nothing is kept between calls. Merge reduces the changes to their names and hands them to
 * RemoveFields, which drops the matching entries and passes the bytes rebuilt by ToBytes to
 * Replace. A damaged tag still gives the fields that could be split, but edits that would need the
 * unreadable rest throw.
 */
#include "tags/id3/lyrics3.h"

#include "core/text/text_tools.h"
#include "tags/ape/items.h"
#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>

namespace
{

constexpr std::string_view Start = "LYRICSBEGIN", End = "LYRICSEND", End2 = "LYRICS200";
constexpr size_t IdSize = 3, LengthSize = 5, TotalSize = 6;   // sizes are decimal digits

struct Lyrics3Field {
    std::string Id;
    std::string Text;
};

constexpr struct {
    std::string_view Id;
    const wchar_t *Field;
} FieldNames[] = {{"LYR", L"Lyrics"}, {"INF", L"Description"}, {"AUT", L"Lyricist"},
                  {"EAL", L"Album"},  {"EAR", L"Artist"},      {"ETT", L"Title"}};
constexpr std::string_view Indications = "IND";   // say which other fields there are

XStr FieldOf(const std::string &id)
{
    const auto *const row = std::ranges::find(FieldNames, id, [](const auto &names) { return names.Id; });
    return row == std::end(FieldNames) ? L"Lyrics3 " + XStr::FromAnsi(id) : XStr(row->Field);
}

// Returns false if the tag is damaged.
bool ReadFields(std::string_view text, std::vector<Lyrics3Field> &fields)
{
    while (!text.empty()) {
        size_t length = 0;
        // A field is its id, five digits and the text: "LYR00005Hello" has a header of 8 bytes and
        // a length of 5, so 13 bytes are consumed.
        const size_t headerSize = IdSize + LengthSize;
        if (text.size() < headerSize)
            return false;
        const char *const headerEnd = text.data() + headerSize;
        // All five characters must be digits, and the text must fit into the rest. Otherwise,
        // substr would silently shorten it.
        if (std::from_chars(text.data() + IdSize, headerEnd, length).ptr != headerEnd ||
            length > text.size() - headerSize)
            return false;
        // Fields before the damage stay in the list, so that Read can still return them.
        fields.push_back({std::string(text.substr(0, IdSize)), std::string(text.substr(headerSize, length))});
        text.remove_prefix(headerSize + length);
    }
    return true;
}

[[noreturn]] void ThrowDamaged()
{
    throw std::runtime_error("The Lyrics3 tag is damaged. The file was left as it was.");
}

std::string PadNumber(size_t number, size_t digits)
{
    const std::string text = std::to_string(number);
    // 42 with 5 digits becomes "00042". The minimum keeps the subtraction from wrapping for a
    // longer number, which is written in full.
    return std::string(digits - std::min(digits, text.size()), '0') + text;
}

}   // namespace

struct TagLyrics3::Stored {
    int64_t Position = 0;
    int64_t Size = 0;   // 0: there is no tag, or its start was not found
    int Version = 2;
    std::vector<Lyrics3Field> Fields;
    // Either the fields could not be split completely, or there is an end mark without a tag that
    // fits it. In the latter case, Size is 0.
    bool IsDamaged = false;

    // Returns no bytes if only the indications remain.
    XMem ToBytes() const
    {
        // This is also true for an empty list, so removing the last field deletes the tag.
        if (std::ranges::all_of(Fields, [](const Lyrics3Field &field) { return field.Id == Indications; }))
            return {};
        std::string text(Start);
        for (const Lyrics3Field &field : Fields)
            text +=
                Version == 1 ? field.Text : field.Id + PadNumber(field.Text.size(), LengthSize) + field.Text;
        // The size counts the start mark and the fields, but not itself or the end mark. With
        // "LYR00005Hello" it is 11 + 13, written as "000024".
        text += Version == 1 ? std::string(End) : PadNumber(text.size(), TotalSize) + std::string(End2);
        return {text.begin(), text.end()};
    }
};

// An APE tag may precede or follow the Lyrics3 tag. Returns false if reading fails.
bool TagLyrics3::Load(Stored &stored)
{
    XMem following;
    if (!ReadID3v1Block(following))
        return false;
    int64_t end = FileSize() - std::ssize(following);
    stored.Size = GetLyrics3Size(end);
    uint8_t footer[ApeFooter::Size];
    // Only if no Lyrics3 tag ends here, an APE tag is stepped over and the search repeated before
    // it. Its TagSize leaves out the header, which is added if there is one.
    if (stored.Size == 0 && end >= std::ssize(footer) &&
        ReadAt(end - std::ssize(footer), footer, sizeof footer)) {
        const ApeFooter ape(footer);
        end -= ape.Version == 0 ? 0 : ape.TagSize + (ape.HasHeader() ? std::ssize(footer) : 0);
        stored.Size = ape.Version == 0 ? 0 : GetLyrics3Size(end);
    }
    stored.Position = end - stored.Size;
    if (stored.Size == 0) {
        // Both end marks have 9 characters, so one read tests for either.
        std::string signature(End.size(), 0);
        stored.IsDamaged = end >= std::ssize(signature) &&
                           ReadAt(end - std::ssize(signature), signature.data(), signature.size()) &&
                           (signature == End || signature == End2);
        return true;
    }
    std::string bytes(static_cast<size_t>(stored.Size), 0);
    if (!ReadAt(stored.Position, bytes.data(), bytes.size()))
        return false;
    stored.Version = bytes.ends_with(End) ? 1 : 2;
    const std::string_view text = std::string_view(bytes).substr(Start.size());
    // Version 1 has no ids. The invented one lets the other methods treat its lyrics like a field
    // of version 2, and ToBytes leaves it out again.
    if (stored.Version == 1)
        stored.Fields = {{"LYR", std::string(text.substr(0, text.size() - End.size()))}};
    else
        stored.IsDamaged = !ReadFields(text.substr(0, text.size() - TotalSize - End2.size()), stored.Fields);
    return true;
}

bool TagLyrics3::IsPresent()
{
    Stored stored;
    return Load(stored) && stored.Size > 0;
}

bool TagLyrics3::Read(NTag &tag, bool addTagVersion)
{
    tag.Tags.clear();
    Stored stored;
    if (!Load(stored))
        return false;
    for (const auto &[id, text] : stored.Fields) {
        const XStr name = FieldOf(id);
        XStr value = DecodeTagText(text);
        UseLineFeeds(value);
        // If an id is repeated, the first text that isn't empty wins.
        if (id != Indications && !value.IsEmpty() && !tag.Contains(name))
            tag.Add(name, SplitFieldValues(name, value));
    }
    if (addTagVersion && stored.Size > 0)
        tag.Add(L"TagVersion", L"Lyrics3v" + XStr::FromInt64(stored.Version));
    return !stored.IsDamaged;
}

bool TagLyrics3::Merge(const NTag &tag)
{
    XStrList names;
    for (const STInternalTag &element : tag.Tags)
        names.Add(element.Name);
    return RemoveFields(names);
}

bool TagLyrics3::RemoveFields(const XStrList &names)
{
    Stored stored;
    if (!Load(stored))
        return false;
    const size_t removed = std::erase_if(stored.Fields, [&names](const Lyrics3Field &field) {
        return !FindNamesOfField(names, FieldOf(field.Id), CommonNames::Synonyms).IsEmpty();
    });
    // Rebuilding the tag from an incomplete list would lose the rest. Names that match nothing
    // still succeed, since nothing is written then.
    if (removed > 0 && stored.IsDamaged)
        ThrowDamaged();
    return removed == 0 || Replace(stored.Position, stored.Size, stored.ToBytes());
}

bool TagLyrics3::Remove()
{
    Stored stored;
    if (!Load(stored))
        return false;
    // Unlike in RemoveFields, damaged fields don't matter here as long as the size is known.
    if (stored.Size == 0 && stored.IsDamaged)
        ThrowDamaged();
    return stored.Size == 0 || Replace(stored.Position, stored.Size, {});
}
