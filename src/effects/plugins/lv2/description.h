#pragma once

#include "effects/plugins/lv2/state.h"
#include "engine/module_tables.h"

// Describes the installed LV2 effects from their Turtle files. None of their code is loaded.

// Effect chains from other operating systems use this prefix, too.
constexpr std::wstring_view LV2Prefix = L"{AU}:";

struct LV2Control {
    XStr Symbol;
    XStr Name;
    XStr Group;
    XStr Unit;
    float Minimum = 0, Maximum = 1, Default = 0;
    bool IsHidden = false;
    bool IsLogarithmic = false;
    bool IsInteger = false;
    bool IsToggle = false;
    std::map<float, XStr> ScalePoints;   // of a control that takes only these values
};

struct LV2Description {
    XStr URI;
    std::vector<LV2Control> Controls;   // without the hidden ones
    std::map<XStr, LV2State> Presets;   // by name
};

std::vector<PlugIn> ListLV2PlugIns();
XStr LV2MakerOf(const XStr &path);
std::optional<LV2Description> DescribeLV2PlugIn(const XStr &path);
