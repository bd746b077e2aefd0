#pragma once

#include "formats/chunks/id3_chunks.h"
#include "formats/wave/list_options.h"

// The tags of a Wave file, which are in ID3, LIST and bext chunks. Values of the ID3 chunk take precedence.
class WaveTagChunks
{
public:
    WaveTagChunks(ChunkFile &file, const ID3v2OptionOverrides &overrides);

    // Sets "kinds" to those that the file has, such as "LIST & ID3". Returns false when an ID3 tag can't be
    // read.
    bool Read(NTag &tags, XStr &kinds) const;
    bool HasDamagedList() const;
    bool Holds(const Chunk &chunk) const;

    // Removes the named fields, then writes those of the tags to the kinds of chunks that the settings
    // choose.
    bool Change(NTag tags, XStrList removed);
    void Remove();

private:
    bool IsList(const Chunk &chunk, NTag &tags) const;
    int64_t FindList(int64_t from = 0) const;
    void RemoveLists(int64_t from = 0);
    bool ChangeBext(const NTag &tags);
    void ChangeList(const NTag &tags, const XStrList &edited);

    ChunkFile &file_;
    ID3Chunks id3_;
    ListOptions options_;
};
