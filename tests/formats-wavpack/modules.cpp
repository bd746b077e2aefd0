/*
 * Gives the program its module tables: WavPack and Wave, each as decoder and encoder under the
 * same name, with the last two tables empty. The tables are static, so the returned reference
 * stays valid.
 */
#include "engine/decoder.h"
#include "engine/encoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"
#include "formats/wavpack/decoder.h"
#include "formats/wavpack/encoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {
        Decoder<clDecoder_WavPack>(L"WavPack"),
        Decoder<clDecoder_Wave>(L"Wave"),
    };
    static constexpr STEncoderModule encoders[] = {
        Encoder<clEncoder_WavPack>(L"WavPack"),
        Encoder<clEncoder_Wave>(L"Wave"),
    };
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
