/*
 * Gives the program its module tables: Vorbis and Wave can be decoded and encoded, while FLAC and
 * Opus are there as decoders only. The FLAC and Opus entries therefore cannot be used as the
 * target of a conversion.
 */
#include "formats/flac/decoder.h"
#include "formats/opus/decoder.h"
#include "formats/vorbis/decoder.h"
#include "formats/vorbis/encoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {
        Decoder<clDecoder_FLAC>(L"FLAC"),
        Decoder<clDecoder_Vorbis>(L"Ogg Vorbis"),
        Decoder<clDecoder_Opus>(L"Opus"),
        Decoder<clDecoder_Wave>(L"Wave"),
    };
    static constexpr STEncoderModule encoders[] = {
        Encoder<clEncoder_Vorbis>(L"Ogg Vorbis"),
        Encoder<clEncoder_Wave>(L"Wave"),
    };
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
