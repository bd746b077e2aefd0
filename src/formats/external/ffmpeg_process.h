#pragma once

#include "audio/wave_format.h"
#include "core/process/helper_program.h"
#include "formats/external/address_relay.h"
#include "formats/external/diagnostics.h"

// One run of ffmpeg that turns a file or an address into a Wave64 stream on a pipe. Failures are exceptions:
// KL::user_abort when it was told to stop, KL::invalid_input when no Wave64 stream came.
class FFmpegProcess
{
public:
    struct Setup {
        XStr Source;
        double StartSeconds = 0;
        XStr SampleCodec;   // empty: 16 bits
        int QuitDescriptor = -1;
        // Decodes little more than is read, so that all damage it reports concerns the reader. That is
        // slower.
        bool StaysClose = false;
    };

    explicit FFmpegProcess(const Setup &setup);   // returns once the audio begins
    ~FFmpegProcess() { program_.Kill(); }

    const XWaveFormat &Format() const { return format_; }
    const ffmpegInputParser &Diagnostics() const { return diagnostics_; }
    void ForgetComplaints() { diagnostics_.forgetComplaints(); }

    // Fewer bytes only at the end of the audio, and only when the program has ended well.
    size_t Read(uint8_t *buffer, size_t count);
    uint64_t FramesRead() const { return bytesRead_ / format_->nBlockAlign; }

private:
    void ReadHeader();
    XMem ReadHeaderBytes(size_t count);
    void ParseDiagnostics();
    void Finish();
    std::string TransferFailure() const;
    [[noreturn]] void ThrowFailure() const;

    std::optional<AddressRelay> relay_;   // for an address
    HelperProgram program_;
    ffmpegInputParser diagnostics_;
    XWaveFormat format_;
    uint64_t bytesLeft_ = 0;   // of the data chunk
    uint64_t bytesRead_ = 0;
};
