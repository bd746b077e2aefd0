#pragma once

#include "engine/properties.h"
#include "tags/tag.h"

// A tag edit: the named fields are removed first, then the others are written.
struct TagChanges {
    NTag Written;
    XStrList Removed;

    bool IsEmpty() const { return Written.Tags.empty() && Removed.IsEmpty(); }
};

namespace Property
{

// Set, for decoders: applies the TagChanges that Data points to to the file Text1. On failure the file is
// unchanged.
constexpr Name ChangeIDTags = L"ChangeIDTags";

}   // namespace Property
