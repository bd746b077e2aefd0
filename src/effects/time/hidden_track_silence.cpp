/*
 * Shortens long silences by looking at the end of each block. Process adds up silence across
 * blocks until it fills the window, then RemoveEnd cuts the current block and deletingSince_
 * switches the effect to deleting. From then on, blocks of pure silence are emptied, while the
 * first block with sound is kept whole and returns the effect to searching. Silence that was
 * passed on before the window was full stays in the output.
 */
#include "effects/time/hidden_track_silence.h"

#include "core/text/number_format.h"
#include "effects/bases/option_values.h"

bool clDSP_HiddenTrackSilence::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    constexpr int64_t marginMs = 10000;
    digital_ = options.Contains(L"digsilence");
    level_ = SilenceLevel(options);
    const int64_t window = IntegerOption(options, L"window");
    window_ = input_.MSToBytes(window < 1 ? 4000 : window);
    searchStart_ = input_.MSToBytes(marginMs);
    // A track of 15 seconds gets a start of 10 and an end of 5 seconds, so no position qualifies
    // and nothing is deleted.
    searchEnd_ = input_.MSToBytes(std::max<int64_t>(conversion.Info->Lengthmsec - marginMs, 0));
    silentBytes_ = 0;
    deletingSince_.Clear();
    hasCut_ = false;
    return true;
}

size_t clDSP_HiddenTrackSilence::CountSilentSamplesAtEnd(const std::vector<double> &samples) const
{
    const auto sound = std::find_if_not(samples.rbegin(), samples.rend(), [&](double sample) {
        return digital_ ? sample == samples.back() : std::abs(sample) <= level_;
    });
    return static_cast<size_t>(sound - samples.rbegin());
}

bool clDSP_HiddenTrackSilence::Process(STQxAudioBlock &block)
{
    const bool isDeleting = !deletingSince_.IsEmpty();
    if (!block.Length || (!isDeleting && (position_ < searchStart_ || position_ > searchEnd_)))
        return true;
    const std::vector<double> &samples = ReadSamples(block);
    // The count is in single samples and may begin within a frame, so it is aligned before the
    // comparison and the cut.
    const int64_t silent =
        input_.AlignBytes(static_cast<int64_t>(input_.SamplesToBytes(CountSilentSamplesAtEnd(samples))));
    const bool isAllSilent = silent == block.Length;
    if (isDeleting) {
        if (isAllSilent)
            RemoveEnd(block, samples, block.Length);
        else
            ReportDeleted(L"");
        return true;
    }
    silentBytes_ = isAllSilent ? silentBytes_ + silent : silent;
    if (silentBytes_ >= window_) {
        deletingSince_ = PositionText();
        silentBytes_ = 0;
        RemoveEnd(block, samples, std::min<int64_t>(window_, block.Length));
    }
    return true;
}

void clDSP_HiddenTrackSilence::RemoveEnd(STQxAudioBlock &block, std::span<const double> samples,
                                         int64_t bytes)
{
    block.Length -= static_cast<uint32_t>(bytes);
    // Length is already reduced here, so the span begins at the first removed sample. Once set,
    // the flag stays until the next Begin.
    hasCut_ =
        hasCut_ || (!digital_ && std::ranges::any_of(samples.subspan(input_.BytesToSamples(block.Length)),
                                                     [](double x) { return std::abs(x) > InaudibleLevel; }));
}

bool clDSP_HiddenTrackSilence::EndConversion(STQxEncoderFluid &)
{
    if (!deletingSince_.IsEmpty())
        ReportDeleted(L" (END)");
    return true;
}

XStr clDSP_HiddenTrackSilence::PositionText() const
{
    return FormatDuration(input_.BytesToMS(position_), 3);
}

void clDSP_HiddenTrackSilence::ReportDeleted(const wchar_t *suffix)
{
    StdReportInfo(L"Audio CD - Hidden Track Silence Removal: Deleting Silence From: " + deletingSince_ +
                      L" to " + PositionText() + suffix,
                  report_);
    deletingSince_.Clear();
}
