#pragma once

#include "engine/module.h"

#include <span>

// A setting of a module, stored as the number of one of its choices.
struct ModuleOption {
    const wchar_t *Title;
    const wchar_t *SettingsPath;   // below the settings root, such as "Tagging\WaveTagDefault"
    const wchar_t *Choices[16];
    uint32_t Initial = 0;   // the choice until one is stored
};

// Implements the property "Options": returns choice Number of option Index, or false after the last one.
bool DescribeOption(std::span<const ModuleOption> options, STModuleValue &value);

// The stored choice of an option by its settings path, or the initial one.
uint32_t ChosenOption(const wchar_t *settingsPath, uint32_t initial = 0);

// The options for converting sample formats and rates, from the application's settings for resampling and
// dither. A module can pass its own resampler setting. Empty if nothing is set.
XStr FormatConverterOptions(XStr ownResampler = {});
