#pragma once

#include "core/files/placement.h"
#include "core/report.h"
#include "core/text/options.h"
#include "tags/tag.h"

// Changes tags by the rules that an option string switches on. They run in a fixed order, and each sees what
// those before it left. Pictures come from the folder of the source and go into that of the destination. A
// rule that finds nothing to work on, or fails, leaves the tags as they are.
void ApplyTagRules(NTag &tags, const XListElementValue &options, const XStr &source, const XStr &destination,
                   const STNStdReport &report, const ReplaceableFiles &replaceable = {});
// Where they would put the picture of such tags; empty when it is not exported.
XStr GetExportedArtPath(const NTag &tags, const XListElementValue &options, const XStr &destination);
