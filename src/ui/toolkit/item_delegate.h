#pragma once

#include <QStyledItemDelegate>

// Paints and edits cells according to the roles in ui/models/item_roles.h. Shortened text gets a tooltip.
// Delegates for special cells derive from it.
class ItemDelegate : public QStyledItemDelegate
{
    Q_OBJECT

public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option,
                          const QModelIndex &index) const override;
    void setEditorData(QWidget *editor, const QModelIndex &index) const override;
    // Writes the value only if the user changed it.
    void setModelData(QWidget *editor, QAbstractItemModel *model, const QModelIndex &index) const override;
    void updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option,
                              const QModelIndex &index) const override;
    bool helpEvent(QHelpEvent *event, QAbstractItemView *view, const QStyleOptionViewItem &option,
                   const QModelIndex &index) override;
    bool editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                     const QModelIndex &index) override;

    static bool isModified(QWidget *editor);   // whether the user has typed into the editor of a text
    // Returns false for cells that are edited without an editor widget; Tab skips these.
    virtual bool opensEditor(const QModelIndex &) const { return true; }

protected:
    // Paints the selection, for delegates that paint the contents themselves.
    static void paintBackground(QPainter *painter, const QStyleOptionViewItem &option);
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override;
    QString displayText(const QVariant &value, const QLocale &locale) const override;
    bool eventFilter(QObject *editor, QEvent *event) override;
};
