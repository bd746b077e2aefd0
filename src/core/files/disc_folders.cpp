#include "core/files/disc_folders.h"

#include "core/files/files.h"
#include "core/files/free_names.h"
#include "core/files/paths.h"
#include "core/text/text_tools.h"

bool IsAlbumPictureName(std::wstring_view name)
{
    return IsOneOfNoCase(GetFileTitle(name),
                         {L"folder", L"cover", L"front", L"albumart", L"coverart", L"album", L"artwork"}) &&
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
