#pragma once

#include "formats/external/diagnostics.h"
#include "net/media_file.h"

// Returns the codec for ffmpeg's output that keeps all bits of the source, such as "pcm_s24le". Returns an
// empty text if the default of 16 bits suffices, and for lossy sources unless wantsBest is set: what they
// decode to may exceed the range of integers.
XStr ExactSampleCodec(const ffmpegInputParser::Stream &stream, bool wantsBest);

// Guesses the same from the header of the file, before ffmpeg has described the source. A wrong guess costs a
// second start of ffmpeg.
XStr GuessSampleCodec(XMediaFile &file, bool wantsBest);

uint16_t BitsOf(const XStr &sampleCodec);
