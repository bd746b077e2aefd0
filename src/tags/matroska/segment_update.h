#pragma once

#include "tags/matroska/segment.h"

namespace Matroska
{

// The data of the new element that replaces all elements with this ID, or nothing to remove them.
using Replacements = std::map<EBML::ID, std::optional<XMem>>;

// Changes children of the Segment. Clusters keep their positions, so that Cues stay valid. If the process is
// interrupted, the file contains either all changes or none. Throws FileNotTaggable if there is no space for
// the changes.
void UpdateSegment(XFile &file, const Segment &segment, const Replacements &replacements);

}   // namespace Matroska
