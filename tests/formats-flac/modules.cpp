/*
 * Gives the program its module tables: FLAC and Wave, each as decoder and encoder, with the last
 * two tables empty. The tables are static constants, so callers can keep the returned reference.
 */
#include "engine/decoder.h"
#include "engine/encoder.h"
#include "formats/flac/decoder.h"
#include "formats/flac/encoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {
        Decoder<clDecoder_FLAC>(L"FLAC"),
        Decoder<clDecoder_Wave>(L"Wave"),
    };
    static constexpr STEncoderModule encoders[] = {
        Encoder<clEncoder_FLAC>(L"FLAC"),
        Encoder<clEncoder_Wave>(L"Wave"),
    };
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
