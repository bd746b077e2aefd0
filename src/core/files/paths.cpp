/*
 * Takes paths apart and joins them purely as text. NameAfter and FolderBefore split at the last
 * separator, and together their results are the whole path; most functions for names and folders
 * rest on them. The functions for "~" rely on HomeFolder and leave a path alone if HOME is not
 * set.
 */
#include "core/files/paths.h"

#include "core/text/text_tools.h"

#include <algorithm>
#include <cstdlib>

namespace
{

std::wstring_view NameAfter(std::wstring_view path, wchar_t separator)
{
    return path.substr(path.rfind(separator) + 1);   // npos + 1 is 0 if there is no separator
}

std::wstring_view FolderBefore(std::wstring_view path, wchar_t separator)
{
    return path.substr(0, path.size() - NameAfter(path, separator).size());
}

XStr HomeFolder()
{
    const char *home = std::getenv("HOME");
    return home ? PathFromOS(home) : XStr();
}

}   // namespace

XStr GetFileExtension(std::wstring_view path)
{
    const std::wstring_view name = NameAfter(path, L'/');
    const size_t dot = name.rfind(L'.');
    // Only the last dot of the name counts: "a.tar.gz" gives ".gz", and ".hidden" is all
    // extension.
    return dot == std::wstring_view::npos ? L"." : XStr(name.substr(dot));
}

XStr GetFileName(std::wstring_view path)
{
    return NameAfter(path, L'/');
}

XStr GetFileTitle(std::wstring_view path)
{
    return RemoveFileExtension(GetFileName(path));
}

XStr RemoveFileExtension(std::wstring_view path)
{
    const std::wstring_view folder = FolderBefore(path, L'/'), name = NameAfter(path, L'/');
    // Searching only the name protects dots in folders: "/v1.0/song" stays as it is. Without a
    // dot, rfind returns npos, and min keeps the whole name.
    return path.substr(0, folder.size() + std::min(name.rfind(L'.'), name.size()));
}

XStr GetParentFolder(std::wstring_view path)
{
    const std::wstring_view folder = FolderBefore(path, L'/');
    return folder.empty() && !path.empty() ? L"./" : folder;
}

XStr GetSharedFolder(std::wstring_view path, std::wstring_view other)
{
    // "/Music/Abba/1.mp3" and "/Music/Abc/2.mp3" agree up to "/Music/Ab". Cutting that back to the
    // last slash gives "/Music/", so that no half name remains.
    const auto end = std::ranges::mismatch(path, other).in1;
    return FolderBefore({path.begin(), end}, L'/');
}

XStr GetFileNameBackslash(std::wstring_view path)
{
    return NameAfter(path, L'\\');
}

XStr GetParentFolderBackslash(std::wstring_view path)
{
    const std::wstring_view folder = FolderBefore(path, L'\\');
    return folder.empty() ? path : folder;
}

XStr EnsureTrailingSlash(std::wstring_view path)
{
    XStr result(path);
    result.EnsureEndsWith(L'/');
    return result;
}

XStr RemoveTrailingSlashes(std::wstring_view path)
{
    XStr result(path);
    result.TrimRightChar(L'/');
    return result;
}

XStr AppendPathComponent(std::wstring_view path, std::wstring_view component)
{
    component.remove_prefix(std::min(component.find_first_not_of(L'/'), component.size()));
    // Exactly one slash joins the parts, also after "/" alone. An empty path therefore puts the
    // component into the root.
    return RemoveTrailingSlashes(path).Append(L"/").Append(component);
}

XStr PopLastPathComponent(XStr &path, bool cut)
{
    const std::wstring_view text = path;
    const size_t leading = std::min(text.find_first_not_of(L'/'), text.size());
    if (text.size() - leading <= 1)
        return {};
    const XStr trimmed = RemoveTrailingSlashes(path);
    const XStr folder = FolderBefore(trimmed, L'/');
    const XStr name = folder.IsEmpty() ? XStr() : GetFileName(trimmed);
    // From "/Music/Abba//", this returns "Abba" and leaves "/Music/" with cut, or "/Music/Abba/"
    // without it. A single name such as "Abba/" is never cut away.
    if (cut)
        path = folder.IsEmpty() ? trimmed : folder;
    else if (text.ends_with(L'/'))
        path = trimmed + L"/";
    return name;
}

XStr RemoveLeadingDots(std::wstring_view path)
{
    std::wstring result;
    // All dots at the start of each name are dropped, others stay: "..a/.b/c.d" becomes "a/b/c.d".
    for (const wchar_t c : path)
        if (c != L'.' || !(result.empty() || result.back() == L'/'))
            result += c;
    return result;
}

bool IsHiddenFile(std::wstring_view path)
{
    return NameAfter(path, L'/').starts_with(L'.');
}

bool IsInITunesAutoAddFolder(std::wstring_view path)
{
    return path.find(L"/Automatically Add to iTunes.localized/") != std::wstring_view::npos;
}

XStr QuoteString(std::wstring_view text)
{
    return L"\"" + XStr(text) + L"\"";
}

bool WildcardMatch(std::wstring_view name, std::wstring_view pattern)
{
    size_t n = 0;
    size_t p = 0;
    // The positions to continue from when the last "*" has to match one more character.
    size_t star = std::wstring_view::npos;
    size_t retry = 0;
    // Only the last "*" has to be retried, each time with one more character. For "abab" and
    // "*ab", the pattern is used up after the first "ab", so the star takes "a", then "ab", and
    // the rest matches. Letters match in either case.
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == L'*') {
            star = ++p;
            retry = n;
        } else if (p < pattern.size() &&
                   (pattern[p] == L'?' || WStrEqualNoCase(name.substr(n, 1), pattern.substr(p, 1)))) {
            ++n;
            ++p;
        } else if (star != std::wstring_view::npos) {
            p = star;
            n = ++retry;
        } else {
            return false;
        }
    }
    // The name is used up, so the rest of the pattern may contain nothing but stars, which match
    // the empty text.
    return pattern.find_first_not_of(L'*', p) == std::wstring_view::npos;
}

bool ExpandTildePath(XStr &path)
{
    const XStr home = HomeFolder();
    // The slash is required: "~name", which means another user's home in a shell, is not expanded.
    if (home.IsEmpty() || !(path == L"~" || path.StartsWith(L"~/")))
        return false;
    path = path == L"~" ? home : AppendPathComponent(home, path.Mid(3));
    return true;
}

bool AbbreviateHomePath(XStr &path)
{
    const XStr home = HomeFolder();
    // Comparing with the slash keeps "/home/me2" from becoming "~2" when the home folder is
    // "/home/me".
    if (home.IsEmpty() || !(path == home || path.StartsWith(home + L"/")))
        return false;
    path.ReplacePrefix(home, L"~");
    return true;
}

XStr ResolveTypedFolder(const XStr &typed)
{
    XStr folder = Trimmed(typed);
    // A relative "Music" becomes "~/Music" first, so that the expansion below treats both alike.
    if (!folder.IsEmpty() && !folder.StartsWith(L"/") && !folder.StartsWith(L"~/") && folder != L"~")
        folder = L"~/" + folder;
    ExpandTildePath(folder);
    return folder;
}

XStr HomeRelativeDisplayPath(std::wstring_view path)
{
    // Removing the trailing slashes would leave nothing of the root.
    if (path == L"/")
        return path;
    XStr shown = RemoveTrailingSlashes(path);
    if (AbbreviateHomePath(shown))
        shown.ReplacePrefix(L"~/", L"");
    return shown;
}
