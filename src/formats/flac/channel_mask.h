#pragma once

#include "audio/wave_format.h"
#include "tags/vorbis/comments.h"

// FLAC defines one speaker layout for each number of channels. Files with another layout name it in the
// comment WAVEFORMATEXTENSIBLE_CHANNEL_MASK. That comment belongs to the audio, so users neither see nor edit
// it as a tag.

constexpr char ChannelMaskName[] = "WAVEFORMATEXTENSIBLE_CHANNEL_MASK";

// Returns 0 if the usual layout for this number of channels applies (DefaultChannelMask).
uint32_t ReadChannelMask(const VorbisComments &comments, uint32_t channels);
// Returns the value of the comment for audio of this format, or an empty text when the layout is the usual
// one.
std::string ChannelMaskComment(const XWaveFormat &format);
// Copies the layout's comment from the old comments to the edited ones, so that an edit of tags keeps it.
void KeepChannelMask(const VorbisComments &old, VorbisComments &comments);
VorbisComments WithoutChannelMask(VorbisComments comments);
