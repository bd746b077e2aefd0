#pragma once

#include "core/files/paths.h"
#include "net/media_file.h"

#include <memory>

#include <wavpack/wavpack.h>

struct CloseWavPack {
    void operator()(WavpackContext *context) const { WavpackCloseFile(context); }
};
using WavPackContext = std::unique_ptr<WavpackContext, CloseWavPack>;

// Opens what the inputs hold; the correction need not be open. They stay the caller's, and must outlive the
// context. The flags are the library's. Without a context the text says why.
WavPackContext OpenWavPack(XMediaFile &input, XMediaFile &correction, int flags, XStr &error);

// The offset behind the blocks without audio that stand at this one: a file ends with its sum and trailer.
int64_t SkipBlocksWithoutAudio(XMediaFile &input, int64_t offset);

// The library passes over blocks at the start of a file that are damaged or missing, as if there had been
// none.
enum class WavPackStart { Whole, Damaged, Missing };
WavPackStart CheckStart(XMediaFile &input);

// The file that makes a lossy one lossless stands beside it.
inline XStr CorrectionPath(const XStr &path)
{
    return RemoveFileExtension(path) + L".wvc";
}
