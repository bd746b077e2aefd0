#pragma once

#include "engine/worker/worker_options.h"
#include "tags/tag.h"

// Returns the tags of the output. Tags of the options take precedence over those of the source. Fields that
// describe the conversion, such as the encoder, are updated if they exist.
NTag AssembleTags(const WorkerOptions &options, XMem sourceTags, const XMem &sourceProperties,
                  bool keepReplayGain, const XStr &encoderOptions);

// Writes a tag blob to a finished file. The extension of tagFormatFileName selects the decoder that does it.
// If there is no such decoder, the format has no tags, which is no failure.
bool WriteIDTags(const XStr &path, const XMem &tags, const XStr &tagFormatFileName,
                 const STNStdReport &report);
