#include "core/files/paths.h"

#include <algorithm>
#include <unistd.h>

namespace
{

// A name takes fewer bytes than this. The file system allows 255: suffixes like ".tmp" have to fit, too.
constexpr size_t UsualNameLimit = 250;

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
            return UsualNameLimit;
    return std::clamp<size_t>(static_cast<size_t>(longest) - 5, 50, UsualNameLimit);
}

// Takes characters off the end of the title until it has at most that many bytes.
XStr ShortenNameToFit(XStr title, size_t bytes)
{
    size_t size = ByteLength(title);
    while (size > bytes && title.Length() > 1) {
        size -= ByteLength(title.Right(1));
        title.RemoveRight(1);
    }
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
std::wstring ReplaceCharacters(std::wstring_view path, size_t start, std::wstring_view pairs,
                               bool keepSlashes)
{
    if (pairs.empty())
        pairs = L"/-";
    std::wstring text(path);
    size_t dot = ExtensionDot(text);
    for (size_t i = start; i < text.size(); ++i) {
        if (keepSlashes && text[i] == L'/')
            continue;
        size_t pair = 0;
        while (pair + 1 < pairs.size() && pairs[pair] != text[i])
            pair += 2;
        if (pair + 1 < pairs.size() && i != dot) {
            if (pairs[pair + 1] == L'*') {
                text.erase(i--, 1);
                dot = ExtensionDot(text);
                continue;
            }
            text[i] = pairs[pair + 1];
        }
        if (text[i] < 31)
            text[i] = L'_';
    }
    return text;
}

size_t LeadingSlashes(std::wstring_view path)
{
    return std::min(path.find_first_not_of(L'/'), path.size());
}

// Shortens the last name, and once that is down to 60 characters the folders that hold it, as far as they do
// not belong to the start of the path.
void LimitLength(XStr &path, int64_t startLength)
{
    while (path.Length() >= 1024) {
        const int64_t slash = path.ReverseFindChar(L'/');
        const int64_t dot = path.ReverseFindChar(L'.');
        const int64_t end = dot > slash ? dot : path.Length();
        if (slash && end - slash > 61) {
            path.DeleteChar(end - 1);
        } else if (slash > startLength + 1) {
            const bool isLastOfFolder = path.ReverseFindChar(L'/', slash - 1) == slash - 2;
            path.DeleteRange(slash - 1, isLastOfFolder ? slash : slash - 1);
        } else {
            return;
        }
    }
}

// Every name fits the file system and is visible: no dots and blanks in front.
XStr JoinSafely(XStr path, const XStrList &names, size_t nameLimit, bool limitLength)
{
    const int64_t startLength = path.Length();
    for (size_t i = 0; i < names.Count(); ++i) {
        const std::wstring name = FitComponentName(names[i], i + 1 == names.Count(), nameLimit).Text();
        const size_t visible = name.find_first_not_of(L". ");
        if (!path.IsEmpty())
            path.EnsureEndsWith(L'/');
        path += visible == std::wstring::npos ? L"_" : name.substr(visible);
    }
    if (limitLength)
        LimitLength(path, startLength);
    return path;
}

}   // namespace

XStr MakeSafeFilePath(std::wstring_view path, bool limitLength, std::wstring_view pairs, bool keepSlashes,
                      bool isPath)
{
    const std::wstring text =
        ReplaceCharacters(path, isPath ? LeadingSlashes(path) + 1 : 0, pairs, keepSlashes);
    const size_t slashes = LeadingSlashes(text);
    XStr start = text.substr(0, slashes);
    XStrList names(text.substr(slashes), L"/");
    names.RemoveAll(L"");
    if (!isPath) {
        if (names.IsEmpty())
            names.Add(L"");
        return JoinSafely(start, names, UsualNameLimit, limitLength);
    }
    if (slashes == 0 && !names.IsEmpty()) {   // "." and ".." begin relative paths
        start = names[0];
        names.RemoveAt(0);
    }
    return JoinSafely(start, names, NameLimit(path), limitLength);
}

XStr AppendSafePath(std::wstring_view folder, std::wstring_view generated, std::wstring_view pairs)
{
    XStrList names(ReplaceCharacters(generated, 0, pairs, true), L"/");
    names.RemoveAll(L"");
    return JoinSafely(folder, names, NameLimit(folder), true);
}
