/*
 * Finds the cover picture for a folder of songs. File names are reduced to a bare title or last
 * word and compared with short lists, which sorts pictures into covers, other parts of the
 * packaging and unknown ones. The search for a picture tries "Folder.jpg" first, then pictures
 * with a cover name, then a lone picture, and at each stage the folder's own files come before
 * those of the album folder above a disc.
 */
#include "core/files/disc_folders.h"

#include "core/files/emptied_folders.h"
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

// Digits and separators don't count, as in "cover1" and "Front Cover". Some programs add a long identifier,
// as in "AlbumArt_{…}_Large".
static auto FindPictureTitle(std::wstring_view name)
{
    std::wstring title = GetFileTitle(name).Text();
    // "AlbumArt_{1}_Large" is cut to "AlbumArt". Without "_{", find returns npos, and the minimum
    // keeps the whole title.
    title.resize(std::min(title.find(L"_{"), title.size()));
    std::erase_if(title, [](wchar_t letter) { return wcschr(L"0123456789 -_()", letter); });
    return std::ranges::find_if(PictureTitles,
                                [&](std::wstring_view known) { return WStrEqualNoCase(title, known); });
}

// Looks at the last word, as in "Booklet 2" and "Artist - Album (Back)".
static bool ShowsOtherPart(std::wstring_view name)
{
    std::wstring title = GetFileTitle(name).Text();
    // "Album (Back)" becomes "Album (Back" here, and the word after the last separator is "Back".
    // A title of digits and separators only becomes empty, since npos + 1 is 0.
    title.resize(title.find_last_not_of(L"0123456789 -_()") + 1);
    const std::wstring word = title.substr(title.find_last_of(L" -_(") + 1);
    return IsOneOfNoCase(word, {L"back", L"booklet", L"cd", L"disc", L"disk", L"inlay", L"tray"});
}

static bool IsPicture(std::wstring_view name)
{
    return IsOneOfNoCase(GetFileExtension(name), {L".jpg", L".jpeg", L".png"});
}

bool IsAlbumPictureName(std::wstring_view name)
{
    return FindPictureTitle(name) != std::end(PictureTitles) && IsPicture(name);
}

// In such a folder, a photo is not the cover of the songs beside it.
static bool HoldsLooseFiles(const XStr &folder)
{
    const XStr path = RemoveTrailingSlashes(folder);
    return IsOneOfNoCase(GetFileName(path), {L"Download", L"Downloads"}) || IsStandardFolder(path);
}

std::vector<XStr> ListAlbumPictures(const XStr &folder)
{
    std::vector<XStr> files, pictures;
    for (XFindFile file(L"*.*", folder); file.FindNext();)
        if (!file.IsDirectory())
            files.push_back(file);
    std::ranges::copy_if(files, std::back_inserter(pictures), IsPicture);
    if (std::ranges::any_of(pictures, IsAlbumPictureName)) {
        std::erase_if(pictures, std::not_fn(IsAlbumPictureName));
        // The first key is the position in PictureTitles, so "folder.png" precedes "cover.jpg".
        // The other two make the order independent of how the directory is listed: "cover.jpg",
        // "cover.png", "cover1.jpg".
        std::ranges::sort(pictures, {}, [](const XStr &picture) {
            return std::tuple(FindPictureTitle(picture), GetFileTitle(picture).Lower(),
                              GetFileExtension(picture).Lower());
        });
        return pictures;
    }
    if (HoldsLooseFiles(folder))
        return {};
    std::erase_if(pictures, ShowsOtherPart);
    // "Song.jpg" beside "Song.mp3" belongs to that song, not to the album. Other pictures are
    // skipped, or each picture would match itself.
    const auto isOfSong = [&](const XStr &picture) {
        return std::ranges::any_of(files, [&](const XStr &file) {
            return !IsPicture(file) && GetFileTitle(file).Equals(GetFileTitle(picture), true);
        });
    };
    // Two or more unknown pictures give no hint which one is the cover, so none is returned.
    return pictures.size() == 1 && !isOfSong(pictures[0]) ? pictures : std::vector<XStr>();
}

XStr GetAlbumFolderOfDisc(std::wstring_view folder)
{
    constexpr const wchar_t *digits = L"0123456789";
    const XStr path = RemoveTrailingSlashes(folder);
    const std::wstring name = GetFileName(path).Text();
    // For "CD 2 - Live", number is 3 and end is 4, which leaves "CD" before the digits and "-
    // Live" after them. "CD 2nd Mix" is no disc, because "nd Mix" doesn't start with a separator.
    const size_t number = std::min(name.find_first_of(digits), name.size()),
                 end = std::min(name.find_first_not_of(digits, number), name.size());
    const XStr title = Trimmed(name.substr(end));   // as in "CD 2 - Live"
    const bool isOfDisc = number < name.size() &&
                          IsOneOfNoCase(Trimmed(name.substr(0, number)), {L"CD", L"Disc", L"Disk"}) &&
                          (title.IsEmpty() || wcschr(L"-–—:_.,([", title[0]));
    return isOfDisc ? GetParentFolder(path) : XStr();
}

XStr FindAlbumPicture(const XStr &folder, const XStr &name)
{
    const XStr path = FindFileInAnyCase(folder + name), album = GetAlbumFolderOfDisc(folder);
    // For a disc without the file, this is the path in the album folder, whether or not a file
    // exists there. Callers have to check.
    return FileExists(path) || album.IsEmpty() ? path : FindFileInAnyCase(album + name);
}

XStr FindAlbumPicture(const XStr &folder)
{
    const XStr usual = FindAlbumPicture(folder, L"Folder.jpg");
    if (FileExists(usual))
        return usual;
    // Above "CD 1 - Artist" can also be a collection of albums, with a photo.
    const std::wstring name = GetFileName(RemoveTrailingSlashes(folder)).Text();
    // True if the name doesn't end with a digit: "CD 1" gives 3 against a size of 4, "CD 1 -
    // Artist" gives equal numbers.
    const bool mayBeCollection = name.find_last_not_of(L"0123456789") + 1 == name.size();
    XStr onlyPicture;   // the back of a disc, if its album has a cover
    // A lone picture doesn't end the search, as a picture with a cover name in the album folder is
    // preferred to it.
    for (const XStr &place : {folder, GetAlbumFolderOfDisc(folder)}) {
        const std::vector<XStr> pictures = place.IsEmpty() ? std::vector<XStr>() : ListAlbumPictures(place);
        if (!pictures.empty() && IsAlbumPictureName(GetFileName(pictures[0])))
            return pictures[0];
        if (!pictures.empty() && onlyPicture.IsEmpty() && (place == folder || !mayBeCollection))
            onlyPicture = pictures[0];
    }
    return onlyPicture.IsEmpty() ? usual : onlyPicture;
}
