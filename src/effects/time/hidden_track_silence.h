#pragma once

#include "effects/bases/block_effect.h"

// "Audio CD - Hidden Track Silence Removal": removes long silence that begins inside a track, neither in its
// first nor in its last ten seconds.
class clDSP_HiddenTrackSilence : public BlockEffect
{
public:
    bool EndConversion(STQxEncoderFluid &conversion) override;

    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::HasUnknownLength || name == Property::MovesAudio ||
               (name == Property::HasCutAudio ? hasCut_ : BlockEffect::Get(name, value));
    }

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    size_t CountSilentSamplesAtEnd(const std::vector<double> &samples) const;
    void RemoveEnd(STQxAudioBlock &block, std::span<const double> samples, int64_t bytes);
    XStr PositionText() const;
    void ReportDeleted(const wchar_t *suffix);

    bool digital_ = false;   // silence means that all samples are equal
    bool hasCut_ = false;    // more than inaudible samples
    double level_ = 0;
    int64_t window_ = 0;   // in bytes, like the next three
    int64_t searchStart_ = 0;
    int64_t searchEnd_ = 0;
    int64_t silentBytes_ = 0;
    XStr deletingSince_;   // empty while searching
};
