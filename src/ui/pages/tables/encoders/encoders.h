#pragma once

#include "ui/pages/tables/field.h"

// The tables of the encoders. Each function has its own file. Don't use the mnemonics C, E, F, H, N, O, P, R
// and T: the windows that contain these pages use them.

std::vector<PageTable> losslessEncoderTables();
PageTable mp3Table();
std::vector<PageTable> oggEncoderTables();
std::vector<PageTable> aacEncoderTables(uint32_t knownSampleRate, uint32_t knownChannels);
std::vector<PageTable> taskTables();
