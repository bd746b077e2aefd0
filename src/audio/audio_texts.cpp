/*
 * Turns numeric audio properties into display texts. The functions for rates, sizes, lengths and
 * channel counts read the user's unit style from the registry on each call, so a changed setting
 * applies to the next text. Speaker lists and quality names depend on their arguments alone.
 */
#include "audio/audio_texts.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "core/text/number_format.h"
#include "core/text/string_list.h"

#include <algorithm>

namespace
{

int32_t Preference(const wchar_t *name)
{
    return XRegistry::GetDWORD(name, SettingsHive, BuildSettingsKeyPath(L"\\Ref").c_str());
}

// A nonzero preference switches the hint off.
const wchar_t *Hint(const wchar_t *medium)
{
    return Preference(L"zKTNoCDDvdDatHelper") ? L"" : medium;
}

struct Layout {
    int64_t Channels;
    const wchar_t *Name;
    const wchar_t *Medium;
};
// Counts that are not listed, such as 3 or 7, have no name and are shown as numbers.
constexpr Layout Layouts[] = {
    {1, L"Mono", L""},     {2, L"Stereo", L"  (CD)"},        {4, L"Quadraphonic", L""},
    {5, L"Surround", L""}, {6, L"5.1 surround", L"  (DVD)"}, {8, L"7.1 theater", L""},
};

}   // namespace

XStr FormatSampleRate(int64_t hertz)
{
    const XStr text = Preference(L"UnitsFreq")
                          ? FormatInteger(hertz, 0) + L" Hz"
                          : FormatDecimal(static_cast<double>(hertz) / 1000, 1, false, 0) + L" kHz";
    switch (hertz) {
    case 44100:
        return text + Hint(L"  (CD)");
    case 48000:
        return text + Hint(L"  (DAT)");
    case 96000:
        return text + Hint(L"  (DVD)");
    default:
        return text;
    }
}

XStr FormatSize(int64_t bytes)
{
    enum { AlwaysKB = 2, ExactBytes = 3 };
    const int32_t unit = Preference(L"UnitsFileSize");
    return unit == ExactBytes ? FormatInteger(bytes, 0) + L" bytes"
                              : FormatFileSize(bytes, unit == AlwaysKB, 0);
}

// Style 4 gives the same text as style 0; other values are passed on unchanged.
XStr FormatLength(int64_t milliseconds)
{
    const int32_t style = Preference(L"UnitsTime");
    return FormatDuration(milliseconds, style == 4 ? 0 : style);
}

// Style 0 adds the name to the number, as in "2  'stereo'  (CD)", and style 2 replaces the number
// by it, as in "Stereo  (CD)". Without a known name they give "3" and "3 channels". Other styles
// show the bare number.
XStr FormatChannels(int64_t count)
{
    const XStr number = XStr::FromInt64(count);
    const int32_t style = Preference(L"UnitsChannels");
    const auto *layout = std::find_if(std::begin(Layouts), std::end(Layouts),
                                      [&](const Layout &known) { return known.Channels == count; });
    const bool named = layout != std::end(Layouts);
    if (style == 0 && named)
        return number + L"  '" + XStr(layout->Name).Lower() + L"'" + Hint(layout->Medium);
    if (style == 2)
        return named ? XStr(layout->Name) + Hint(layout->Medium) : number + L" channels";
    return number;
}

XStr FormatBitRate(int64_t bitsPerSecond, int64_t channels, int64_t sampleRate)
{
    const int32_t style = Preference(L"UnitsBitRate");
    if (style == 2)
        return FormatInteger(bitsPerSecond, 0) + L" bps";
    // The division drops the remainder, so that 1411200 bit/s become 1411 kbps.
    const XStr text = FormatInteger(bitsPerSecond / 1000, 0) + L" kbps";
    // Only style 0 has hints. They need both other values, and the check also prevents a division
    // by zero below.
    if (style != 0 || !channels || !sampleRate)
        return text;
    const int64_t perChannel = bitsPerSecond / channels;
    // The ranges leave some tolerance around 16-bit PCM, which has 44100 * 16 = 705600 bit/s per
    // channel here and 48000 * 16 = 768000 in the next case.
    if (channels == 2 && sampleRate == 44100 && perChannel >= 705000 && perChannel <= 707000)
        return text + L"  (CD)";
    if (channels == 2 && sampleRate == 48000 && perChannel >= 767000 && perChannel <= 769000)
        return text + L"  (DAT)";
    return perChannel >= 1000000 ? text + L"  (DVD)" : text;
}

XStr FormatSpeakers(const XWaveFormat &format)
{
    // Indexed by the number of channels, for formats whose mask names no speaker.
    constexpr const wchar_t *usual[] = {
        L"",
        L"Center",
        L"Left, Right",
        L"Left, Right, Sub-woofer",
        L"Left, Right, Back Left, Back Right",
        L"Left, Right, Center, Back Left, Back Right",
        L"Left, Right, Center, Sub-woofer, Back Left, Back Right",
        L"Left, Right, Center, Sub-woofer, Back Left, Back Right, Back Center",
        L"Left, Right, Center, Sub-woofer, Back Left, Back Right, Side Left, Side Right",
    };
    XStrList named;
    // The mask is read only if the format is extensible. Bits beyond the known names are ignored;
    // if no name is found, the channel count decides.
    for (size_t bit = 0; format.IsExtensible() && bit < std::size(SpeakerNames); ++bit)
        if (format->dwChannelMask >> bit & 1)
            named.Add(SpeakerNames[bit]);
    if (!named.IsEmpty())
        return named.Join(L",  ");
    return format->nChannels < std::size(usual) ? usual[format->nChannels] : L"";
}

// The steps are tested from the highest down, so they must be in ascending order. With the
// defaults, stereo at 128 kbps has 64000 bit/s per channel and is Medium.
const wchar_t *LossyQualityName(int64_t bitRatePerChannel, const QualitySteps &steps)
{
    if (bitRatePerChannel >= steps.VeryHigh)
        return L"Very High  (Lossy)";
    if (bitRatePerChannel >= steps.High)
        return L"High  (Lossy)";
    return bitRatePerChannel >= steps.Medium ? L"Medium  (Lossy)" : L"Low  (Lossy)";
}
