/*
 * Gives the program its module tables: MP3 and Wave in both directions. The decoder and encoder of
 * MP3 have different names, so a lookup must use the right one.
 */
#include "formats/mp3/decoder.h"
#include "formats/mp3/encoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {
        Decoder<clDecoder_MP3>(L"MP3-mpeg123"),
        Decoder<clDecoder_Wave>(L"Wave"),
    };
    static constexpr STEncoderModule encoders[] = {
        Encoder<clEncoder_LAME>(L"mp3 (Lame)"),
        Encoder<clEncoder_Wave>(L"Wave"),
    };
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
