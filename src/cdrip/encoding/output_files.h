#pragma once

#include "cdrip/rip_context.h"

// Ripped files get their final names only at the end of the rip, so that music libraries that watch the
// folder do not import half an album.

// Creates the temporary file for the worker, unless an effect needs the final name or the profile asks for no
// such file. Sets errno on failure.
[[nodiscard]] bool CreateTemporaryOutput(STTrackEncoder &output, const RipSettings &settings);

// Moves the temporary file to its final name, or to the next free one if a file exists that may not be
// replaced. Sets errno on failure.
[[nodiscard]] bool PlaceOutput(STTrackEncoder &output);
void DiscardOutput(const STTrackEncoder &output);
// Deletes a temporary file that the worker has not replaced by the complete one, and what it has left. The
// worker writes to a file with a longer name, which starts with that of the temporary file.
void DeleteUnfinished(const XStr &temporaryName);
// Deletes the old correction files of a replaced output. New ones with the same paths stay, since Replaceable
// contains only the old files.
void DeleteOldCompanions(const STTrackEncoder &output);
XStr FormatOtherName(const XStr &path);   // the message that the output has the next free name

// Keeps a finished file that could not be moved to its final name. The application's temporary folder is
// deleted when the application exits, so a file in it is moved to the user's temporary folder, together with
// its companions. Returns the path of the file.
XStr KeepAfterExit(const XStr &path);
