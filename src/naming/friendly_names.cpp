/*
 * Converts between paths and the short names shown to the user. A path below one of the user's
 * folders starts with the name of that folder, and both directions use the same cached list of
 * folders, so that an edited name can lead back to its path. An extension that was removed for
 * display is taken from the old path again. Addresses are named after the last part of their path
 * instead.
 */
#include "naming/friendly_names.h"

#include "core/clock.h"
#include "core/files/paths.h"
#include "core/text/web_text.h"
#include "naming/replacement.h"
#include "net/media_file.h"
#include "net/url.h"
#include "platform/folders.h"
#include "platform/volumes.h"

#include <algorithm>
#include <cstdlib>

namespace
{

struct NamedFolder {
    XStr Path, Name;   // both with a trailing "/"
};

// Returns the user's folders for music, documents and so on. A disabled one is the home folder itself.
std::vector<NamedFolder> ListUserFolders()
{
    using enum UserFolder;
    std::vector<NamedFolder> folders;
    for (const UserFolder kind : {Music, Documents, Downloads, Desktop, Movies, Public, Pictures}) {
        const std::string bytes = FindUserFolder(kind);
        const XStr path = PathFromOS(bytes), name = GetFileName(RemoveTrailingSlashes(path)) + L"/";
        const bool isTaken = std::ranges::find(folders, name, &NamedFolder::Name) != folders.end();
        // The first folder of a name wins, because a second one with the same name could not be
        // told apart when a name is converted back. A path of "/" would match the start of every
        // absolute path.
        if (bytes != HomeFolder() && path != L"/" && !isTaken)
            folders.push_back({path, name});
    }
    return folders;
}

// Lists request thousands of names in a row. The desktop's configuration file is therefore read at most once
// per second.
const std::vector<NamedFolder> &UserFolders()
{
    // With a list for each thread, no lock is needed. A later call on the same thread can replace
    // the contents behind the returned reference.
    thread_local std::vector<NamedFolder> folders;
    thread_local std::string home;
    thread_local uint32_t readAt = 0;
    if (home != HomeFolder() || GetTickCountMs() - readAt > 1000) {
        folders = ListUserFolders();
        home = HomeFolder();
        readAt = GetTickCountMs();
    }
    return folders;
}

}   // namespace

XStr friendlyNameExt(std::wstring_view path)
{
    // The slash lets the folder itself match, and keeps "/home/u/Music2" from matching
    // "/home/u/Music/".
    XStr name = EnsureTrailingSlash(path);
    if (std::ranges::none_of(UserFolders(), [&](const NamedFolder &folder) {
            return name.ReplacePrefix(folder.Path, folder.Name);
        }))
        AbbreviateHomePath(name);
    return name == L"/" ? name : RemoveTrailingSlashes(name);
}

XStr friendlyName(std::wstring_view path)
{
    return RemoveFileExtension(friendlyNameExt(path));
}

XStr pathFromFriendlyName(std::wstring_view name, std::wstring_view oldPath)
{
    XStr path = name;
    const bool isInUserFolder = std::ranges::any_of(UserFolders(), [&](const NamedFolder &folder) {
        return path.ReplacePrefix(folder.Name, folder.Path);
    });
    if (!isInUserFolder && path.StartsWith(L"~/"))
        ExpandTildePath(path);
    // For the old path "/a/Old.flac", the name "New" becomes "/a/New" here and gets ".flac" below.
    if (!path.StartsWith(L"/"))
        path = GetParentFolder(oldPath) + path;
    path = RemoveTrailingSlashes(path);

    // Existing folder names are kept, even if they would not be allowed for a new folder.
    const XStr kept = GetSharedFolder(path, oldPath);
    const XStr extension = GetFileExtension(oldPath);
    return MakeValidOnDisk(
        AppendSafePath(kept, path.Mid(kept.Length() + 1) + (extension == L"." ? XStr() : extension)));
}

XStr RemoveTypedExtension(std::wstring_view name, std::wstring_view extension)
{
    const XStr text = name;
    const auto length = static_cast<int64_t>(extension.size());
    // The name ".mp3" alone is kept, because removing the extension would leave nothing.
    const bool hasIt = length > 1 && text.Length() > length && text.EndsWith(extension, true);
    return hasIt ? text.Left(text.Length() - length) : text;
}

XStr friendlyFolderName(std::wstring_view path)
{
    const XStr name = friendlyNameExt(path);
    if (name == L"~") {
        const char *const user = getenv("USER");
        return user ? PathFromOS(user) : name;
    }
    const XStr volume = PathFromOS(FindRemovableVolume(PathToOS(path)));
    if (volume.IsEmpty())
        return name;
    // Positions start at 1, so the length plus 2 skips the volume and the slash after it:
    // "/media/Stick/Album" gives "Album".
    const XStr inside = RemoveTrailingSlashes(path).Mid(volume.Length() + 2);
    if (!inside.IsEmpty())
        return inside + L" on " + GetFileName(volume);
    const bool isShare = std::ranges::count(ListNetworkMounts(), PathToOS(volume)) > 0;
    return (isShare ? L"Network: " : L"Volume: ") + GetFileName(volume);
}

XStr NameOfURL(const XStr &url)
{
    KL::urlParts parts;
    if (!KL::parseURL(parts, url.ToUTF8()))
        return {};
    const std::string path = KL::splitPathQuery(parts).first;
    // Decoding after the split keeps an encoded slash in the name: "a%2Fb.mp3" becomes "a/b.mp3",
    // and then "a-b.mp3". Without a slash, npos + 1 is 0, which takes the whole path.
    const std::string name = KL::percentDecode(std::string_view(path).substr(path.rfind('/') + 1));
    XStr text = XStr::FromUTF8(name.empty() ? parts.host : name);
    text.Replace(L"/", L"-");
    return text;
}

XStr ShownSource(const XStr &source)
{
    if (!XMediaFile::IsURL(source))
        return source;
    const std::wstring_view address = source;
    return GetParentFolder(address.substr(0, address.find_first_of(L"?#"))) + NameOfURL(source);
}
