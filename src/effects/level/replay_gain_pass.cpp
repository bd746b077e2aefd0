#include "effects/level/replay_gain_pass.h"

const EncoderDescription &clEncoder_ReplayGainBatch::Describe() const
{
    static constexpr std::wstring_view flags[] = {Property::DisableSameFolder,
                                                  Property::DisableConvertToFolder};
    static constexpr EncoderDescription about = {.Extension = L".IGNORE", .Flags = flags};
    return about;
}

bool clEncoder_ReplayGainBatch::Get(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::RequiresDSP) {
        value.Text2 = L"ReplayGain=" + HideQuotes(value.Text1) + L" -inputisoutput";
        return true;
    }
    // A decoder that applies a gain of its own leaves that out.
    if (name == Property::Communicate && value.Index == 0 && value.Text1 == L"BeforeOpen") {
        value.Text1 = L"Decoder";
        value.Text2 = L"Set";
        value.Text3 = Property::ScanningReplayGain;
        value.Data = &toDecoder_;
        return true;
    }
    return clEncoder::Get(name, value);
}

bool clEncoder_ReplayGainBatch::Begin(STQxEncoderFluid &)
{
    return batchId_ || Fail(L"Cannot process ReplayGain, BatchID not set", "BeginConversion");
}
