/*
 * Parses a WAV header and then delivers the samples as doubles, reading strictly forwards. The
 * constructor walks the chunks and stops right after the header of the data chunk, so that the
 * first Read begins with the first sample. bytesLeft_ carries the remaining length from there
 * through the calls of Read.
 */
#include "wave_input/wave_input.h"

#include "audio/limits.h"
#include "audio/sample_view.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <stdexcept>

// Means that the length is not known. As the largest value it never limits a read.
constexpr uint64_t Unknown = std::numeric_limits<uint64_t>::max();

struct ChunkHeader {
    char Id[4];
    uint32_t Size;

    bool Is(std::string_view id) const { return std::string_view(Id, 4) == id; }
};

WaveInput::WaveInput(std::FILE *file, Length length) : file_(file)
{
    ChunkHeader chunk;
    char form[4];
    ReadExactly(&chunk, sizeof chunk);
    ReadExactly(form, sizeof form);
    if (!(chunk.Is("RIFF") || chunk.Is("RF64")) || std::string_view(form, 4) != "WAVE")
        throw std::runtime_error("The input is no WAV file.");

    // Stays unknown without a ds64 chunk.
    uint64_t longSize = Unknown;
    for (ReadExactly(&chunk, sizeof chunk); !chunk.Is("data"); ReadExactly(&chunk, sizeof chunk)) {
        // Keeps at most 4096 bytes, so that a huge size in the header can't demand as much memory.
        XMem start(std::min<uint32_t>(chunk.Size, 4096));
        ReadExactly(start.data(), start.size());
        // Chunks are padded to an even length: of 5001 bytes, 4096 are kept and 905 + 1 skipped.
        Skip(chunk.Size - start.size() + chunk.Size % 2);
        if (chunk.Is("fmt "))
            format_.SetSized(start.data(), start.size());
        // The data length is the second 64-bit number in this chunk.
        if (chunk.Is("ds64") && start.size() >= 16)
            memcpy(&longSize, &start[8], sizeof longSize);
    }
    const bool hasSamples = format_.GetFormatTag() == FormatTag::PCM || format_.IsFloat();
    if (!hasSamples || !format_.IsSupportedSampleFormat() || format_->nChannels == 0 ||
        format_->nSamplesPerSec == 0)
        throw std::runtime_error("The input has no samples of a known kind.");
    if (const XStr problem = FindImplausibleFormat(format_); !problem.IsEmpty())
        throw std::runtime_error(problem.ToUTF8());
    // The largest 32-bit size refers to the ds64 chunk for the real length.
    const bool isKnown = chunk.Size != std::numeric_limits<uint32_t>::max();
    bytesLeft_ = length == Length::UntilEndOfInput ? Unknown : isKnown ? chunk.Size : longSize;
}

size_t WaveInput::Read(double *samples, size_t frames)
{
    const size_t frameBytes = format_->nBlockAlign;
    // With 1000 bytes left, a request for 512 frames of 4 bytes reads 1000 bytes, or 250 frames.
    buffer_.resize(std::min<uint64_t>(frames * frameBytes, bytesLeft_));
    const size_t bytes = fread(buffer_.data(), 1, buffer_.size(), file_);
    if (ferror(file_))
        throw std::runtime_error("The input can't be read.");
    // The marker must not be reduced, or it would turn into an ordinary length.
    if (bytesLeft_ != Unknown)
        bytesLeft_ -= bytes;
    // The division drops an incomplete frame at the end.
    const size_t count = bytes / frameBytes;
    double *const end = samples + count * format_->nChannels;
    XSampleView(buffer_.data(), format_).GetSamples(0, end - samples, samples);
    // Float samples can be NaN or infinite. Such a value would stay in the state of a recursive filter
    // forever.
    std::replace_if(
        samples, end, [](double sample) { return !std::isfinite(sample); }, 0);
    return count;
}

void WaveInput::ReadExactly(void *out, size_t bytes)
{
    if (fread(out, 1, bytes, file_) != bytes)
        throw std::runtime_error("The input ends before its sound begins.");
}

void WaveInput::Skip(uint64_t bytes)
{
    // Reads and discards the bytes, as a pipe can't seek.
    char piece[4096];
    for (; bytes > 0; bytes -= std::min(bytes, sizeof piece))
        ReadExactly(piece, std::min(bytes, sizeof piece));
}
