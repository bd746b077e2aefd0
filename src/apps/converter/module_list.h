#pragma once

#include "effects/resample.h"
#include "engine/module_tables.h"
#include "formats/flac/decoder.h"
#include "formats/flac/encoder.h"
#include "tasks/multi_encoder.h"
#include "tasks/test_conversion.h"

#include <array>

// Everything that the two programs can read, write and do, on one page. To add a module, add its folder and a
// line here. The order counts: a file goes to the first decoder that lists its ending.

// Those that both programs have come first.
constexpr STDecoderModule Decoders[] = {
    Decoder<clDecoder_FLAC>(L"FLAC"),
};
constexpr size_t SharedDecoders = std::size(Decoders);

constexpr STEncoderModule Encoders[] = {
    Encoder<clEncoder_FLAC>(L"FLAC"),
    Encoder<clEncoder_MultiEncoder>(L"[Multi Encoder]"),
    Encoder<clEncoder_TestConversion>(L"Test Conversion"),
};

constexpr std::array<STEncoderModule, 0> PseudoEncoders = {};

constexpr STDSPModule Effects[] = {
    Effect<clDSP_Resample>(L"Resample"),
};
