/*
 * Gives the program its module tables: Opus and Wave, each as decoder and encoder under the same
 * name in both tables, with the last two tables empty.
 */
#include "formats/opus/decoder.h"
#include "formats/opus/encoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {
        Decoder<clDecoder_Opus>(L"Opus"),
        Decoder<clDecoder_Wave>(L"Wave"),
    };
    static constexpr STEncoderModule encoders[] = {
        Encoder<clEncoder_Opus>(L"Opus"),
        Encoder<clEncoder_Wave>(L"Wave"),
    };
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
