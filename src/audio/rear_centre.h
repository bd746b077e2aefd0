#pragma once

#include "audio/audio_block.h"

// 6.1 audio has its rear centre channel before or after the two side channels (see HasRearBeforeSides). Codecs
// that know only one of these orders get audio of the other one after this change.
enum class RearCentre { BeforeSides, AfterSides };
void MoveRearCentre(XAudioBlock &audio, RearCentre place);
