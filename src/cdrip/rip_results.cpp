/*
 * Turns a track's RipResult into one line of text, reads such a line back, and sums up a whole
 * disc in a sentence. The writer and the parser share the constants below, and the parser searches
 * for them literally, so rewording one makes lines that were stored earlier unreadable. The round
 * trip is not complete: the Secure status of a verified track is not written, and the checksum is
 * not read back. For the summary, ResultCounts tallies the results, and MakeRipSummary picks a
 * sentence if all tracks ended alike, or else lists the counts.
 */
#include "cdrip/rip_results.h"

#include "core/text/string_list.h"

#include <algorithm>

namespace
{

constexpr std::wstring_view AccuratePrefix = L"Corrivex: Accurate (confidence ";
constexpr std::wstring_view OtherPressingPrefix = L"Corrivex: Other pressing (confidence ";
constexpr std::wstring_view PressingOffsetPrefix = L", shifted by ";
constexpr std::wstring_view InaccuratePrefix = L"Corrivex: Inaccurate (confidence ";
constexpr std::wstring_view NotInDatabaseText = L"Corrivex: Not in database";
constexpr std::wstring_view InterpolatedPrefix = L"Interpolated frames: ";

// The order matters to the parser, because the first text contains the second.
constexpr std::pair<SecureStatus, const wchar_t *> SecureTexts[] = {
    {SecureStatus::SecureAfterReReading, L"Secure: Yes (warn)"},
    {SecureStatus::Secure, L"Secure: Yes"},
    {SecureStatus::Insecure, L"Secure: No"},
};

// The counters need not add up to the number of tracks. A track that was neither looked up nor
// read repeatedly, and has no interpolated frames, raises none of them.
struct ResultCounts {
    size_t Accurate = 0;
    size_t OtherPressing = 0;
    size_t Secure = 0;
    size_t SecureWithWarning = 0;
    size_t Inaccurate = 0;
    size_t Failed = 0;
    size_t Skipped = 0;
    bool AnyInsecure = false;
    bool IsInDatabase = false;

    void Add(const RipResult &result)
    {
        // A negative confidence counts, too: the database knows the track, but with other audio.
        IsInDatabase |= result.Confidence != 0 && result.Confidence != RipResult::NotInDatabase;
        // Agreement with other rips outweighs what the repeated reads said, so a verified track
        // never sets AnyInsecure.
        if (result.IsVerified()) {
            ++(result.IsAccurate() ? Accurate : OtherPressing);
            return;
        }
        Secure += result.Secure == SecureStatus::Secure;
        SecureWithWarning += result.Secure == SecureStatus::SecureAfterReReading;
        AnyInsecure |= result.Secure == SecureStatus::Insecure;
        Inaccurate += result.IsUnreliable();
    }
};

// Leaves out what did not occur: 10 accurate and 2 inaccurate tracks give "10 Accurate, 2
// Inaccurate".
XStr ListCounts(const ResultCounts &counts)
{
    const std::pair<size_t, const wchar_t *> parts[] = {
        {counts.Accurate, L" Accurate"},     {counts.OtherPressing, L" Matching Another Pressing"},
        {counts.Secure, L" Secure"},         {counts.SecureWithWarning, L" Secure (Warning)"},
        {counts.Inaccurate, L" Inaccurate"}, {counts.Failed, L" Could Not Be Ripped"},
        {counts.Skipped, L" Skipped"},
    };
    XStrList texts;
    for (const auto &[count, text] : parts)
        if (count != 0)
            texts.Add(XStr::FromUInt64(count) + text);
    return texts.Join(L", ");
}

}   // namespace

XStr MakeRipResultText(const RipResult &result, uint32_t matchedChecksum)
{
    XStrList parts;
    // IsVerified is also true for accurate results, so the stricter test has to come first. The
    // sign of a negative confidence is expressed by the prefix: -3 becomes "Inaccurate (confidence
    // 3)". A confidence of 0 adds nothing.
    if (result.IsAccurate())
        parts.Add(XStr::Printf(L"%s%d)", AccuratePrefix, result.Confidence));
    else if (result.IsVerified())
        parts.Add(XStr::Printf(L"%s%d%s%d samples)", OtherPressingPrefix, result.Confidence,
                               PressingOffsetPrefix, result.PressingOffset));
    else if (result.Confidence < 0)
        parts.Add(XStr::Printf(L"%s%d)", InaccuratePrefix, -result.Confidence));
    else if (result.Confidence == RipResult::NotInDatabase)
        parts.Add(NotInDatabaseText);
    for (const auto &[status, text] : SecureTexts)
        if (status == result.Secure && !result.IsVerified())
            parts.Add(text);
    if (result.InterpolatedFrames > 0)
        parts.Add(InterpolatedPrefix + XStr::FromInt64(result.InterpolatedFrames));
    // Written for every track that was looked up, even if the database does not have it.
    if (result.Confidence != 0)
        parts.Add(L"[" + XStr::Hex32(matchedChecksum) + L"]");
    return parts.Join(L"   ");
}

RipResult ParseRipResultText(std::wstring_view text)
{
    RipResult result;
    // Returns 0 if the prefix does not occur. The number is followed by more text, so the
    // conversion has to stop at the first character that is not part of it.
    const auto numberAfter = [&](std::wstring_view prefix, int64_t minimum = 0) {
        const size_t at = text.find(prefix);
        const int64_t number = at == text.npos ? 0 : XStr(text.substr(at + prefix.size())).ToInt64();
        return static_cast<int32_t>(std::clamp<int64_t>(number, minimum, INT32_MAX));
    };
    // The writer uses at most one of the three prefixes, so the other two terms are 0. "Other
    // pressing (confidence 4, shifted by -30 samples)" gives 0 + 4 - 0 = 4, and an offset of -30
    // below.
    result.Confidence =
        numberAfter(AccuratePrefix) + numberAfter(OtherPressingPrefix) - numberAfter(InaccuratePrefix);
    // The one number that may be negative; the others are raised to 0.
    result.PressingOffset = numberAfter(PressingOffsetPrefix, INT32_MIN);
    result.InterpolatedFrames = numberAfter(InterpolatedPrefix);
    if (text.find(NotInDatabaseText) != text.npos)
        result.Confidence = RipResult::NotInDatabase;
    // The first match is kept. Without the test for None, "Secure: Yes (warn)" would next match
    // "Secure: Yes" and lose its warning.
    for (const auto &[status, statusText] : SecureTexts)
        if (result.Secure == SecureStatus::None && text.find(statusText) != text.npos)
            result.Secure = status;
    return result;
}

XStr MakeRipSummary(const std::vector<std::optional<RipResult>> &results, size_t skipped)
{
    ResultCounts counts;
    for (const std::optional<RipResult> &result : results) {
        if (result)
            counts.Add(*result);
        else
            ++counts.Failed;
    }
    counts.Skipped = skipped;
    const size_t total = results.size() + skipped;
    const XStr tracks = XStr::FromUInt64(total) + L" Tracks";
    // Hints at another pressing if the database knows at least one track and no unverified track
    // was read inconsistently.
    const XStr otherPressing =
        counts.IsInDatabase && !counts.AnyInsecure ? L" (Corrivex: Different Pressing?)" : L"";
    // A result raises a counter by at most one, so a counter that equals the total means that all
    // tracks ended that way.
    if (total == counts.Accurate)
        return tracks + L" Ripped Accurately";
    if (total == counts.OtherPressing)
        return tracks + L" Match Another Pressing (or the drive offset is wrong)";
    if (total == counts.Secure)
        return tracks + L" Ripped Securely" + otherPressing;
    if (total == counts.SecureWithWarning)
        return tracks + L" Ripped Securely (Warning: sectors had to be re-ripped)" + otherPressing;
    if (total == counts.Inaccurate)
        return tracks + L" Ripped Inaccurately" + otherPressing;
    if (total == counts.Failed)
        return tracks + L" Could Not Be Ripped";
    if (total == counts.Skipped)
        return tracks + L" Skipped";
    const XStr list = ListCounts(counts);   // empty if no track was checked
    return tracks + L" Ripped" + (list.IsEmpty() ? XStr() : L": " + list);
}
