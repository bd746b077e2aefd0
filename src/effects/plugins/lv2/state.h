#pragma once

#include "core/json.h"

#include <map>

// The settings of an LV2 plug-in. In a chain they are the base64 text of a JSON document.
struct LV2State {
    XStr URI;
    std::map<XStr, float> Controls;   // by symbol; what is missing has its default
    std::string Own;                  // what the plug-in keeps besides, in Turtle

    XJSON::AnyType ToJSON() const;
    static LV2State FromJSON(const XJSON::AnyType &document);
    XStr ToText() const;
    static LV2State FromText(const XStr &text);   // the defaults when it is no such text
};
