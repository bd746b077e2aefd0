#pragma once

#include "ui/tageditor/state/intermediate.h"

#include <vector>

// One field of one or several files, shown in one row.
struct ZKTEditTagsEntry {
    XStr name;                       // empty until the user has named a new row
    XStr value;                      // as it is stored, or the marker when the files differ
    bool hasSeveralValues = false;   // as in STInternalTag
    bool isFixedField = false;
    bool isEdited = false;

    bool hasDifferentValues() const { return value == QXTag::strDifferent; }
    bool shouldWrite() const { return isEdited && !name.IsEmpty() && !hasDifferentValues(); }

    // Returns the value with "; " between multiple values, and line feeds between lines.
    XStr displayValue() const;
    // Returns whether the value changed. Values and line breaks that were not edited are kept, except in
    // fields such as the artist: there, an edit makes every ";" a separator.
    bool setDisplayValue(const XStr &text);
};

// Returns the fixed fields in their order, then all other fields that any of the files has in that tag,
// sorted by name.
std::vector<ZKTEditTagsEntry> makeEntries(EditStates files, QXTag ZKTEditTagsIntermediate::*tag,
                                          const XStrList &fixedFields = {});
