#pragma once

#include "tags/matroska/segment.h"

namespace Matroska
{

// The data of the one element that takes the place of all with its ID; none when they are only to go.
using Replacements = std::map<EBML::ID, std::optional<XMem>>;

// Changes children of the Segment; Clusters keep their positions, so Cues stay right. Whatever happens, the
// file has either all of the changes or none. Throws FileNotTaggable when there is no place for them.
void UpdateSegment(XFile &file, const Segment &segment, const Replacements &replacements);

}   // namespace Matroska
