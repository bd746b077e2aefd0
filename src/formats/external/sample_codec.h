#pragma once

#include "formats/external/diagnostics.h"
#include "net/media_file.h"

// The codec in which ffmpeg is asked for samples so that every bit of a source is kept: "pcm_s24le". Empty
// when its default of 16 bits does, and for lossy sources.
XStr ExactSampleCodec(const ffmpegInputParser::Stream &stream);

// ffmpeg has to be asked before it tells what the source has. What the header of a file says nearly always
// saves a second start; it is no more than a guess.
XStr GuessSampleCodec(XMediaFile &file);
