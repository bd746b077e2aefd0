#pragma once

#include "ui/tageditor/state/intermediate.h"

#include <vector>

// One field of one or several files, as a row shows it.
struct ZKTEditTagsEntry {
    XStr name;    // empty for a row that the user has yet to name
    XStr value;   // as it is stored, or the marker when the files differ
    bool isFixedField = false;
    bool isEdited = false;

    bool isDifferent() const { return value == QXTag::strDifferent; }
    bool shouldWrite() const { return isEdited && !name.IsEmpty() && !isDifferent(); }

    // With "; " between several values, and line feeds between lines.
    XStr displayValue() const;
    // Answers whether that changed the value. Lines keep the kind of break that they had.
    bool setDisplayValue(XStr text);
};

// The fixed fields in their order, then all others that one of the files has in that tag, by name.
std::vector<ZKTEditTagsEntry> makeEntries(EditStates files, QXTag ZKTEditTagsIntermediate::*tag,
                                          const XStrList &fixedFields = {});
