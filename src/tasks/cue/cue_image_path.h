#pragma once

#include "audio/wave_format.h"
#include "core/text/options.h"
#include "tags/tag.h"

// The tags of an image, from those of any of its tracks.
NTag MakeCueImageTags(NTag trackTags);

// Where "[CUE Single File Image]" with these options puts the image. The audio is that of the whole image.
XStr GetCueImagePath(const XListElementValue &options, const NTag &trackTags, const STQxAudioInfo &info);
