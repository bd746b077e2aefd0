#pragma once

#include "formats/chunks/chunk_layout.h"

// AIFF and AIFC.
constexpr ChunkLayout AIFFLayout = {
    .Name = L"AIFF",
    .UnknownForm = L"Error first chunk unknown: %s",
    .ChunkOutOfFile = L"Error: AIFF %s chunk is out of file.",
    .ID3OutOfFile = L"Info: AIFF ID3 chunk is out of file.",
    .AudioBeforeFormat = L"Error wave file has no COMM format chunk.",
    .Form = "FORM",
    .FormType = "AIFF",
    .OtherFormType = "AIFC",
    .FormatChunk = "COMM",
    .SoundChunk = "SSND",
    .AudioPrefix = 8,   // an offset and a block size
    .TooLarge = L"Error 4GB AIFF limit reached.",
    .BigEndian = true,
};
