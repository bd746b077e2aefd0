#pragma once

#include "core/files/placement.h"
#include "engine/bases/effect.h"
#include "tags/playlists/cue_sheet.h"
#include "tasks/cue/collected_track.h"

#include <span>

class clChildConverter;
struct FinishedBatch;

// "_CUEEncoder", for "[CUE Single File Image]": encodes all collected tracks of a CD as one file and writes a
// CUE sheet next to it. Each disc gets its own image.
class clDSP_CUEEncoder : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

private:
    using Tracks = std::span<const CollectedTrack>;
    struct Disc {
        Tracks Collected;
        XStr PlannedImage;   // empty if its name was not checked before the run
    };

    static std::vector<Disc> SplitIntoDiscs(Tracks tracks, const FinishedBatch &batch);
    bool MakeImages(const XListElementValue &options, const std::vector<Disc> &discs,
                    const ReplaceableFiles &replaceable) const;
    bool MakeImage(const XListElementValue &options, const Disc &disc,
                   const ReplaceableFiles &replaceable) const;
    bool EncodeTracks(Tracks tracks, const XWaveFormat &format, clChildConverter &encoder,
                      std::vector<CueTrack> &cueTracks) const;
    // Appends the audio after the skipped part in the format of the image, and adds its size to bytes.
    bool EncodeTrack(const CollectedTrack &track, int64_t skipped, const XWaveFormat &format,
                     clChildConverter &encoder, int64_t &bytes) const;
    bool WriteCueSheet(const XStr &image, const NTag &album, const std::vector<CueTrack> &tracks,
                       const ReplaceableFiles &replaceable) const;

    bool isComplete_ = true;   // whether no track of the batch has failed
    XStr quitEvent_;           // the names of the events that cancel and pause the run
    XStr pauseEvent_;
};
