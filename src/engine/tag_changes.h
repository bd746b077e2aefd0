#pragma once

#include "tags/tag.h"

// A tag edit: the named fields are removed first, then the others are written.
struct TagChanges {
    NTag Written;
    XStrList Removed;

    bool IsEmpty() const { return Written.Tags.empty() && Removed.IsEmpty(); }
};
