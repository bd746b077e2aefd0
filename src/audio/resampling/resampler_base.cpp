/*
 * Resamples by transforming overlapping windows, scaling their spectrum, and transforming back
 * with a different length. Process queues the input as interleaved doubles, converts as many
 * windows as are complete, and keeps the remaining frames for the next call. The signal is
 * extrapolated at both ends, because each window has a margin on either side that isn't output.
 * The counts of received and delivered frames determine where the output ends.
 */
#include "audio/resampling/resampler_base.h"

#include "audio/fft.h"
#include "audio/resampling/linear_prediction.h"
#include "core/text/options.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace
{

// The maximum for each window, of which two are in memory. Only the steepest filters for many channels would
// need more.
constexpr size_t MaxSamples = 1 << 25;

// Returns the next length from n that is fast to transform.
size_t RoundUpSmooth(size_t n)
{
    // Tries 4, 5, 6, 8, 10, 12, 16 and so on, which have no prime factors except 2, 3 and 5. For
    // 18 it returns 20.
    for (size_t step = 1;; step *= 2) {
        for (size_t factor : {4, 5, 6}) {
            if (factor * step >= n)
                return factor * step;
        }
    }
}

}   // namespace

bool XSRC_Base::Begin(const XWaveFormat &input, const XWaveFormat &output, std::wstring_view options)
{
    End();
    rates_ = {input->nSamplesPerSec, output->nSamplesPerSec};
    output_.Format = output;
    // Process makes the same comparison and passes the blocks through, so no filter or buffers are
    // needed here.
    if (rates_.In == rates_.Out)
        return true;
    if (!rates_.In || !rates_.Out || !input->nChannels || !XAudioBlock::CanConvertSampleType(input, 64, true))
        return false;
    const double reach = Design(rates_, XListElementValue(options).Value(L"srcquality"));
    if (reach == 0)
        return false;

    channels_ = input->nChannels;
    writer_.Reset(nullptr, output, options);
    const uint32_t divisor = std::gcd(rates_.In, rates_.Out);
    const size_t unitIn = rates_.In / divisor;   // the shortest duration with whole frames at both rates
    const size_t unitOut = rates_.Out / divisor;
    // The reach is in seconds, and a unit lasts 1 / divisor seconds. From 44100 to 48000 Hz the
    // divisor is 300, with units of 147 and 160 frames. A reach of 0.01 s gives a margin of 3
    // units and a window of 20, thus 2940 frames in and 3200 out.
    const auto margin = static_cast<size_t>(std::ceil(reach * divisor));
    const size_t window = RoundUpSmooth(6 * margin);   // two thirds of the window are output
    marginIn_ = margin * unitIn;
    marginOut_ = margin * unitOut;
    windowIn_ = window * unitIn;
    windowOut_ = window * unitOut;
    if (std::max(windowIn_, windowOut_) * channels_ > MaxSamples)
        return false;

    response_ = Response(windowIn_, windowOut_);
    // Bins above the Nyquist limit of the output can't be represented there, so their gains are
    // dropped.
    response_.resize(std::min(response_.size(), windowOut_ / 2 + 1));
    // Includes the scale of the transforms in the gains, which saves a separate pass for each
    // window.
    for (auto &gain : response_)
        gain /= static_cast<double>(windowIn_);
    // The same buffer serves both transforms, so it needs room for the longer one.
    bins_.resize((std::max(windowIn_, windowOut_) / 2 + 1) * channels_);
    window_.resize(windowOut_ * channels_);
    return true;
}

void XSRC_Base::End()
{
    output_.Reset();
    queue_.clear();
    started_ = false;
    received_ = delivered_ = 0;
}

bool XSRC_Base::Process(const XAudioBlock &block, bool last)
{
    if (rates_.In == rates_.Out) {
        output_.Assign(block, true);
        return true;
    }
    const size_t queued = queue_.size();
    const size_t samples = block.Frames() * channels_;
    queue_.resize(queued + samples);
    XSampleView(block).GetSamples(0, samples, queue_.data() + queued);
    received_ += block.Frames();
    // Waits for a full margin of frames, to give the prediction enough to work with. A shorter
    // stream has to do with what it has when it ends.
    if (!started_ && (received_ >= marginIn_ || last))
        ContinueBefore();

    const size_t windows = last ? ContinueAfter() : WindowsQueued();
    // Without a complete window the call succeeds with an empty output, instead of leaving the
    // previous one.
    output_.Used = 0;
    if (!windows)
        return true;
    if (!output_.AllocateFrames(windows * StepOut()))
        return false;
    for (size_t i = 0; i < windows; ++i)
        ConvertWindow(queue_.data() + i * StepIn() * channels_, i * StepOut());
    uint64_t frames = windows * StepOut();
    // The last windows contain more than the stream needs, so the output is cut to the exact
    // remaining length.
    if (last)
        frames = std::min(frames, OutputFrames(received_, rates_) - delivered_);
    output_.Used = static_cast<uint32_t>(frames * output_.FrameBytes());
    delivered_ += frames;
    // Removes only the steps, not the whole windows. The frames that stay are the beginning of the
    // next window.
    queue_.erase(queue_.begin(),
                 queue_.begin() + static_cast<std::ptrdiff_t>(windows * StepIn() * channels_));
    return true;
}

// For 1000 frames from 44100 to 48000 Hz, this is 96044100 / 88200, rounded down to 1088.
uint64_t XSRC_Base::OutputFrames(uint64_t inputFrames, Rates rates) const
{
    // Rounded to the nearest frame.
    return (2 * inputFrames * rates.Out + rates.In) / (2 * uint64_t{rates.In});
}

size_t XSRC_Base::WindowsQueued() const
{
    const size_t frames = queue_.size() / channels_;
    // The comparison must come first, as the unsigned subtraction would wrap around for a shorter
    // queue.
    return started_ && frames >= windowIn_ ? (frames - windowIn_) / StepIn() + 1 : 0;
}

// Extrapolates the signal before its start, because the first window needs frames for its margin.
void XSRC_Base::ContinueBefore()
{
    // Nothing has been removed from the queue yet, so it still begins with the first frame of the
    // stream.
    const size_t known = std::min(queue_.size() / channels_, marginIn_);
    const std::vector<double> before = LPCExtrapolateBackward(queue_.data(), known, channels_, marginIn_);
    queue_.insert(queue_.begin(), before.begin(), before.end());
    started_ = true;
}

// Extrapolates the signal after its end, and adds silence up to whole windows. Returns the number of
// remaining windows.
size_t XSRC_Base::ContinueAfter()
{
    const size_t known = static_cast<size_t>(std::min<uint64_t>(received_, marginIn_));
    const std::vector<double> after =
        LPCExtrapolateForward(queue_.data() + queue_.size() - known * channels_, known, channels_, marginIn_);
    queue_.insert(queue_.end(), after.begin(), after.end());
    const uint64_t missing = OutputFrames(received_, rates_) - delivered_;
    // Rounds up, so that a partial step at the end gets a window too. For an empty stream this is
    // 0.
    const size_t windows = (missing + StepOut() - 1) / StepOut();
    queue_.resize((windows * StepIn() + 2 * marginIn_) * channels_);
    return windows;
}

void XSRC_Base::ConvertWindow(const double *frames, size_t outputFrame)
{
    TransformToBins(frames, windowIn_, channels_, bins_.data());
    // If the filter passes frequencies above the input's Nyquist limit, the spectrum must be mirrored there.
    for (size_t bin = windowIn_ / 2 + 1; bin < response_.size(); ++bin) {
        // The spectrum of real samples is symmetric, so each missing bin is the conjugate of the
        // one mirrored at the limit.
        for (size_t channel = 0; channel < channels_; ++channel)
            bins_[bin * channels_ + channel] = std::conj(bins_[(windowIn_ - bin) * channels_ + channel]);
    }
    for (size_t bin = 0; bin < response_.size(); ++bin) {
        for (size_t channel = 0; channel < channels_; ++channel)
            bins_[bin * channels_ + channel] *= response_[bin];
    }
    // These bins still hold input frequencies or values of an earlier window, which would get into
    // the output.
    std::fill(bins_.begin() + static_cast<std::ptrdiff_t>(response_.size() * channels_), bins_.end(), 0.0);
    TransformFromBins(bins_.data(), windowOut_, channels_, window_.data());
    // Set again for each window, since Process may have allocated the output anew.
    writer_.SetData(output_.Data());
    // Skips the margin at the start and leaves out the one at the end. There the filter reaches
    // across the window's border, and the transform would wrap it around to the other side.
    writer_.SetSamples(outputFrame * channels_, StepOut() * channels_,
                       window_.data() + marginOut_ * channels_);
}
