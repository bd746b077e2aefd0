#pragma once

#include "ui/pages/tables/field.h"

// The pages that consist of tables. They are created on every call, since titles depend on the units in the
// settings. If the audio format is known, only its bit rates are offered.
std::vector<PageTable> encoderTables(uint32_t knownSampleRate = 0, uint32_t knownChannels = 0);
std::vector<PageTable> effectTables();

// Returns the options with which to run an encoder: the stored ones, or the defaults of its page if there are
// none.
XStr completeEncoderOptions(const XStr &encoder, const XStr &stored = {});
