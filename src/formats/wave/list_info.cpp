/*
 * Reads, writes and merges INFO lists. VisitEntries walks through the raw bytes and tolerates
 * common mistakes of other programs; reading and merging both build on it and use AddEntry to turn
 * an entry into a tag. WriteListInfo goes the other way, from tags to entries. EditListInfo
 * combines both: old entries whose fields weren't edited are copied as bytes, and the remaining
 * tags are written as new entries before them.
 */
#include "formats/wave/list_info.h"

#include "tags/cd_toc.h"
#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cstring>
#include <set>

namespace
{

constexpr std::wstring_view OtherPrefix = L"WAVELIST-";
constexpr size_t IdLength = 4, EntryHeader = 8;

// ITOC comes first because it has no field name and holds a table of contents, not a text. An
// unknown id is kept under the prefix, so WriteListInfo can restore it, but only if it has a text.
void AddEntry(const std::string &id, const XStr &text, const ListNames &names, NTag &tags)
{
    const XStr field = FieldOfListEntry(id, names);
    if (id == "ITOC")
        tags.AddData(L"_cdtoc", TOCToBytes(ParseCDTOCString(text)));
    else if (!field.IsEmpty())
        tags.Add(field, SplitFieldValues(field, text));
    else if (!text.IsEmpty())
        tags.Add(XStr(OtherPrefix) + XStr::FromAnsi(id), text);
}

void AppendEntry(XMem &list, std::string id, std::string_view text)
{
    // The stored length excludes the padding byte. A text of 3 bytes gets the length 3 and takes 8
    // + 3 + 1 = 12 bytes.
    const auto length = static_cast<uint32_t>(text.size());
    id.append(reinterpret_cast<const char *>(&length), sizeof length);
    list.insert(list.end(), id.begin(), id.end());
    list.insert(list.end(), text.begin(), text.end());
    if (length % 2)
        list.push_back(0);
}

// ASCII doesn't count, as it is the same in all encodings.
bool IsUTF8(std::string_view text)
{
    const XStr decoded = XStr::FromUTF8(text);
    // Fewer characters than bytes means that there was a sequence of several bytes, and the way
    // back proves that it was valid. "é" has two bytes but one character, while plain ASCII has
    // equal counts and gives false.
    return decoded.Length() < std::ssize(text) && decoded.ToUTF8() == text;
}

// Entries begin at even offsets, but some programs forget the padding.
size_t SkipPadding(std::string_view list, size_t at)
{
    const auto isEntry = [&](size_t offset) {
        if (offset + EntryHeader > list.size())
            return false;
        uint32_t length;
        std::memcpy(&length, &list[offset + IdLength], sizeof length);
        // One byte more than what is left is accepted, like in VisitEntries, for a last entry with
        // an unwritten zero.
        return length <= list.size() - offset - EntryHeader + 1 &&
               std::ranges::all_of(list.substr(offset, IdLength), [](char c) {
                   return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
               });
    };
    // An odd offset is kept only if an entry seems to start there and none starts one byte later.
    // After a text that ends at 15, the next entry is thus expected at 16, unless only 15 looks
    // like one. If both do, the padding is assumed.
    const bool isMissing = isEntry(at) && !isEntry(at + 1);
    return at % 2 && !isMissing ? at + 1 : at;
}

// Calls visit with the id and the text of each entry. Returns false when the list has another type or is
// damaged.
template <class Visit>
bool VisitEntries(const XMem &contents, Visit visit)
{
    const std::string_view list(reinterpret_cast<const char *>(contents.data()), contents.size());
    if (!IsListInfo(contents))
        return false;
    size_t at = IdLength;
    while (at + EntryHeader <= list.size() && list[at] != 0) {   // some programs pad the list with zeros
        uint32_t length;
        std::memcpy(&length, &list[at + IdLength], sizeof length);
        const std::string id(list.substr(at, IdLength));
        at += EntryHeader;
        // Some programs count a terminating zero that they don't write.
        if (length > list.size() - at + 1)
            return false;
        visit(id, list.substr(at, length));
        // The length can exceed the list by one, hence the limit.
        at = SkipPadding(list, std::min(at + length, list.size()));
    }
    return true;
}

}   // namespace

bool IsListInfo(const XMem &contents)
{
    const std::string_view list(reinterpret_cast<const char *>(contents.data()), contents.size());
    return XStr::FromAnsi(list.substr(0, IdLength)).Equals(L"INFO", true);
}

bool ReadListInfo(const XMem &contents, const ListNames &names, NTag &tags)
{
    std::set<std::string> found;
    return VisitEntries(contents, [&](const std::string &id, std::string_view bytes) {
        const XStr text = DecodeTagText(bytes), field = FieldOfListEntry(id, names);
        // Repetition is judged by the id, not the field. A second IART adds a value to the artist,
        // but unknown ids always go to AddEntry, as they have no field to extend.
        if (found.insert(id).second || field.IsEmpty())
            AddEntry(id, text, names, tags);
        else if (!text.IsEmpty())   // some programs write an entry for each value
            AddReadValue(tags, field, text);
    });
}

XMem EditListInfo(const std::vector<XMem> &oldLists, NTag tags, const XStrList &edited,
                  const ListNames &names)
{
    XMem kept;
    std::string oldTexts;
    XStrList hidden;   // fields of the lists before, which count instead of those of later ones
    for (const XMem &old : oldLists) {
        XStrList own;
        VisitEntries(old, [&](const std::string &id, std::string_view text) {
            // Texts of edited entries count too, since they also show which encoding the list
            // used. Only the part before the first zero matters, and the line break separates the
            // texts.
            oldTexts.append(text.substr(0, text.find('\0'))) += '\n';
            // A temporary tag tells which field the entry belongs to, by the same rules as for
            // reading.
            NTag field;
            AddEntry(id, DecodeTagText(text), names, field);
            if (field.Tags.empty())
                return;
            const XStr &name = field.Tags[0].Name;
            // An edited field loses its old entry here. Its new value, if there is one, is still
            // in tags and is written below.
            if (edited.Find(name, true) || hidden.Find(name, true))
                return;
            own.Add(name);
            // Otherwise WriteListInfo would write the field a second time. The tags are a copy, so
            // the caller's stay unchanged.
            tags.RemoveByName(name);
            AppendEntry(kept, id, text);
        });
        // Added only after the whole list, so that repeated entries within one list are all kept.
        // Two IART entries in the first list both stay, but one in the second list is dropped.
        hidden.Append(own);
    }
    // Most programs expect one encoding for the whole list.
    XMem list = WriteListInfo(tags, names, IsUTF8(oldTexts));
    // The type is missing if no new entry was written, but the kept ones need it in front of them.
    if (list.empty() && !kept.empty())
        list = {'I', 'N', 'F', 'O'};
    list.insert(list.end(), kept.begin(), kept.end());
    return list;
}

XMem WriteListInfo(const NTag &tags, const ListNames &names, bool inUTF8)
{
    XMem list;
    for (const STInternalTag &element : tags.Tags) {
        std::string id = ListEntryOfField(element.Name, names);
        XStr text = JoinFieldValues(element);
        // Turns a prefixed name back into its id. The length is checked because an id must have
        // exactly four characters.
        if (element.Name.StartsWith(OtherPrefix, true) &&
            element.Name.Length() == OtherPrefix.size() + IdLength) {
            id = element.Name.Right(IdLength).ToAnsi();
        } else if (element.Name.Equals(L"_cdtoc", true) && element.Data.size() >= 4) {
            id = "ITOC";
            text = MakeCDTOCString(TOCFromBytes(element.Data));
        }
        if (id.empty() || text.IsEmpty())
            continue;
        // The type is added with the first entry, so tags without any usable text give an empty
        // result.
        if (list.empty())
            list = {'I', 'N', 'F', 'O'};
        std::string bytes = inUTF8 ? text.ToUTF8() : EncodeTagText(text);
        // A text of 3 bytes becomes 4 and one of 4 becomes 6. The length in the entry includes
        // these zeros, and AppendEntry has no padding to add.
        bytes.resize((bytes.size() + 2) / 2 * 2);   // a terminating zero, and an even length
        AppendEntry(list, std::move(id), bytes);
    }
    return list;
}
