#include "core/files/disc_folders.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/free_names.h"
#include "core/files/paths.h"
#include "core/text/text_tools.h"

#include <algorithm>

// The preferred ones come first.
constexpr std::wstring_view PictureTitles[] = {L"folder",     L"cover",      L"front",    L"frontcover",
                                               L"coverfront", L"albumcover", L"albumart", L"coverart",
                                               L"album",      L"artwork",    L"cdcover",  L"albumartsmall"};

// Digits and separators don't count, as in "cover1" and "Front Cover".
static auto FindPictureTitle(std::wstring_view name)
{
    std::wstring title = GetFileTitle(name).Text();
    std::erase_if(title, [](wchar_t letter) { return wcschr(L"0123456789 -_()", letter); });
    return std::ranges::find_if(PictureTitles,
                                [&](std::wstring_view known) { return WStrEqualNoCase(title, known); });
}

bool IsAlbumPictureName(std::wstring_view name)
{
    return FindPictureTitle(name) != std::end(PictureTitles) &&
           IsOneOfNoCase(GetFileExtension(name), {L".jpg", L".jpeg", L".png"});
}

XStr GetAlbumFolderOfDisc(std::wstring_view folder)
{
    const XStr path = RemoveTrailingSlashes(folder), name = GetFileName(path);
    const size_t number = name.Text().find_last_not_of(L"0123456789") + 1;
    const bool isOfDisc = number < name.Text().size() &&
                          IsOneOfNoCase(Trimmed(name.Text().substr(0, number)), {L"CD", L"Disc", L"Disk"});
    return isOfDisc ? GetParentFolder(path) : XStr();
}

XStr FindAlbumPicture(const XStr &folder, const XStr &name)
{
    const XStr path = FindFileInAnyCase(folder + name), album = GetAlbumFolderOfDisc(folder);
    return FileExists(path) || album.IsEmpty() ? path : FindFileInAnyCase(album + name);
}

XStr FindAlbumPicture(const XStr &folder)
{
    const XStr usual = FindAlbumPicture(folder, L"Folder.jpg");
    if (FileExists(usual))
        return usual;
    const auto rank = [](const XStr &file) {
        return std::tuple(FindPictureTitle(file), GetFileTitle(file).Lower(), GetFileExtension(file).Lower());
    };
    for (const XStr &place : {folder, GetAlbumFolderOfDisc(folder)}) {
        XStr best;
        for (XFindFile file(L"*.*", place); !place.IsEmpty() && file.FindNext();)
            if (!file.IsDirectory() && IsAlbumPictureName(GetFileName(file)) &&
                (best.IsEmpty() || rank(file) < rank(best)))
                best = file;
        if (!best.IsEmpty())
            return best;
    }
    return usual;
}
