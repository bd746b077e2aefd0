#pragma once

#include "core/files/paths.h"
#include "net/media_file.h"

#include <memory>

#include <wavpack/wavpack.h>

struct CloseWavPack {
    void operator()(WavpackContext *context) const { WavpackCloseFile(context); }
};
using WavPackContext = std::unique_ptr<WavpackContext, CloseWavPack>;

// Opens a file with its correction file, if that is open. Both must outlive the context. The flags are those
// of the library. On failure, returns null and sets the error message.
WavPackContext OpenWavPack(XMediaFile &input, XMediaFile &correction, int flags, XStr &error);

// Returns the offset after any blocks without audio that begin here. Files end with such blocks, which hold
// the MD5 sum and the RIFF trailer.
int64_t SkipBlocksWithoutAudio(XMediaFile &input, int64_t offset);

// Counts the frames of all blocks. Some files state too few.
int64_t CountFrames(XMediaFile &input);

// Checks the first block with audio. The library does not report damaged or missing blocks at the start of a
// file.
enum class WavPackStart { Intact, Damaged, Missing };
WavPackStart CheckStart(XMediaFile &input);
