#pragma once

#include "formats/framecodec/module/library_decoder.h"

#include <optional>

class AACDecoder final : public LibraryDecoder
{
public:
    explicit AACDecoder(const XMem &configuration);

    bool Decode(std::span<const uint8_t> packet, XMem &samples) override;
    FrameFormat Format() const override;
    AACKind Kind() const override;

private:
    bool HasPS() const { return context_->profile == FF_PROFILE_AAC_HE_V2; }

    const bool hasHeaders_;        // ADTS headers, instead of a configuration
    const int signalledType_;      // the first object type of the configuration
    int coreChannels_;             // 0 if unknown: before the first ADTS header, or with a channel list
    std::optional<bool> isMono_;   // set by the first packet
    bool hasSBR_ = false;
};
