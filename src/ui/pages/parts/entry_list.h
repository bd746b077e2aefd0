#pragma once

#include "core/text/string_list.h"
#include "ui/toolkit/layouts.h"

#include <QIcon>

#include <functional>

class QMenu;
class QStandardItemModel;
class QToolButton;
class ZKTTableView;

// A short list under a heading, with buttons to add and remove entries. Each row has a logo, a name, a
// detail, and buttons for its settings and its removal. The owner stores the entries, and changes them when
// it receives a signal.
class EntryList : public Group
{
    Q_OBJECT

public:
    struct Entry {
        QIcon logo;
        QString name;
        QString detail = {};
        bool isMissing = false;
    };

    // The noun is used in the texts of the buttons, such as "Add Effect".
    EntryList(const char *name, const QString &heading, const QString &noun, const QString &emptyMessage);

    void setEntries(const std::vector<Entry> &entries);
    // Shows the message instead of the entries, and disables all commands. An empty message enables the list
    // again.
    void setDisabledMessage(const QString &message);
    void fitHeightToRows(int minRows);   // as high as its rows, instead of the available height
    void addMoreButton(std::function<void(QMenu *)> fill);
    // Lets the user move rows by dragging, drag them out of the list as files, and drop such files on the
    // list.
    void enableDragging(std::function<XStrList(const QList<int> &rows)> writeFiles,
                        std::function<bool(const XStr &path)> acceptsFile);
    ZKTTableView *table() const { return table_; }
    QWidget *plusButton() const;

Q_SIGNALS:
    void addRequested();
    void configureRequested(int row);
    void removeRequested(const QList<int> &rows);
    void contextMenuOpening(QMenu *menu, int row);   // for further actions
    void filesDropped(const XStrList &paths, int row);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void connectTable();
    void updateRemoveButton();
    void showContextMenu(const QPoint &position);
    void startFileDrag();
    void refresh();

    ZKTTableView *table_;
    QStandardItemModel *model_;
    QToolButton *add_, *remove_, *more_ = nullptr;
    QString noun_, emptyMessage_, disabledMessage_;
    std::vector<Entry> entries_;
    int minRows_ = 0;
    std::function<XStrList(const QList<int> &)> writeFiles_;
    bool isPressedOnRow_ = false;
};
