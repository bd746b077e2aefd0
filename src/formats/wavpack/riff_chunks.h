#pragma once

#include "audio/wave_format.h"
#include "tags/tag.h"

#include <span>

// WavPack files store the chunks of the WAV file that they were made from. In a tag container, these are the
// elements "_riff_1", "_riff_2" and so on, each with the name and the contents of a chunk. "fmt " and "data"
// have no contents there; they mark the positions.

struct RiffChunks {
    NTag Elements;
    XStr Summary;         // names and sizes, to be shown
    XWaveFormat Format;   // empty if there is no "fmt " chunk
    bool IsTruncated = false;

    // The header is what precedes the audio in the WAV file, the trailer what follows it.
    void Read(std::span<const uint8_t> header, std::span<const uint8_t> trailer, int numberStyle);

private:
    void ReadChunks(std::span<const uint8_t> bytes, bool isTrailer, int numberStyle);
    void Add(std::span<const uint8_t> name, std::span<const uint8_t> contents);

    int number_ = 0;
};

// Make the header and the trailer for a new file. SetRiffSizes adds the sizes, which are known only at the
// end.
XMem MakeRiffHeader(const NTag &tags, const XWaveFormat &format);
XMem MakeRiffTrailer(const NTag &tags);
void SetRiffSizes(std::span<uint8_t> header, uint64_t audioBytes, uint64_t trailerBytes);
