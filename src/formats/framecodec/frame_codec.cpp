#include "formats/framecodec/frame_codec.h"

#include "core/executable.h"
#include "formats/framecodec/module/entries.h"

#include <stdexcept>

#include <dlfcn.h>

extern "C" {
#include <libavcodec/version.h>
}

// The functions of the module, which stays open once it was needed.
template <class Function>
static Function *FindEntry(const char *name)
{
    static void *const module =
        dlopen(PathToOS(GetExecutableFolder() + L"vellumsong-framecodec.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    void *const entry = module ? dlsym(module, name) : nullptr;
    if (!entry)
        throw std::runtime_error(std::string("The codec module can't be used: ") + dlerror());
    return reinterpret_cast<Function *>(entry);
}

std::string FrameCodecVersion()
{
    return "libavcodec " AV_STRINGIFY(LIBAVCODEC_VERSION);
}

std::unique_ptr<FrameDecoder> OpenFrameDecoder(FrameCodec codec, const XMem &configuration,
                                               const FrameFormat &format)
{
    return std::unique_ptr<FrameDecoder>(
        FindEntry<decltype(MakeFrameDecoder)>("MakeFrameDecoder")(codec, configuration, format));
}

std::unique_ptr<FrameEncoder> OpenFrameEncoder(const FrameFormat &format)
{
    return std::unique_ptr<FrameEncoder>(FindEntry<decltype(MakeFrameEncoder)>("MakeFrameEncoder")(format));
}
