/*
 * Paints the cells of item views and edits them in place, both directed by roles of the model. For
 * painting, initStyleOption turns roles into font, icon and colour, the style draws everything but
 * the text, and paintText adds text and detail. For editing, createEditor chooses the kind of
 * editor, setEditorData and setModelData move the value, and eventFilter handles keys and focus.
 * Two properties stored on the editor tell what the user changed from what the model supplied.
 */
#include "ui/toolkit/item_delegate.h"

#include "ui/toolkit/auto_complete_field.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/shapes.h"
#include "ui/toolkit/style.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/text_edit.h"
#include "ui/toolkit/theme.h"

#include <QApplication>
#include <QComboBox>
#include <QHeaderView>
#include <QHelpEvent>
#include <QMetaProperty>
#include <QMouseEvent>
#include <QTimer>
#include <QToolTip>

namespace
{

// The editor's value after it was last filled or committed, in the form that editorValue returns.
constexpr const char *InitialValueProperty = "initialValue";
// The model's value when the editor was last filled. It shows whether the model has changed since.
constexpr const char *ModelValueProperty = "modelValue";
constexpr int MaxLinesPerRow = 12;
// Before scaling. Painting, size hint and click area share it, so that they agree about where the
// arrow is.
constexpr int ListArrowWidth = 20;

// The first line takes a normal row, and each further one adds the line spacing: with a row of 28
// and a spacing of 16, three lines need 28 + 2 * 16 = 60. Expects at least one line, and stops
// growing at MaxLinesPerRow.
int rowHeightFor(qsizetype lines, const QFontMetrics &metrics)
{
    return scaled(Metrics::rowHeight) +
           (static_cast<int>(std::min<qsizetype>(lines, MaxLinesPerRow)) - 1) * metrics.lineSpacing();
}

// Has no frame or scroll bars, as it must look like part of its cell; instead, its size hint grows
// with the number of lines, and sizeHint of the delegate passes that on to the row.
class MultiLineEditor : public TextEdit
{
public:
    explicit MultiLineEditor(QWidget *parent) : TextEdit(parent)
    {
        setFrameShape(QFrame::NoFrame);
        setTabChangesFocus(true);
        setLineWrapMode(NoWrap);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        document()->setDocumentMargin(0);
        // The top margin centres the first line in a row of normal height: (28 - 16) / 2 = 6 for a
        // row of 28 and a font of 16.
        setViewportMargins(scaled(Metrics::gap), (scaled(Metrics::rowHeight) - fontMetrics().height()) / 2,
                           scaled(Metrics::gap), 2);
    }
    QSize sizeHint() const override { return {0, rowHeightFor(blockCount(), fontMetrics())}; }
    QSize minimumSizeHint() const override { return sizeHint(); }

private:
    bool event(QEvent *event) override
    {
        // Paints only the background and the ring. The text belongs to the viewport, whose paint
        // events do not arrive here.
        if (event->type() != QEvent::Paint)
            return TextEdit::event(event);
        QPainter painter(this);
        paintRounded(painter, rect(), scaled(Metrics::controlRadius), palette().color(QPalette::Base));
        paintFocusRing(painter, rect(), palette(), scaled(Metrics::controlRadius));
        return true;
    }
};

QVariant editorValue(QWidget *editor)
{
    if (const auto *const lines = dynamic_cast<MultiLineEditor *>(editor))
        return lines->text();
    // The model stores the index of a choice, not its text. The name is checked because Qt's
    // default editor for a bool is a combo box too.
    if (const auto *const list = qobject_cast<QComboBox *>(editor);
        list && list->objectName() == "cellChoices")
        return list->currentIndex();
    return editor->property(editor->metaObject()->userProperty().name());
}

Tone toneForRole(const QModelIndex &index, ItemRole role, Tone defaultTone)
{
    const QVariant tone = index.data(role);
    return tone.isValid() ? static_cast<Tone>(tone.toInt()) : defaultTone;
}

QStyle *styleOf(const QStyleOptionViewItem &option)
{
    return option.widget ? option.widget->style() : QApplication::style();
}

// Also places the editor in updateEditorGeometry, so that text and editor stay aligned.
QRect textRect(const QStyleOptionViewItem &option)
{
    const int padding =
        styleOf(option)->pixelMetric(QStyle::PM_FocusFrameHMargin, nullptr, option.widget) + 1;
    // After an icon or a check box, its own padding is enough.
    const bool follows =
        option.features & (QStyleOptionViewItem::HasDecoration | QStyleOptionViewItem::HasCheckIndicator);
    return styleOf(option)
        ->subElementRect(QStyle::SE_ItemViewItemText, &option, option.widget)
        .adjusted(follows ? 0 : padding, 0, -padding, 0);
}

void paintText(QPainter &painter, const QStyleOptionViewItem &option, const QString &detail)
{
    QRect area = textRect(option);
    const QFontMetrics metrics(option.font);
    // The inverse of rowHeightFor: a height of 60 with a row of 28 and a spacing of 16 has room
    // for 32 / 16 + 1 = 3 lines. A lower cell still shows one.
    const int maxLines =
        std::max((area.height() - scaled(Metrics::rowHeight)) / metrics.lineSpacing() + 1, 1);
    // Qt's displayText has turned each "\n" into this separator.
    QStringList lines = option.text.split(QChar::LineSeparator);
    if (lines.size() > maxLines) {
        lines.resize(maxLines);
        lines.last() += " (...)";
    }
    for (QString &line : lines)
        line = metrics.elidedText(line, option.textElideMode, area.width());
    // Text aligned to the top starts where it would in a row of one line, level with its
    // neighbours. Without a vertical alignment it is centred.
    Qt::Alignment alignment = option.displayAlignment;
    if (alignment & Qt::AlignTop)
        area.setTop(area.top() + (scaled(Metrics::rowHeight) - metrics.height()) / 2);
    else if (!(alignment & Qt::AlignVertical_Mask))
        alignment |= Qt::AlignVCenter;
    const bool isEnabled = option.state & QStyle::State_Enabled;
    painter.setFont(option.font);
    // Uses the active group even in an inactive window, as initStyleOption sets the colour of a
    // tone only there.
    painter.setPen(option.palette.color(isEnabled ? QPalette::Active : QPalette::Disabled, QPalette::Text));
    painter.drawText(area, static_cast<int>(alignment), lines.join('\n'));
    // The detail takes what the first line leaves free, and is dropped if that is nothing.
    // lines[0] exists even for an empty text, since split() then returns one empty string.
    area.setLeft(area.left() + metrics.horizontalAdvance(lines[0]) + scaled(Metrics::gap));
    if (detail.isEmpty() || area.width() <= 0)
        return;
    painter.setFont(QApplication::font());
    painter.setPen(toneColor(isEnabled ? Tone::Secondary : Tone::Disabled, option.palette));
    painter.drawText(area, static_cast<int>(alignment),
                     painter.fontMetrics().elidedText(detail, Qt::ElideRight, area.width()));
}

}   // namespace

// Qt's sizeHint calls this too, so fonts and icons chosen here are also measured.
void ItemDelegate::initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const
{
    QStyledItemDelegate::initStyleOption(option, index);
    option->state &= ~(QStyle::State_HasFocus | QStyle::State_MouseOver);   // the view marks the whole row
    const bool isPlaceholder = index.data(PlaceholderRole).toBool();
    if (index.data(MonospacedRole).toBool())
        option->font = monospacedFont();
    if (index.data(ElideStartRole).toBool())
        option->textElideMode = Qt::ElideLeft;
    option->font.setBold(option->font.bold() || index.data(BoldRole).toBool());
    option->font.setItalic(option->font.italic() || isPlaceholder);
    // The option keeps its metrics apart from its font, so they must be renewed after the last
    // change of the font.
    option->fontMetrics = QFontMetrics(option->font);
    const Tone tone = toneForRole(index, ToneRole, isPlaceholder ? Tone::Secondary : Tone::Normal);
    if (const QString name = index.data(IconNameRole).toString(); !name.isEmpty()) {
        // Without this flag, the style would neither draw the icon nor reserve space for it.
        option->features |= QStyleOptionViewItem::HasDecoration;
        option->icon = icon(name, toneForRole(index, IconToneRole, tone));
        option->decorationSize = QSize(1, 1) * scaled(Metrics::iconSize);
    }
    if (tone != Tone::Normal)
        option->palette.setColor(QPalette::Active, QPalette::Text, toneColor(tone, option->palette));
}

// A text from a file can have millions of letters, and measuring it would block the window.
QString ItemDelegate::displayText(const QVariant &value, const QLocale &locale) const
{
    constexpr qsizetype maxLetters = 2000;
    const QString text = value.typeId() == QMetaType::QString ? value.toString() : QString();
    // Values of other types pass unchanged, because Qt formats them by type and locale.
    return QStyledItemDelegate::displayText(text.size() > maxLetters ? text.left(maxLetters) + "..." : value,
                                            locale);
}

void ItemDelegate::paintBackground(QPainter *painter, const QStyleOptionViewItem &option)
{
    styleOf(option)->drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, option.widget);
}

void ItemDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                         const QModelIndex &index) const
{
    QStyleOptionViewItem cell = option;
    initStyleOption(&cell, index);
    // The style still draws background, check box and icon; its own text would appear below that
    // of paintText.
    QStyleOptionViewItem withoutText = cell;
    withoutText.text.clear();
    styleOf(cell)->drawControl(QStyle::CE_ItemViewItem, &withoutText, painter, cell.widget);
    painter->save();
    if (index.flags() & Qt::ItemIsEditable && index.data(ChoicesRole).isValid()) {
        // Narrowed only now, when the background already fills the whole cell. The text then ends
        // before the arrow.
        cell.rect.setRight(cell.rect.right() - scaled(ListArrowWidth));
        paintChevron(*painter, {cell.rect.topRight(), QSize(scaled(12), cell.rect.height())}, Qt::DownArrow,
                     toneColor(Tone::Secondary, cell.palette));
    }
    // Other styles fill a selection with the highlight colour itself.
    if (cell.state & QStyle::State_Selected && !dynamic_cast<FlatStyle *>(styleOf(cell)))
        cell.palette.setColor(QPalette::Text, cell.palette.color(QPalette::HighlightedText));
    paintText(*painter, cell, index.data(DetailRole).toString());
    painter->restore();
}

QSize ItemDelegate::sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    QSize size = QStyledItemDelegate::sizeHint(option, index);
    // A size that the model sets itself is final.
    if (index.data(Qt::SizeHintRole).isValid())
        return size;
    if (const QString detail = index.data(DetailRole).toString(); !detail.isEmpty())
        size.rwidth() += option.fontMetrics.horizontalAdvance(detail) + scaled(Metrics::gap);
    if (index.data(ChoicesRole).isValid())
        size.rwidth() += scaled(ListArrowWidth);
    if (const qsizetype lines = index.data().toString().count('\n') + 1; lines > 1)
        size.setHeight(rowHeightFor(lines, option.fontMetrics));
    // While a multi-line editor is open, its unsaved lines decide the height and not the text in
    // the model.
    if (const auto *const view = qobject_cast<const QAbstractItemView *>(option.widget))
        if (const auto *const editor = dynamic_cast<MultiLineEditor *>(view->indexWidget(index)))
            size.setHeight(editor->sizeHint().height());
    return size;
}

// The first match decides: a list of choices, then several lines, then a text or a missing value,
// and Qt's own editor for other types.
QWidget *ItemDelegate::createEditor(QWidget *parent, const QStyleOptionViewItem &option,
                                    const QModelIndex &index) const
{
    auto *const self = const_cast<ItemDelegate *>(this);   // signals are not const
    QWidget *editor;
    if (const QVariant choices = index.data(ChoicesRole); choices.isValid()) {
        auto *const list = new QComboBox(parent);
        list->setObjectName("cellChoices");
        list->addItems(choices.toStringList());
        // Commits each choice at once, without waiting for the editor to close. The signal comes
        // only from the user, not from setCurrentIndex() in setEditorData.
        connect(list, &QComboBox::activated, self, [=] { Q_EMIT self->commitData(list); });
        editor = list;
    } else if (index.data(MultiLineRole).toBool()) {
        auto *const lines = new MultiLineEditor(parent);
        // The parent of an editor is the viewport, so the table is one level higher. Rows with
        // another resize mode keep their height. The index is persistent, since rows may move
        // while the editor is open.
        if (auto *const table = qobject_cast<QTableView *>(parent->parentWidget()))
            connect(lines, &QPlainTextEdit::blockCountChanged, table,
                    [table, cell = QPersistentModelIndex(index)] {
                        if (table->verticalHeader()->sectionResizeMode(cell.row()) ==
                            QHeaderView::ResizeToContents)
                            table->resizeRowToContents(cell.row());
                    });
        editor = lines;
    } else if (const QVariant value = index.data(Qt::EditRole);
               !value.isValid() || value.typeId() == QMetaType::QString) {
        auto *const field = new fooAutoCompleteField(parent);
        // The suggestions are read once, when the editor opens. They match anywhere in the text:
        // "ro" finds both "Rock" and "Electro".
        field->liveUpdateMatches = [all = index.data(SuggestionsRole).toStringList()](const QString &text) {
            return text.isEmpty() ? QStringList() : all.filter(text, Qt::CaseInsensitive);
        };
        // The field shows the display text only as a hint, while its content comes from the edit
        // role.
        if (index.data(PlaceholderRole).toBool())
            field->setPlaceholderText(index.data().toString());
        if (auto *const table = qobject_cast<ZKTTableView *>(parent->parentWidget()))
            connect(field, &QLineEdit::textEdited, table, &ZKTTableView::editorChanged);
        editor = field;
    } else {
        editor = QStyledItemDelegate::createEditor(parent, option, index);
    }
    // Gives screen readers the column's title, as the editor has no label.
    if (editor)
        editor->setAccessibleName(index.model()->headerData(index.column(), Qt::Horizontal).toString());
    return editor;
}

void ItemDelegate::setEditorData(QWidget *editor, const QModelIndex &index) const
{
    // The view also calls this whenever the model changes, which must not discard what the user has typed, or
    // the selection of the text that the user is about to replace.
    const QVariant initial = editor->property(InitialValueProperty), value = index.data(Qt::EditRole);
    // Fills the editor on the first call, and later only if the user has changed nothing and the
    // model has a new value. If "A" was loaded and "AB" typed, the first comparison keeps "AB"; if
    // nothing was typed and the model still has "A", the second keeps the selection.
    if (initial.isValid() &&
        (initial != editorValue(editor) || value == editor->property(ModelValueProperty)))
        return;
    if (auto *const lines = dynamic_cast<MultiLineEditor *>(editor)) {
        lines->setPlainText(index.data(Qt::EditRole).toString());
        lines->selectAll();
    } else if (editor->objectName() == "cellChoices") {
        static_cast<QComboBox *>(editor)->setCurrentIndex(index.data(Qt::EditRole).toInt());
    } else {
        QStyledItemDelegate::setEditorData(editor, index);
        if (auto *const field = qobject_cast<QLineEdit *>(editor))
            field->selectAll();
    }
    // Read back from the editor, which may convert the value: a missing one becomes an empty text,
    // and would otherwise look like a change by the user.
    editor->setProperty(InitialValueProperty, editorValue(editor));
    editor->setProperty(ModelValueProperty, value);
}

// Drop-down lists and Qt's other editors that are no line edits count as unmodified, and so does a
// null pointer.
bool ItemDelegate::isModified(QWidget *editor)
{
    const auto *const field = qobject_cast<QLineEdit *>(editor);
    const auto *const lines = dynamic_cast<MultiLineEditor *>(editor);
    return field ? field->isModified() : lines && lines->document()->isModified();
}

void ItemDelegate::setModelData(QWidget *editor, QAbstractItemModel *model, const QModelIndex &index) const
{
    const QVariant value = editorValue(editor);
    // If a placeholder such as "<different>" is visible again, the user has taken back what was typed.
    if (value == editor->property(InitialValueProperty))
        return;
    // Must precede setData(), during which the view may call setEditorData. The editor then counts
    // as unchanged, so that a value which the model has adjusted, such as "a" for " a ", is shown.
    editor->setProperty(InitialValueProperty, value);
    model->setData(index, value, Qt::EditRole);
}

void ItemDelegate::updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option,
                                        const QModelIndex &index) const
{
    QStyleOptionViewItem cell = option;
    initStyleOption(&cell, index);
    QRect area = option.rect;
    // Starts one gap before the painted text, the same as the inner margin of MultiLineEditor, so
    // that the text does not jump and an icon stays visible. It never reaches into the cell to the
    // left.
    area.setLeft(std::max(textRect(cell).left() - scaled(Metrics::gap), area.left()));
    editor->setGeometry(area);
}

bool ItemDelegate::helpEvent(QHelpEvent *event, QAbstractItemView *view, const QStyleOptionViewItem &option,
                             const QModelIndex &index)
{
    if (event->type() != QEvent::ToolTip || !index.isValid())
        return QStyledItemDelegate::helpEvent(event, view, option, index);
    QString text = index.data(Qt::ToolTipRole).toString();
    // Without a tooltip from the model, the full text appears only if the cell can't show it: it
    // is too wide or has several lines.
    if (const QSize needed = sizeHint(option, index);
        text.isEmpty() && (needed.width() > option.rect.width() || index.data().toString().contains('\n')))
        text = (index.data().toString() + ' ' + index.data(DetailRole).toString()).trimmed().left(2000);
    // An empty text hides a tooltip that is still open. The conversion escapes markup, so that
    // "<different>" is shown literally.
    QToolTip::showText(event->globalPos(),
                       text.isEmpty() ? text : Qt::convertFromPlainText(text, Qt::WhiteSpacePre), view);
    return true;
}

// A click on the arrow of a drop-down list opens the list. Qt would first only select the row, and then only
// show the closed list.
bool ItemDelegate::editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                               const QModelIndex &index)
{
    auto *const table = qobject_cast<ZKTTableView *>(const_cast<QWidget *>(option.widget));
    const bool isList = index.flags() & Qt::ItemIsEditable && index.data(ChoicesRole).isValid();
    // The right end of the cell: with a width of 100 and an arrow of 20, it starts at 80.
    const QRect arrow = option.rect.adjusted(option.rect.width() - scaled(ListArrowWidth), 0, 0, 0);
    const auto *const click =
        event->type() == QEvent::MouseButtonRelease ? static_cast<QMouseEvent *>(event) : nullptr;
    if (!table || !isList || !click || click->button() != Qt::LeftButton || !arrow.contains(click->pos()))
        return QStyledItemDelegate::editorEvent(event, model, option, index);
    // The table ends all editing after this event.
    QTimer::singleShot(0, table, [table, cell = QPersistentModelIndex(index)] {
        // The cell may have been removed before the timer fires, which makes the persistent index
        // invalid.
        if (!cell.isValid())
            return;
        table->beginEdit(cell.row(), cell.column());
        if (auto *const list = qobject_cast<QComboBox *>(table->indexWidget(cell)))
            list->showPopup();
    });
    return true;
}

static bool canUndo(const QObject *editor)
{
    const auto *const field = qobject_cast<const QLineEdit *>(editor);
    const auto *const lines = qobject_cast<const QPlainTextEdit *>(editor);
    return field ? field->isUndoAvailable() : lines && lines->document()->isUndoAvailable();
}

// Returning true ends the handling of an event, false passes it to the editor, and the base class
// applies Qt's rules. The order of the steps matters, since the earlier ones keep keys from the
// later ones.
bool ItemDelegate::eventFilter(QObject *object, QEvent *event)
{
    // An editor in which nothing can be undone leaves the shortcut to the window, which can undo earlier
    // edits.
    if (event->type() == QEvent::ShortcutOverride && !canUndo(object) &&
        static_cast<QKeyEvent *>(event)->matches(QKeySequence::Undo)) {
        // Ignored, the key is free for a shortcut of the window; returning true keeps the editor
        // from claiming it first.
        event->ignore();
        return true;
    }
    auto *const editor = qobject_cast<QWidget *>(object);
    auto *const field = qobject_cast<fooAutoCompleteField *>(object);
    // Must happen before Qt's filter, further down, commits the text and closes the editor.
    if (field && event->type() == QEvent::FocusOut)
        field->acceptSelectedMatch();
    auto *const table = editor && editor->parentWidget()
                            ? qobject_cast<ZKTTableView *>(editor->parentWidget()->parentWidget())
                            : nullptr;
    // The user may copy a text in another program, and come back to paste it here. The table then returns the
    // focus to the editor, if that is still open.
    if (table && event->type() == QEvent::FocusOut && !QApplication::activeWindow() &&
        !table->window()->isHidden()) {
        table->setFocus();
        return false;
    }
    if (!editor || event->type() != QEvent::KeyPress)
        return QStyledItemDelegate::eventFilter(object, event);

    const auto *const press = static_cast<QKeyEvent *>(event);
    const int key = press->key();
    const bool isReturn = key == Qt::Key_Return || key == Qt::Key_Enter;
    // The four arrow keys have consecutive codes. Those of the keypad count too, but not with
    // Shift or Ctrl, which select or jump within the text.
    const bool isArrow =
        key >= Qt::Key_Left && key <= Qt::Key_Down && !(press->modifiers() & ~Qt::KeypadModifier);
    // Comes before the test of isListShown(), so that a list closed here no longer claims the
    // arrow key.
    if (field && isArrow)
        field->closeUnnoticedList();
    // An open list gets Escape and the arrows for itself, so that Escape does not end the editing.
    // Return and Tab take the selected match and go on to the commit below.
    if (field && field->isListShown()) {
        if (key == Qt::Key_Escape || isArrow)
            return false;
        if (isReturn || key == Qt::Key_Tab || key == Qt::Key_Backtab)
            field->acceptSelectedMatch();
    }
    auto *const lines = dynamic_cast<MultiLineEditor *>(editor);
    // Return alone commits, so a new line needs a modifier.
    if (lines && isReturn &&
        press->modifiers() & (Qt::ShiftModifier | Qt::AltModifier | Qt::ControlModifier)) {
        lines->insertPlainText("\n");
        return true;
    }
    // Qt would pass these keys to a multi-line editor.
    if ((isReturn || key == Qt::Key_Tab || key == Qt::Key_Backtab) && (lines || field)) {
        // The value must be committed first, since closing gives up the editor. Return then stays
        // at the cell, while Tab and Backtab go on to the next or previous one.
        Q_EMIT commitData(editor);
        Q_EMIT closeEditor(editor, isReturn             ? SubmitModelCache
                                   : key == Qt::Key_Tab ? EditNextItem
                                                        : EditPreviousItem);
        return true;
    }
    const auto *const line = qobject_cast<QLineEdit *>(editor);
    // Arrows can leave the editor only if it has one line; in a longer text they move between the
    // lines. The table also learns whether the whole text is selected, as it is after
    // setEditorData and, trivially, in an empty field. If it does not move, the key goes to the
    // editor.
    if (table && isArrow && (line || (lines && lines->blockCount() == 1)) &&
        table->moveEditor(key, line && line->selectedText() == line->text()))
        return true;
    return QStyledItemDelegate::eventFilter(object, event);
}
