#pragma once

#include "audio/audio_block.h"
#include "core/files/file.h"
#include "core/threads/events.h"
#include "engine/effect_context.h"

#include <functional>
#include <span>

// A file of interleaved samples without a header, read and written by frames. Failures throw
// std::runtime_error with a message for the user; cancelling the run throws KL::user_abort.
class RenderedAudio
{
public:
    RenderedAudio(const XStr &path, const XWaveFormat &format, const XEvent &quit,
                  ProgressCallback showProgress = {});

    const XStr &Path() const { return path_; }
    const XWaveFormat &Format() const { return format_; }
    size_t Channels() const { return format_->nChannels; }
    int64_t Frames() const { return frames_; }
    int64_t FramesIn(int64_t milliseconds) const { return format_.MSToBytes(milliseconds) / FrameBytes(); }
    int64_t PieceFrames() const;   // how many to process at once: one second
    const XEvent &QuitEvent() const { return quit_; }
    bool HasClipped() const { return hasClipped_; }   // samples beyond full scale were cut off

    // Return fewer frames at the end of the file. The result is valid until the next call of a function that
    // reads or writes samples.
    XAudioBlock &Read(int64_t first, int64_t count);
    std::vector<double> &ReadSamples(int64_t first, int64_t count);
    // Extend the file if necessary.
    void Write(int64_t first, const XAudioBlock &audio);
    void WriteSamples(int64_t first, std::span<const double> samples);
    // The two ranges may overlap.
    void Copy(int64_t from, int64_t to, int64_t count);
    void Truncate(int64_t frames);

    // Calls the function for each piece of the first frames of the file, and shows the progress.
    void ForEachPiece(int64_t frames, const std::function<void(int64_t first, int64_t count)> &visit);
    // Lets the function change all samples, piece by piece.
    void Transform(const std::function<void(std::span<double> samples, int64_t firstFrame)> &change);
    void Multiply(double factor);

    // Mixes the audio to the number of channels of this format, and converts the samples to its type.
    void ConvertTo(const XWaveFormat &format);
    // Replaces this file with another one.
    [[nodiscard]] bool ReplaceWith(const XStr &path, const XWaveFormat &format);
    void Close();

private:
    void Open();
    void CheckCancelled() const;
    int64_t FrameBytes() const { return format_->nBlockAlign; }
    [[noreturn]] void Throw(const wchar_t *message) const;

    XStr path_;
    XWaveFormat format_;
    const XEvent &quit_;
    ProgressCallback showProgress_;
    XFile file_;
    int64_t frames_ = 0;
    bool hasClipped_ = false;
    XAudioBlock block_;
    std::vector<double> samples_;
};
