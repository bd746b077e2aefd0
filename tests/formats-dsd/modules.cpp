/*
 * Gives the program its module tables: DSD and Wave can be decoded, but Wave is the only encoder,
 * so DSD serves as a source only.
 */
#include "formats/dsd/decoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {
        Decoder<clDecoder_DSD>(L"DSD-sacd"),
        Decoder<clDecoder_Wave>(L"Wave"),
    };
    static constexpr STEncoderModule encoders[] = {Encoder<clEncoder_Wave>(L"Wave")};
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
