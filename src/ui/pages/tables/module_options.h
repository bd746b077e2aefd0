#pragma once

#include "ui/pages/tables/field.h"

struct CodecOptionGroups {
    bool showTaggingOptions = true;
    bool showDecodingOptions = true;
    bool showEncoders = true;
};

// Asks every decoder and encoder for its options. The ids are paths in the settings, so rows that modules
// share have one value.
PageTable moduleOptionsTable(CodecOptionGroups groups);
