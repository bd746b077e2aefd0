#pragma once

#include "audio/audio_block.h"

// In 6.1 audio, the rear centre channel is before or after the two side channels (see HasRearBeforeSides).
// Some codecs support only one order. This converts audio to the order that they need.
enum class RearCentre { BeforeSides, AfterSides };
void MoveRearCentre(XAudioBlock &audio, RearCentre place);
