#pragma once

#include "cdrip/rip_context.h"

// Returns the tags that the worker writes to an output: the fields of the metadata that the profile selects.
NTag BuildRipTags(NTag metadata, uint32_t frames, const STTrackEncoder &output, const RipSettings &settings,
                  const STMetaCDTOCs &tocs);
// Returns the tags that are only known after the track has been read.
NTag BuildResultTags(const NTag &metadata, const RipSettings &settings);

// Saves the track's first picture next to a ripped file if the profile asks for it, and once per name and
// rip. It replaces only a cover that an earlier rip of this disc has saved, and writes none beside the cover
// of a folder that also holds songs of other discs. Returns an error message, or an empty text. Players take
// "Folder.jpg" for the cover of all files in its folder. If the ripped file is directly in the shared folder,
// which also holds other albums, the cover gets the name of the file instead.
XStr SaveCoverArt(const RipContext &rip, const STCDTrack &track, const XStr &rippedFile,
                  const XStr &sharedFolder = {});
