#include "tasks/arrange_audio.h"

#include "core/application.h"
#include "core/files/files.h"
#include "naming/location.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"

#include <algorithm>
#include <cerrno>

namespace
{

// An own picture of the file gets the file's new name; those of the album keep theirs.
void MoveImages(const XStr &source, const XStr &target)
{
    constexpr std::wstring_view albumImages[] = {L"folder.jpg", L"cover.jpg", L"coverart.jpg", L"album.jpg",
                                                 L"artwork.jpg"};
    std::vector<XStr> images;
    for (XFindFile image(L"*.jpg", GetParentFolder(source)); image.FindNext();)
        images.push_back(image);
    for (const XStr &image : images) {
        const XStr name = GetFileName(image);
        const auto isNamed = [&](std::wstring_view other) { return name.Equals(other, true); };
        if (std::ranges::any_of(albumImages, isNamed))
            (void)MoveFile(image, GetParentFolder(target) + name);
        else if (isNamed(GetFileTitle(source) + L".jpg"))
            (void)MoveFile(image, RemoveFileExtension(target) + L".jpg");
    }
}

// From this folder upwards. What a file manager keeps to itself does not count.
void RemoveEmptyFolders(XStr folder)
{
    constexpr int64_t shortest = 4;
    for (; folder.Length() >= shortest; folder = GetParentFolder(folder)) {
        folder = RemoveTrailingSlashes(folder);
        std::vector<XStr> leftovers;
        for (XFindFile entry(L"*.*", folder); entry.FindNext();) {
            if (!GetFileName(entry).Equals(L".ds_store", true))
                return;
            leftovers.push_back(entry);
        }
        if (!std::ranges::all_of(leftovers, DeleteFile) || !RemoveFolder(folder))
            return;
    }
}

}   // namespace

// Empty when the folder that the user chose can't be reached.
XStr clEncoder_ArrangeAudio::FindRoot() const
{
    const XStr root = options_.Value(L"root");
    if (!options_.Contains(L"rootbookmark"))
        return root.IsEmpty() ? GetKnownFolder(KnownFolder::Music) : root;
    std::string bookmark;
    Base64Decode(options_.Value(L"rootbookmark").ToAnsi(), bookmark);
    auto location = ZKTLocationDescriptor::withBookmark(XMem(bookmark.begin(), bookmark.end()), {}, root);
    return location.resolve() ? location.url() : root;
}

XStr clEncoder_ArrangeAudio::MakeTarget(const XStr &root, const STQxEncoderFluid &fluid) const
{
    const XStr title = GetFileTitle(fluid.Source), extension = GetFileExtension(fluid.Source);
    NTag tags, properties;
    tags.FromRaw(fluid.TagData);
    properties.FromRaw(fluid.PropsData);
    const NTag variables =
        NamingVariablesToMoveFile(fluid.Source, fluid.Source, tags, properties, *fluid.Info);

    const XStr pattern = options_.Value(L"naming", L"[artist]/[artist] - [album] - [track] - [title]");
    XStr name = ExpandNamingPattern(pattern, variables, {}, true);
    if (name.IsEmpty() || name.EndsWith(L"/"))   // a folder, and nothing to call the file
        name += title;
    return AppendSafePath(root, name, FileNameReplacement()) + extension;
}

bool clEncoder_ArrangeAudio::Begin(STQxEncoderFluid &fluid)
{
    const XStr &source = fluid.Source;
    const XStr root = FindRoot();
    if (root.IsEmpty())
        return Fail(XStr::Printf(L"Cannot resolve output folder: %s", options_.Value(L"rootfriendly")));
    const XStr target = MakeTarget(root, fluid);
    if (IsSameFile(source, target))
        return true;

    const auto place = [&] {
        return CreateFolderPath(GetParentFolder(target)) &&
               (options_.Contains(L"overwrite") ? RenameFile : MoveFile)(source, target);
    };
    // Another worker may find the new folder still empty and remove it.
    if (!place() && (errno != ENOENT || !place())) {
        const bool isTaken = errno == EEXIST;
        const XStr reason = GetLastErrorText();
        if (!isTaken || !FileExists(target))
            return Fail(L"Error Moving File '" + source + L"' to '" + target + L"' " + reason);
        StdReportInfo(L"File Exists, overwrite option off '" + target + L"'", report_);
        return true;
    }
    // Without its correction file a hybrid WavPack file is lossy, so the two stay together.
    if (source.EndsWith(L".wv", true) && FileExists(source + L"c") &&
        !RenameFile(source + L"c", target + L"c")) {
        const XStr reason = GetLastErrorText();
        (void)MoveFile(target, source);
        return Fail(L"Error Moving File '" + source + L"c' to '" + target + L"c' " + reason);
    }
    if (options_.Contains(L"extablumart"))
        MoveImages(source, target);
    if (options_.Contains(L"rmvemptyfolders"))
        RemoveEmptyFolders(GetParentFolder(source));
    return true;
}
