/*
 * Splits the work on table cells between a rating delegate, which handles stars in place, and
 * editors from the base class. showsStars makes this choice for painting, for opening an editor
 * and for mouse clicks, so these stay consistent.
 */
#pragma once

#include "ui/toolkit/item_delegate.h"

class OnlineSuggestions;
class RatingDelegate;
class TagTableModel;
class fooAutoCompleteField;

// Edits and paints the cells of the tag editor's table: text fields with completion, stars for ratings, and
// higher rows for pictures.
class TagDelegate : public ItemDelegate
{
public:
    TagDelegate(const TagTableModel &table, QObject *parent);

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option,
                          const QModelIndex &index) const override;
    void updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option,
                              const QModelIndex &index) const override;
    // Has to agree with createEditor, which returns null for the same cells.
    bool opensEditor(const QModelIndex &index) const override { return !showsStars(index); }
    bool editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                     const QModelIndex &index) override;

protected:
    bool eventFilter(QObject *editor, QEvent *event) override;

private:
    bool showsStars(const QModelIndex &index) const;
    void setUpCompletion(fooAutoCompleteField *field, const QModelIndex &index) const;

    // Not owned, so it must outlive the delegate. It is asked by row number, so the indexes passed
    // in must have the row numbers of this model.
    const TagTableModel &table_;
    // This and the suggestions are created with the delegate as their parent.
    RatingDelegate *stars_;
    OnlineSuggestions *suggestions_;
};
