#pragma once

#include "formats/chunks/id3_chunks.h"
#include "formats/wave/list_options.h"

// The tags of a Wave file. Three kinds of chunks hold them: ID3, whose values win, LIST and bext.
class WaveTagChunks
{
public:
    WaveTagChunks(ChunkFile &file, const ID3v2OptionOverrides &overrides);

    // Names the kinds found: "LIST & ID3". False when there is an ID3 tag that is not understood.
    bool Read(NTag &tags, XStr &kinds) const;
    bool Holds(const Chunk &chunk) const;

    // Takes the named fields out and puts the tags in, where the settings want them.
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
