/*
 * Reads, changes and removes the ID3v2 tags in chunks of one name. Changes go into the chunk list
 * of the ChunkFile and reach the file only when that is saved. Reading and changing both pass
 * through ReadBytes, so that the handler gets either a complete tag or no bytes.
 */
#include "formats/chunks/id3_chunks.h"

#include <algorithm>

// Only a reference to the file and a view of the name are kept, so both must outlive this object.
ID3Chunks::ID3Chunks(ChunkFile &file, std::string_view name, const ID3v2OptionOverrides &overrides)
    : file_(file), name_(name)
{
    overrides.Apply(handler_);
    handler_.SetOption(L"ID3v2EncodeUni");
    handler_.Alignment = 2;
}

// Returns false unless the chunk holds a complete tag. If it is empty or contains only zeros, returns no
// bytes.
bool ID3Chunks::ReadBytes(const Chunk &chunk, XMem &bytes) const
{
    if (!file_.Read(chunk, bytes))
        return false;
    if (std::ranges::none_of(bytes, std::identity()))
        bytes.clear();
    const size_t size = id3parser::tagSize(bytes);
    return bytes.empty() || (size != 0 && size <= bytes.size());
}

bool ID3Chunks::Read(NTag &tags) const
{
    bool isReadable = true;
    for (const Chunk &chunk : file_.Chunks) {
        XMem bytes;
        NTag fields;
        if (file_.Is(chunk, name_) && !(ReadBytes(chunk, bytes) && handler_.ReadFrom(bytes, fields, false)))
            isReadable = false;
        tags.MergeMoveFrom(fields, false);
    }
    return isReadable;
}

bool ID3Chunks::Change(const NTag &tags, const XStrList &removed, const ChunkPadding &padding)
{
    if (!Exist() && !tags.Tags.empty())
        file_.Chunks.push_back(file_.Make(name_, {}));
    const int64_t first = file_.IndexOf(name_);
    // Goes backwards, since removing a chunk can shift the ones after it. Only the first chunk
    // gets the tags; the others just lose the removed fields.
    for (int64_t index = std::ssize(file_.Chunks); index-- > 0;) {
        XMem bytes;
        if (!file_.Is(file_.Chunks[index], name_))
            continue;
        // Later chunks may already be changed in memory when a damaged tag stops the loop.
        if (!ReadBytes(file_.Chunks[index], bytes))
            return false;
        handler_.ChangeIn(bytes, index == first ? tags : NTag(), removed);
        if (bytes.empty())
            file_.Remove(index, padding);
        else
            file_.Replace(index, file_.Make(name_, std::move(bytes)));
    }
    return true;
}

void ID3Chunks::Remove(const ChunkPadding &padding)
{
    for (int64_t index; (index = file_.IndexOf(name_)) >= 0;)
        file_.Remove(index, padding);
}
