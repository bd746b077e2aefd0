/*
 * Looks for the first sample that is not silent and, if none came by the end, asks for the output
 * to be dropped. Begin resets the state, Process stops reading once hasSound_ is set, and
 * EndConversion keeps the output after an error or if no samples arrived.
 */
#include "effects/time/silence_track_deletion.h"

#include "effects/bases/option_values.h"

bool clDSP_SilenceTrackDeletion::Begin(STQxEncoderFluid &, const XListElementValue &options)
{
    digital_ = options.Contains(L"digsilence");
    level_ = SilenceLevel(options);
    firstFrame_.clear();
    hasSound_ = false;
    return true;
}

bool clDSP_SilenceTrackDeletion::Process(STQxAudioBlock &block)
{
    if (hasSound_)
        return true;
    const std::vector<double> &samples = ReadSamples(block);
    if (firstFrame_.empty() && !samples.empty())
        firstFrame_.assign(samples.begin(), samples.begin() + input_->nChannels);
    // In stereo, sample 5 is compared with firstFrame_[1], the same channel.
    for (size_t i = 0; i < samples.size() && !hasSound_; ++i)
        hasSound_ =
            digital_ ? samples[i] != firstFrame_[i % firstFrame_.size()] : std::abs(samples[i]) > level_;
    return true;
}

bool clDSP_SilenceTrackDeletion::EndConversion(STQxEncoderFluid &conversion)
{
    if (conversion.Error || hasSound_ || firstFrame_.empty())
        return true;
    StdReportInfo(L"DSP: Audio CD - Silence Track Deletion:  Deleting Track as is Silence!", report_);
    conversion.DropsOutput = true;
    return true;
}
