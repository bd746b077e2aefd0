/*
 * Decides which files and folders are checked from a small sorted map of marks. A query takes the
 * path's own mark or climbs to the nearest marked parent, and marksBelow cuts out the part of the
 * map that lies within a folder. Changes go through setMark, which drops a mark that says no more
 * than the parents do, so parents must be set before their content. Bulk changes and loading
 * therefore build a plain map first and pass it through fromMarks, which sets the marks again in
 * sorted order.
 */
#include "apps/converter/state/batch/selection.h"

#include <algorithm>

namespace
{

constexpr int Revision = 2;
// Indexed by the value of FolderState, so the order must be the same as in the enum. Unchecked is
// the last value and has no name here.
constexpr const wchar_t *StateNames[] = {L"Recursive", L"NonRecursive", L"SubSelected", L"IndivSelected"};
constexpr const wchar_t *CheckedFileName = L"Checked";

const wchar_t *nameOf(FolderState state)
{
    // The state must not be Unchecked, whose index would be past the end of the array.
    return StateNames[static_cast<size_t>(state)];
}

}   // namespace

bool isAtOrBelow(std::wstring_view path, std::wstring_view folder)
{
    // The character after the folder's name must be a slash, so "/a/bc" is not below "/a/b". The
    // root is an exception, as its slash is already part of the prefix.
    return !folder.empty() && path.starts_with(folder) &&
           (path.size() == folder.size() || folder == L"/" || path[folder.size()] == L'/');
}

std::wstring_view parentOf(std::wstring_view path)
{
    const size_t slash = path.rfind(L'/');
    // Keeps at least one character, so the parent of "/a" is "/", while that of "/a/b" is "/a". A
    // path without a slash has no parent.
    return slash == path.npos || path == L"/" ? std::wstring_view()
                                              : path.substr(0, std::max<size_t>(slash, 1));
}

std::wstring movedPath(std::wstring_view path, const FolderMoves &moves)
{
    // Climbs to the nearest renamed folder, and applies only this one move. With "/m/a" renamed to
    // "/m/b", the path "/m/a/x.mp3" stops at "/m/a", and its remaining "/x.mp3" is appended to
    // "/m/b".
    std::wstring_view above = path;
    auto move = moves.find(above);
    while (move == moves.end() && !(above = parentOf(above)).empty())
        move = moves.find(above);
    if (move == moves.end())
        return std::wstring(path);
    // An empty target makes the whole result empty, also for what was inside the folder that is
    // gone.
    return move->second.empty() ? std::wstring() : move->second + std::wstring(path.substr(above.size()));
}

BatchSelection::Mark BatchSelection::inheritedMark(std::wstring_view folder) const
{
    // The nearest marked parent decides. What it passes on is either Recursive or UncheckedFolder:
    // SubfoldersOnly counts as Recursive for the subfolders, and NonRecursive as unchecked.
    for (std::wstring_view above = parentOf(folder); !above.empty(); above = parentOf(above))
        if (const auto found = marks_.find(above); found != marks_.end())
            return found->second == Mark::Recursive || found->second == Mark::SubfoldersOnly
                       ? Mark::Recursive
                       : Mark::UncheckedFolder;
    return Mark::UncheckedFolder;
}

BatchSelection::Mark BatchSelection::folderMark(std::wstring_view folder) const
{
    const auto own = marks_.find(folder);
    // The comparison relies on the order of the enum, in which the marks of folders come before
    // those of files.
    return own != marks_.end() && own->second < Mark::CheckedFile ? own->second : inheritedMark(folder);
}

auto BatchSelection::marksBelow(std::wstring_view folder) const
    -> std::pair<Marks::const_iterator, Marks::const_iterator>
{
    // The range begins after "/a/" and ends before "/a0", since "0" is the character that follows
    // the slash. It thus leaves out "/a" itself as well as neighbours such as "/a-b" and "/ab".
    // For the root the stem is empty, or else the search would begin at "//".
    const std::wstring stem(folder == L"/" ? L"" : folder);
    return {marks_.upper_bound(stem + L'/'), marks_.lower_bound(stem + wchar_t(L'/' + 1))};
}

FolderState BatchSelection::folderState(std::wstring_view folder) const
{
    // The order of the tests matters: marks on the folder's own files come first, whether they
    // check or uncheck, then NonRecursive, and then any other mark below. A Recursive folder with
    // one unchecked subfolder is therefore SubSelected.
    const auto [first, end] = marksBelow(folder);
    const auto isOwnFile = [&](const auto &entry) {
        return entry.second >= Mark::CheckedFile && parentOf(entry.first) == folder;
    };
    if (std::any_of(first, end, isOwnFile))
        return FolderState::IndivSelected;
    const Mark mark = folderMark(folder);
    if (mark == Mark::NonRecursive)
        return FolderState::NonRecursive;
    if (first != end || mark == Mark::SubfoldersOnly)
        return FolderState::SubSelected;
    return mark == Mark::Recursive ? FolderState::Recursive : FolderState::Unchecked;
}

bool BatchSelection::isFileChecked(std::wstring_view file) const
{
    // The file's own mark wins. Without one, the file is treated like a new file in its folder.
    if (const auto own = marks_.find(file); own != marks_.end() && own->second >= Mark::CheckedFile)
        return own->second == Mark::CheckedFile;
    return checksNewFiles(parentOf(file));
}

bool BatchSelection::checksNewFiles(std::wstring_view folder) const
{
    const Mark mark = folderMark(folder);
    return mark == Mark::Recursive || mark == Mark::NonRecursive;
}

bool BatchSelection::checksNewFolders(std::wstring_view folder) const
{
    const Mark mark = folderMark(folder);
    return mark == Mark::Recursive || mark == Mark::SubfoldersOnly;
}

bool BatchSelection::hasChoicesBelow(std::wstring_view folder) const
{
    const auto [first, end] = marksBelow(folder);
    return first != end;
}

void BatchSelection::setMark(const std::wstring &path, Mark mark)
{
    // The old mark must go first, since isFileChecked would find it and compare the new mark with
    // the old one instead of the folder's.
    marks_.erase(path);
    // If "/a" is Recursive, checking "/a/x.mp3" stores nothing, and unchecking it stores
    // UncheckedFile. NonRecursive and SubfoldersOnly are always stored, because inheritedMark
    // doesn't return them.
    const bool isInherited = mark >= Mark::CheckedFile ? isFileChecked(path) == (mark == Mark::CheckedFile)
                                                       : inheritedMark(path) == mark;
    if (!isInherited)
        marks_.emplace(path, mark);
}

void BatchSelection::setFolderState(const XStr &folder, FolderState state)
{
    // Marks below the folder were relative to its old state, so they are removed before it
    // changes. SubSelected and IndivSelected would end up as UncheckedFolder.
    const auto [first, end] = marksBelow(folder);
    marks_.erase(first, end);
    setMark(folder.Text(), state == FolderState::Recursive      ? Mark::Recursive
                           : state == FolderState::NonRecursive ? Mark::NonRecursive
                                                                : Mark::UncheckedFolder);
}

void BatchSelection::setFileChecked(const XStr &file, bool checked)
{
    setMark(file.Text(), checked ? Mark::CheckedFile : Mark::UncheckedFile);
}

void BatchSelection::removeFileMarks(const XStr &folder)
{
    // Erasing from a map leaves other iterators valid, so the end can be kept while the loop
    // removes entries. Marks of files in subfolders are skipped.
    for (auto [mark, end] = marksBelow(folder); mark != end;)
        mark = mark->second >= Mark::CheckedFile && parentOf(mark->first) == folder ? marks_.erase(mark)
                                                                                    : std::next(mark);
}

void BatchSelection::uncheckFilesOf(const XStr &folder)
{
    removeFileMarks(folder);
    // Recursive becomes SubfoldersOnly, and NonRecursive becomes UncheckedFolder. In both cases
    // the subfolders inherit the same as before, so their marks remain correct. The argument is
    // evaluated before setMark erases the old mark that it depends on.
    setMark(folder.Text(), checksNewFolders(folder) ? Mark::SubfoldersOnly : Mark::UncheckedFolder);
}

void BatchSelection::checkFilesOf(const XStr &folder)
{
    removeFileMarks(folder);
    // Reverses the step of uncheckFilesOf: SubfoldersOnly becomes Recursive again, and
    // UncheckedFolder becomes NonRecursive.
    setMark(folder.Text(), checksNewFolders(folder) ? Mark::Recursive : Mark::NonRecursive);
}

std::set<std::wstring_view> BatchSelection::checkedFolders() const
{
    // The views point into the keys of the map, which is why they end with the next change. A
    // checked file counts for its parent folder.
    std::set<std::wstring_view> folders;
    for (const auto &[path, mark] : marks_)
        if (mark != Mark::UncheckedFolder && mark != Mark::UncheckedFile)
            folders.insert(mark == Mark::CheckedFile ? parentOf(path) : std::wstring_view(path));
    return folders;
}

XStrList BatchSelection::topmostCheckedFolders() const
{
    const std::set<std::wstring_view> folders = checkedFolders();
    XStrList topmost;
    for (const std::wstring_view folder : folders) {
        // Any checked folder further up disqualifies this one, not just the direct parent. Of
        // "/m/a" and "/m/a/b/c", only "/m/a" remains.
        std::wstring_view above = parentOf(folder);
        while (!above.empty() && !folders.contains(above))
            above = parentOf(above);
        if (above.empty())
            topmost.Add(folder);
    }
    return topmost;
}

XStrList BatchSelection::excludedFolders() const
{
    XStrList folders;
    // setMark stores UncheckedFolder only where the folder would otherwise inherit Recursive, so
    // no further test is needed.
    for (const auto &[path, mark] : marks_)
        if (mark == Mark::UncheckedFolder)
            folders.Add(path);
    return folders;
}

XStrList BatchSelection::foldersBelow(const XStrList &roots) const
{
    std::set<std::wstring_view> folders;
    for (const auto &[path, mark] : marks_) {
        // For a file, the search begins at its folder, because renaming the file itself is not
        // followed.
        std::wstring_view folder = mark < Mark::CheckedFile ? std::wstring_view(path) : parentOf(path);
        const auto isInRoot = [&](const XStr &root) { return isAtOrBelow(parentOf(folder), root); };
        // Climbs as long as the folder is strictly below a root. With the root "/m", a mark on
        // "/m/a/b" adds "/m/a/b" and "/m/a", but not "/m". If a folder is already in the set, its
        // parents are too, so the loop can stop. The set's order puts parents first.
        for (; std::ranges::any_of(roots, isInRoot) && folders.insert(folder).second;
             folder = parentOf(folder))
            ;
    }
    XStrList list;
    for (const std::wstring_view folder : folders)
        list.Add(folder);
    return list;
}

XStrList BatchSelection::checkedFiles() const
{
    XStrList files;
    for (const auto &[path, mark] : marks_)
        if (mark == Mark::CheckedFile)
            files.Add(path);
    return files;
}

void BatchSelection::removeMissing(const XStr &path)
{
    // The folder's own mark is not in the range, so it has to be erased separately.
    const auto [first, end] = marksBelow(path);
    marks_.erase(first, end);
    marks_.erase(path.Text());
}

void BatchSelection::moveFolders(const FolderMoves &moves)
{
    // New paths are collected in a separate map, so two folders can swap their names without
    // mixing up their marks. If two marks arrive at the same path, the first one stays. Marks
    // whose new path is empty are dropped by fromMarks.
    Marks moved;
    for (const auto &[path, mark] : marks_)
        moved.emplace(movedPath(path, moves), mark);
    *this = fromMarks(moved);
}

BatchSelection BatchSelection::fromMarks(const Marks &marks)
{
    BatchSelection result;
    for (const auto &[path, mark] : marks)   // the map's order has each folder before its content
        if (path.starts_with(L'/'))
            result.setMark(path, mark);
    return result;
}

bool BatchSelection::losesPartOf(const BatchSelection &earlier) const
{
    // Renamed files look like one lost and one added, so some losses are tolerated. If 2 of 4
    // single files are gone, the sum is 0 and nothing counts as lost; if 3 are gone, it is -2.
    int files = 0;   // how many more were kept than lost
    for (const auto &[path, mark] : earlier.marks_)
        if (mark == Mark::CheckedFile)
            files += isFileChecked(path) ? 1 : -1;
    const auto losesFolder = [&](const auto &entry) {
        const auto &[path, mark] = entry;
        return mark < Mark::CheckedFile && ((earlier.checksNewFiles(path) && !checksNewFiles(path)) ||
                                            (earlier.checksNewFolders(path) && !checksNewFolders(path)));
    };
    // The state of folders can change at a mark of either selection. Looking at the current marks,
    // too, finds a subfolder that was unchecked within an earlier Recursive folder.
    return files < 0 || std::ranges::any_of(earlier.marks_, losesFolder) ||
           std::ranges::any_of(marks_, losesFolder);
}

void BatchSelection::repeatChanges(const BatchSelection &before, const BatchSelection &after)
{
    // Works on a copy of the marks, since setMark would judge each change by parents that are not
    // updated yet. Marks that are the same before and after are left as this selection has them.
    Marks marks = marks_;
    for (const auto &[path, mark] : before.marks_)
        if (!after.marks_.contains(path))
            marks.erase(path);
    for (const auto &[path, mark] : after.marks_)
        if (const auto old = before.marks_.find(path); old == before.marks_.end() || old->second != mark)
            marks.insert_or_assign(path, mark);
    *this = fromMarks(marks);
}

// Lists every checked path, and every folder that contains one, with the name of its state.
XJSON::Object BatchSelection::rootToJSON(const XStr &root) const
{
    std::map<std::wstring_view, const wchar_t *> names;
    const auto addFolder = [&](std::wstring_view folder) {
        // A folder that passes Recursive on is written as such even if something below it is
        // unchecked. folderState would call it SubSelected, and the check for new content would be
        // lost when it is read.
        const Mark mark = folderMark(folder);
        const FolderState state = mark == Mark::Recursive || mark == Mark::SubfoldersOnly
                                      ? FolderState::Recursive
                                  : mark == Mark::NonRecursive ? FolderState::NonRecursive
                                                               : folderState(folder);
        if (state != FolderState::Unchecked)
            names.emplace(folder, nameOf(state));
    };
    addFolder(root);
    for (auto [entry, end] = marksBelow(root); entry != end; ++entry) {
        if (entry->second == Mark::CheckedFile)
            names.emplace(entry->first, CheckedFileName);
        else if (entry->second != Mark::UncheckedFile)
            addFolder(entry->first);
        // Adds the folders between the mark and the root. It ends at the root at the latest, which
        // got a name above because it has a mark below it. Where a folder already has a name, so
        // do those above it.
        for (std::wstring_view above = parentOf(entry->first); !names.contains(above);
             above = parentOf(above))
            addFolder(above);
    }
    XJSON::Object object;
    for (const auto &[path, name] : names)
        object.Add(path, name);
    return object;
}

// The format of the roots can't express that a file or subfolder of a checked folder is unchecked. These
// paths are stored in a separate list, "unchecked", in which folders have a trailing "/". A trailing "/."
// stands for the files of the folder itself.
std::optional<XJSON::Object> BatchSelection::toJSON(const XStrList &roots) const
{
    if (isEmpty())
        return std::nullopt;
    XJSON::Object selection;
    selection.Add(L"revision", Revision);
    XJSON::Object &byRoot = selection.AddObject(L"roots");
    XStrList all = roots;
    for (const XStr &folder : topmostCheckedFolders())   // may be on a volume that is not mounted
        if (std::ranges::none_of(all, [&](const XStr &root) { return isAtOrBelow(folder, root); }))
            all.Add(folder);
    // Roots may overlap, such as a favourite within the home folder. The same path is then listed
    // under both, with the same state.
    for (const XStr &root : all)
        if (folderState(root) != FolderState::Unchecked && !byRoot.Find(root))
            byRoot.Add(root, rootToJSON(root));

    XJSON::Array unchecked;
    // These marks are written regardless of the roots, as their paths are complete.
    for (const auto &[path, mark] : marks_)
        if (mark == Mark::UncheckedFolder)
            unchecked.Add(XStr(path + L"/"));
        else if (mark == Mark::SubfoldersOnly)
            unchecked.Add(XStr(path + L"/."));
        else if (mark == Mark::UncheckedFile)
            unchecked.Add(XStr(path));
    if (unchecked.Count() > 0)
        selection.Add(L"unchecked", std::move(unchecked));
    return selection;
}

BatchSelection BatchSelection::fromJSON(const XJSON::Object &selection)
{
    Marks stored;
    const auto readStates = [&](const XJSON::Object &states) {
        for (const auto &[path, value] : states) {
            // SubSelected and IndivSelected are ignored, because they follow from the marks below
            // the folder.
            if (value.AsString() == nameOf(FolderState::Recursive))
                stored[path.Text()] = Mark::Recursive;
            else if (value.AsString() == nameOf(FolderState::NonRecursive))
                stored[path.Text()] = Mark::NonRecursive;
            else if (value.AsString() == CheckedFileName)
                stored[path.Text()] = Mark::CheckedFile;
        }
    };
    // Before this revision the states were direct members of the object. A higher revision is not
    // read at all, and the result is empty.
    if (const double revision = selection.Get(L"revision").AsNumber(); revision < Revision) {
        readStates(selection);
    } else if (revision == Revision) {
        for (const auto &root : selection.Get(L"roots").AsObject())
            readStates(root.Value.AsObject());
        // Must come after the states, because it replaces some of them: a SubfoldersOnly folder
        // "/m/a" was read as Recursive, until its entry "/m/a/." corrects that.
        for (const XJSON::AnyType &entry : selection.Get(L"unchecked").AsArray()) {
            const std::wstring &path = entry.AsString().Text();
            if (path.ends_with(L'/'))
                stored[path.substr(0, path.size() - 1)] = Mark::UncheckedFolder;
            else if (path.ends_with(L"/."))
                stored[path.substr(0, path.size() - 2)] = Mark::SubfoldersOnly;
            else
                stored[path] = Mark::UncheckedFile;
        }
    }
    // Drops what the format repeats. If "/m" is Recursive and "/m/a/b" unchecked, "/m/a" was
    // listed as Recursive, too, but needs no mark.
    return fromMarks(stored);
}
