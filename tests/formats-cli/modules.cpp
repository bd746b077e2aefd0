/*
 * Gives the program its module tables: decoders for M4A and Wave, and the described, FDK and Apple
 * AAC encoders. There is no Wave encoder here, so a conversion to Wave by that name finds no
 * entry.
 */
#include "described_encoder.h"
#include "formats/cli/aac_encoders.h"
#include "formats/m4a/decoder.h"
#include "formats/wave/decoder.h"

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {Decoder<clDecoder_M4A>(L"M4A"),
                                                   Decoder<clDecoder_Wave>(L"Wave")};
    static constexpr STEncoderModule encoders[] = {Encoder<DescribedEncoder>(L"Described"),
                                                   Encoder<clEncoder_FDKAAC>(L"m4a FDK (AAC)"),
                                                   Encoder<clEncoder_AppleAAC>(L"Apple AAC")};
    static constexpr ModuleTables tables = {decoders, encoders, {}, {}};
    return tables;
}
