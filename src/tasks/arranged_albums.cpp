/*
 * Sorts a batch of planned moves into those that can go ahead and those that must stay, without
 * moving anything itself. The search indexes the files by the numbers of their places and targets.
 * Run first settles targets that several files share, then repeats the checks for taken names and
 * torn albums until a pass blocks nothing more. TakeOutBlockedFiles then filters the caller's list
 * by the flags that the search has set, so Run must come before IsMovable.
 */
#include "tasks/arranged_albums.h"

#include "core/files/file_numbers.h"

#include <algorithm>
#include <map>

namespace
{

class BlockedFileSearch
{
public:
    BlockedFileSearch(const std::vector<ArrangedFile> &files, const ReplaceableFiles &replaceable)
        : files_(files), replaceable_(replaceable), isBlocked_(files.size()), isReplaced_(files.size())
    {
        for (size_t i = 0; i < files.size(); ++i) {
            // Place is where the file lies now, while the album below uses Source(), the folder it
            // came from even if a worker has moved it already.
            byPlace_[numbers_.Of(files[i].Place)] = i;
            byTarget_[numbers_.Of(files[i].Target)].push_back(i);
            albums_.push_back({numbers_.Of(GetParentFolder(files[i].Source())),
                               numbers_.Of(GetParentFolder(files[i].Target)), files[i].Album});
        }
    }

    std::vector<BlockedFiles> Run()
    {
        // Entries with the same target are left alone if none of them changes its path.
        const auto isMoved = [this](size_t index) { return files_[index].Source() != files_[index].Target; };
        for (auto &[target, files] : byTarget_) {
            TakeOutReplacedFile(target, files);
            if (files.size() > 1 && std::ranges::any_of(files, isMoved))
                Block(BlockedFiles::Reason::SameTarget, files);
        }
        // Each file that stays may block others.
        for (size_t blocked = SIZE_MAX; blocked != found_.size();) {
            // Each call of Block adds to found_, so the loop ends after a pass without one.
            // Example: a goes to b, b goes to c, and c is taken. Once b is blocked it keeps its
            // name, so a is blocked too, in the next pass at the latest.
            blocked = found_.size();
            // No group is empty, since TakeOutReplacedFile takes one file out of two at most.
            for (const auto &[target, files] : byTarget_)
                if (!isBlocked_[files[0]] && IsTaken(target, files[0]))
                    Block(BlockedFiles::Reason::TakenTarget, files);
            BlockRestOfAlbums();
        }
        return std::move(found_);
    }

    bool IsMovable(size_t index) const { return !isBlocked_[index] && !isReplaced_[index]; }

private:
    // The key includes both folders, so discs of one title that go to different folders are
    // separate groups, and a blocked one doesn't hold up the other.
    struct Album {
        size_t OldFolder, NewFolder;
        XStr Title;

        auto operator<=>(const Album &) const = default;
    };

    // A file that has its name already gives way to a single other one if the user agreed to lose it.
    void TakeOutReplacedFile(size_t target, std::vector<size_t> &files)
    {
        const auto givesWay = [&](size_t index) {
            return numbers_.Of(files_[index].Source()) == target &&
                   replaceable_.Contains(files_[index].Place);
        };
        // With three files, two would still compete for the name after one has given way.
        if (files.size() != 2 || std::ranges::count_if(files, givesWay) != 1)
            return;
        const auto replaced = std::ranges::find_if(files, givesWay);
        isReplaced_[*replaced] = true;
        // From now on the name counts as one outside the batch, so IsTaken asks the disk and
        // replaceable_ about it.
        byPlace_.erase(target);
        files.erase(replaced);
    }

    void Block(BlockedFiles::Reason why, const std::vector<size_t> &files)
    {
        BlockedFiles &blocked = found_.emplace_back(BlockedFiles{why, {}});
        for (const size_t index : files) {
            isBlocked_[index] = true;
            blocked.Files.push_back(files_[index]);
        }
    }

    // Returns whether another file has the new name and keeps it.
    bool IsTaken(size_t target, size_t index) const
    {
        // A holder that isn't blocked will leave and free the name. The file itself is no obstacle
        // to its own target.
        if (const auto other = byPlace_.find(target); other != byPlace_.end())
            return other->second != index && isBlocked_[other->second];
        return FileExists(files_[index].Target) && !replaceable_.Contains(files_[index].Target);
    }

    bool ReplacesFile(size_t index)
    {
        const XStr &target = files_[index].Target;
        return !byPlace_.contains(numbers_.Of(target)) && replaceable_.Contains(target);
    }

    // The user has decided about those that replace a file.
    void BlockRestOfAlbums()
    {
        // The albums are collected before their other files, since a blocked file may come later
        // in the list than the rest of its album.
        std::map<Album, std::vector<size_t>> rest;
        for (size_t i = 0; i < files_.size(); ++i)
            if (isBlocked_[i] && albums_[i].OldFolder != albums_[i].NewFolder)
                rest.try_emplace(albums_[i]);
        for (size_t i = 0; i < files_.size(); ++i)
            if (const auto album = rest.find(albums_[i]);
                album != rest.end() && !isBlocked_[i] && !ReplacesFile(i))
                album->second.push_back(i);
        for (const auto &[album, files] : rest)
            if (!files.empty())
                Block(BlockedFiles::Reason::Album, files);
    }

    const std::vector<ArrangedFile> &files_;
    const ReplaceableFiles &replaceable_;
    FileNumbers numbers_;
    std::map<size_t, size_t> byPlace_;
    std::map<size_t, std::vector<size_t>> byTarget_;
    std::vector<Album> albums_;   // by the index of the file
    std::vector<bool> isBlocked_, isReplaced_;
    std::vector<BlockedFiles> found_;
};

}   // namespace

std::vector<BlockedFiles> TakeOutBlockedFiles(std::vector<ArrangedFile> &files,
                                              const ReplaceableFiles &replaceable)
{
    BlockedFileSearch search(files, replaceable);
    std::vector<BlockedFiles> blocked = search.Run();
    std::vector<ArrangedFile> movable;
    // IsMovable reads only the flags, so entries can be moved out of the list that the search
    // refers to.
    for (size_t i = 0; i < files.size(); ++i)
        if (search.IsMovable(i))
            movable.push_back(std::move(files[i]));
    files = std::move(movable);
    return blocked;
}
