#include "formats/wave/tag_chunks.h"

#include "formats/wave/bext.h"
#include "formats/wave/list_info.h"
#include "tags/common_names.h"

#include <algorithm>
#include <stdexcept>

namespace
{

constexpr std::string_view TrackIds[] = {"ITRK", "TRCK", "itrk"};
enum TagDefault : uint32_t { Both, OnlyList, None, OnlyID3 };

template <class Names>
bool ContainsAny(const NTag &tags, const Names &names)
{
    return std::ranges::any_of(names, [&](const wchar_t *name) { return tags.Contains(name); });
}

// A LIST chunk supports only some fields, and no pictures. Some players expect only the characters of
// Windows-1252.
bool ListCanHold(const NTag &tags, const ListNames &names)
{
    NTag stored;
    ReadListInfo(WriteListInfo(tags, names), names, stored);
    return std::ranges::all_of(tags.Tags, [&stored](const STInternalTag &element) {
        const STInternalTag *const text = stored.Find(element.Name);
        return text && text->Value == element.Value && XStr::FromAnsi(text->Value.ToAnsi()) == text->Value;
    });
}

}   // namespace

WaveTagChunks::WaveTagChunks(ChunkFile &file, const ID3v2OptionOverrides &overrides)
    : file_(file), id3_(file, "id3 ", overrides), options_(L"Wave", TrackIds)
{
}

bool WaveTagChunks::IsList(const Chunk &chunk, NTag &tags) const
{
    XMem contents;
    if (!file_.Is(chunk, "LIST") || !file_.Read(chunk, contents) || !IsListInfo(contents))
        return false;
    (void)ReadListInfo(contents, options_.Names, tags);   // HasDamagedList tells whether it was damaged
    return true;
}

bool WaveTagChunks::HasDamagedList() const
{
    return std::ranges::any_of(file_.Chunks, [this](const Chunk &chunk) {
        XMem contents;
        NTag ignored;
        return file_.Is(chunk, "LIST") && file_.Read(chunk, contents) && IsListInfo(contents) &&
               !ReadListInfo(contents, options_.Names, ignored);
    });
}

bool WaveTagChunks::Holds(const Chunk &chunk) const
{
    NTag ignored;
    return file_.Is(chunk, "id3 ") || file_.Is(chunk, "bext") || IsList(chunk, ignored);
}

bool WaveTagChunks::Read(NTag &tags, XStr &kinds) const
{
    const bool isReadable = id3_.Read(tags);
    bool hasList = false;
    XStr bextVersion;
    for (const Chunk &chunk : file_.Chunks) {
        NTag fields;
        XMem contents;
        if (IsList(chunk, fields)) {
            hasList = true;
        } else if (file_.Is(chunk, "bext") && file_.Read(chunk, contents)) {
            ReadBext(contents, fields);
            if (bextVersion.IsEmpty())
                bextVersion = L"BEXT v" + XStr::FromInt64(GetBextVersion(contents));
        }
        AddReadTag(tags, fields);   // ID3 stores no seconds, which the LIST chunk may have
    }
    XStrList found;
    if (hasList)
        found.Add(L"LIST");
    if (id3_.Exist())
        found.Add(L"ID3");
    if (!bextVersion.IsEmpty())
        found.Add(bextVersion);
    kinds = found.Join(L" & ");
    return isReadable;
}

bool WaveTagChunks::Change(NTag tags, XStrList removed)
{
    if (HasDamagedList())   // what can't be read would be lost
        throw std::runtime_error("The LIST chunk is damaged. The file was left as it was.");
    tags.RemoveInternal(NTag::KeepCDTOC | NTag::KeepAlbumArt | NTag::KeepID3Frames);
    const bool hadBext = file_.Find("bext") != nullptr;
    const bool concernsBext = ContainsAny(tags, BextFields) ||
                              (hadBext && std::ranges::any_of(BextFields, [&](const wchar_t *name) {
                                   return removed.Find(name, true);
                               }));
    NTag existing;
    if (XStr kinds; !Read(existing, kinds))
        return false;
    XStrList edited = removed;
    for (STInternalTag &element : tags.Tags) {
        if (const XStr field = TagID3v2::FieldOfName(element.Name);
            !existing.Contains(element.Name) && !tags.Contains(field) && existing.Contains(field))
            element.Name = field;
        edited.Add(element.Name);
    }
    existing.RemoveInternal(NTag::KeepCDTOC);   // pictures are only in the ID3 chunk, which keeps them
    for (const XStr &name : removed)
        existing.RemoveByName(name);
    tags.MergeMoveFrom(existing, false);

    if (concernsBext && !ChangeBext(tags))
        return false;
    NTag inBext;
    const Chunk *bext = file_.Find("bext");
    if (XMem contents; bext && file_.Read(*bext, contents))
        ReadBext(contents, inBext);
    for (const wchar_t *name : BextFields) {
        // Fields that bext holds exactly are not repeated in the other chunks. Since its fields are short, it
        // may hold only a part of a text.
        const STInternalTag *field = inBext.Find(name);
        if (field && field->Value == tags.GetValue(name))
            tags.RemoveByName(name);
        if (concernsBext)
            removed.Add(name);
    }
    const bool hadList = FindList() >= 0;
    if (hadList || options_.TagDefault == Both || options_.TagDefault == OnlyList)
        ChangeList(tags, edited);
    const bool wantsID3 = (options_.TagDefault == Both || options_.TagDefault == OnlyID3) &&
                          (!hadList || !ListCanHold(tags, options_.Names));
    // A LIST chunk can't hold ReplayGain, so it is written to an ID3 chunk, whatever the settings are.
    return (!id3_.Exist() && !wantsID3 && !ContainsAny(tags, ReplayGainFields)) ||
           id3_.Change(tags, removed, options_.Padding);
}

// Keeps the data of the old chunk that are not tag fields.
bool WaveTagChunks::ChangeBext(const NTag &tags)
{
    const int64_t index = file_.IndexOf("bext");
    XMem contents;
    if (index >= 0 && !file_.Read(file_.Chunks[index], contents))
        return false;
    if (ContainsAny(tags, BextFields)) {
        WriteBext(contents, tags);
        Chunk chunk = file_.Make("bext", std::move(contents));
        if (index >= 0)
            file_.Replace(index, std::move(chunk));
        else
            file_.Insert(file_.IndexOf("fmt "), std::move(chunk));
    } else if (index >= 0) {
        file_.Remove(index);
    }
    return true;
}

void WaveTagChunks::ChangeList(const NTag &tags, const XStrList &edited)
{
    std::vector<XMem> oldLists;
    for (int64_t old = FindList(); old >= 0; old = FindList(old + 1))
        file_.Read(file_.Chunks[old], oldLists.emplace_back());
    const int64_t index = FindList();
    if (index >= 0)
        RemoveLists(index + 1);   // the first list receives their entries
    options_.Put(file_, index, "LIST", EditListInfo(oldLists, tags, edited, options_.Names));
}

int64_t WaveTagChunks::FindList(int64_t from) const
{
    NTag ignored;
    for (int64_t index = from; index < std::ssize(file_.Chunks); ++index)
        if (IsList(file_.Chunks[index], ignored))
            return index;
    return -1;
}

void WaveTagChunks::RemoveLists(int64_t from)
{
    for (int64_t index; (index = FindList(from)) >= 0;)
        file_.Remove(index, options_.Padding);
}

// The order matters: the chunks at the end of the file are removed first, since they leave no filler.
void WaveTagChunks::Remove()
{
    id3_.Remove(options_.Padding);
    RemoveLists();
    for (int64_t index; (index = file_.IndexOf("bext")) >= 0;)
        file_.Remove(index);
}
