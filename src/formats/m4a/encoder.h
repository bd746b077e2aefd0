/*
 * Declares the encoder, whose state lives from Begin to End.
 */
#pragma once

#include "audio/audio_rebuffer.h"
#include "core/md5.h"
#include "engine/bases/encoder.h"
#include "formats/framecodec/frame_codec.h"
#include "tags/mp4/m4a_writer.h"

#include <optional>

// Writes Apple Lossless files.
class clEncoder_ALAC : public clEncoder
{
protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    XStr ComponentVersion() const override;

private:
    bool FailWriting();
    bool Verify();

    XFile file_;
    // Empty until Begin has opened the file, which is how End recognizes an early failure. It
    // writes through file_ and must be finished before that is closed.
    std::optional<M4AWriter> writer_;
    std::unique_ptr<FrameEncoder> codec_;
    XAudioRebuffer rebuffer_;
    // Reused for each packet, so it holds just the latest one.
    XMem packet_;
    MD5Context md5_;   // of the encoded audio, for Verify
};
