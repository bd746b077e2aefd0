#pragma once

#include "core/json.h"

#include <map>

// The settings of an LV2 plug-in. In a chain they are the base64 text of a JSON document.
struct LV2State {
    XStr URI;
    std::map<XStr, float> Controls;   // by symbol; missing ones have their defaults
    std::string PlugInState;          // additional state of the plug-in, in Turtle format

    XJSON::AnyType ToJSON() const;
    static LV2State FromJSON(const XJSON::AnyType &document);
    XStr ToText() const;
    static LV2State FromText(const XStr &text);   // returns the defaults if the text is invalid
};
