#include "core/settings/home_paths.h"

#include "core/text/options.h"

namespace
{

// Within option strings and commands, a path stands between blanks, quotes or marks for quotes, such as
// "{qt}".
XStr MoveInText(const XStr &text, const XStr &from, const XStr &to)
{
    const auto isOneOf = [](wchar_t c, std::wstring_view marks) { return marks.find(c) != marks.npos; };
    const std::wstring &old = text.Text();
    std::wstring moved;
    size_t end = 0;
    for (size_t start; (start = old.find(from, end)) != std::wstring::npos;) {
        moved.append(old, end, start - end);
        end = start + from.Text().size();
        const bool isWhole = (start == 0 || isOneOf(old[start - 1], L" \"'}=")) &&
                             (end == old.size() || isOneOf(old[end], L"/ \"'{\\"));
        moved += isWhole ? to : from;
    }
    return moved.append(old, end);
}

// The data of a stored location names the volume of its folder, and so would still lead to the old home. The
// path, which is stored beside it, is enough.
bool IsMovedLocation(const XJSON::AnyType &value, const XStr &from, const XStr &to)
{
    std::string data;
    if (!Base64Decode(value.AsString().ToUTF8(), data))
        return false;
    const XStr path = XListElementValue(PathFromOS(data)).Value(L"path");
    return MoveInText(path, from, to) != path;
}

}   // namespace

XJSON::AnyType MoveHomePaths(const XJSON::AnyType &settings, const XStr &from, const XStr &to)
{
    switch (settings.GetType()) {
    case XJSON::Type::Object: {
        XJSON::Object moved;
        for (const XJSON::Object::Member &member : settings.AsObject())
            if (!IsMovedLocation(member.Value, from, to))
                moved.Add(MoveInText(member.Name, from, to), MoveHomePaths(member.Value, from, to));
        return moved;
    }
    case XJSON::Type::Array: {
        XJSON::Array moved;
        for (const XJSON::AnyType &value : settings.AsArray())
            moved.Add(MoveHomePaths(value, from, to));
        return moved;
    }
    case XJSON::Type::String:
        return MoveInText(settings.AsString(), from, to);
    default:
        return settings;
    }
}
