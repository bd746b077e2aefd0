#pragma once

#include "audio/wave_format.h"
#include "core/text/options.h"
#include "naming/common_spelling.h"
#include "tags/tag.h"

// Returns the tags of an image, made from those of any of its tracks.
NTag MakeCueImageTags(NTag trackTags);

// Returns the folder for images that these options of "[CUE Single File Image]" name; empty while its disk is
// not mounted.
XStr GetCueImageFolder(const XListElementValue &options);
XStr FormatMissingImageFolder(const XListElementValue &options);   // the error if it is empty

// Returns the path of the image for these options of "[CUE Single File Image]". info describes the audio of
// the whole image. Returns an empty path if there is no folder.
XStr GetCueImagePath(const XListElementValue &options, const NTag &trackTags, const STQxAudioInfo &info,
                     CommonSpelling &spelling);
