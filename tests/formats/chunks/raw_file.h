/*
 * Builds files from a list of chunks in memory, so that tests can state wrong, odd or rare
 * contents. MakeFormat and MakeNoise supply the usual format and audio chunks.
 */
#pragma once

#include "core/memory.h"

#include <string>
#include <utility>
#include <vector>

// Makes Wave and AIFF files byte by byte, for cases that no program writes.
using RawChunk = std::pair<std::string, XMem>;

// Higher bytes that do not fit are dropped. 0x1234 in two bytes gives 12 34 if big-endian, else 34
// 12.
inline void AppendNumber(XMem &bytes, uint64_t number, int size, bool bigEndian)
{
    for (int i = 0; i < size; ++i)
        bytes.push_back(static_cast<uint8_t>(number >> 8 * (bigEndian ? size - 1 - i : i)));
}

inline XMem MakeRawFile(const std::string &type, const std::vector<RawChunk> &chunks)
{
    // Any other type, such as AIFC, also gets FORM and big-endian sizes.
    const bool isAIFF = type != "WAVE";
    XMem body(type.begin(), type.end());
    for (const auto &[id, contents] : chunks) {
        body.insert(body.end(), id.begin(), id.end());
        AppendNumber(body, contents.size(), 4, isAIFF);
        body.insert(body.end(), contents.begin(), contents.end());
        // Pads to an even length. The size written above does not count this byte.
        body.resize((body.size() + 1) / 2 * 2);
    }
    const std::string form = isAIFF ? "FORM" : "RIFF";
    XMem file(form.begin(), form.end());
    AppendNumber(file, body.size(), 4, isAIFF);
    file.insert(file.end(), body.begin(), body.end());
    return file;
}

// The format record of integer samples.
inline RawChunk MakeFormat(int channels, int rate, int bits, int frameBytes)
{
    XMem record;
    // The leading 1 means integer PCM.
    for (const auto &[number, size] :
         {std::pair(1, 2), {channels, 2}, {rate, 4}, {rate * frameBytes, 4}, {frameBytes, 2}, {bits, 2}})
        AppendNumber(record, number, size, false);
    return {"fmt ", record};
}

// The same seed gives the same bytes, and a shorter result is the beginning of a longer one.
inline XMem MakeNoise(size_t size, uint32_t seed = 1)
{
    XMem noise(size);
    for (uint8_t &byte : noise)
        byte = static_cast<uint8_t>((seed = seed * 1664525 + 1013904223) >> 24);
    return noise;
}
