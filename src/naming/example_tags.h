#pragma once

#include "tags/tag.h"

// Returns the tags for the examples in the naming editor.
NTag NamingExampleTags(bool compilation, bool multiDisc);
