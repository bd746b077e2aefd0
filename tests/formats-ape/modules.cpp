/*
 * Gives the program its module tables: Monkey's Audio and Wave, each as decoder and encoder. Both
 * leave the last two tables empty, and the returned reference stays valid because the tables are
 * static.
 */
#include "formats/ape/decoder.h"
#include "formats/ape/encoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {
        Decoder<clDecoder_APE>(L"Monkey's Audio"),
        Decoder<clDecoder_Wave>(L"Wave"),
    };
    static constexpr STEncoderModule encoders[] = {
        Encoder<clEncoder_APE>(L"Monkey's Audio"),
        Encoder<clEncoder_Wave>(L"Wave"),
    };
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
