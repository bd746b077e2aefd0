#pragma once

#include "core/report.h"
#include "tags/tag.h"

// Reads and changes the tags and pictures of Matroska and WebM files. Functions that return false have
// reported an error, and the file stays unchanged.
namespace MatroskaTags
{

[[nodiscard]] bool Read(const XStr &path, NTag &tag, const STNStdReport &report);
// Keeps all fields and picture types that the tag doesn't contain, except the removed ones.
[[nodiscard]] bool Write(const XStr &path, const NTag &tag, const STNStdReport &report,
                         const XStrList &removed = {});
// Without names, removes all global tags and all pictures. Other attachments and the tags of tracks are kept.
[[nodiscard]] bool Delete(const XStr &path, const XStrList &names, const STNStdReport &report);

}   // namespace MatroskaTags
