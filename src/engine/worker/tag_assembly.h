#pragma once

#include "engine/worker/worker_options.h"
#include "tags/tag.h"

// The tags of the output: those of the options win over those of the source, and the fields that describe the
// conversion itself are brought up to date where they exist.
NTag AssembleTags(const WorkerOptions &options, const XMem &sourceTags, const XMem &sourceProperties,
                  bool keepReplayGain, const XStr &encoderOptions);

// Writes a tag blob into a finished file through the decoder of the tag-load name. A format without one has
// no tags, and that is no failure.
bool WriteIDTags(const XStr &path, XMem tags, const XStr &tagLoadName, const STNStdReport &report);
