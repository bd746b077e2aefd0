#include "apps/ripper/windows/metadata/metadata_boxes.h"

#include "apps/ripper/state/metadata/editing_form.h"
#include "apps/ripper/windows/metadata/adaptive_grid.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QShortcut>

constexpr int NumberWidth = 48;

namespace
{

// Up and Down open the list. In Qt's box, they choose the next genre, which would reach all tracks at once.
class GenreBox : public QComboBox
{
    void keyPressEvent(QKeyEvent *event) override
    {
        const int key = event->key();
        if (key == Qt::Key_Up || key == Qt::Key_Down || key == Qt::Key_PageUp || key == Qt::Key_PageDown)
            showPopup();
        else
            QComboBox::keyPressEvent(event);
    }
    // The text may have come from another disc since the last choice, and the options may have new genres.
    void showPopup() override
    {
        const QString text = currentText();
        clear();
        addItems(standardGenres());
        setCurrentIndex(findText(text, Qt::MatchFixedString));
        setEditText(text);
        QComboBox::showPopup();
    }
};

}   // namespace

static QComboBox *newGenreBox()
{
    auto *const box = new GenreBox;
    box->setEditable(true);
    box->setCompleter(nullptr);   // it would make "Christian Rap" of "Christian"
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    return box;
}

MetadataBoxes::MetadataBoxes(ShownDisc &disc, MetadataFields &fields, QWidget *cover)
    : disc_(disc), fields_(fields)
{
    auto *const grid = new AdaptiveGrid(this);
    grid->add(cover, {0, 0, 1, 5}, {0, 0, 2, 4}, {9, 0, 4}, Qt::AlignLeft | Qt::AlignTop);
    QFont albumFont = boldFont();
    albumFont.setPointSizeF(albumFont.pointSizeF() * 1.1);
    addBox(*grid, "Al&bum", L"Album", {0, 2}, {0, 4, 1, 2}, {0, 1, 3})->setFont(albumFont);
    addBox(*grid, "&Artist", L"Artist", {1, 2}, {1, 4, 1, 2}, {1, 1, 3});
    addBox(*grid, "Album Art&ist", L"Album Artist", {2, 2}, {2, 4, 1, 2}, {2, 1, 3});
    addBox(*grid, "&Composer", L"Composer", {3, 2}, {3, 4, 1, 2}, {3, 1, 3});
    addBox(*grid, "&Genre", L"Genre", {0, 4, 3}, {4, 1, 2}, {4, 1, 3});
    addBox(*grid, "&Year", L"Year", {1, 4}, {5, 1}, {5, 1});
    addBox(*grid, "&Disc", L"Disc", {1, 6}, {5, 3}, {5, 3});
    addBox(*grid, "Co&mment", L"Comment", {2, 4, 3}, {4, 4}, {6, 1, 3});
    compilation_ = new QCheckBox("Compi&lation");
    compilation_->setObjectName("compilation");
    grid->add(compilation_, {3, 4, 3}, {5, 4}, {7, 1, 3});
    grid->add(classical_ = makeClassicalBoxes(), {4, 1, 6}, {6, 0, 5}, {8, 0, 4});
    // There, the cover is below the boxes.
    grid->narrow.addItem(grid->narrow.takeAt(0), 9, 0, 1, 4, Qt::AlignLeft | Qt::AlignTop);

    const int coverGap = scaled(Metrics::groupGap - Metrics::gap);   // in addition to that of the grid
    grid->wide.setColumnMinimumWidth(0, cover->sizeHint().width() + coverGap);
    // Albums and artists have long names. A window without room for some 25 letters uses the next grid.
    grid->wide.setColumnMinimumWidth(2, 12 * fontInfo().pixelSize() + scaled(16));
    grid->wide.setColumnStretch(2, 21);
    grid->wide.setColumnStretch(4, 5);   // the year may be a whole date
    grid->wide.setColumnStretch(6, 3);
    grid->medium.setColumnStretch(1, 1);
    grid->medium.setColumnStretch(4, 3);
    for (const int column : {1, 3})
        grid->narrow.setColumnStretch(column, 1);

    connect(compilation_, &QCheckBox::clicked, &fields, &MetadataFields::setCompilation);
    connect(compilation_, &QCheckBox::released, this, &MetadataBoxes::showCompilation, Qt::QueuedConnection);
    connect(&fields, &MetadataFields::refreshed, this, &MetadataBoxes::refresh);
    connect(&disc, &ShownDisc::selectionAboutToChange, this, &MetadataBoxes::commitEdit);
    connect(&disc, &ShownDisc::commitRequested, this, &MetadataBoxes::commitEdit);
    connect(&disc, &ShownDisc::trackListChanged, this, [this] {
        for (Box &box : boxes_)
            if (!std::exchange(box.replacement, {}).before.empty())
                box.edit->setText(box.edit->text());   // Undo isn't for the next disc
    });
    new QShortcut(QKeySequence::Undo, this, &fields, &MetadataFields::undoLastEdit,
                  Qt::WidgetWithChildrenShortcut);
    refresh();
}

// Who replaces the artists of a sampler may notice it only in the next box, where nothing can be undone.
bool MetadataBoxes::eventFilter(QObject *control, QEvent *event)
{
    if (event->type() != QEvent::ShortcutOverride ||
        !static_cast<QKeyEvent *>(event)->matches(QKeySequence::Undo))
        return false;
    const auto *const choices = qobject_cast<QComboBox *>(control);
    const auto *const edit = choices ? choices->lineEdit() : static_cast<QLineEdit *>(control);
    if (edit->isUndoAvailable() || edit->isRedoAvailable())
        return false;
    event->ignore();
    return true;
}

QWidget *MetadataBoxes::makeClassicalBoxes()
{
    auto *const strip = new QWidget(this);
    strip->setObjectName("classical");
    auto *const grid = new AdaptiveGrid(strip);
    addBox(*grid, "&Work", L"Work", {0, 1}, {0, 1, 7}, {0, 1, 3});
    addBox(*grid, "Movement", L"Movement Name", {0, 3}, {1, 1, 3}, {1, 1, 3});
    addBox(*grid, "No.", L"Movement Number", {0, 5}, {1, 5}, {2, 1});
    addBox(*grid, "of", L"Movement Count", {0, 7}, {1, 7}, {2, 3});
    for (QGridLayout *const each : grid->grids) {
        each->setColumnMinimumWidth(0, boxes_[2].label->sizeHint().width());
        each->setColumnStretch(1, 1);
        each->setColumnStretch(3, 1);
    }
    for (QGridLayout *const each : {&grid->wide, &grid->medium})
        for (const int column : {5, 7})
            each->setColumnMinimumWidth(column, scaled(NumberWidth));
    return strip;
}

QWidget *MetadataBoxes::addBox(AdaptiveGrid &grid, const QString &text, const XStr &field,
                               const Place &inWide, const Place &inMedium, const Place &inNarrow)
{
    QComboBox *const choices = field == L"Genre" ? newGenreBox() : nullptr;
    QLineEdit *const edit = choices ? choices->lineEdit() : new QLineEdit;
    QWidget *const control = choices ? static_cast<QWidget *>(choices) : edit;
    const bool isNumber = field == L"Disc" || field == L"Movement Number" || field == L"Movement Count";
    // A grid is used only if each text, such as a whole date, has room for some 13 letters, beside the
    // margins and the arrow.
    const int textWidth = 6 * fontInfo().pixelSize() + scaled(choices ? 42 : 16);
    control->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    control->setMinimumWidth(isNumber ? scaled(NumberWidth) : textWidth);
    Label *const label = buddyLabel(text, control);
    label->setTone(Tone::Secondary);
    edit->setObjectName(toQ(field));
    edit->setAccessibleName(toQ(field));
    const auto labelCell = [](const Place &place) {
        return AdaptiveGrid::Cell{place.row, place.column - place.labelSpan, place.labelSpan};
    };
    const auto boxCell = [](const Place &place) {
        return AdaptiveGrid::Cell{place.row, place.column, place.span};
    };
    grid.add(label, labelCell(inWide), labelCell(inMedium), labelCell(inNarrow), Qt::AlignRight);
    grid.add(control, boxCell(inWide), boxCell(inMedium), boxCell(inNarrow));

    control->installEventFilter(this);
    const size_t index = boxes_.size();
    boxes_.push_back({field, edit, label});
    connect(edit, &QLineEdit::textEdited, this, [this, index] { onEdited(boxes_[index]); });
    connect(edit, &QLineEdit::editingFinished, this, [this, index] { commit(boxes_[index]); });
    if (choices)
        connect(choices, &QComboBox::activated, this, [this, index] {
            boxes_[index].isEdited = true;
            commit(boxes_[index]);
        });
    return control;
}

void MetadataBoxes::onEdited(Box &box)
{
    box.isEdited =
        box.replacement.before.empty() || box.edit->isUndoAvailable() || !box.edit->text().isEmpty();
    if (!box.isEdited)   // Undo has removed the text that replaced the values, and brings them back
        fields_.undo(std::exchange(box.replacement, {}));
}

void MetadataBoxes::commit(Box &box)
{
    if (!std::exchange(box.isEdited, false))
        return;
    const bool differed = !box.edit->placeholderText().isEmpty();
    if (differed && box.edit->text().isEmpty())
        return refresh();   // what was typed was deleted again
    if (locked_ || !fields_.metaEdit(box.field, toX(box.edit->text())))
        return refresh();
    const QString text = box.edit->text();
    if (!differed || text.isEmpty())
        return;
    // The text becomes a single step for Undo, also if it was chosen from a list.
    box.edit->setText({});
    box.edit->insert(text);
    box.edit->home(false);   // separates the step from what is typed next
    box.edit->end(false);
    box.isEdited = false;
    box.replacement = fields_.lastEdit();
}

void MetadataBoxes::commitEdit()
{
    for (Box &box : boxes_)
        commit(box);
}

void MetadataBoxes::setLocked(bool locked)
{
    if (std::exchange(locked_, locked) != locked)
        refresh();
}

void MetadataBoxes::refresh()
{
    const bool isEditable = disc_.trackList() && !locked_;
    for (Box &box : boxes_) {
        const XStr value = fields_.shownValue(box.field);
        const bool differs = value == MetadataFields::placeholder(box.field);
        const QString text = differs ? QString() : toQ(value);
        box.edit->setPlaceholderText(differs ? toQ(value) : QString());
        if (!box.isEdited && box.edit->text() != text) {
            box.edit->setText(text);
            box.edit->setCursorPosition(0);
            box.replacement = {};
        }
        const int shownWidth = box.edit->width() - box.edit->height();
        const bool isCut = box.edit->fontMetrics().horizontalAdvance(text) > shownWidth;
        box.edit->setToolTip(isCut ? "<qt>" + text.toHtmlEscaped() : QString());
        QWidget *const control = box.label->buddy();
        QPalette readable;
        readable.setColor(QPalette::Disabled, QPalette::Text,
                          palette().color(QPalette::Active, QPalette::Text));
        control->setPalette(isEditable ? QPalette() : readable);
        control->setEnabled(isEditable);
        box.label->setEnabled(isEditable);
    }
    QMetaObject::invokeMethod(this, &MetadataBoxes::showCompilation, Qt::QueuedConnection);
    compilation_->setEnabled(isEditable);
    afterClick(this, [this] { classical_->setVisible(fields_.shouldShowClassicalTags()); });
}

// A click on the box may first finish a text that changes it, such as "Various Artists". The click is meant
// for what the box showed before, so it stays as it is until the click has ended.
void MetadataBoxes::showCompilation()
{
    if (!compilation_->isDown())
        compilation_->setChecked(disc_.isCompilation());
}
