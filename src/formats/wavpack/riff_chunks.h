#pragma once

#include "audio/wave_format.h"
#include "tags/tag.h"

#include <span>

// WavPack files keep what stood around the audio of the WAV file that they were made from. In the container
// these chunks are the elements "_riff_1", "_riff_2" and so on, each with the chunk's name and contents; of
// "fmt " and "data" with the name alone, for their place.

struct RiffChunks {
    NTag Elements;
    XStr Summary;         // names and sizes, for the user
    XWaveFormat Format;   // empty when there was none
    bool IsCut = false;

    // What stands before and behind the audio.
    void Read(std::span<const uint8_t> header, std::span<const uint8_t> trailer, int numberStyle);

private:
    void ReadChunks(std::span<const uint8_t> bytes, bool isTrailer, int numberStyle);
    void Add(std::span<const uint8_t> name, std::span<const uint8_t> contents);

    int number_ = 0;
};

// The same for a file to be written. The sizes in the header are known only at the end.
XMem MakeRiffHeader(const NTag &tags, const XWaveFormat &format);
XMem MakeRiffTrailer(const NTag &tags);
void SetRiffSizes(std::span<uint8_t> header, uint64_t audioBytes, uint64_t trailerBytes);
