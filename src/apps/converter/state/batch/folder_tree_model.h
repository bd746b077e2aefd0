#pragma once

#include "apps/converter/state/batch/session.h"

#include <QAbstractItemModel>

// The folder tree. Each folder is read in the background when it is first needed, and its content is then
// kept. The check marks are stored in the session.
class FolderTreeModel : public QAbstractItemModel
{
    Q_OBJECT

public:
    static constexpr int FolderStateRole = Qt::UserRole;   // a FolderState as int

    explicit FolderTreeModel(BatchSession &session);

    XStr pathOf(const QModelIndex &index) const;   // empty for a group of volumes
    FolderState stateOf(const QModelIndex &index) const;
    void setState(const QModelIndex &index, FolderState state);
    // Like a click on the check box. If only a part of the folder is checked, the user must decide.
    void cycleState(const QModelIndex &index);
    bool hasCheckedItems() const { return !session_.selection().isEmpty(); }

    void refresh(const QModelIndex &index);
    // Returns the names of all folders from the root to this one. Roots and volumes are named by their paths,
    // since two of them may have the same name.
    XStrList locationOf(const QModelIndex &index) const;
    // Both functions read the folders along the path, as far as they exist, and then emit located.
    void locate(const XStrList &names);
    void locate(const BatchSession::Location &location);

    QModelIndex index(int row, int column, const QModelIndex &parent = {}) const override;
    QModelIndex parent(const QModelIndex &index) const override;
    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex & = {}) const override { return 1; }
    bool hasChildren(const QModelIndex &parent = {}) const override;
    bool canFetchMore(const QModelIndex &parent) const override;
    void fetchMore(const QModelIndex &parent) override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;

Q_SIGNALS:
    void located(const QModelIndex &folder);
    void accessDenied();
    void partialStateClicked(const QPersistentModelIndex &folder);
    void renamed(const QModelIndex &folder);   // on the disk

private:
    struct Node;
    using NodePtr = std::shared_ptr<Node>;

    Node &nodeOf(const QModelIndex &index) const;
    QModelIndex indexOf(const Node &node) const;
    const FolderRoot *rootAt(const Node &node) const;
    XStrList foldersOf(const Node &node) const;
    void addNewRoots();
    void read(Node &node);
    void applyListing(Node &node, const FolderListing &listing, const RenamedFolders &renamed);
    void rename(Node &node, const XStr &path);
    void renameChildren(Node &node, const FolderMoves &moves, const XStrList &paths);
    void setChildren(Node &node, const XStrList &paths);
    void applyLeaves(Node &node, const std::set<XStr> &leaves);
    void emitStatesChanged(const Node &parent);
    void continueLocating();

    BatchSession &session_;
    const NodePtr top_;
    std::weak_ptr<Node> reached_;   // the last folder that locate has found so far
    XStrList remainingNames_;
    bool wasReadAgain_ = false;
};
