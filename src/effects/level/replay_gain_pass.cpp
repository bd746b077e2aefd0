/*
 * Acts as an encoder that discards the audio and leaves the work to the effect that it requests.
 * It refuses to begin without a batch ID.
 */
#include "effects/level/replay_gain_pass.h"

#include "effects/level/replay_gain.h"

const EncoderDescription &clEncoder_ReplayGainBatch::Describe() const
{
    static constexpr std::wstring_view flags[] = {
        Property::DisableSameFolder, Property::DisableConvertToFolder, Property::ScanningReplayGain};
    static constexpr EncoderDescription about = {.Extension = NoFileExtension, .Flags = flags};
    return about;
}

bool clEncoder_ReplayGainBatch::Get(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::RequiresDSP) {
        // Appends the switch that makes the effect treat the source as the file to tag.
        value.Text2 = L"ReplayGain=" + HideQuotes(value.Text1) + L" -inputisoutput";
        return true;
    }
    // A temporary effect answers, so the rule for album keys exists only once.
    if (name == Property::AlbumKey)
        return clDSP_ReplayGain().Get(name, value);
    return clEncoder::Get(name, value);
}

bool clEncoder_ReplayGainBatch::Begin(STQxEncoderFluid &)
{
    return batchId_ || Fail(L"Cannot process ReplayGain, BatchID not set", "BeginConversion");
}
