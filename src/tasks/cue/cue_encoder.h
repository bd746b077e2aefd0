#pragma once

#include "core/files/placement.h"
#include "engine/bases/effect.h"
#include "tags/playlists/cue_sheet.h"
#include "tasks/cue/collected_track.h"
#include "tasks/cue/image_numbers.h"

#include <span>

class clChildConverter;

// "_CUEEncoder", for "[CUE Single File Image]": encodes all collected tracks of a CD as one file and writes a
// CUE sheet next to it. Each disc gets its own image.
class clDSP_CUEEncoder : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

private:
    using Tracks = std::span<const CollectedTrack>;

    bool MakeImages(const XListElementValue &options, const std::vector<Tracks> &discs,
                    const ReplaceableFiles &replaceable) const;
    bool MakeImage(const XListElementValue &options, Tracks tracks, CueImageNumbers &numbers,
                   const ReplaceableFiles &replaceable) const;
    bool EncodeTracks(Tracks tracks, clChildConverter &encoder, std::vector<CueTrack> &cueTracks) const;
    // Appends the audio after the skipped part in the format of the image, and adds its size to bytes.
    bool EncodeTrack(const CollectedTrack &track, int64_t skipped, const XWaveFormat &format,
                     clChildConverter &encoder, int64_t &bytes) const;
    bool WriteCueSheet(const XStr &image, const NTag &album, const std::vector<CueTrack> &tracks,
                       const ReplaceableFiles &replaceable) const;

    bool isComplete_ = true;   // whether no track of the batch has failed
    XStr quitEvent_;           // the name of the event that cancels the run
};
