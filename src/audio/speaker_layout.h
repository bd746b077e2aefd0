#pragma once

#include "audio/audio_block.h"

// States the speakers of the channels. For more than two, this makes the format extensible, since other
// programs disagree on the usual speakers. A mask of 0 means that they are unknown.
void StateSpeakers(XWaveFormat &format, uint32_t channelMask);
// Changes the number of channels. The new ones belong to the usual speakers.
void SetUsualChannels(XWaveFormat &format, uint16_t channels);

// Many formats define the speakers for each number of channels. Returns whether audio can be stored in such a
// format without a change of its speakers. Side and rear speakers are considered equal. Mono, stereo, and
// audio that states no speakers fit any layout.
bool FitsLayout(const XWaveFormat &audio, uint32_t channelMask);

// In 6.1 audio, the rear centre channel is before or after the two side channels (see HasRearBeforeSides).
// Some codecs support only one order. This converts audio to the order that they need.
enum class RearCentre { BeforeSides, AfterSides };
void MoveRearCentre(XAudioBlock &audio, RearCentre place);
