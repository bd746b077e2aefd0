#pragma once

#include "ui/pages/tables/field.h"

struct CodecOptionGroups {
    bool showTaggingOptions = true;
    bool showDecodingOptions = true;
    bool showEncoders = true;
};

// Creates a table with the options of all decoders and encoders. The ids are paths in the settings, so
// modules that use the same path share one value.
PageTable moduleOptionsTable(CodecOptionGroups groups);
