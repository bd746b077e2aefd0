#pragma once

#include "tags/tag.h"

// The file after which the naming editor names its examples.
NTag NamingExampleTags(bool compilation, bool multiDisc);
