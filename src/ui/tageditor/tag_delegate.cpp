/*
 * Decides for each cell of the tag table how it is painted, sized and edited. Rating values are
 * painted as stars and get no editor, because editorEvent passes their clicks and keys to the
 * RatingDelegate. Other cells get the editor that the base class creates, which createEditor then
 * completes with an accessible name and either suggestions or a placeholder. A fixed list of
 * suggestions from the model takes precedence over online ones, which can arrive after the typing.
 */
#include "ui/tageditor/tag_delegate.h"

#include "core/settings/global_options.h"
#include "ui/models/item_roles.h"
#include "ui/tageditor/picture_cells.h"
#include "ui/tageditor/state/suggestions.h"
#include "ui/tageditor/state/tag_table.h"
#include "ui/toolkit/auto_complete_field.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/rating_stars.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QAction>
#include <QComboBox>
#include <QKeyEvent>
#include <QPlainTextEdit>
#include <QScopedValueRollback>

// Narrows the cell to the stars and two gaps. Both paint and editorEvent use it, so the area that
// accepts clicks is the one where the stars are painted.
static QStyleOptionViewItem starsOption(QStyleOptionViewItem option)
{
    option.rect.setWidth(ratingStarsSize().width() + 2 * scaled(Metrics::gap));
    return option;
}

// Adds a button to the field that lists all its suggestions.
static void addListButton(fooAutoCompleteField *field, const QStringList &choices)
{
    QAction *const button =
        field->addAction(icon("chevron-down", Tone::Secondary), QLineEdit::TrailingPosition);
    button->setText("Show All");
    button->setShortcut(Qt::ALT | Qt::Key_Down);
    // Limits the shortcut to the field with the focus, since several fields may define the same
    // keys.
    button->setShortcutContext(Qt::WidgetShortcut);
    QObject::connect(button, &QAction::triggered, field, [field, choices] {
        // Replaces the matching function just for this call, so that complete() offers the whole
        // list whatever has been typed. The rollback restores the usual matching when the lambda
        // ends.
        const QScopedValueRollback all(field->liveUpdateMatches,
                                       {[choices](const QString &) { return choices; }});
        field->complete();
    });
}

TagDelegate::TagDelegate(const TagTableModel &table, QObject *parent)
    : ItemDelegate(parent), table_(table), stars_(new RatingDelegate(this)),
      suggestions_(new OnlineSuggestions(this))
{
}

bool TagDelegate::showsStars(const QModelIndex &index) const
{
    return index.column() == TagTableModel::ValueColumn && table_.isRating(index.row());
}

void TagDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    if (!showsStars(index))
        return ItemDelegate::paint(painter, option, index);
    paintBackground(painter, option);
    paintRatingStars(*painter, starsOption(option).rect, index.data(Qt::EditRole).toDouble(), option.palette);
}

QSize TagDelegate::sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    // The width of 0 leaves only the height of a picture row significant.
    if (table_.pictureAt(index.row()))
        return {0, pictureRowHeight()};
    return ItemDelegate::sizeHint(option, index).expandedTo({0, scaled(Metrics::rowHeight)});
}

QWidget *TagDelegate::createEditor(QWidget *parent, const QStyleOptionViewItem &option,
                                   const QModelIndex &index) const
{
    // Stars are changed in place by editorEvent. opensEditor gives the same answer for these
    // cells.
    if (showsStars(index))
        return nullptr;
    QWidget *const editor = ItemDelegate::createEditor(parent, option, index);
    // The editor covers only the value, so a screen reader needs the name from the neighbouring
    // cell.
    if (index.column() == TagTableModel::ValueColumn)
        editor->setAccessibleName(index.siblingAtColumn(TagTableModel::NameColumn).data().toString());
    if (auto *const field = qobject_cast<fooAutoCompleteField *>(editor)) {
        setUpCompletion(field, index);
    } else if (auto *const lines = qobject_cast<QPlainTextEdit *>(editor)) {
        // The case of the long text comes first, because its EditRole is empty and the editor
        // would otherwise look as if the field had no value.
        lines->setPlaceholderText(table_.isTooLongToEdit(index.row())
                                      ? "This text is too long to be edited. What you type replaces it."
                                  : index.data(PlaceholderRole).toBool() ? index.data().toString()
                                                                         : "Shift+Return begins a new line");
    }
    return editor;
}

void TagDelegate::setUpCompletion(fooAutoCompleteField *field, const QModelIndex &index) const
{
    const QStringList choices = index.data(SuggestionsRole).toStringList();
    field->autoCompletes = QXGlobalOptions::predictiveTypingAutoComplete(!choices.isEmpty());
    if (!choices.isEmpty())
        return addListButton(field, choices);
    if (!OnlineSuggestions::areOfferedFor(index.siblingAtColumn(TagTableModel::NameColumn).data().toString()))
        return;
    // The persistent index follows the cell if rows are added or removed while the editor is open.
    // Until there is an answer for the typed text, value_or keeps the matches that the field has
    // already, and namesWithWords filters them by that text.
    field->liveUpdateMatches = [this, field, cell = QPersistentModelIndex(index)](const QString &typed) {
        return namesWithWords(
            suggestions_->matches(table_, cell.row(), typed).value_or(field->autoCompleteMatches), typed);
    };
    // The field is the context of the connection, so the connection ends when the editor is
    // deleted.
    connect(suggestions_, &OnlineSuggestions::suggestionsReady, field, [field] {
        if (field->isModified())   // late suggestions for another field must not change this one
            field->showLateMatches();
    });
}

void TagDelegate::updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option,
                                       const QModelIndex &index) const
{
    // The editor of a picture row fills the whole cell; the base class places the others.
    if (table_.pictureAt(index.row()))
        editor->setGeometry(option.rect);
    else
        ItemDelegate::updateEditorGeometry(editor, option, index);
}

// Keys change the rating in either cell of the row, clicks only on the stars.
bool TagDelegate::editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                              const QModelIndex &index)
{
    const QStyleOptionViewItem stars = starsOption(option);
    const bool isOnStars = event->type() == QEvent::MouseButtonPress && showsStars(index) &&
                           stars.rect.contains(static_cast<QMouseEvent *>(event)->pos());
    // The table doesn't select a row whose stars accept the click, but the next keys are meant for that row.
    if (auto *const table = qobject_cast<ZKTTableView *>(const_cast<QWidget *>(option.widget));
        isOnStars && table)
        table->setCurrentIndex(index);
    // The event always goes to the value cell, so a key pressed in the name cell changes the
    // rating too.
    if (isOnStars || (event->type() == QEvent::KeyPress && table_.isRating(index.row())))
        return stars_->editorEvent(event, model, stars, index.siblingAtColumn(TagTableModel::ValueColumn));
    return ItemDelegate::editorEvent(event, model, option, index);
}

// Tags store a flag as 1 or 0, so many users type it like this.
bool TagDelegate::eventFilter(QObject *editor, QEvent *event)
{
    // Other editors and events leave the text empty, so they go on to the base class.
    auto *const flag = qobject_cast<QComboBox *>(editor);
    const QString typed =
        flag && event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event)->text() : QString();
    if (typed != "0" && typed != "1")
        return ItemDelegate::eventFilter(editor, event);
    // The digit is used as the index: "1" selects the second item, so the list must begin with the
    // choice for 0. The value is committed at once, and returning true keeps the box from handling
    // the key itself.
    flag->setCurrentIndex(typed.toInt());
    Q_EMIT commitData(flag);
    return true;
}
