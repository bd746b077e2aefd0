/*
 * Runs LAME as a separate program that reads audio from its standard input. Begin chooses the
 * input format, turns the options into arguments and starts the program; IsComplete later reads
 * the written file to see whether its end is there.
 */
#include "formats/mp3/encoder.h"

#include "core/files/files.h"
#include "formats/mp3/info_frame.h"
#include "formats/mp3/input.h"
#include "formats/mp3/lame_arguments.h"

#include <algorithm>

const EncoderDescription &clEncoder_LAME::Describe() const
{
    static constexpr EncoderDescription description = {.Extension = L".mp3"};
    return description;
}

static XStr ChooseProgram(const XListElementValue &options)
{
    const XStr name = options.Value(L"lameversion").Lower();
    const bool isKnown = name == L"lame3100" || name == L"lame3995";
    // An unknown name, or a known one whose program does not exist, falls back to "lame".
    return isKnown && FileExists(FindHelperProgram(name)) ? name : L"lame";
}

bool clEncoder_LAME::Begin(STQxEncoderFluid &conversion)
{
    XWaveFormat input = ChooseLameInput(options_, source_);
    XStrList arguments = {ChooseProgram(options_).c_str()};
    const XStr settings = BuildLameArguments(options_, input);
    StdReportDebug(L"Lame encoder settings: " + settings, report_);
    arguments.ParseCommandLine(settings);
    // LAME takes "-" as the name of its input and then reads from standard input.
    arguments.Add(L"-");
    if (!SetOutputFormat(input))
        return Fail(L"Lame Encoder: Error Converting from '" + source_.ToText() + L"' to '" + input.ToText() +
                        L"'",
                    "BeginConversion");
    if (!StartProgram(arguments, conversion))
        return false;
    if (conversion.Destination == L"[memory]") {
        // The caller's info is copied before it is changed. The copy is a member because
        // conversion.Info still points to it after this method returns.
        encoded_ = *conversion.Info;
        input.CopyToExtensible(encoded_.WFXEx);
        conversion.Info = &encoded_;
    }
    return true;
}

// LAME does not notice when the disk becomes full while it writes the end of the file.
bool clEncoder_LAME::IsComplete(const XStr &path) const
{
    XMediaFile file;
    MPEGFrameHeader frame;
    if (!file.Open(path))
        return false;
    MPEGInput audio(file);
    if (!audio.FindAudio(frame))
        return false;
    if (const MPEGInfoFrame info(frame, audio.Peek(frame.Length)); info.ByteCount)
        return *info.ByteCount == audio.Size();
    // LAME writes the info frame last. Until then, its place is filled with zeros.
    constexpr size_t headerAndChecksum = 6;
    if (const auto first = audio.Peek(frame.Length);
        first.size() > headerAndChecksum &&
        std::ranges::all_of(first.subspan(headerAndChecksum), [](uint8_t byte) { return byte == 0; }))
        return false;
    if (frame.IsFreeFormat)
        return true;   // the length of the last frame is unknown in this format
    constexpr size_t maxFrameSize = 1 << 13;
    // Adds up the frame lengths, which must meet the end exactly. Three frames of 417 bytes need
    // 1251; if only 1200 are there, the sum overshoots and the file counts as incomplete.
    int64_t position = 0;
    while (position < audio.Size() && frame.Read(audio.Peek(maxFrameSize))) {
        position += frame.Length;
        audio.Seek(position);
    }
    return position == audio.Size();
}

uint16_t clEncoder_LAME::EncodedChannels(const XListElementValue &options, uint16_t channels) const
{
    // Only the channels matter here; the rate and the sample size just complete the format.
    return ChooseLameInput(options, XWaveFormat(channels, 44100, 16))->nChannels;
}

int64_t clEncoder_LAME::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &,
                                         int64_t milliseconds)
{
    // 1 kbps is 125 bytes per second, so 128 kbps for 60000 ms gives 960000 bytes.
    return EstimateLameBitRate(options) * 125 * milliseconds / 1000;
}

// "LAME 64bits version 3.100 (http://lame.sf.net)"
XStr clEncoder_LAME::ComponentVersion() const
{
    const XStr text = GetProgramVersion({L"lame", L"--version"});
    const XStr version = text.Mid(text.Find(L"version ") + 8);
    return text.Contains(L"version ") ? L"Lame " + version.Left(version.FindChar(L' ') - 1) : XStr();
}
