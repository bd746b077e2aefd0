/*
 * Loads and saves two lists of names, with built-in names as the fallback. Both loaders go through
 * LoadNames, which first writes a missing file and then reads it back like one that the user has
 * edited. Both savers hand their text to SaveText unparsed, so trimming and dropping of blank
 * lines happen only at the next load.
 */
#include "tags/name_lists.h"

#include "core/application.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/text/text_lines.h"
#include "tags/genres.h"

XStr GenresFilePath()
{
    return GetAppFolderPath(L"genres.txt");
}

XStr DefaultTagEditFilePath()
{
    return GetAppFolderPath(L"DefaultTagEdit.txt");
}

XStrList DefaultGenreList()
{
    constexpr int count = 126;
    XStrList genres;
    for (int code = 0; code < count; code++)
        genres.Add(GenreName(code));
    return genres;
}

XStrList DefaultTagEditFields()
{
    return {L"Artist", L"Title", L"Album",        L"Track",   L"Year",
            L"Genre",  L"Disc",  L"Album Artist", L"Composer"};
}

static bool SaveText(const XStr &path, std::wstring_view text)
{
    const std::string bytes = XStr(text).ToUTF8();
    return CreateFolderPath(GetParentFolder(path)) &&
           XFile::WriteFileAtomic(path, bytes.data(), bytes.size());
}

static void LoadNames(const XStr &path, const XStrList &builtIn, XStrList &names)
{
    if (!FileExists(path))
        (void)SaveText(path, builtIn.Join(L"\r\n") + L"\r\n");   // without it, the built-in names are used
    XMem text;
    // The built-in names also stand in for a file that exists but can't be read. Such a file isn't
    // overwritten.
    names = XFile::LoadExistingFile(path, text) ? DecodeTextLines(text) : builtIn;
    for (XStr &name : names)
        name.Trim();
    // Must follow the trimming, so that lines of nothing but spaces go too.
    names.RemoveAll(L"");
}

void LoadGenreList(XStrList &genres)
{
    LoadNames(GenresFilePath(), DefaultGenreList(), genres);
    genres.Sort(true);
}

void LoadDefaultTagEditFields(XStrList &fields)
{
    LoadNames(DefaultTagEditFilePath(), DefaultTagEditFields(), fields);
}

bool SaveGenreList(std::wstring_view text)
{
    return SaveText(GenresFilePath(), text);
}

bool SaveDefaultTagEditFields(std::wstring_view text)
{
    return SaveText(DefaultTagEditFilePath(), text);
}
