/*
 * Turns the given files and folders into the states that the tag editor works on. Folders are
 * first expanded into a flat, sorted list of paths, then the delegate is asked about each path,
 * and those it accepts become states with their properties and tags. What could not be read, and
 * hidden files that would have been accepted, is collected in `leftOut` on the way.
 */
#include "ui/tageditor/state/file_loading.h"

#include "core/files/folders.h"
#include "core/files/packages.h"
#include "core/files/paths.h"
#include "core/freed_memory.h"
#include "core/threads/abort.h"
#include "engine/queries/audio_properties.h"
#include "ui/models/text.h"
#include "ui/tageditor/state/delegate.h"

#include <algorithm>

#include <sys/stat.h>

static bool isLink(const XStr &path)
{
    struct stat status;
    // lstat looks at the link itself, where stat would report on its target. A path that can't be
    // examined counts as no link.
    return lstat(PathToOS(path).c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

static void walkFolder(const XStr &folder, XStrList &files, LeftOutFiles &leftOut)
{
    struct Item {
        QString name;
        bool isFolder;
    };
    std::vector<Item> items;
    XFindFile entry(L"*.*", folder);
    while (entry.FindNext()) {
        KL::checkAbort();
        // Links to folders are skipped, since one that leads to a parent folder would make the
        // recursion endless. Sockets, devices and the like are not regular files and are skipped
        // too.
        const bool isIncluded =
            entry.IsDirectory() ? !IsPackage(entry) && !isLink(entry) : S_ISREG(entry.Status().st_mode);
        // Hidden folders are neither entered nor reported, whereas hidden files are noted for
        // loadFiles to check.
        if (isIncluded && !IsHiddenFile(entry))
            items.push_back({toQ(GetFileName(entry)), entry.IsDirectory()});
        else if (isIncluded && !entry.IsDirectory() && !GetFileName(entry).StartsWith(L"._"))   // of Macs
            leftOut.hidden.Add(entry);
    }
    // The entries found before the failure are still used.
    if (entry.HasFailed())
        leftOut.unreadable.Add(folder);
    // Files and folders are sorted together, so the contents of a folder "b" come between "a.mp3"
    // and "c.mp3".
    std::ranges::sort(items,
                      [](const Item &a, const Item &b) { return compareNaturally(a.name, b.name) < 0; });
    for (const Item &item : items) {
        const XStr path = AppendPathComponent(folder, toX(item.name));
        if (item.isFolder)
            walkFolder(path, files, leftOut);
        else
            files.Add(path);
    }
}

static XStrList listFiles(const XStrList &filesOrFolders, LeftOutFiles &leftOut)
{
    XStrList files;
    for (const XStr &path : filesOrFolders) {
        struct stat status;
        // Unlike in walkFolder, links are followed here, and hidden files are accepted, since the
        // path was given explicitly. The order of the paths is kept, and so are duplicates.
        if (stat(PathToOS(path).c_str(), &status) != 0)
            leftOut.unreadable.Add(path);
        else if (S_ISREG(status.st_mode))
            files.Add(path);
        else if (S_ISDIR(status.st_mode) && !IsPackage(RemoveTrailingSlashes(path)))
            walkFolder(path, files, leftOut);
    }
    return files;
}

// Adds the audio format, which decoders report separately from other properties.
static QXTag propertiesOf(const QXMediaFileInfo &info)
{
    // Without a format there are no audio values to add.
    if (info.formatName.IsEmpty())   // unreadable
        return info.MediaProps;
    const STAudioPropTexts texts = FormatAudioProperties(info.url, info.MediaProps, info.AudioInfo);
    NTag audio;
    audio.Add(L"Sample Rate", texts.SampleRate);
    if (!texts.BitDepth.IsEmpty())
        audio.Add(L"Sample Size", texts.BitDepth);
    audio.Add(L"Channels", texts.Channels);
    audio.Add(L"Bit Rate", texts.BitRate);
    audio.Add(L"Length", texts.Length);
    return info.MediaProps.tagCombinedWith(audio);
}

std::vector<ZKTEditTagsIntermediate> loadFiles(const XStrList &filesOrFolders, ZKTEditTagsDelegate &delegate,
                                               LeftOutFiles &leftOut)
{
    KeepFreedMemory();   // each cover is read and then released
    std::vector<ZKTEditTagsIntermediate> states;
    for (const XStr &path : listFiles(filesOrFolders, leftOut)) {
        KL::checkAbort();
        std::optional<QXMediaFileInfo> info = delegate.getInfo(path);
        // Files that the delegate doesn't accept are dropped without being listed in `leftOut`.
        if (!info || info->url.IsEmpty())
            continue;
        ZKTEditTagsIntermediate &state = states.emplace_back();
        state.url = info->url;
        state.fileProps = propertiesOf(*info);
        state.isReadOnly = info->IDTagsReadOnly;
        state.setTagInFile(info->IDTags);
    }
    // Until here, `hidden` holds every hidden file found in the folders. Only those that the
    // delegate accepts remain, so that files which could not have been edited anyway are not
    // reported.
    XStrList hiddenSongs;
    for (const XStr &path : leftOut.hidden)
        if (delegate.getInfo(path))
            hiddenSongs.Add(path);
    leftOut.hidden = hiddenSongs;
    return states;
}
