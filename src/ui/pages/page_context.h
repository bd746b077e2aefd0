#pragma once

#include "naming/file_naming.h"

// Information about the conversion that a window passes to its settings page.
struct PageContext {
    bool ownedByRipper = false;     // determines which effects are available
    bool allowSameFolder = true;    // outputs may be written beside their source
    uint32_t knownSampleRate = 0;   // 0 if it depends on the source
    uint32_t knownChannels = 0;
    std::optional<ZKTFileNaming> defaultFileNaming = {};   // for new entries of the Multi Encoder
    // For the example in the naming dialog.
    XStr encoder = {};
    XFileName exampleSource = {};

    static PageContext forRipper(ZKTFileNaming defaultNaming)
    {
        return {true, false, 44100, 2, std::move(defaultNaming)};
    }
};
