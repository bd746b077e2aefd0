#include "core/paths.h"

#include <algorithm>
#include <unistd.h>

namespace
{

// A name takes fewer bytes than this. The file system allows 255: endings like ".tmp" have to fit, too.
constexpr size_t usualNameLimit = 250;

size_t ByteLength(std::wstring_view text)
{
    return PathToOS(text).size();
}

// The limit where the path leads: encrypted folders, for one, hold shorter names than others.
size_t NameLimit(XStr path)
{
    long longest;
    while ((longest = pathconf(PathToOS(path).c_str(), _PC_NAME_MAX)) < 0)
        if (PopLastPathComponent(path, true).IsEmpty())
            return usualNameLimit;
    return std::clamp<size_t>(static_cast<size_t>(longest) - 5, 50, usualNameLimit);
}

// Takes characters off the end of the title until it has at most that many bytes.
XStr ShortenNameToFit(XStr title, size_t bytes)
{
    size_t size = ByteLength(title);
    while (size > bytes && title.Length() > 1)
        size -= ByteLength(title.Right(1)), title.RemoveRight(1);
    return title;
}

XStr FitComponentName(const XStr &component, bool isLast, size_t limit)
{
    if (ByteLength(component) < limit)
        return component;
    if (!isLast)
        return ShortenNameToFit(component, limit - 1);
    XStr extension = GetFileExtension(component);
    // What follows a dot in the middle of a long title is no extension.
    if (ByteLength(extension) > limit / 2)
        extension = L".";
    const XStr title = extension == L"." ? component : RemoveFileExtension(component);
    const XStr fitting = ShortenNameToFit(title, limit - ByteLength(extension) - 1);
    return extension == L"." ? fitting : fitting + extension;
}

// The place of the dot that starts the extension, or npos.
size_t ExtensionDot(std::wstring_view path)
{
    const size_t name = path.rfind(L'/') + 1;
    const size_t dot = path.rfind(L'.');
    return dot < name ? std::wstring_view::npos : dot;
}

// Replaces what the pairs name, and control characters. The dot of the extension always stays.
void ReplaceCharacters(std::wstring &path, size_t start, std::wstring_view pairs, bool keepSlashes)
{
    size_t dot = ExtensionDot(path);
    for (size_t i = start; i < path.size(); ++i) {
        if (keepSlashes && path[i] == L'/')
            continue;
        size_t pair = 0;
        while (pair + 1 < pairs.size() && pairs[pair] != path[i])
            pair += 2;
        if (pair + 1 < pairs.size() && i != dot) {
            if (pairs[pair + 1] == L'*') {
                path.erase(i--, 1);
                dot = ExtensionDot(path);
                continue;
            }
            path[i] = pairs[pair + 1];
        }
        if (path[i] < 31)
            path[i] = L'_';
    }
}

// Shortens the last name, and once that is down to 60 characters the folder that holds it.
void LimitLength(XStr &path)
{
    for (int64_t slash; path.Length() >= 1024 && (slash = path.ReverseFindChar(L'/')) > 1;) {
        const int64_t dot = path.ReverseFindChar(L'.');
        const int64_t end = dot > slash ? dot : path.Length();
        path.DeleteChar(end - slash > 61 ? end - 1 : slash - 1);
    }
}

// Makes one slash of each run behind the first character and drops the one at the end.
XStr WithoutEmptyComponents(std::wstring_view path, size_t start)
{
    std::wstring result;
    const size_t first = std::min(path.find_first_not_of(L'/'), path.size());
    for (size_t i = 0; i < path.size(); ++i)
        if (i <= first || path[i] != L'/' || result.back() != L'/')
            result += path[i];
    if (result.size() > start + 1 && result.back() == L'/')
        result.pop_back();
    return result;
}

}   // namespace

XStr MakeSafeFilePath(std::wstring_view path, bool limitLength, std::wstring_view pairs, bool keepSlashes,
                      bool isPath)
{
    // A path keeps its leading slashes and the character behind them.
    const size_t start = isPath ? std::min(path.find_first_not_of(L'/'), path.size()) + 1 : 0;
    std::wstring replaced(path);
    ReplaceCharacters(replaced, start, pairs.empty() ? L"/-" : pairs, keepSlashes);

    XStr rest = replaced;
    XStrList components;
    for (XStr name; !(name = PopLastPathComponent(rest, true)).IsEmpty();)
        components.InsertAt(0, name);
    if (!isPath)
        components.InsertAt(0, rest);

    XStr result = isPath ? EnsureTrailingSlash(rest) : XStr();
    const size_t limit = isPath ? NameLimit(path) : usualNameLimit;
    for (size_t i = 0; i < components.Count(); ++i) {
        const bool isLast = i + 1 == components.Count();
        const std::wstring name = FitComponentName(components[i], isLast, limit).Text();
        const size_t visible = name.find_first_not_of(L". ");
        result += visible == std::wstring::npos ? L"_" : name.substr(visible);
        if (!isLast)
            result.EnsureEndsWith(L'/');
    }
    if (limitLength)
        LimitLength(result);
    return WithoutEmptyComponents(result, start);
}
