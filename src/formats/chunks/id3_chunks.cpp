#include "formats/chunks/id3_chunks.h"

ID3Chunks::ID3Chunks(ChunkFile &file, std::string_view name, const ID3v2OptionOverrides &overrides)
    : file_(file), name_(name)
{
    overrides.Apply(handler_);
    handler_.SetOption(L"ID3v2EncodeUni");
    handler_.Alignment = 2;
}

// No bytes when the chunk is too short for what its tag claims.
bool ID3Chunks::ReadBytes(const Chunk &chunk, XMem &bytes) const
{
    if (!file_.Read(chunk, bytes))
        return false;
    if (id3parser::tagSize(bytes) > bytes.size())
        bytes.clear();
    return true;
}

void ID3Chunks::Read(NTag &tags) const
{
    for (const Chunk &chunk : file_.Chunks) {
        XMem bytes;
        if (!file_.Is(chunk, name_) || !ReadBytes(chunk, bytes))
            continue;
        NTag fields;
        handler_.ReadFrom(bytes, fields, false);
        tags.MergeMoveFrom(fields, false);
    }
}

bool ID3Chunks::Change(const NTag &tags, const XStrList &removed, const ChunkPadding &padding)
{
    if (!Exist() && !tags.Tags.empty())
        file_.Chunks.push_back(file_.Make(name_, {}));
    const int64_t first = file_.IndexOf(name_);
    for (int64_t index = std::ssize(file_.Chunks); index-- > 0;) {
        XMem bytes;
        if (!file_.Is(file_.Chunks[index], name_))
            continue;
        if (!ReadBytes(file_.Chunks[index], bytes) || !handler_.RemoveFieldsFrom(bytes, removed) ||
            (index == first && !tags.Tags.empty() && !handler_.MergeInto(bytes, tags)))
            return false;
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
