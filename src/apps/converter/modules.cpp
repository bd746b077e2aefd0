/*
 * Builds the converter's module tables by extending the shared ones with further decoders. They
 * are appended, so a shared decoder that lists the same file ending takes precedence.
 */
#include "apps/shared/modules.h"

#include "formats/caf/decoder.h"
#include "formats/concatenate/decoder.h"
#include "formats/external/decoder.h"
#include "formats/speex/decoder.h"

// The converter reads some formats that the ripper does not need.
const ModuleTables &BuiltInModules()
{
    // Built at the first call and kept until the program ends, so callers may hold the reference.
    static const ModuleTables tables = [] {
        ModuleTables modules = SharedModules();
        modules.Decoders.push_back(Decoder<clDecoder_CAF>(L"CAF"));
        modules.Decoders.push_back(Decoder<clDecoder_Speex>(L"Speex"));
        modules.Decoders.push_back(Decoder<clDecoder_FFmpeg>(L"FFmpeg"));
        modules.Decoders.push_back(Decoder<clDecoder_Concat>(L"Concat"));
        return modules;
    }();
    return tables;
}
