/*
 * Turns the values found for a stream into the texts of its properties. AddMPEGProperties calls
 * one helper for each composed text and adds the results in a fixed order. The helpers keep no
 * state, and several use codes from the frame header directly as indices into tables of names, so
 * the order of those tables must not change.
 */
#include "formats/mp3/properties.h"

#include "audio/audio_texts.h"
#include "core/text/string_list.h"

#include <algorithm>

namespace
{

// Compares bit rates per channel, with a variable rate counted 20% higher. For example, 192000
// bit/s in stereo give 96000, or 115200 if variable.
XStr DescribeQuality(const MPEGStreamInfo &info)
{
    int64_t rate = info.BitRate / info.First.Channels();
    if (info.IsVBR)
        rate = rate * 12 / 10;
    // These layers have their own limits. No bit rate reaches INT64_MAX, which rules out the
    // highest grade.
    if (info.First.Layer != MPEGFrameHeader::LayerIII)
        return LossyQualityName(rate, {.Medium = 79500, .High = 127500, .VeryHigh = INT64_MAX});
    // A guessed encoder lowers the rating: 96000 counts as 80000. With a variable rate, this
    // cancels the increase above. The test relies on the suffix that GuessEncoder appends.
    return LossyQualityName(info.Encoder.Contains(L"(Guess)") ? rate * 10 / 12 : rate);
}

// The presets of LAME. Preset numbers from 8 to 320 are bit rates.
constexpr struct {
    uint32_t Number;
    const wchar_t *Name;
} Presets[] = {
    {410, L"Variable Bit Rate  -V 9"},
    {420, L"Variable Bit Rate  -V 8"},
    {430, L"Variable Bit Rate  -V 7"},
    {440, L"Variable Bit Rate  -V 6"},
    {450, L"Variable Bit Rate  -V 5"},
    {460, L"Variable Bit Rate  -V 4  (Medium)"},
    {470, L"Variable Bit Rate  -V 3"},
    {480, L"Variable Bit Rate  -V 2  (Standard)"},
    {490, L"Variable Bit Rate  -V 1"},
    {500, L"Variable Bit Rate  -V 0  (Extreme)"},
    {1000, L"R3MIX"},
    {1001, L"Alt Preset Standard"},
    {1002, L"Alt Preset Extreme"},
    {1003, L"Alt Preset Insane"},
    {1004, L"Alt Preset Fast Standard"},
    {1005, L"Alt Preset Fast Extreme"},
    {1006, L"Preset Medium"},
    {1007, L"Preset Fast Medium"},
    {1010, L"Preset Portable"},
    {1015, L"Preset Radio"},
};

// Tries the most specific description first: a named preset, then a preset that is a bit rate,
// then the bit rate of the stream.
XStr DescribeSettings(const MPEGStreamInfo &info)
{
    const bool hasPreset = info.Info.LameValues && !info.Encoder.IsEmpty();
    // Without LAME values or an encoder name, the preset is 0, which is neither in the table nor
    // from 8 to 320, so the last text is used.
    const uint32_t preset = hasPreset ? info.Info.LameValues->Preset : 0;
    // The type of the entries has no name, so the member to compare is reached through decltype.
    const auto *named = std::ranges::find(Presets, preset, &std::remove_cvref_t<decltype(*Presets)>::Number);
    if (named != std::end(Presets))
        return named->Name;
    // In a stream with a variable rate, such a preset is the average that LAME aimed at: 192 gives
    // "Average Bit Rate 192 kbps", and otherwise "Constant Bit Rate 192 kbps".
    if (preset >= 8 && preset <= 320)
        return XStr::Printf(L"%s Bit Rate %u kbps%s", info.IsVBR ? L"Average" : L"Constant", preset,
                            preset == 320 ? L"  (Insane)" : L"");
    return XStr::Printf(L"%s Bit Rate %d kbps%s", info.IsVBR ? L"Variable" : L"Constant", info.BitRate / 1000,
                        info.First.IsFreeFormat ? L"  (Free-Format)" : L"");
}

XStr DescribeCoupling(const MPEGFrameHeader &header)
{
    constexpr const wchar_t *modes[] = {L"Stereo", L"Joint-Stereo", L"Dual-Channel", L"Mono"};
    constexpr const wchar_t *extensions[] = {L"", L"  (Intensity Stereo)", L"  (Mid Side)", L""};
    const bool isJoint = header.ChannelMode == MPEGFrameHeader::JointStereo;
    // The mode extension has a meaning for joint stereo only, so for other modes its value is
    // ignored.
    return XStr(modes[header.ChannelMode]) + (isJoint ? extensions[header.ModeExtension] : L"");
}

XStr DescribeVersion(const MPEGFrameHeader &header)
{
    // The indices are the two-bit codes of the header, which do not equal the numbers shown:
    // version 3 and layer 1 give "MPEG 1 Layer III". Reserved codes appear as a question mark.
    constexpr const wchar_t *versions[] = {L"2.5", L"?", L"2", L"1"};
    constexpr const wchar_t *layers[] = {L"?", L"III", L"II", L"I"};
    return XStr::Printf(L"MPEG %s Layer %s", versions[header.Version], layers[header.Layer]);
}

XStr DescribeInfoFrame(const MPEGInfoFrame &info)
{
    // LAME writes its values into a Xing or Info frame, so they must be tested before the kind, or
    // the delay and padding would not be shown.
    if (info.LameValues)
        return XStr::Printf(L"Lame [delay: %u padding: %u]", info.LameValues->Delay,
                            info.LameValues->Padding);
    switch (info.Kind) {
    case MPEGInfoFrame::Xing:
        return XStr::Printf(L"Xing VBR [quality: %u]", info.Quality);
    case MPEGInfoFrame::Info:
        return XStr::Printf(L"Info CBR [quality: %u]", info.Quality);
    case MPEGInfoFrame::VBRI:
        return XStr::Printf(L"VBRI [delay: %u quality: %u]", info.Delay, info.Quality);
    default:
        return L"(none)";
    }
}

XStr DescribeTechnicalDetails(const MPEGStreamInfo &info)
{
    const MPEGFrameHeader &first = info.First;
    XStrList bits;
    // The first element spells out std::pair because the type of the list is deduced from it. The
    // others can then be plain braces.
    for (const auto &[isSet, name] : {std::pair(first.HasCRC, L"CRC"),
                                      {first.IsCopyright, L"Copyright"},
                                      {first.IsOriginal, L"Original"},
                                      {first.IsPrivate, L"Private"}})
        if (isSet)
            bits.Add(name);
    XStr text = L"Header: " + DescribeInfoFrame(info.Info) + L"   Bits: " +
                (bits.IsEmpty() ? XStr(L"(none)") : bits.Join(L", "));
    // The other two codes, none and reserved, add no text.
    if (first.Emphasis == 1 || first.Emphasis == 3)
        text += first.Emphasis == 1 ? L"   Emphasis: 50/15ms" : L"   Emphasis: CCIT J.17";
    if (info.First.IsFreeFormat)
        text += L"   Free-Format";
    return text;
}

}   // namespace

void AddMPEGProperties(const MPEGStreamInfo &info, const XStr &sampleCount, NTag &properties)
{
    properties.Add(L"Audio Quality", DescribeQuality(info));
    if (!info.Encoder.IsEmpty())
        properties.Add(L"Encoder", info.Encoder);
    properties.Add(L"Encoder Settings", DescribeSettings(info));
    properties.Add(L"Channel Mapping",
                   FormatSpeakers(XWaveFormat(info.First.Channels(), info.First.SampleRate, 16)));
    properties.Add(L"Channel Coupling", DescribeCoupling(info.First));
    properties.Add(L"Sample Count", sampleCount);
    properties.Add(L"MPEG Version", DescribeVersion(info.First));
    properties.Add(L"MPEG Technical", DescribeTechnicalDetails(info));
}
