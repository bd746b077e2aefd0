#pragma once

#include "audio/wave_format.h"
#include "core/files/file.h"
#include "engine/module.h"

// Reads the temporary file of raw samples that EffectRendering has written.
class RenderedFile
{
public:
    // The file stays open, so that its name can be removed.
    bool Open(const XStr &path, const XWaveFormat &format);
    bool IsOpen() const { return file_.IsOpen(); }
    // Reads half a second of audio. Sets Data, Length, PositionMs and Last of the block.
    bool ReadBlock(STQxAudioBlock &block);

private:
    XFile file_;
    XWaveFormat format_;
    int64_t size_ = 0;
    int64_t position_ = 0;
    XMem buffer_;
};
