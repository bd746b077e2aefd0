#include "core/files/paths.h"

#include "core/files/placement_steps.h"

#include <algorithm>
#include <linux/magic.h>
#include <unistd.h>

namespace
{

// The number of bytes that a name must stay below. The file system allows 255, but suffixes such as ".tmp"
// must fit as well.
constexpr size_t NameLengthLimit = 250;

size_t ByteLength(std::wstring_view text)
{
    return PathToOS(text).size();
}

// Returns the limit of the file system at this path. Encrypted folders, for example, allow only shorter
// names. The driver ntfs-3g appends 19 characters while it replaces a file, and fails if they don't fit.
size_t GetNameLengthLimit(XStr path)
{
    long longestName;
    while ((longestName = pathconf(PathToOS(path).c_str(), _PC_NAME_MAX)) < 0)
        if (PopLastPathComponent(path, true).IsEmpty())
            return NameLengthLimit;
    if (IsOnFileSystem(PathToOS(path), {FUSE_SUPER_MAGIC}))
        longestName -= 20;
    return std::clamp<size_t>(static_cast<size_t>(longestName) - 5, 50, NameLengthLimit);
}

XStr TruncateComponent(const XStr &component, size_t bytes)
{
    XStr name = PathFromOS(TruncateName(PathToOS(component), bytes));
    name.TrimRight();
    return name;
}

XStr FitComponentName(const XStr &component, bool isLast, size_t limit)
{
    if (ByteLength(component) < limit)
        return component;
    if (!isLast)
        return TruncateComponent(component, limit - 1);
    XStr extension = GetFileExtension(component);
    // A full stop in a long title doesn't start an extension.
    if (extension.Contains(L" ") || ByteLength(extension) > limit / 2)
        extension = L".";
    const XStr title = extension == L"." ? component : RemoveFileExtension(component);
    const XStr shortened = TruncateComponent(title, limit - ByteLength(extension) - 1);
    return extension == L"." ? shortened : shortened + extension;
}

// Returns the position of the dot that starts the extension, or npos.
size_t FindExtensionDot(std::wstring_view path)
{
    const size_t name = path.rfind(L'/') + 1;
    const size_t dot = path.rfind(L'.');
    return dot < name ? std::wstring_view::npos : dot;
}

// Replaces the characters listed in pairs, and control characters. The dot of the extension is always kept.
std::wstring ReplaceCharacters(std::wstring_view path, size_t start, std::wstring_view pairs,
                               bool keepSlashes)
{
    if (pairs.empty())
        pairs = L"/-";
    std::wstring text(path);
    size_t dot = FindExtensionDot(text);
    for (size_t i = start; i < text.size(); ++i) {
        if (keepSlashes && text[i] == L'/')
            continue;
        size_t pair = 0;
        while (pair + 1 < pairs.size() && pairs[pair] != text[i])
            pair += 2;
        if (pair + 1 < pairs.size() && i != dot) {
            if (pairs[pair + 1] == L'*') {
                text.erase(i--, 1);
                dot = FindExtensionDot(text);
                continue;
            }
            text[i] = pairs[pair + 1] == L'/' ? L'-' : pairs[pair + 1];   // "/" would create a folder
        }
        if (text[i] < 31)   // 31 is harmless and has always been allowed
            text[i] = L'_';
    }
    return text;
}

size_t CountLeadingSlashes(std::wstring_view path)
{
    return std::min(path.find_first_not_of(L'/'), path.size());
}

// Shortens the last name down to 60 characters, then the folders above it. The start of the path stays
// unchanged.
void LimitLength(XStr &path, int64_t startLength)
{
    while (path.Length() >= 1024) {
        const int64_t slash = path.ReverseFindChar(L'/');
        const int64_t dot = path.ReverseFindChar(L'.');
        const int64_t end = dot > slash ? dot : path.Length() + 1;
        if (slash && end - slash > 61) {
            path.DeleteChar(end - 1);
        } else if (slash > startLength + 1) {
            const bool hasOneCharacterLeft = path.ReverseFindChar(L'/', slash - 1) == slash - 2;
            path.DeleteRange(slash - 1, hasOneCharacterLeft ? slash : slash - 1);
        } else {
            return;
        }
    }
}

// Joins the names so that each fits the file system and is visible: leading dots and blanks are removed.
XStr JoinSafely(XStr path, const XStrList &names, size_t nameLengthLimit, bool limitLength)
{
    const int64_t startLength = path.Length();
    for (size_t i = 0; i < names.Count(); ++i) {
        const std::wstring name = FitComponentName(names[i], i + 1 == names.Count(), nameLengthLimit).Text();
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
    // The first character of a path is never replaced: a relative one may start with "." or "~".
    const size_t start = isPath ? CountLeadingSlashes(path) + 1 : 0;
    const std::wstring text = ReplaceCharacters(path, start, pairs, keepSlashes);
    const size_t slashes = CountLeadingSlashes(text);
    XStr root = text.substr(0, slashes);
    XStrList names(text.substr(slashes), L"/");
    names.RemoveAll(L"");
    if (!isPath) {
        if (names.IsEmpty())
            names.Add(L"");
        return JoinSafely(root, names, NameLengthLimit, limitLength);
    }
    if (slashes == 0 && !names.IsEmpty()) {   // a relative path may start with "." or ".."
        root = names[0];
        names.RemoveAt(0);
    }
    return JoinSafely(root, names, GetNameLengthLimit(path), limitLength);
}

XStr AppendSafePath(std::wstring_view folder, std::wstring_view generated, std::wstring_view pairs)
{
    XStrList names(ReplaceCharacters(generated, 0, pairs, true), L"/");
    names.RemoveAll(L"");
    return JoinSafely(folder, names, GetNameLengthLimit(folder), true);
}
