#pragma once

#include "core/files/placement.h"
#include "core/report.h"
#include "core/text/options.h"
#include "tags/tag.h"

// Changes tags according to the rules in an option string. Their order is fixed, and each rule uses the
// result of the previous ones. Pictures are imported from the source folder and exported to the destination
// folder. A rule that doesn't apply leaves the tags unchanged. Returns false if the user's tag script failed.
[[nodiscard]] bool ApplyTagRules(NTag &tags, const XListElementValue &options, const XStr &source,
                                 const XStr &destination, const STNStdReport &report,
                                 const ReplaceableFiles &replaceable = {});
// Returns about how many bytes the rules leave of a song's pictures, of which most songs have one.
int64_t EstimateArtworkSize(int64_t size, const XListElementValue &options);
// Returns the path from which the rules import a picture, whether or not it exists. Empty without such a
// rule.
XStr GetImportedArtPath(NTag tags, const XListElementValue &options, const XStr &source);
// Returns the path to which the rules would export a picture, whether or not the tags have one. Empty without
// such a rule.
XStr GetExportedArtPath(NTag tags, const XListElementValue &options, const XStr &destination);
