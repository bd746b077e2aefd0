#pragma once

#include "tags/tag.h"

// Returns what a chunk of a Wave or AIFF file holds, by a name that fits after "the output lacks these
// contents". Returns null for audio, and for what nobody misses.
const wchar_t *NameChunkContents(std::string_view id, std::string_view contents);

// Names the contents of a Wave or AIFF file by its parts before and after the samples, which some lossless
// formats store.
XStrList ListContentsAround(std::string_view start, std::string_view end);

// Names the contents of the chunks that the decoders of Wave, Wave64 and WavPack files pass on in the tags,
// as the elements "_riff_1", "_riff_2" and so on. Only the encoders for these formats write them.
XStrList ListCarriedContents(const NTag &tags);
bool HasCarriedChunks(const NTag &tags);
