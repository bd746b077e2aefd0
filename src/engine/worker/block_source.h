#pragma once

#include "core/files/file.h"
#include "engine/module_lookup.h"
#include "engine/worker/worker_options.h"

// Where the worker's audio comes from, block by block: the decoder, raw samples on standard input, or the
// file into which the effects that need the whole audio rendered it.
class BlockSource
{
public:
    BlockSource(const WorkerOptions &options, const STNStdReport &report) : options_(options), report_(report)
    {
    }

    bool LoadDecoder();
    bool Open(STDecoderOpenRequest &request);
    // A block without data says that the source has nothing yet.
    bool NextBlock(STQxAudioBlock &block);
    // From now on the audio comes from this file of bare samples. Its name is not needed any more.
    bool ReadRendered(const XStr &path, const XWaveFormat &format);
    bool Close(STQxEncoderFluid *fluid);

    clQxDecoder Decoder;

private:
    bool OpenStandardInput(STDecoderOpenRequest &request);
    bool NextFromStandardInput(STQxAudioBlock &block);
    bool NextRendered(STQxAudioBlock &block);
    void Describe(STQxAudioBlock &block);

    const WorkerOptions &options_;
    const STNStdReport &report_;
    XWaveFormat format_;   // of standard input, then of the rendered file
    XMem buffer_;
    XMem incompleteFrame_;
    int64_t bytesRead_ = 0;
    XFile rendered_;
    int64_t renderedBytes_ = 0;
};
