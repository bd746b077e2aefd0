#pragma once

#include "audio/wave_format.h"
#include "tags/vorbis/comments.h"

// FLAC defines one speaker layout for each number of channels. Files with another layout name it in the
// comment WAVEFORMATEXTENSIBLE_CHANNEL_MASK. That comment belongs to the audio, so users neither see nor edit
// it as a tag.

constexpr char ChannelMaskName[] = "WAVEFORMATEXTENSIBLE_CHANNEL_MASK";

// Returns 0 when the format needs no mask, as for plain mono and stereo.
uint32_t ReadChannelMask(const VorbisComments &comments, uint32_t channels);
// Returns the value of the comment for audio of this format, or an empty text when the layout is the usual
// one.
std::string ChannelMaskComment(const XWaveFormat &format);
// Restores the comment of the old comments after an edit of the tags.
void KeepChannelMask(const VorbisComments &old, VorbisComments &comments);
VorbisComments WithoutChannelMask(VorbisComments comments);
