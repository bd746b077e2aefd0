#pragma once

#include "audio/wave_format.h"
#include "tags/vorbis/comments.h"

// Where the speakers of a FLAC file stand. Each number of channels has its places; a comment, which belongs
// to the audio and is no tag, tells of others.
namespace FlacSpeakers
{

// As a channel mask; 0 for plain mono, stereo and whatever else needs none.
uint32_t Find(const VorbisComments &comments, uint32_t channels);
// The value of the comment that a file of this audio needs. Empty when it needs none.
std::string Describe(const XWaveFormat &format);
// Leaves the comment as it was, whatever an edit of the tags has done to it.
void Keep(const VorbisComments &old, VorbisComments &comments);
VorbisComments WithoutThem(VorbisComments comments);

constexpr char Name[] = "WAVEFORMATEXTENSIBLE_CHANNEL_MASK";

}   // namespace FlacSpeakers
