#pragma once

#include "core/report.h"
#include "tags/tag.h"

// Hands the tags to a shell command of the user's and takes back what it makes of them. The command names the
// list of tags as %idtagstxt%: UTF-16, a line "name=value" for each field; pictures and other bytes stand
// in files of their own beside it. When anything goes wrong the tags stay, and the report says why.
void RunTagScript(NTag &tags, const XStr &command, const STNStdReport &report);
