#pragma once

#include "engine/module_lookup.h"
#include "engine/worker/rendered_file.h"
#include "engine/worker/worker_options.h"

// Reads the worker's audio in blocks: from the decoder, as raw samples from standard input, or from the file
// that EffectRendering has written.
class BlockSource
{
public:
    BlockSource(const WorkerOptions &options, const STNStdReport &report) : options_(options), report_(report)
    {
    }

    bool LoadDecoder();
    bool Open(STDecoderOpenRequest &request);
    // Returns a block without data if none has arrived yet, as with internet radio.
    bool NextBlock(STQxAudioBlock &block);
    // Fails if the samples of a file are DTS, which become noise when they change.
    void RefuseDTS() { refusesDTS_ = !options_.FromStandardInput; }
    bool HadAudio() const { return hadAudio_; }        // whether the source had any
    int64_t DecodedMs() const { return decodedMs_; }   // how much of the source was read
    // From now on, NextBlock reads this file.
    bool OpenRendered(const XStr &path, const XWaveFormat &format);
    bool Close(STQxEncoderFluid *conversion);
    // Returns whether this is the source, or one of the files that are joined.
    bool Reads(const XStr &path) const;

    clQxDecoder Decoder;

private:
    bool OpenStandardInput(STDecoderOpenRequest &request);
    bool NextFromStandardInput(STQxAudioBlock &block);
    bool NextRendered(STQxAudioBlock &block);
    void DescribeAudio(STQxAudioBlock &block) const;

    const WorkerOptions &options_;
    const STNStdReport &report_;
    XWaveFormat format_;   // of standard input or of the rendered file
    XMem buffer_;
    XMem incompleteFrame_;
    int64_t bytesRead_ = 0;
    int64_t decodedMs_ = 0;
    bool hadAudio_ = false;
    bool refusesDTS_ = false;
    RenderedFile rendered_;
};
