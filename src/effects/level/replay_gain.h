#pragma once

#include "effects/bases/block_effect.h"
#include "effects/level/loudness_analysis.h"
#include "tags/tag.h"

#include <optional>

struct FinishedBatch;

// "ReplayGain": measures each track and tags it with its gain and peak. The gains of albums are written into
// the finished files when the batch ends. Lossy outputs are measured in a pass of their own, in which the
// source is the file to be tagged ("inputisoutput").
class clDSP_ReplayGain : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool EndConversion(STQxEncoderFluid &fluid) override;
    bool AfterConversion(STQxEncoderFluid &fluid) override;

protected:
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    struct Settings {
        explicit Settings(const XListElementValue &options = {});

        enum class Albums { None, ByTags, WholeBatch, ByFolder } Album;
        enum class ITunNorm { None, FromTrack, FromAlbum } Norm;
        bool WritesTrackGain;
        bool PreventsClipping;
        bool InputIsOutput;
        bool KeepsFileTimes;
        double Target;    // LUFS
        double MaxGain;   // decibels
    };

    double TrackGain() const;
    void AddTrackTags(NTag &tags) const;
    XStr AlbumKey(const STQxEncoderFluid &fluid) const;
    bool WriteAlbumGains(const FinishedBatch &batch);
    bool WriteTags(const XStr &path, const NTag &tags) const;

    Settings settings_;
    uint32_t batchId_ = 0;
    ReplayGainPeakMeter peakMeter_;
    std::optional<clEBUR128> meter_;   // one of the two
    std::optional<STGainAnalysis> classic_;
    bool awaitsAlbum_ = false;   // the track is measured, and not yet counted in its album
};
