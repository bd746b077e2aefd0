/*
 * Holds what the playlist formats share: turning entries into lines and encoded bytes, and turning
 * lines back into paths. EntryPath shortens a path relative to the playlist's folder, and
 * ResolveEntry reverses this while also accepting the spellings of other programs.
 * ReadPlaylistFile joins the reading half: it loads a file, picks the reader by extension and
 * returns just the paths. Folders are passed with their trailing slash, so that names can be
 * appended directly.
 */
#include "tags/playlists/playlist.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/free_names.h"
#include "core/files/paths.h"
#include "core/text/text_lines.h"
#include "core/text/text_tools.h"
#include "core/text/web_text.h"
#include "tags/playlists/m3u.h"
#include "tags/playlists/pls.h"

#include <algorithm>

namespace
{

bool IsOnWeb(const XStr &name)
{
    return name.StartsWith(L"http://", true) || name.StartsWith(L"https://", true);
}

// Returns the path from a folder through "../", or the unchanged path if nothing but the root holds both. A
// link between them would lead elsewhere, so the result must name the same file.
XStr PathThroughParents(const XStr &path, const XStr &folder)
{
    const XStr shared = GetSharedFolder(path, folder);
    if (shared.Length() <= 1)
        return path;
    // For "/a/b/c.mp3" and the folder "/a/d/", the shared part is "/a/". This leaves "b/c.mp3",
    // and the one level from "/a/d/" up to "/a/" puts "../" in front.
    XStr relative = path.Mid(shared.Length() + 1);
    for (XStr level = folder; level.Length() > shared.Length();
         level = GetParentFolder(RemoveTrailingSlashes(level)))
        relative = L"../" + relative;
    // A file that doesn't exist has no identity to compare, so its full path is kept.
    const auto file = GetFileIdentity(path);
    return file && GetFileIdentity(folder + relative) == file ? relative : path;
}

// Takes "../" from the front of the name and a level from the folder in step: "../b/c.mp3" in
// "/a/d/" gives "/a/b/c.mp3". Extra steps stop at the root. Only leading "./" and "../" are
// handled, not those further inside.
XStr ResolveRelative(XStr name, XStr folder)
{
    name.Replace(L"\\", L"/");
    while (name.ReplacePrefix(L"./", L"")) {
    }
    for (; name.StartsWith(L"../") && !folder.IsEmpty(); name = name.Mid(4))
        if (folder != L"/")
            folder = GetParentFolder(RemoveTrailingSlashes(folder));
    return folder + name;
}

// Resolves a relative URL (RFC 3986 5.2), as far as playlists need it.
XStr ResolveOnWeb(const XStr &name, const XStr &listURL)
{
    const std::wstring &text = name.Text();
    // A colon before any slash, question mark or number sign ends a scheme. Schemes other than
    // http and https give an empty result, which ReadM3UPlaylist takes as no entry.
    if (const size_t end = text.find_first_of(L":/?#"); end != text.npos && text[end] == L':')
        return IsOnWeb(name) ? name : XStr();
    // The query is cut off first, as slashes in it would be taken for folders.
    const std::wstring base = listURL.Text().substr(0, listURL.Text().find_first_of(L"?#"));
    const size_t host = base.find(L"://") + 3;
    const size_t path = std::min(base.find(L'/', host), base.size());
    // Such a name brings its own host and takes only the scheme, up to the colon, from the list.
    if (name.StartsWith(L"//"))
        return XStr(base.substr(0, host - 2)) + name;
    // For a list at "/radio/list.m3u" on its host, "../a.mp3" becomes "/a.mp3" there. A list
    // without a path counts as lying in the root.
    const XStr folder = path == base.size() ? XStr(L"/") : GetParentFolder(base.substr(path));
    return XStr(base.substr(0, path)) + (name.StartsWith(L"/") ? name : ResolveRelative(name, folder));
}

}   // namespace

Playlist WritableEntries(const Playlist &entries)
{
    Playlist writable;
    std::ranges::copy_if(entries, std::back_inserter(writable), [](const NTag &entry) {
        const XStr name = entry.GetValue(L"filename");
        // A file name may contain line breaks, but one line per path can't express them, so such
        // entries are left out.
        return !name.IsEmpty() && !name.FindChar(L'\r') && !name.FindChar(L'\n');
    });
    return writable;
}

int64_t EntrySeconds(const NTag &entry)
{
    const int64_t length = entry.GetValue(L"length").ToInt64();
    // Lengths are in milliseconds, and 215999 gives 215. The special value -1 is passed on, as the
    // division would make it 0.
    return length == -1 ? -1 : length / 1000;
}

XStr EntryTitle(const NTag &entry)
{
    const XStr title = entry.GetValue(L"title");
    return title.IsEmpty() ? GetFileTitle(entry.GetValue(L"filename")) : title;
}

XStr EntryPath(const NTag &entry, const XStr &playlistPath, bool absolute)
{
    XStr path = entry.GetValue(L"filename");
    const XStr folder = GetParentFolder(playlistPath);
    if (absolute || IsOnWeb(path))
        return path;
    // If the file is below the playlist's folder, this already leaves the relative path. Otherwise
    // the way up through shared folders is tried.
    if (!path.ReplacePrefix(folder, L""))
        return PathThroughParents(path, folder);
    // A path with one of these first characters would be read as a comment, the home folder or an
    // indentation.
    return !path.IsEmpty() && XStr(L"#~ ").FindChar(path[0]) ? L"./" + path : path;
}

bool HasPathsBeyondAscii(const Playlist &entries, const XStr &playlistPath, bool absolute)
{
    return std::ranges::any_of(entries, [&](const NTag &entry) {
        // Tests the path as it will be written. Letters in the names of folders above the playlist
        // don't count if the relative path omits them.
        return std::ranges::any_of(EntryPath(entry, playlistPath, absolute),
                                   [](wchar_t c) { return c > 0x7F; });
    });
}

bool HasUTF8Letters(const XStr &path)
{
    XMem bytes;
    if (!XFile::LoadFile(path, bytes))
        return false;
    const std::string_view text = AsText(bytes);
    // Pure ASCII returns false although it is valid UTF-8. Other text must survive the conversion
    // there and back unchanged, which tells UTF-8 from single-byte encodings.
    return std::ranges::any_of(text, [](char c) { return (c & 0x80) != 0; }) &&
           XStr::FromUTF8(text).ToUTF8() == text;
}

bool WritePlaylistText(const XStr &path, const XStr &text, bool utf8, const ReplaceableFiles &replaceable)
{
    const std::string ansi = text.ToAnsi();
    // The conversion back shows whether the ANSI text has lost letters. If so, the other encoding
    // is used even without utf8.
    const std::string bytes = utf8 || XStr::FromAnsi(ansi) != text ? PathToOS(text) : ansi;
    return !WriteUnderFreeName(bytes.data(), bytes.size(), path, replaceable).IsEmpty();
}

XStrList ReadPlaylistLines(const XMem &bytes, bool utf8)
{
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    std::string text(AsText(bytes));
    if (text.starts_with(byteOrderMark))
        text.erase(0, byteOrderMark.size());
    XStrList lines = utf8 ? TakePipeLines(text, true) : DecodeTextLines(bytes);   // file names are bytes
    for (XStr &line : lines)
        line.Trim();
    return lines;
}

XStr SecondsToLength(const XStr &seconds)
{
    // Limits the count before the multiplication, which could otherwise overflow. -1 stays -1
    // instead of becoming -1000, so that EntrySeconds returns it again.
    const int64_t count = std::clamp(seconds.ToInt64(), INT64_MIN / 1000, INT64_MAX / 1000);
    return XStr::FromInt64(count == -1 ? -1 : count * 1000);
}

// Returns the path of an entry that another program has written like a URL, if that file exists; otherwise an
// empty text.
static XStr FindEncodedFile(const XStr &name, const XStr &folder)
{
    const bool isURL = name.StartsWith(L"file:///", true);
    if (!isURL && !name.Contains(L"%"))
        return {};
    // Mid(8) keeps the last of the three slashes, so a file URL yields an absolute path. A plain
    // name such as "My%20Song.mp3" is decoded to "My Song.mp3" and looked up in the folder.
    const XStr decoded = PathFromOS(KL::percentDecode(PathToOS(isURL ? name.Mid(8) : name)));
    const XStr path = decoded.StartsWith(L"/") ? decoded : ResolveRelative(decoded, folder);
    return FileExists(path) ? path : XStr();
}

XStr ResolveEntry(XStr name, XStr base)
{
    // A base with "://" means that the list itself is from the web, where looking for local files
    // makes no sense.
    if (base.Contains(L"://"))
        return ResolveOnWeb(name, base);
    // The literal name is tried first, because "%20" can be a real part of a file name. Decoding
    // is only for names that lead to no file.
    if (!FileExists(name.StartsWith(L"/") ? name : base + name))
        if (const XStr path = FindEncodedFile(name, base); !path.IsEmpty())
            return path;
    if (name.StartsWith(L"~"))
        ExpandTildePath(name);
    // Web addresses, network paths and paths with a drive letter count as absolute too. They are
    // returned unchanged, whether or not they can be opened here.
    const bool isAbsolute =
        name.Contains(L"://") || name.StartsWith(L"\\\\") || name.Contains(L":\\") || name.StartsWith(L"/");
    if (isAbsolute)
        return name;
    // "\\" separates folders in playlists from Windows, but may be a part of a name here.
    return name.Contains(L"\\") && FileExists(base + name)
               ? base + name
               : ResolveRelative(std::move(name), std::move(base));
}

bool IsPlaylist(const XStr &path)
{
    return IsOneOfNoCase(GetFileExtension(path), {L".m3u", L".m3u8", L".pls"});
}

XStrList ReadPlaylistFile(const XStr &path)
{
    constexpr int64_t maxSize = 16 << 20;
    XMem bytes;
    // Checks the size before loading, so that a huge file with a playlist's extension isn't read
    // into memory. Anything above 16 MiB gives an empty list, like a file that can't be read.
    if (GetFileSize(path) > maxSize || !XFile::LoadFile(path, bytes))
        return {};
    const XStr folder = GetParentFolder(path), extension = GetFileExtension(path);
    Playlist entries;
    if (extension.Equals(L".pls", true))
        PlsReadFromMemory(entries, bytes, folder);
    else
        ReadM3UPlaylist(entries, bytes, extension.Equals(L".m3u8", true), folder);
    XStrList files;
    for (const NTag &entry : entries)
        files.Add(entry.GetValue(L"filename"));
    return files;
}
