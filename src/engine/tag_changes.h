#pragma once

#include "engine/properties.h"
#include "tags/tag.h"

// What turns one tag into another: first the names are removed, then the elements written.
struct TagChanges {
    NTag Written;
    XStrList Removed;

    bool IsEmpty() const { return Written.Tags.empty() && Removed.IsEmpty(); }
};

namespace Property
{

// Set, of decoders: makes the TagChanges that Data points to in the file Text1, wholly or not at all.
constexpr Name ChangeIDTags = L"ChangeIDTags";

}   // namespace Property
