/*
 * Presents the session's roots and their subfolders as a tree that is read in the background, one
 * folder at a time, when a view asks for it. A read delivers the subfolder names first, and then
 * which of them are leaves and how to recognize them after a rename. Both deliveries change the
 * nodes in posted calls, and a newer read of the same node makes the older one void. The check
 * states are not stored in the nodes but asked from the session. Finding a location uses the same
 * reads: it stops at a folder that is not listed yet, and each new listing continues it.
 */
#include "apps/converter/state/batch/folder_tree_model.h"

#include "core/files/files.h"
#include "core/threads/kill_switch.h"
#include "ui/models/item_roles.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

#include <algorithm>
#include <optional>

// Parents own their children, and an index holds a plain pointer to its node. The path is empty
// for the invisible top node and for a root that groups several volumes.
struct FolderTreeModel::Node {
    XStr path;
    XStr name;
    Node *parent = nullptr;
    // Must equal the position among the parent's children, since indexes are made from it. Call
    // renumberFrom() after each insertion, removal or sorting.
    int row = 0;
    std::vector<NodePtr> children;
    FolderIdentities identities;   // of the children
    // Set by the first read and not reset afterwards, so it also shows whether the folder was ever
    // asked for. Replacing it stops the read that belongs to it.
    std::optional<KillSwitchHolder> latestRead;
    bool isListed = false;
    bool isLeaf = false;   // has no subfolders, as far as is known before it is listed
    int error = 0;

    int childCount() const { return static_cast<int>(children.size()); }
    void renumberFrom(int first)
    {
        for (int i = first; i < childCount(); ++i)
            children[i]->row = i;
    }
    NodePtr makeChild(const XStr &childPath, const XStr &childName)
    {
        const auto child = std::make_shared<Node>();
        child->path = childPath;
        child->name = childName;
        child->parent = this;
        return child;
    }
};

namespace
{

// Indexed by the number of the FolderState, so the order must match that enumeration. RootIcons
// depends in the same way on the kind of a root.
constexpr const char *StateTexts[] = {"checked with its subfolders", "checked without its subfolders",
                                      "some subfolders checked", "some files checked", "not checked"};
constexpr const char *RootIcons[] = {"star", "music-note-beamed", "house", "hdd", "hdd-network", "folder2"};

}   // namespace

FolderTreeModel::FolderTreeModel(BatchSession &session) : session_(session), top_(std::make_shared<Node>())
{
    // The top node has no folder to read, so it counts as listed from the beginning.
    top_->isListed = true;
    addNewRoots();
    connect(&session, &BatchSession::rootAdded, this, &FolderTreeModel::addNewRoots);
    connect(&session, &BatchSession::selectionChanged, this, [this] { emitStatesChanged(*top_); });
}

// Adds only the roots beyond the present rows. Row n must stay root n of the session, because
// rootAt() finds a root by its row.
void FolderTreeModel::addNewRoots()
{
    for (int row = top_->childCount(); row < std::ssize(session_.roots()); ++row) {
        const FolderRoot &root = session_.roots()[row];
        beginInsertRows({}, row, row);
        top_->children.push_back(top_->makeChild(root.isGroup() ? XStr() : root.folders[0], root.name));
        top_->renumberFrom(row);
        endInsertRows();
    }
}

// An invalid index stands for the top node, as Qt uses it for the parent of the first level.
FolderTreeModel::Node &FolderTreeModel::nodeOf(const QModelIndex &index) const
{
    return index.isValid() ? *static_cast<Node *>(index.internalPointer()) : *top_;
}

QModelIndex FolderTreeModel::indexOf(const Node &node) const
{
    return node.parent ? createIndex(node.row, 0, &node) : QModelIndex();
}

const FolderRoot *FolderTreeModel::rootAt(const Node &node) const
{
    return node.parent == top_.get() ? &session_.roots()[node.row] : nullptr;
}

XStrList FolderTreeModel::foldersOf(const Node &node) const
{
    return rootAt(node) ? rootAt(node)->folders : XStrList{node.path.c_str()};
}

XStr FolderTreeModel::pathOf(const QModelIndex &index) const
{
    return nodeOf(index).path;
}

// A group has no path and gets its state from its volumes: it is Recursive or Unchecked only if
// all of them are. One recursive and one unchecked volume give SubSelected.
FolderState FolderTreeModel::stateOf(const QModelIndex &index) const
{
    const Node &node = nodeOf(index);
    if (!node.path.IsEmpty())
        return session_.selection().folderState(node.path);
    std::set<FolderState> states;
    for (const XStr &volume : foldersOf(node))
        states.insert(session_.selection().folderState(volume));
    if (states.empty() || states == std::set{FolderState::Unchecked})
        return FolderState::Unchecked;
    return states == std::set{FolderState::Recursive} ? FolderState::Recursive : FolderState::SubSelected;
}

void FolderTreeModel::setState(const QModelIndex &index, FolderState state)
{
    if (!index.isValid())
        return;
    if (pathOf(index).IsEmpty() && state == FolderState::NonRecursive)
        state = FolderState::Unchecked;   // a group of volumes has no files of its own
    session_.changeSelection([&](BatchSelection &selection) {
        for (const XStr &folder : foldersOf(nodeOf(index)))
            selection.setFolderState(folder, state);
    });
}

// A folder with subfolders goes from Unchecked to Recursive, NonRecursive and back. If a click
// would discard choices made below the folder, nothing is changed, and partialStateClicked leaves
// the decision to the receiver.
void FolderTreeModel::cycleState(const QModelIndex &index)
{
    const Node &node = nodeOf(index);
    const FolderState state = stateOf(index);
    if (state == FolderState::SubSelected || std::ranges::any_of(foldersOf(node), [this](const XStr &folder) {
            return session_.selection().hasChoicesBelow(folder);
        }))
        return Q_EMIT partialStateClicked(index);
    // Without subfolders, one click leaves the folder out.
    const bool hasSubfolders = node.isListed ? !node.children.empty() : !node.isLeaf;
    setState(index, state == FolderState::Unchecked                    ? FolderState::Recursive
                    : state == FolderState::Recursive && hasSubfolders ? FolderState::NonRecursive
                                                                       : FolderState::Unchecked);
}

// Goes through all loaded levels, since a change to one folder can alter the state of those above
// and below it. Each group of siblings is reported as one range.
void FolderTreeModel::emitStatesChanged(const Node &parent)
{
    if (parent.children.empty())
        return;
    Q_EMIT dataChanged(indexOf(*parent.children.front()), indexOf(*parent.children.back()),
                       {Qt::CheckStateRole, FolderStateRole, Qt::AccessibleTextRole, DetailRole});
    for (const NodePtr &child : parent.children)
        emitStatesChanged(*child);
}

void FolderTreeModel::refresh(const QModelIndex &index)
{
    if (index.isValid())
        read(nodeOf(index));
}

// Shows the names of the subfolders first, since checking which of them have subfolders takes longer.
void FolderTreeModel::read(Node &node)
{
    const auto killSwitch = node.latestRead.emplace().killSwitch();   // also stops the previous read
    // The job holds only a reference to the node, which may be gone when the call arrives. The
    // kill switch must therefore be asked inside the posted call, before the node is touched.
    const auto deliver = [post = MainThreadPoster(this), &node,
                          killSwitch](std::function<void(Node &)> take) {
        post([=, &node] {
            if (!killSwitch->die())
                take(node);
        });
    };
    // The nodes are not used in the background, so the job gets copies of the paths and identities
    // that it compares with the disk.
    XStrList shown;
    for (const NodePtr &child : node.children)
        shown.Add(child->path);
    runInBackground([this, deliver, reader = session_.reader(), path = node.path, members = foldersOf(node),
                     killSwitch, shown, known = node.identities] {
        // A group is not a folder on the disk; its list is simply its volumes.
        FolderListing listing = path.IsEmpty() ? FolderListing{0, members, {}} : reader->list(path);
        // Only the folders and the error are used, and the listing is copied into the posted call.
        listing.audioFiles.Clear();
        RenamedFolders renamed;
        // Without identities from an earlier read there is nothing to compare, so no renames are
        // looked for the first time.
        if (!known.empty())
            renamed = findRenamedFolders(shown, known, *reader);
        deliver([this, listing, renamed](Node &folder) { applyListing(folder, listing, renamed); });
        std::set<XStr> leaves;
        for (const XStr &subfolder : listing.folders) {
            // Each check opens another folder, so a read that is no longer wanted ends here
            // instead of going through the whole list.
            if (killSwitch->die())
                return;
            if (!reader->hasSubfolders(subfolder))
                leaves.insert(subfolder);
        }
        // Kept for the next read of this folder, which uses them to recognize a subfolder under a
        // new name.
        const FolderIdentities identities = findRenamedFolders(listing.folders, {}, *reader).identities;
        deliver([this, leaves, identities](Node &folder) {
            folder.identities = identities;
            applyLeaves(folder, leaves);
        });
    });
}

// If the folder can't be read, its known subfolders stay in the tree. If it no longer exists, its parent is
// read again, which removes or renames it; a root or volume only loses them.
void FolderTreeModel::applyListing(Node &node, const FolderListing &listing, const RenamedFolders &renamed)
{
    node.error = listing.error;
    // Renames must come before setChildren(), which would otherwise remove the folder under its
    // old name and add a new, closed one.
    if (!renamed.paths.empty()) {
        node.identities = renamed.identities;
        renameChildren(node, renamed.paths, listing.folders);
    }
    if (!listing.error || (listing.error == ENOENT && node.parent->path.IsEmpty()))
        setChildren(node, listing.folders);
    // Set even after an error, since a location search would otherwise keep waiting for this
    // folder.
    node.isListed = true;
    Q_EMIT dataChanged(indexOf(node), indexOf(node));
    if (listing.error == EACCES || listing.error == EPERM)
        Q_EMIT accessDenied();
    if (listing.error == ENOENT && !rootAt(node))
        read(*node.parent);
    continueLocating();
}

// Changes the paths of all loaded folders below, too: if /Music/Rok becomes /Music/Rock, then
// /Music/Rok/Live becomes /Music/Rock/Live. The children come before the new read, because read()
// copies their paths. Clearing the identities means that this read looks for no renames.
void FolderTreeModel::rename(Node &node, const XStr &path)
{
    node.path = path;
    node.name = GetFileName(path);
    node.identities.clear();
    for (const NodePtr &child : node.children)
        rename(*child, EnsureTrailingSlash(path) + child->name);
    if (node.latestRead)
        read(node);   // it may still be looking for the old path
}

// The folders stay open and selected, and move to their places in the new list.
void FolderTreeModel::renameChildren(Node &node, const FolderMoves &moves, const XStrList &paths)
{
    // The keys are views of paths, which must outlive this map.
    std::map<std::wstring_view, size_t> places;
    for (const XStr &path : paths)
        places.emplace(path, places.size());
    // Collected before any path changes, as the moves are found by the old paths. That also lets
    // two folders exchange their names.
    std::vector<std::pair<NodePtr, XStr>> renamedChildren;
    for (const NodePtr &child : node.children)
        if (const auto move = moves.find(child->path); move != moves.end() && places.contains(move->second))
            renamedChildren.emplace_back(child, move->second);
    if (renamedChildren.empty())
        return;
    // Other folders may have had these names, and are gone.
    XStrList remaining;
    // A move to an empty path means that the folder is gone. The others keep their order, so this
    // call of setChildren() only removes rows.
    for (const NodePtr &child : node.children)
        if (const auto move = moves.find(child->path); move == moves.end() || !move->second.empty())
            remaining.Add(child->path);
    setChildren(node, remaining);

    const QList<QPersistentModelIndex> parents = {indexOf(node)};
    Q_EMIT layoutAboutToBeChanged(parents, VerticalSortHint);
    // These indexes still point to their nodes after sorting, so the loop below can ask each node
    // for its new row.
    const QModelIndexList before = persistentIndexList();
    for (const auto &[child, path] : renamedChildren)
        rename(*child, path);
    // Folders that are not in the new list go to the end in their present order, until the
    // caller's setChildren() removes them.
    std::ranges::stable_sort(node.children, {}, [&](const NodePtr &child) {
        const auto place = places.find(child->path);
        return place == places.end() ? places.size() : place->second;
    });
    node.renumberFrom(0);
    for (const QModelIndex &index : before)
        changePersistentIndex(index, indexOf(nodeOf(index)));
    Q_EMIT layoutChanged(parents, VerticalSortHint);
    // Sent after the layout is complete, so that receivers get indexes with the final rows.
    for (const auto &[child, path] : renamedChildren)
        Q_EMIT renamed(indexOf(*child));
}

// The old and the new list are sorted in the same way, so that the remaining rows don't have to move.
void FolderTreeModel::setChildren(Node &node, const XStrList &paths)
{
    std::vector<NodePtr> &children = node.children;
    const std::set<std::wstring_view> present(paths.begin(), paths.end());
    // From the last row to the first, so that a removal does not shift the rows still to be
    // checked.
    for (int row = node.childCount() - 1; row >= 0; --row) {
        if (present.contains(children[row]->path))
            continue;
        beginRemoveRows(indexOf(node), row, row);
        children.erase(children.begin() + row);
        node.renumberFrom(row);
        endRemoveRows();
    }
    // With children A, C and paths A, B, C, D, row 0 matches, B is inserted at row 1, and D is
    // added at row 3. Both lists must have the same order: a child in another place would be added
    // a second time.
    for (int row = 0; row < static_cast<int>(paths.Count()); ++row) {
        std::vector<NodePtr> added;
        const Node *const next = row < node.childCount() ? children[row].get() : nullptr;
        for (size_t i = row; i < paths.Count() && (!next || paths[i] != next->path); ++i)
            added.push_back(node.makeChild(paths[i], GetFileName(paths[i])));
        if (added.empty())
            continue;
        beginInsertRows(indexOf(node), row, row + static_cast<int>(added.size()) - 1);
        children.insert(children.begin() + row, added.begin(), added.end());
        // The rows must be right before endInsertRows(), as views ask for indexes in response.
        node.renumberFrom(row);
        endInsertRows();
        // Now at the child that ended the run, if there is one. It matches its path, so the loop
        // may step over it.
        row += static_cast<int>(added.size());
    }
}

void FolderTreeModel::applyLeaves(Node &node, const std::set<XStr> &leaves)
{
    for (const NodePtr &child : node.children) {
        child->isLeaf = leaves.contains(child->path);
        // A child that was listed earlier is read again if the new finding contradicts its list,
        // such as a leaf that still shows subfolders. A child with an error is left alone, since
        // its list may be an old one.
        if (child->isListed && !child->error && child->isLeaf != child->children.empty())
            read(*child);
    }
    if (!node.children.empty())
        Q_EMIT dataChanged(indexOf(*node.children.front()), indexOf(*node.children.back()));
}

// Gives the way down from the root in the form that locate() takes. Folders directly below the top
// or a group are named by their full path, the others by their names: Live in the root folder
// /Music gives /Music, Rock, Live.
XStrList FolderTreeModel::locationOf(const QModelIndex &index) const
{
    XStrList names;
    for (const Node *node = &nodeOf(index); node->parent; node = node->parent)
        names.InsertAt(0, !node->path.IsEmpty() && node->parent->path.IsEmpty() ? node->path : node->name);
    return names;
}

void FolderTreeModel::locate(const XStrList &names)
{
    reached_ = top_;
    wasReadAgain_ = false;
    remainingNames_ = names;
    continueLocating();
}

// Goes up from the path until it meets a folder of the root, so the path must lie in or below one.
// For the root /Music, the path /Music/Rock/Live leaves Rock and Live to be found. In a group, the
// volume comes first, with its full path.
void FolderTreeModel::locate(const BatchSession::Location &location)
{
    const FolderRoot &root = session_.roots()[location.root];
    remainingNames_.Clear();
    std::wstring_view folder = location.path;
    for (; !root.folders.Find(folder); folder = parentOf(folder))
        remainingNames_.InsertAt(0, GetFileName(folder));
    if (root.isGroup())
        remainingNames_.InsertAt(0, XStr(folder));
    reached_ = top_->children[location.root];
    wasReadAgain_ = false;
    continueLocating();
}

// Goes down as far as the loaded nodes allow, and is called again after each listing. Only a weak
// pointer is kept between the calls, so the search ends if the folder it reached is removed.
void FolderTreeModel::continueLocating()
{
    NodePtr node = reached_.lock();
    if (!node)
        return;
    for (; !remainingNames_.IsEmpty(); remainingNames_.RemoveAt(0)) {
        if (!node->isListed) {
            // If a read is already under way, fetchMore() does nothing, and the listing of that
            // read continues the search.
            reached_ = node;
            return fetchMore(indexOf(*node));
        }
        const auto child = std::ranges::find_if(node->children, [this](const NodePtr &each) {
            return each->name == remainingNames_[0] || each->path == remainingNames_[0];
        });
        if (child == node->children.end()) {
            // One location causes at most one such extra read. If the name is still missing, the
            // search ends at the deepest folder found, and that is what located reports.
            if (node == top_ || std::exchange(wasReadAgain_, true))
                break;
            reached_ = node;
            return read(*node);   // the folder may be newer than the list
        }
        node = *child;
    }
    reached_.reset();
    if (node != top_)
        Q_EMIT located(indexOf(*node));
}

QModelIndex FolderTreeModel::index(int row, int column, const QModelIndex &parent) const
{
    return hasIndex(row, column, parent) ? indexOf(*nodeOf(parent).children[row]) : QModelIndex();
}

QModelIndex FolderTreeModel::parent(const QModelIndex &index) const
{
    return index.isValid() ? indexOf(*nodeOf(index).parent) : QModelIndex();
}

int FolderTreeModel::rowCount(const QModelIndex &parent) const
{
    return nodeOf(parent).childCount();
}

// Lets a view offer to open a folder that has not been read. If it proves to be empty, the listing
// or the leaf mark corrects this.
bool FolderTreeModel::hasChildren(const QModelIndex &parent) const
{
    const Node &node = nodeOf(parent);
    return !node.children.empty() || (!node.isListed && !node.isLeaf);
}

// True only until the first read starts, so that opening a folder again does not read it again.
// Later reads come from refresh() or from the model itself.
bool FolderTreeModel::canFetchMore(const QModelIndex &parent) const
{
    return parent.isValid() && !nodeOf(parent).latestRead;
}

void FolderTreeModel::fetchMore(const QModelIndex &parent)
{
    if (canFetchMore(parent))
        read(nodeOf(parent));
}

Qt::ItemFlags FolderTreeModel::flags(const QModelIndex &index) const
{
    return index.isValid() ? Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable
                           : Qt::NoItemFlags;
}

QVariant FolderTreeModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const Node &node = nodeOf(index);
    const FolderRoot *const root = rootAt(node);
    const auto stateText = [&] {
        const FolderState state = stateOf(index);
        // The same state covers two cases: a few files chosen, or everything but a few files. They
        // differ in whether files added later are checked.
        return state == FolderState::IndivSelected && session_.selection().checksNewFiles(node.path)
                   ? "checked, except some files"
                   : StateTexts[static_cast<int>(state)];
    };
    switch (role) {
    case Qt::DisplayRole:
        return toQ(node.name);
    case Qt::AccessibleTextRole:
        return toQ(node.name) + ", " + stateText();
    case Qt::ToolTipRole:
        // An error takes the place of the state, since both share one line of the tool tip.
        return (node.path.IsEmpty() ? QString() : toQ(node.path) + "\n") +
               (node.error ? toQ(GetErrnoText(node.error)) : QString(stateText()));
    case DetailRole:
        return stateOf(index) == FolderState::NonRecursive ? "own files only" : QVariant();
    case FolderStateRole:
        return static_cast<int>(stateOf(index));
    case Qt::CheckStateRole: {
        const FolderState state = stateOf(index);
        // A check box has only three states, so a folder checked without its subfolders looks
        // partial; DetailRole and FolderStateRole tell it apart.
        return state == FolderState::Unchecked   ? Qt::Unchecked
               : state == FolderState::Recursive ? Qt::Checked
                                                 : Qt::PartiallyChecked;
    }
    case IconNameRole:
        return node.error ? "folder-x" : root ? RootIcons[static_cast<int>(root->kind)] : "folder2";
    case IconToneRole:
        return static_cast<int>(node.error ? Tone::Warning : Tone::Secondary);
    case BoldRole:
        return root != nullptr;
    }
    return {};
}

// Qt's views switch between two states, but a folder has more. A request for any state therefore counts as a
// click on the check box.
bool FolderTreeModel::setData(const QModelIndex &index, const QVariant &, int role)
{
    if (role != Qt::CheckStateRole || !index.isValid())
        return false;
    cycleState(index);
    return true;
}
