#pragma once

#include "core/text/string_list.h"

// The settings of the batch converter that the configuration window edits.
struct BatchConverterOptions {
    XStrList favouriteFolders;
    bool showHidden = false;
    bool showPackageFolders = false;
    XStr startupFolder;   // empty: where the user was last

    static BatchConverterOptions load();
    bool save() const;   // within the thread's transaction, when there is one
};
