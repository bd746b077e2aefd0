#pragma once

#include "core/text/string_list.h"

// The settings of the batch converter that the configuration window edits.
struct BatchConverterOptions {
    XStrList favouriteFolders;
    bool showHidden = false;
    bool showPackageFolders = false;
    XStr startupFolder;   // empty: the folder that was shown last

    static BatchConverterOptions load();
    bool save() const;   // as part of the thread's transaction, if there is one
};
