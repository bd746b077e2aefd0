#pragma once

#include "audio/wave_format.h"
#include "core/process/helper_program.h"
#include "formats/external/address_relay.h"
#include "formats/external/diagnostics.h"

// Runs ffmpeg, which decodes a file or an address to a Wave64 stream on a pipe. Failures are exceptions:
// KL::user_abort when the user has cancelled, KL::invalid_input when ffmpeg wrote no valid Wave64 stream, and
// std::runtime_error.
class FFmpegProcess
{
public:
    struct Setup {
        XStr Source;
        int64_t End = 0;   // offset in the file after which ffmpeg reads nothing; 0: the end of the file
        double StartSeconds = 0;
        int64_t LengthWithPausesMs = 0;   // if not 0, silence replaces frames that ffmpeg can't decode
        XStr SampleCodec;                 // empty: 16 bits
        int QuitDescriptor = -1;
        // Prevents ffmpeg from decoding far ahead, so that it reports damage only near the audio that is
        // read. That is slower.
        bool LimitsReadAhead = false;
    };

    explicit FFmpegProcess(const Setup &setup);   // waits until the audio begins
    ~FFmpegProcess() { program_.Kill(); }

    const XWaveFormat &Format() const { return format_; }
    const ffmpegInputParser &Diagnostics() const { return diagnostics_; }
    void ForgetComplaints() { diagnostics_.forgetComplaints(); }

    // Returns fewer bytes only at the end of the audio. Throws when ffmpeg has failed.
    size_t Read(uint8_t *buffer, size_t count);
    uint64_t FramesRead() const { return bytesRead_ / format_->nBlockAlign; }

private:
    void ReadHeader();
    XMem ReadHeaderBytes(size_t count);
    void ParseDiagnostics();
    void Finish();
    std::string TransferFailure() const;
    [[noreturn]] void ThrowFailure() const;

    std::optional<AddressRelay> relay_;   // used if the source is an address
    HelperProgram program_;
    ffmpegInputParser diagnostics_;
    XWaveFormat format_;
    uint64_t remainingBytes_ = 0;   // of the data chunk
    uint64_t bytesRead_ = 0;
};
