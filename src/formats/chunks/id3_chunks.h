#pragma once

#include "formats/chunks/chunk_file.h"
#include "tags/id3/id3v2.h"

// The ID3v2 tags of a chunk file, each in a chunk of its own. There should be one; of several the first wins.
class ID3Chunks
{
public:
    // The name is that of a new chunk.
    ID3Chunks(ChunkFile &file, std::string_view name, const ID3v2OptionOverrides &overrides);

    bool Exist() const { return file_.Find(name_) != nullptr; }
    bool Read(NTag &tags) const;   // false: there is a tag that is not understood
    // Takes the named fields out and puts the tags in. A chunk whose tag has nothing left goes.
    bool Change(const NTag &tags, const XStrList &removed, const ChunkPadding &padding = {});
    void Remove(const ChunkPadding &padding = {});

private:
    bool ReadBytes(const Chunk &chunk, XMem &bytes) const;

    ChunkFile &file_;
    std::string_view name_;
    TagID3v2 handler_;
};
