#pragma once

#include "ui/pages/tables/field.h"

// The tables of the encoders, a file for each function.
// The windows around these pages have the mnemonics C, E, F, H, N, O, P, R and T.

std::vector<PageTable> losslessEncoderTables();
PageTable mp3Table();
std::vector<PageTable> oggEncoderTables();
std::vector<PageTable> aacEncoderTables(uint32_t knownSampleRate, uint32_t knownChannels);
std::vector<PageTable> taskTables();
