#pragma once

#include "formats/chunks/chunk_layout.h"

// RIFF, and RF64 past 4 GiB.
constexpr ChunkLayout WaveLayout = {
    .Name = L"RIFF",
    .Form = "RIFF",
    .FormType = "WAVE",
    .FormatChunk = "fmt ",
    .SoundChunk = "data",
    .LargeForm = "RF64",
    .LargeSizesChunk = "ds64",
    .TooLarge = L"Error 4GB wave limit reached, consider enabling RIFF64 support. The option is under "
                L"Advanced Settings > Codecs.",
};
