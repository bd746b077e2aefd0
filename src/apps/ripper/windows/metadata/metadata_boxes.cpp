#include "apps/ripper/windows/metadata/metadata_boxes.h"

#include "apps/ripper/state/metadata/editing_form.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>

static QGridLayout *newGrid(QWidget *parent = nullptr)
{
    auto *const grid = new QGridLayout(parent);
    grid->setContentsMargins({});
    grid->setSpacing(scaled(Metrics::gap));
    return grid;
}

static QComboBox *newGenreBox()
{
    auto *const box = new QComboBox;
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    box->addItems(standardGenres());
    return box;
}

MetadataBoxes::MetadataBoxes(ShownDisc &disc, MetadataFields &fields) : disc_(disc), fields_(fields)
{
    QGridLayout *const grid = newGrid();
    QFont albumFont = boldFont();
    albumFont.setPointSizeF(albumFont.pointSizeF() * 1.1);
    addBox(grid, 0, 0, "Al&bum", L"Album")->setFont(albumFont);
    addBox(grid, 1, 0, "&Artist", L"Artist");
    addBox(grid, 2, 0, "Album Art&ist", L"Album Artist");
    addBox(grid, 3, 0, "&Composer", L"Composer");
    addBox(grid, 0, 3, "&Genre", L"Genre", 3);
    addBox(grid, 1, 3, "&Year", L"Year");
    addBox(grid, 1, 5, "&Disc", L"Disc");
    addBox(grid, 2, 3, "Co&mment", L"Comment", 3);
    compilation_ = new QCheckBox("Compi&lation", this);
    compilation_->setObjectName("compilation");
    grid->addWidget(compilation_, 3, 4, 1, 3);
    grid->setColumnMinimumWidth(2, scaled(1));
    grid->setColumnStretch(1, 16);
    grid->setColumnStretch(4, 3);
    grid->setColumnStretch(6, 3);

    QVBoxLayout *const column = columnLayout(this);
    column->addLayout(grid);
    column->addWidget(classical_ = makeClassicalBoxes());
    column->addStretch();

    connect(compilation_, &QCheckBox::clicked, &fields, &MetadataFields::setCompilation);
    connect(&fields, &MetadataFields::refreshed, this, &MetadataBoxes::refresh);
    connect(&disc, &ShownDisc::selectionAboutToChange, this, &MetadataBoxes::commitEdit);
    connect(&disc, &ShownDisc::commitRequested, this, &MetadataBoxes::commitEdit);
    refresh();
}

QWidget *MetadataBoxes::makeClassicalBoxes()
{
    auto *const strip = new QWidget(this);
    strip->setObjectName("classical");
    QGridLayout *const grid = newGrid(strip);
    addBox(grid, 0, 0, "&Work", L"Work");
    addBox(grid, 0, 2, "Movement", L"Movement Name");
    addBox(grid, 0, 4, "No.", L"Movement Number");
    addBox(grid, 0, 6, "of", L"Movement Count");
    grid->setColumnMinimumWidth(0, boxes_[2].label->sizeHint().width());
    grid->setColumnMinimumWidth(5, scaled(48));
    grid->setColumnMinimumWidth(7, scaled(48));
    grid->setColumnStretch(1, 1);
    grid->setColumnStretch(3, 1);
    return strip;
}

QWidget *MetadataBoxes::addBox(QGridLayout *grid, int row, int column, const QString &text, const XStr &field,
                               int span)
{
    QComboBox *const choices = field == L"Genre" ? newGenreBox() : nullptr;
    QLineEdit *const edit = choices ? choices->lineEdit() : new QLineEdit;
    QWidget *const control = choices ? static_cast<QWidget *>(choices) : edit;
    control->setParent(grid->parentWidget() ? grid->parentWidget() : this);
    control->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    control->setMinimumWidth(scaled(48));
    Label *const label = buddyLabel(text, control);
    label->setTone(Tone::Secondary);
    edit->setObjectName(toQ(field));
    edit->setAccessibleName(toQ(field));
    grid->addWidget(label, row, column, Qt::AlignRight);
    grid->addWidget(control, row, column + 1, 1, span);

    const size_t index = boxes_.size();
    boxes_.push_back({field, edit, label});
    connect(edit, &QLineEdit::textEdited, this, [this, index] { boxes_[index].isEdited = true; });
    connect(edit, &QLineEdit::editingFinished, this, [this, index] { commit(boxes_[index]); });
    if (choices)
        connect(choices, &QComboBox::activated, this, [this, index] {
            boxes_[index].isEdited = true;
            commit(boxes_[index]);
        });
    return control;
}

void MetadataBoxes::commit(Box &box)
{
    if (!std::exchange(box.isEdited, false))
        return;
    if (locked_ || !fields_.metaEdit(box.field, toX(box.edit->text())))
        refresh();
}

void MetadataBoxes::commitEdit()
{
    for (Box &box : boxes_)
        commit(box);
}

bool MetadataBoxes::isEditing() const
{
    return std::ranges::any_of(boxes_, &Box::isEdited);
}

void MetadataBoxes::setLocked(bool locked)
{
    if (std::exchange(locked_, locked) != locked)
        refresh();
}

void MetadataBoxes::refresh()
{
    const bool isEditable = disc_.trackList() && !locked_;
    for (const Box &box : boxes_) {
        const XStr value = fields_.shownValue(box.field);
        const bool differs = value == MetadataFields::placeholder(box.field);
        const QString text = differs ? QString() : toQ(value);
        box.edit->setPlaceholderText(differs ? toQ(value) : QString());
        if (!box.isEdited && box.edit->text() != text) {
            box.edit->setText(text);
            box.edit->setCursorPosition(0);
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
    compilation_->setChecked(disc_.isCompilation());
    compilation_->setEnabled(isEditable);
    classical_->setVisible(fields_.shouldShowClassicalTags());
}
