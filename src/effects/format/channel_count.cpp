/*
 * Mixes the audio to the nearest channel count within two limits. Begin sets the output format or
 * the bypass, and Process lets mixer_ do the mixing and passes on its block.
 */
#include "effects/format/channel_count.h"

#include "audio/speaker_layout.h"
#include "effects/bases/option_values.h"

bool clDSP_ChannelCount::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    const auto limit = [&](const wchar_t *name, int64_t defaultValue) {
        // A limit without its own option takes "channels". With that at 2, both mono and 6-channel
        // audio become stereo.
        const int64_t count = IntegerOption(options, name, IntegerOption(options, L"channels", defaultValue));
        return static_cast<uint16_t>(count < 1 || count > XAudioChannelMixer::MaxChannels ? 1 : count);
    };
    const uint16_t min = limit(L"minchannels", 1), max = limit(L"maxchannels", 3);
    bypass_ = input_->nChannels >= min && input_->nChannels <= max;
    if (bypass_)
        return true;
    XWaveFormat format = input_;
    SetUsualChannels(format, input_->nChannels > max ? max : min);
    ChangeFormat(conversion, format);
    LogFormats(L"DSP Channel Count is Active:");
    return true;
}

bool clDSP_ChannelCount::Process(STQxAudioBlock &block)
{
    if (!mixer_.Mix(AudioOf(block), output_->nChannels))
        return Fail(L"Error converting channels");
    ReplaceAudio(block, mixer_.OutputBlock());
    return true;
}
