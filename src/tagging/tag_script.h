#pragma once

#include "core/report.h"
#include "tags/tag.h"

// Runs a shell command of the user that changes the tags. In the command, %idtagstxt% is the path of a text
// file with the tags: UTF-16, with a line "name=value" for each field. Pictures and other binary data are in
// separate files in the same folder. Returns false on
// failure: the tags are then unchanged, and the error is reported.
[[nodiscard]] bool RunTagScript(NTag &tags, const XStr &command, const STNStdReport &report);
