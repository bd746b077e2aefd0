/*
 * Converts the track and album gains of a tag between ReplayGain texts and R128 integers, in
 * place. Each conversion takes the old field out, so only one notation remains; a missing or empty
 * gain adds nothing.
 */
#include "tags/vorbis/opus_gain.h"

#include "audio/loudness/ebu_r128.h"

#include <algorithm>
#include <cmath>

static constexpr double ReferenceDifference = 5;

static constexpr struct {
    const wchar_t *ReplayGain;
    const wchar_t *R128;
} GainFields[] = {{L"replaygain_track_gain", L"R128_TRACK_GAIN"},
                  {L"replaygain_album_gain", L"R128_ALBUM_GAIN"}};

void R128ToReplayGain(NTag &tag)
{
    for (const auto &gain : GainFields) {
        const XStr value = tag.TakeValue(gain.R128);
        // For example, -1280 becomes -1280 / 256 + 5 = 0 dB.
        if (!value.IsEmpty())
            tag.SetValue(gain.ReplayGain, clEBUR128::GainText(static_cast<double>(value.ToInt64()) / 256 +
                                                              ReferenceDifference));
    }
}

void ReplayGainToR128(NTag &tag)
{
    for (const auto &gain : GainFields) {
        const XStr value = tag.TakeValue(gain.ReplayGain);
        if (value.IsEmpty())
            continue;
        // For example, -6.5 dB becomes (-6.5 - 5) * 256 = -2944. The result is clamped to the
        // signed 16-bit range before the cast.
        const double steps = std::rint((ParseDouble(value) - ReferenceDifference) * 256);
        tag.SetValue(gain.R128, XStr::FromInt64(static_cast<int64_t>(std::clamp(steps, -32768.0, 32767.0))));
    }
}

// Matches a pair across the two notations, in either order and ignoring case; two equal names give
// false.
bool AreOneGain(std::wstring_view name, std::wstring_view other)
{
    return std::ranges::any_of(GainFields, [&](const auto &gain) {
        return (WStrEqualNoCase(name, gain.ReplayGain) && WStrEqualNoCase(other, gain.R128)) ||
               (WStrEqualNoCase(name, gain.R128) && WStrEqualNoCase(other, gain.ReplayGain));
    });
}
