/*
 * Converts plug-in settings to JSON and back, with base64 around it when they are stored as option
 * text. The helper gets the plain JSON instead. Reading is lenient: unusable parts fall back to
 * defaults rather than causing an error.
 */
#include "effects/plugins/lv2/state.h"

#include <algorithm>
#include <cfloat>

// Both directions depend on this marker. A state text without it is ignored when read.
static constexpr std::wstring_view DataMarker = L"{NSData}:";

static XStr ToBase64(const std::string &bytes)
{
    return XStr::FromUTF8(Base64Encode(bytes.data(), bytes.size()));
}

XJSON::AnyType LV2State::ToJSON() const
{
    XJSON::Object document;
    document.Add(L"uri", URI);
    XJSON::Object &controls = document.AddObject(L"controls");
    for (const auto &[symbol, value] : Controls)
        controls.Add(symbol, value);
    if (!PlugInState.empty())
        document.Add(L"state", XStr(DataMarker) + ToBase64(PlugInState));
    return document;
}

LV2State LV2State::FromJSON(const XJSON::AnyType &json)
{
    const XJSON::Object &document = json.AsObject();
    LV2State state;
    state.URI = document.Get(L"uri").AsString();
    // Converting a double outside the range of float is undefined, so 1e300 becomes FLT_MAX first.
    for (const auto &[symbol, value] : document.Get(L"controls").AsObject())
        state.Controls[symbol] = static_cast<float>(std::clamp<double>(value.AsNumber(), -FLT_MAX, FLT_MAX));
    // A failed decoding may leave partial bytes, which must not reach the plug-in.
    if (XStr plugInState = document.Get(L"state").AsString();
        plugInState.ReplacePrefix(DataMarker, L"") && !Base64Decode(plugInState.ToUTF8(), state.PlugInState))
        state.PlugInState.clear();
    return state;
}

XStr LV2State::ToText() const
{
    return ToBase64(ToJSON().ToString().ToUTF8());
}

LV2State LV2State::FromText(const XStr &text)
{
    std::string json;
    const auto document =
        Base64Decode(text.ToUTF8(), json) ? XJSON::Parse(XStr::FromUTF8(json)) : std::nullopt;
    return document ? FromJSON(*document) : LV2State();
}
