#pragma once

#include "net/media_file.h"

// ffmpeg skips damaged parts of these containers without a message. These functions return whether there are
// any. They read the structure of the whole file, and the checksums that it has.

// Films have so many blocks that checking them would delay playback.
bool HasDamagedClusters(const XStr &matroskaPath, bool checkBlocks);
bool HasDamagedASFPackets(XMediaFile &file);
bool HasDamagedRealPackets(XMediaFile &file);                     // of RealMedia files
bool HasDamagedTransportPackets(XMediaFile &file, int64_t end);   // of MPEG-TS files, before the tags

// The number of frames in an MLP or TrueHD file.
int64_t CountMLPFrames(XMediaFile &file, int64_t end, int64_t sampleRate);
