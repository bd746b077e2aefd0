#pragma once

#include "formats/chunks/chunk_file.h"
#include "tags/id3/id3v2.h"

// The ID3v2 tags of a file, each in its own chunk. Files should have one; if there are several, fields of
// earlier ones take precedence.
class ID3Chunks
{
public:
    // The name is used for new chunks.
    ID3Chunks(ChunkFile &file, std::string_view name, const ID3v2OptionOverrides &overrides);

    bool Exist() const { return file_.Find(name_) != nullptr; }
    bool Read(NTag &tags) const;   // returns false when a tag is damaged or of an unknown version
    // Removes the named fields, then writes those of the tags. A chunk whose tag becomes empty is removed.
    bool Change(const NTag &tags, const XStrList &removed, const ChunkPadding &padding = {});
    void Remove(const ChunkPadding &padding = {});

private:
    bool ReadBytes(const Chunk &chunk, XMem &bytes) const;

    ChunkFile &file_;
    std::string_view name_;
    TagID3v2 handler_;
};
