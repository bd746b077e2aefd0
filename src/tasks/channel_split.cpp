/*
 * Splits interleaved audio into single channels and passes each to a child converter that runs the
 * chosen encoder. Begin starts one converter per channel, with an output path from files_. Encode
 * gathers the samples of one channel after the other in samples_ and hands them on. End finishes
 * the converters and has the files placed only if all of them succeeded. PlanOutputs and Begin
 * both take their names from ChannelSuffix, so that planned and written files agree.
 */
#include "tasks/channel_split.h"

#include "audio/audio_texts.h"
#include "core/files/files.h"

#include <algorithm>
#include <bit>

namespace
{

// In the order of the bits of a channel mask.
constexpr const wchar_t *ShortSpeakerNames[] = {L"FL",  L"FR",  L"C",   L"LFE", L"BL",  L"BR",
                                                L"FLC", L"FRC", L"BC",  L"sL",  L"sR",  L"TC",
                                                L"TFL", L"TFC", L"TFR", L"TBL", L"TBC", L"TBR"};
// ChannelSuffix checks its index against SpeakerNames only, but uses it for both tables.
static_assert(std::size(ShortSpeakerNames) == std::size(SpeakerNames));

// Returns the suffix of a channel's file: "naming" selects a short name, a long name or a number. Mono audio,
// and channels without speakers, are named like the first ones of 7.1 audio.
XStr ChannelSuffix(int naming, const XWaveFormat &format, int channel)
{
    uint32_t speakers = format->nChannels > 1 ? SpeakersOf(format) : 0;
    if (!speakers)
        speakers = DefaultChannelMask(8);
    // Each round clears the lowest set bit, so that the lowest one left belongs to the wanted
    // channel. Example: for the mask 0x33 and channel 2, 0x33 becomes 0x32 and then 0x30. Its
    // lowest bit is number 4, which gives "_BL" as the short name.
    for (int i = 0; i < channel; ++i)
        speakers &= speakers - 1;
    // If there are more channels than bits, the mask is 0 here and countr_zero returns 32. That is
    // beyond the names, so the channel gets a number: the one with index 8 becomes "_Ch9".
    const auto speaker = static_cast<size_t>(std::countr_zero(speakers));
    if ((naming == 1 || naming == 2) && speaker < std::size(SpeakerNames))
        return XStr(L"_") + (naming == 1 ? ShortSpeakerNames : SpeakerNames)[speaker];
    return XStr::Printf(L"_Ch%d", channel + 1);
}

}   // namespace

const EncoderDescription &clEncoder_ChannelSplit::Describe() const
{
    // Both objects are static because the caller gets a reference, and the description refers to
    // the flags.
    static constexpr std::wstring_view flags[] = {Property::NoMultiCPU};
    static constexpr EncoderDescription about = {.Extension = NoFileExtension, .Flags = flags};
    return about;
}

// The encoder gets single channels, so it mixes none.
bool clEncoder_ChannelSplit::Get(std::wstring_view name, STModuleValue &value)
{
    return name != Property::EncodedChannels && ChosenEncoderTask::Get(name, value);
}

void clEncoder_ChannelSplit::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned)
{
    const ChosenEncoder encoder(options);
    const STQxAudioInfo *const info = planned.Conversion.Info;
    // The audio may not be known yet when outputs are planned. Stereo is assumed then, which gives
    // two files.
    const XWaveFormat format = info ? XWaveFormat(*info) : XWaveFormat(2, 44100, 16);
    for (int i = 0; i < format->nChannels; ++i)
        encoder.AddPlannedFiles(encoder.MakePath(planned.Conversion.FinalDestination,
                                                 ChannelSuffix(options.IntValue(L"naming"), format, i)),
                                planned);
}

bool clEncoder_ChannelSplit::Begin(STQxEncoderFluid &conversion)
{
    const ChosenEncoder encoder(options_);
    if (encoder.Name.IsEmpty())
        return Fail(L"Error encoder not specified.");
    ChildConversion child;
    child.Encoder = encoder.Name;
    child.Options = encoder.Settings;
    child.Tags = encoder.MakeTags(conversion);
    child.Format = source_;
    // Only the child's copy becomes mono. source_ keeps the real channel count, which the loop
    // below and Encode need.
    child.Format.SetChannels(1);
    child.LengthMs = conversion.Info->Lengthmsec;
    child.QuitEvent = quitEvent_;
    child.PauseEvent = pauseEvent_;
    channels_.clear();
    if (!files_.Begin(conversion.FinalDestination))
        return Fail(L"Error: Unable to create a folder beside '" + conversion.FinalDestination + L"' : " +
                    GetLastErrorText());
    for (int i = 0; i < source_->nChannels; ++i) {
        child.Output = files_.Add(encoder.MakePath(conversion.FinalDestination,
                                                   ChannelSuffix(options_.IntValue(L"naming"), source_, i)));
        // The converter is stored before it starts, so channels_ owns it even if the start fails.
        if (!channels_.emplace_back(std::make_unique<clChildConverterQueued>())->Start(child, report_))
            return false;
    }
    return true;
}

bool clEncoder_ChannelSplit::Encode(XAudioBlock &audio, STQxAudioBlock &)
{
    const size_t width = source_.BytesPerSample(), frame = source_->nBlockAlign;
    if (audio.Used % frame != 0)
        return Fail(L"Error input data is not channel aligned.");
    // Example: 4096 bytes of 16-bit stereo have a width of 2 and a frame of 4, so each channel
    // gets 1024 samples, or 2048 bytes.
    samples_.resize(audio.Used / frame * width);
    for (size_t i = 0; i < channels_.size(); ++i) {
        // Channel i begins i samples into the first frame, and each step then skips a whole frame.
        const uint8_t *sample = audio.Data() + i * width;
        for (size_t at = 0; at < samples_.size(); at += width, sample += frame)
            std::copy_n(sample, width, samples_.data() + at);
        if (!channels_[i]->WriteAudio(samples_.data(), samples_.size()))
            return false;
    }
    return true;
}

bool clEncoder_ChannelSplit::End(STQxEncoderFluid &conversion)
{
    // After an error no converter is finished, and the first one that fails ends the loop. Those
    // left over are destroyed by the clear() below.
    const bool areComplete = !conversion.Error && std::ranges::all_of(channels_, [](const auto &channel) {
        return channel->Finish();
    });
    // The flags must be fetched while the converters still exist. Get returns them later.
    for (const auto &channel : channels_)
        encoderFlags_.Append(channel->GetEncoderFlags(), false);
    channels_.clear();
    // If the output is to be dropped, finishing the converters is enough for success.
    const bool arePlaced = areComplete && (conversion.DropsOutput || files_.Place(conversion, report_));
    files_.Clear();
    return arePlaced;
}
