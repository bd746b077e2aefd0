#include "effects/bases/rendered_audio.h"

#include "audio/channel_mixer.h"
#include "audio/sample_view.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/threads/abort.h"

#include <algorithm>
#include <stdexcept>

RenderedAudio::RenderedAudio(const XStr &path, const XWaveFormat &format, const XEvent &quit,
                             ProgressCallback showProgress)
    : path_(path), format_(format), quit_(quit), showProgress_(std::move(showProgress))
{
    Open();
}

void RenderedAudio::Open()
{
    if (!FrameBytes() ||
        !file_.Open(path_, XFile::Access::ReadWrite, XFile::Disposition::OpenExisting, XFile::Locking::None))
        Throw(L"Error opening DSP Rendered File: ");
    frames_ = file_.GetSize() / FrameBytes();
}

void RenderedAudio::Close()
{
    if (!file_.Close())
        Throw(L"Error writing to (disk full?): ");
}

void RenderedAudio::Throw(const wchar_t *message) const
{
    throw std::runtime_error((message + path_).ToUTF8());
}

void RenderedAudio::CheckCancelled() const
{
    KL::checkAbort();
    if (quit_.IsSet())
        throw KL::user_abort();
}

int64_t RenderedAudio::PieceFrames() const
{
    return std::max<int64_t>(format_->nSamplesPerSec, 1);
}

XAudioBlock &RenderedAudio::Read(int64_t first, int64_t count)
{
    CheckCancelled();
    const auto frames = static_cast<uint64_t>(std::max<int64_t>(std::min(count, frames_ - first), 0));
    if (!block_.SetFormatAndAllocateFrames(frames, format_))
        throw std::runtime_error("Error allocating buffer");
    block_.Used = static_cast<uint32_t>(frames * block_.FrameBytes());
    if (frames && !file_.ReadAt(first * FrameBytes(), block_.Data(), block_.Used))
        Throw(L"Error reading from: ");
    return block_;
}

std::vector<double> &RenderedAudio::ReadSamples(int64_t first, int64_t count)
{
    samples_.resize(Read(first, count).Frames() * Channels());
    XSampleView(block_).GetSamples(0, samples_.size(), samples_.data());
    return samples_;
}

void RenderedAudio::Write(int64_t first, const XAudioBlock &audio)
{
    CheckCancelled();
    if (!audio.Used)
        return;
    if (!file_.WriteAt(first * FrameBytes(), audio.Data(), audio.Used))
        Throw(L"Error writing to (disk full?): ");
    frames_ = std::max(frames_, first + audio.Used / FrameBytes());
}

void RenderedAudio::WriteSamples(int64_t first, std::span<const double> samples)
{
    if (!block_.SetFormatAndAllocateFrames(samples.size() / Channels(), format_))
        throw std::runtime_error("Error allocating buffer");
    block_.Used = static_cast<uint32_t>(format_.SamplesToBytes(samples.size()));
    hasClipped_ |= XSampleView(block_).SetSamples(0, samples.size(), samples.data());
    Write(first, block_);
}

void RenderedAudio::Copy(int64_t from, int64_t to, int64_t count)
{
    const bool backwards = to > from && to < from + count;
    for (int64_t done = 0; from != to && done < count; done += PieceFrames()) {
        const int64_t piece = std::min(PieceFrames(), count - done);
        const int64_t offset = backwards ? count - done - piece : done;
        Write(to + offset, Read(from + offset, piece));
    }
}

void RenderedAudio::Truncate(int64_t frames)
{
    if (!file_.SetSize(frames * FrameBytes()))
        Throw(L"Error writing to: ");
    frames_ = frames;
}

void RenderedAudio::ForEachPiece(int64_t frames, const std::function<void(int64_t, int64_t)> &visit)
{
    for (int64_t first = 0; first < frames; first += PieceFrames()) {
        visit(first, std::min(PieceFrames(), frames - first));
        if (showProgress_)
            showProgress_(static_cast<int>(first * 100 / frames));
    }
}

void RenderedAudio::Transform(const std::function<void(std::span<double>, int64_t)> &change)
{
    ForEachPiece(frames_, [&](int64_t first, int64_t count) {
        change(ReadSamples(first, count), first);
        WriteSamples(first, samples_);
    });
}

void RenderedAudio::Multiply(double factor)
{
    Transform([factor](std::span<double> samples, int64_t) {
        for (double &sample : samples)
            sample *= factor;
    });
}

void RenderedAudio::ConvertTo(const XWaveFormat &format)
{
    const XTempFileNoCreate path(path_ + L".tmp");
    if (!XFile().Create(path))
        Throw(L"Error writing to (disk full?): ");
    RenderedAudio converted(path, format, quit_);
    XWaveFormat exact = format_;
    exact.SetFormatTag(FormatTag::Float);
    exact.SetBitsPerSample(64);
    XAudioChannelMixer mixer;
    ForEachPiece(frames_, [&](int64_t first, int64_t count) {
        const std::vector<double> &samples = ReadSamples(first, count);
        const auto bytes = static_cast<uint32_t>(samples.size() * sizeof(double));
        if (!mixer.Mix({samples.data(), bytes, exact, true}, format->nChannels))
            throw std::runtime_error("Error converting channels");
        const XAudioBlock &mixed = mixer.OutputBlock();
        converted.WriteSamples(first, {reinterpret_cast<const double *>(mixed.Data()),
                                       size_t{mixed.Frames()} * format->nChannels});
    });
    converted.Close();
    hasClipped_ |= converted.hasClipped_;
    if (!ReplaceWith(path, format))
        Throw(L"Error writing to (disk full?): ");
}

bool RenderedAudio::ReplaceWith(const XStr &path, const XWaveFormat &format)
{
    Close();
    if (!RenameFile(path, path_))
        return false;
    format_ = format;
    Open();
    return true;
}
