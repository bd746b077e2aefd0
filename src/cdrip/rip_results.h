#pragma once

#include "core/text/text.h"

#include <optional>
#include <vector>

enum class SecureStatus : int32_t {
    None,   // the method does not tell
    Secure,
    SecureAfterReReading,
    Insecure,
};

// How well a track was ripped.
struct RipResult {
    static constexpr int32_t NotInDatabase = 1234567;

    // Above 0: that many other rips agree. Below 0: that many differ. 0: nothing was looked up.
    int32_t Confidence = 0;
    SecureStatus Secure = SecureStatus::None;
    int32_t BridgedFrames = 0;   // by a method that reads once

    bool IsAccurate() const { return Confidence > 0 && Confidence != NotInDatabase; }
    bool operator==(const RipResult &) const = default;
};

// The text of the tag element "CorrivexResult", and back.
XStr MakeRipResultText(const RipResult &result, bool verificationActive, uint32_t matchedChecksum);
RipResult ParseRipResultText(std::wstring_view text);

// "12 Tracks Ripped Accurately". A track that failed or was skipped has no result.
XStr MakeRipSummary(const std::vector<std::optional<RipResult>> &results);
