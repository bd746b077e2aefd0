#pragma once

#include "conversion/output_settings.h"
#include "metadata/disc_metadata.h"

#include <set>

// These functions compare the files that earlier rips of a disc have written with its present outputs.

// Returns the path of an output as RippedFile stores it. Without a folder, the encoder identifies the output.
XStr storedPath(const XStr &encoder, const XStr &path);

// Whether the file has the folder and the format of this output, which now has the given path. The output
// folder may contain another one, such as "Music/Car". The files there are at another depth.
bool isOfOutput(const RippedFile &file, const ZKTMultiEncEntry &output, const XStr &path);

bool wasChangedAfter(const XStr &path, uint64_t time);

// Whether the file is as its rip has left it. An older one, such as a copy from before that rip, is not.
bool isAsRipped(const RippedFile &file);

// Whether the folder holds one of these files that the user has renamed or moved there, which keeps its time.
// Those with the new paths don't count.
bool hasRenamedFile(const XStr &folder, const std::vector<RippedFile> &files, const std::set<XStr> &newPaths);
