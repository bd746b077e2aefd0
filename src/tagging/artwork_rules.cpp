/*
 * Chooses picture files to read into tags and writes covers next to audio files. Both directions
 * first turn a pattern into a path and then load or write the picture there, converting it where
 * needed. A failed import leaves the tags unchanged without a message, while a failed export is
 * reported to the caller.
 */
#include "tagging/artwork_rules.h"

#include "core/files/disc_folders.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/free_names.h"
#include "images/image_bytes.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"

#include <algorithm>

// Tags can select a picture in the folder, but must not lead to another folder.
static XStr AsFileName(XStr text)
{
    // The value "../x" becomes "..-x" and, without its leading dots, "-x".
    text.Replace(L"/", L"-");
    text.Replace(L"\\", L"-");
    return RemoveLeadingDots(text);
}

XStr GetImportedArtPath(const NTag &tags, XStr pattern, const XStr &source)
{
    if (pattern.IsEmpty() || !source.Contains(L"/"))   // a source from a pipe has no folder
        return {};
    pattern.Replace(L"[filename]", GetFileTitle(source));
    pattern.Replace(L"[artist]", AsFileName(tags.GetFirstValue(L"artist")));
    pattern.Replace(L"[album]", AsFileName(tags.GetFirstValue(L"album")));
    const XStr folder = GetParentFolder(source);
    // Only tags without a picture get the wider search below, which is not given the name from the
    // pattern.
    const auto isPicture = [](const STInternalTag &element) { return IsAlbumArtName(element.Name); };
    // Songs that have a cover lose it only to the one that was asked for.
    return pattern.Equals(L"Folder.jpg", true) && std::ranges::none_of(tags.Tags, isPicture)
               ? FindAlbumPicture(folder)
               : FindAlbumPicture(folder, pattern);
}

void ImportAlbumArt(NTag &tags, const XStr &pattern, const XStr &source)
{
    const XStr path = GetImportedArtPath(tags, pattern, source);
    constexpr int64_t maxPictureSize = 0x0FFFFFFF;
    XMem picture;
    // The size is checked before loading, so an oversized file is never read into memory.
    if (path.IsEmpty() || GetFileSize(path) > maxPictureSize || !XFile::LoadExistingFile(path, picture) ||
        !ConvertToJPEGOrPNG(picture))
        return;
    ReplaceCover(tags, std::move(picture));
}

void ConvertAlbumArtToJpeg(NTag &tags)
{
    // Only PNG pictures are converted; other types keep their bytes.
    for (STInternalTag &element : tags.Tags)
        if (IsAlbumArtName(element.Name) && XImageInfo(element.Data).Type == XImageInfo::PNG)
            ConvertImageBytes(element.Data, XImageInfo::JPEG);
}

XStr GetExportedArtPath(const NTag &tags, const XStr &pattern, const XStr &destination)
{
    NTag variables = NamingVariablesFromTags(tags);
    // Gives patterns that use the artist a value when the tags have none.
    if (!variables.Contains(L"artist"))
        variables.Add(L"artist", L"Unknown Artist");
    variables.Add(L"[filename]", GetFileTitle(destination));
    const XStr name = ExpandNamingPattern(pattern, variables, {L"[filename]"}, true);
    return FindFileInAnyCase(AppendGeneratedPath(GetParentFolder(destination), name));
}

bool ExportAlbumArt(const NTag &tags, const XStr &pattern, const XStr &destination,
                    const ReplaceableFiles &replaceable)
{
    const STInternalTag *const art = FindCover(tags);
    // Having nothing to write counts as success.
    if (pattern.IsEmpty() || destination.IsEmpty() || !art)
        return true;
    XMem picture = art->Data;
    // "cover.PNG" selects PNG; any other extension, or none, selects JPEG. A picture that already
    // has the wanted type is written without conversion.
    const auto wanted = GetFileExtension(pattern).Equals(L".png", true) ? XImageInfo::PNG : XImageInfo::JPEG;
    if (XImageInfo(picture).Type != wanted && !ConvertImageBytes(picture, wanted))
        return false;
    const XStr path = GetExportedArtPath(tags, pattern, destination);
    // The folder must exist before the file is written. An empty returned path means that writing
    // failed.
    return CreateFolderPath(GetParentFolder(path)) &&
           !WriteUnderFreeName(picture.data(), picture.size(), path, replaceable).IsEmpty();
}
