#pragma once

#include "naming/file_naming.h"

// What the window around a settings page knows about the conversion.
struct PageContext {
    bool ownedByRipper = false;     // decides which effects are offered
    bool allowSameFolder = true;    // outputs may be written beside their source
    uint32_t knownSampleRate = 0;   // 0: it depends on the source
    uint32_t knownChannels = 0;
    std::optional<ZKTFileNaming> defaultFileNaming = {};   // for new entries of the Multi Encoder
    // For the examples that the naming dialog shows.
    XStr encoder = {};
    XFileName exampleSource = {};

    static PageContext forRipper(ZKTFileNaming defaultNaming)
    {
        return {true, false, 44100, 2, std::move(defaultNaming)};
    }
};
