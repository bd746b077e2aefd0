#pragma once

#include "core/files/file.h"
#include "engine/bases/encoder.h"

#include <FLAC++/encoder.h>
#include <FLAC++/metadata.h>

#include <memory>

// Writes native FLAC files, with padding for the tags that the worker adds afterwards.
class clEncoder_FLAC : public clEncoder, private FLAC::Encoder::Stream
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
    void ConfigureEncoder();
    void AddMetadata(const STQxEncoderFluid &conversion);
    bool FailInit(FLAC__StreamEncoderInitStatus status);
    bool FailWriting();
    void ReplaceSeekTable();

    FLAC__StreamEncoderWriteStatus write_callback(const FLAC__byte *bytes, size_t count, uint32_t frames,
                                                  uint32_t number) override;
    FLAC__StreamEncoderSeekStatus seek_callback(FLAC__uint64 offset) override;
    FLAC__StreamEncoderTellStatus tell_callback(FLAC__uint64 *offset) override;

    XFile file_;
    XStr writeError_;
    std::vector<std::unique_ptr<FLAC::Metadata::Prototype>> metadata_;
    uint32_t encodedBits_ = 0;   // per sample
    std::vector<int32_t> samples_;
    uint64_t expectedFrames_ = 0;
    uint64_t encodedFrames_ = 0;
    // One seek point for every ten seconds. They replace the library's seek table if the file becomes longer
    // than expected.
    std::vector<FLAC__StreamMetadata_SeekPoint> seekPoints_;
    uint64_t audioBytes_ = 0;
};
