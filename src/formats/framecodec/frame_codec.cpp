/*
 * Passes requests for decoders and encoders to functions looked up by name in a separate module,
 * and takes ownership of the objects that they return.
 */
#include "formats/framecodec/frame_codec.h"

#include "core/process/loaded_module.h"
#include "formats/framecodec/module/entries.h"

extern "C" {
#include <libavcodec/version.h>
}

template <class Function>
static Function *FindEntry(const char *name)
{
    return LoadedModule("vellumsong-framecodec.so", "codec").Find<Function>(name);
}

std::string FrameCodecVersion()
{
    // Put together from the headers at build time, so this doesn't load the module.
    return "libavcodec " AV_STRINGIFY(LIBAVCODEC_VERSION);
}

std::unique_ptr<FrameDecoder> OpenFrameDecoder(FrameCodec codec, const XMem &configuration,
                                               const FrameFormat &format)
{
    // The type comes from the declaration in entries.h, but the name is a string, so both must
    // change together.
    return std::unique_ptr<FrameDecoder>(
        FindEntry<decltype(MakeFrameDecoder)>("MakeFrameDecoder")(codec, configuration, format));
}

std::unique_ptr<FrameEncoder> OpenFrameEncoder(const FrameFormat &format)
{
    return std::unique_ptr<FrameEncoder>(FindEntry<decltype(MakeFrameEncoder)>("MakeFrameEncoder")(format));
}
