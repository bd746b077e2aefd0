#pragma once

#include "cdrip/rip_context.h"

// The tags that the worker writes into one output, from the track's metadata and the profile's choices.
NTag BuildRipTags(NTag metadata, uint32_t frames, const STTrackEncoder &output, const RipSettings &settings,
                  const STMetaCDTOCs &tocs);
// Those that are known only when the track has been read.
NTag BuildResultTags(const NTag &metadata, const RipSettings &settings);

// Saves the track's first picture beside a ripped file, when the profile asks for it; each name once in a
// rip. Another file of that name stays. Returns what went wrong, or an empty text.
XStr SaveCoverArt(const RipContext &rip, const STCDTrack &track, const XStr &rippedFile);
