#pragma once

#include "core/report.h"
#include "tags/tag.h"

// The tags and pictures of Matroska and WebM files. Who answers false has written an error line, and has left
// the file as it was.
namespace MatroskaTags
{

[[nodiscard]] bool Read(const XStr &path, NTag &tag, const STNStdReport &report);
// Fields and types of pictures that the tag does not name stay, unless they are removed.
[[nodiscard]] bool Write(const XStr &path, const NTag &tag, const STNStdReport &report,
                         const XStrList &removed = {});
// No names: all tags of the whole file and all pictures. Other attachments and the tags of tracks stay.
[[nodiscard]] bool Delete(const XStr &path, const XStrList &names, const STNStdReport &report);

}   // namespace MatroskaTags
