#pragma once

#include "engine/module.h"

#include <span>

// A setting that a module offers on its page: a number in the settings store that chooses one of a few texts.
// The first choice is the default.
struct ModuleOption {
    const wchar_t *Title;
    const wchar_t *SettingsPath;   // below the settings root, "Tagging\WaveTagDefault"
    const wchar_t *Choices[16];
};

// Answers "Options" and its like: the option Index, the choice Number. False past the last of either.
bool DescribeOption(std::span<const ModuleOption> options, STModuleValue &value);

// The choice that the settings hold for a path of the form above.
uint32_t ChosenOption(const wchar_t *settingsPath);

// What converts formats and rates is told by the application's settings for resampling and dither. A module
// with a resampler setting of its own hands that in. Empty when nothing is set: samples are then rounded.
XStr ConverterOptions(XStr ownResampler = {});
