#pragma once

#include "audio/channel_mixer.h"
#include "effects/bases/block_effect.h"
#include "effects/level/loudness_analysis.h"
#include "tags/tag.h"

#include <optional>

struct FinishedBatch;

// An information line that the user should see.
constexpr const wchar_t *NoGainMessage =
    L"The song got no ReplayGain, since its tags name no album. \"Track & Album Gain\" includes such songs.";

// "ReplayGain": measures each track and tags it with its gain and peak. Album gains are written to the
// finished files at the end of the batch. Lossy outputs are measured in a separate pass, in which the source
// is the file to tag ("inputisoutput").
class clDSP_ReplayGain : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool EndConversion(STQxEncoderFluid &conversion) override;
    bool AfterConversion(STQxEncoderFluid &conversion) override;

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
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
    XStr AlbumKey(const STQxEncoderFluid &conversion) const;   // empty if the track belongs to no album
    bool WriteAlbumGains(const FinishedBatch &batch);
    void ReportKeptGain(const XStr &path, double gain) const;
    XStrList ListOldGains(const STQxEncoderFluid &conversion, const NTag &written) const;
    bool WriteTags(const XStr &path, const NTag &tags, const XStrList &removed = {}) const;

    Settings settings_;
    uint32_t batchId_ = 0;
    XWaveFormat measured_;   // the format that is measured
    XAudioChannelMixer mixer_;
    ReplayGainPeakMeter peakMeter_;
    std::optional<clEBUR128> meter_;   // only one of these two is set
    std::optional<STGainAnalysis> classic_;
    bool isOnlyMeasured_ = false;   // the file is not changed
    XStr albumFolder_;              // as AlbumFolderElement
    bool awaitsAlbum_ = false;      // the track was measured, but not yet added to its album
};
