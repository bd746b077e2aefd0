/*
 * Translates between the keys of the information chunk and the program's field names, and writes
 * the chunk. ReadCAFTags produces the tags to show, and ChangeCAFEntries compares new tags with
 * the same result, so that only fields with a different value are written. Other entries keep
 * their key, text and place. WriteCAFInfoChunk then chooses the position and padding and records
 * the replacement in the pending edit.
 */
#include "formats/caf/tags.h"

#include "core/byte_order.h"
#include "engine/bases/module_option.h"
#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>

// Choice 1 gives 512 << 1 = 1024 bytes and choice 5 gives 16384. Other values mean no padding.
static size_t ChosenPadding()
{
    const uint32_t choice = ChosenOption(L"Tagging\\CAFInfoPaddingSize");
    return choice >= 1 && choice <= 5 ? size_t{512} << choice : 0;
}

// Writes the real size of a last chunk with an open end. Otherwise, what follows it would become a part of
// it.
static bool CloseLastChunk(PendingEdit &edit, const STCAFChunk &last)
{
    XMem size;
    AppendBigEndian(size, static_cast<uint64_t>(last.Size), 8);
    // The size field follows the 4-byte id. Eight bytes replace eight, so the offsets in the
    // handler remain valid.
    return !last.IsOpen || edit.Replace(last.Offset + 4, 8, size);
}

static XMem MakeInfoBody(const NTag &entries)
{
    XMem body;
    AppendBigEndian(body, entries.Tags.size());
    for (const STInternalTag &entry : entries.Tags)
        for (const XStr &text : {entry.Name, entry.Value}) {
            // Reverses PathFromOS in ParseInfoChunk. The single entry "title" with the value
            // "Song" takes 4 + 6 + 5 = 15 bytes.
            const std::string bytes = PathToOS(text.c_str()) + '\0';
            body.insert(body.end(), bytes.begin(), bytes.end());
        }
    return body;
}

static XStr NewKey(const XStr &field)
{
    const XStr name = CommonNameOfField(field);
    // Mid counts from 1, so this changes only the first letter: the name "Album Sort" becomes
    // "album-sort".
    XStr key = name.Left(1).Lower() + name.Mid(2);
    key.Replace(L" Sort", L"-sort", true);
    return key;
}

static void SetEntry(NTag &entries, const XStr &field, const XStr &value)
{
    XStrList keys;
    for (const STInternalTag &entry : entries.Tags)
        keys.Add(entry.Name);
    // Programs spell keys differently, so several entries can belong to one field.
    const XStrList old = FindNamesOfField(keys, field);
    const auto isOld = [&old](const STInternalTag &entry) { return old.Find(entry.Name); };
    auto first = std::ranges::find_if(entries.Tags, isOld);
    if (!value.IsEmpty() && first == entries.Tags.end())
        return entries.Add(NewKey(field), value);
    // The first matching entry keeps its key and place and gets the new value, and the increment
    // spares it from the removal below. An empty value removes all matches.
    if (!value.IsEmpty())
        first++->Value = value;
    entries.Tags.erase(std::remove_if(first, entries.Tags.end(), isOld), entries.Tags.end());
}

NTag ReadCAFTags(const NTag &entries)
{
    NTag tags = entries;
    for (STInternalTag &tag : tags.Tags) {
        tag.Name = tag.Name.Left(1).Upper() + tag.Name.Mid(2);
        tag.Name.Replace(L"-sort", L" Sort", true);
        tag.Value = DecodeTagText(PathToOS(tag.Value));   // may come from an old file with another encoding
    }
    // The names must be final before the values are split, because the split depends on the field.
    UseFieldNames(tags);
    for (STInternalTag &tag : tags.Tags)
        tag.Value = SplitFieldValues(tag.Name, tag.Value);
    return tags;
}

void ChangeCAFEntries(NTag &entries, const NTag &tags, const XStrList &removed)
{
    // Taken before any removal, so that the comparison below uses the values in the file.
    const NTag old = ReadCAFTags(entries);
    for (const XStr &name : removed)
        if (!tags.Contains(name))
            SetEntry(entries, old.Contains(name) ? name : FieldOfCommonName(name), {});
    for (const STInternalTag &tag : tags.Tags)
        if (tag.Value != old.GetValue(tag.Name))
            SetEntry(entries, tag.Name,
                     IsTempoField(tag.Name) ? TempoWithoutUnit(tag.Value) : JoinFieldValues(tag));
}

bool WriteCAFInfoChunk(PendingEdit &edit, const clCAFHandler &handler, const NTag &entries)
{
    const STCAFChunk *const old = handler.FindChunk("info"), *const data = handler.FindChunk("data");
    // Comes first because a new chunk, or tags after the chunks, may follow the last one.
    if (!CloseLastChunk(edit, handler.Chunks.back()))
        return false;
    if (entries.Tags.empty())
        return !old || edit.Replace(old->Offset, old->End() - old->Offset, {});

    const int64_t end = handler.Chunks.back().End();
    // An old chunk is replaced in its place. The position setting affects only a new one, which
    // goes before the audio or to the end.
    const int64_t offset = old                                            ? old->Offset
                           : data && ChosenOption(L"Tagging\\CAFInfoPos") ? data->Offset
                                                                          : end;
    const int64_t length = old ? old->End() - offset : 0;
    XMem body = MakeInfoBody(entries);
    // A smaller body is filled up to the old size, so nothing behind it moves: 30 bytes in a chunk
    // of 100 stay 100. Otherwise, padding is added only if other chunks follow, since at the end
    // the chunk can grow without moving them.
    if (old && std::ssize(body) <= old->Size)
        body.resize(static_cast<size_t>(old->Size));
    else if (offset + length < end)
        body.resize(body.size() + ChosenPadding());
    XMem chunk = {'i', 'n', 'f', 'o'};
    AppendBigEndian(chunk, body.size(), 8);
    chunk.insert(chunk.end(), body.begin(), body.end());
    return edit.Replace(offset, length, chunk);
}
