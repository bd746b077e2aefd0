#pragma once

#include "core/report.h"
#include "core/text/options.h"
#include "tags/tag.h"

// Changes tags by the rules that an option string switches on. They run in a fixed order, and each sees what
// those before it left. Pictures come from the folder of the source and go into that of the destination. A
// rule that finds nothing to work on, or fails, leaves the tags as they are.
void ApplyTagRules(NTag &tags, const XListElementValue &options, const XStr &source, const XStr &destination,
                   const STNStdReport &report);
