// The decoders that these tests need.

#include "engine/module_tables.h"
#include "formats/flac/decoder.h"
#include "formats/wave/decoder.h"

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = {
        {Decoder<clDecoder_FLAC>(L"FLAC"), Decoder<clDecoder_Wave>(L"Wave")}, {}, {}, {}};
    return tables;
}
