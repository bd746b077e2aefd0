/*
 * Gives the program its module tables. M4A has one decoder entry, while its encoder entry is named
 * after the codec, Apple Lossless; Wave is there in both directions.
 */
#include "formats/m4a/decoder.h"
#include "formats/m4a/encoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {Decoder<clDecoder_M4A>(L"M4A"),
                                                   Decoder<clDecoder_Wave>(L"Wave")};
    static constexpr STEncoderModule encoders[] = {Encoder<clEncoder_ALAC>(L"Apple Lossless"),
                                                   Encoder<clEncoder_Wave>(L"Wave")};
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
