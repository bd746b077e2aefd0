#pragma once

#include "ui/pages/tables/field.h"

// The pages that are tables. They are made on every call: titles follow the units that the settings choose.
// The known format limits the bit rates on offer.
std::vector<PageTable> encoderTables(uint32_t knownSampleRate = 0, uint32_t knownChannels = 0);
std::vector<PageTable> effectTables();

// The options with which an encoder is run: the stored ones, or its page's defaults when there are none.
XStr completeEncoderOptions(const XStr &encoder, const XStr &stored = {});
