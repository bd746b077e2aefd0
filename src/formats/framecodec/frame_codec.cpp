#include "formats/framecodec/frame_codec.h"

#include "core/process/executable.h"
#include "formats/framecodec/module/entries.h"

#include <stdexcept>

#include <dlfcn.h>

extern "C" {
#include <libavcodec/version.h>
}

static void *Require(void *found)
{
    if (!found)
        throw std::runtime_error(std::string("The codec module can't be used: ") + dlerror());
    return found;
}

// The functions of the module, which stays open once it was needed.
template <class Function>
static Function *FindEntry(const char *name)
{
    static void *const module = Require(
        dlopen(PathToOS(GetExecutableFolder() + L"vellumsong-framecodec.so").c_str(), RTLD_NOW | RTLD_LOCAL));
    return reinterpret_cast<Function *>(Require(dlsym(module, name)));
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
