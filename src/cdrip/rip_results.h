#pragma once

#include "core/text/text.h"

#include <optional>
#include <vector>

enum class SecureStatus : int32_t {
    None,   // the method does not compare repeated reads
    Secure,
    SecureAfterReReading,
    Insecure,
};

// How well a track was ripped.
struct RipResult {
    static constexpr int32_t NotInDatabase = 1234567;   // a value of Confidence that no database entry has

    // Compared with the Corrivex database. Positive: this many other rips agree. Negative: this many differ.
    // 0: the track was not looked up.
    int32_t Confidence = 0;
    SecureStatus Secure = SecureStatus::None;
    int32_t InterpolatedFrames = 0;   // only set by methods that read once
    // The other rips contain this audio shifted by this many samples. The reason may be another pressing of
    // the disc, but also a wrong read offset of the drive.
    int32_t PressingOffset = 0;

    // Other people have read the same audio, so there are no read errors.
    bool IsVerified() const { return Confidence > 0 && Confidence != NotInDatabase; }
    bool IsAccurate() const { return IsVerified() && PressingOffset == 0; }
    // Other rips or repeated reads have confirmed the audio. What differs from all other rips may be read
    // wrongly in the same way each time.
    bool IsConfirmed() const
    {
        return IsVerified() || (Confidence >= 0 && (Secure == SecureStatus::Secure ||
                                                    Secure == SecureStatus::SecureAfterReReading));
    }
    // The track may have audible faults. Without repeated reads, a difference from all other rips counts,
    // too.
    bool IsUnreliable() const
    {
        return !IsVerified() && (Secure == SecureStatus::Insecure || InterpolatedFrames > 0 ||
                                 (Secure == SecureStatus::None && Confidence < 0));
    }
    // The same, or all other rips differ although every reading agreed. The disc may be another pressing.
    bool IsDoubtful() const { return IsUnreliable() || Confidence < 0; }
    bool operator==(const RipResult &) const = default;
};

// Convert a result to the text of the tag field "CorrivexResult", and back.
XStr MakeRipResultText(const RipResult &result, uint32_t matchedChecksum);
RipResult ParseRipResultText(std::wstring_view text);

// "12 Tracks Ripped Accurately". A track that failed has no result. Those that the user skipped are only
// counted.
XStr MakeRipSummary(const std::vector<std::optional<RipResult>> &results, size_t skipped = 0);
