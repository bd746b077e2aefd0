/*
 * Makes the widgets for one field of a form, choosing the maker by the field's kind. Each maker
 * connects its widget to the form, so that user input arrives there under the field's id, and
 * returns a show function for the opposite direction where there is a value or text to display.
 * The lambdas keep references to the field, which therefore has to outlive the widgets. The two
 * layout helpers at the end are shared by makers of other controls.
 */
#include "ui/pages/parts/field_controls.h"

#include "ui/models/text.h"
#include "ui/pages/form.h"
#include "ui/pages/parts/reflow_layouts.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QStyle>

namespace
{

FieldControl makeCheckBox(const Field &field, Form *form)
{
    auto *const box = new QCheckBox(toQ(field.label));
    // toggled is also emitted when show changes the state, so the form can receive a change that
    // the user didn't make. Setting the same state again emits nothing.
    QObject::connect(box, &QCheckBox::toggled, form, [form, &field](bool on) { form->change(field.id, on); });
    // The box carries its own label, hence the false for needsLabel. Focus refers to the box
    // itself, because withNote may wrap it in another widget.
    return {withNote(box, field.hint), box, [box](const Value &value) { box->setChecked(value.isOn()); },
            false};
}

FieldControl makeNote(const Field &field, Form *form)
{
    auto *const label = new Label(toQ(field.label), Tone::Secondary);
    label->setWordWrap(true);
    if (field.id == L"preview") {
        label->setFont(monospacedFont());
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
        label->setAlignment(Qt::AlignTop);
        label->setMinimumHeight(3 * label->fontMetrics().lineSpacing());   // constant while the user types
    }
    // Ignores the value passed in: the text is computed from all values of the form, so it has to
    // be shown again when any field it describes changes. Without describe, the label keeps its
    // fixed text.
    const auto show = [label, form, &field](const Value &) {
        if (field.describe)
            label->setText(toQ(field.describe(form->values())));
    };
    return {label, label, show, false};
}

FieldControl makeButton(const Field &field, Form *form)
{
    QPushButton *const button = pushButton("", toQ(field.label));
    QObject::connect(button, &QPushButton::clicked, form,
                     [form, &field] { Q_EMIT form->buttonClicked(field.id); });
    // The button has no value, so show is empty and must be tested before it is called. The
    // missing second widget keeps the button from being stretched across the row.
    return {besideEachOther(button, nullptr), button, {}, false};
}

FieldControl makeContainer()
{
    auto *const place = new QWidget;
    columnLayout(place);
    return {place, place};
}

}   // namespace

FieldControl makeFieldControl(const Field &field, Form *form)
{
    switch (field.kind) {
    case FieldKind::Check:
        return makeCheckBox(field, form);
    case FieldKind::Popup:
        return makePopup(field, form);
    case FieldKind::Radio:
        return makeRadioButtons(field, form);
    case FieldKind::Number:
        // A number with suggested choices is edited as text, while a slider with choices gets a
        // different kind of slider.
        return field.choices.empty() ? makeNumberBox(field, form) : makeTextField(field, form);
    case FieldKind::Slider:
        return field.choices.empty() ? makeRangeSlider(field, form) : makeChoiceSlider(field, form);
    case FieldKind::Text:
        return makeTextField(field, form);
    case FieldKind::File:
    case FieldKind::AudioFile:
    case FieldKind::Folder:
        return makePathField(field, form);
    case FieldKind::Pattern:
        return makePatternField(field, form);
    case FieldKind::Encoder:
        return makeEncoderChooser(field, form);
    case FieldKind::Note:
        return makeNote(field, form);
    case FieldKind::Button:
        return makeButton(field, form);
    // Kinds without a case get an empty widget with a column layout, to which other widgets can be
    // added.
    default:
        return makeContainer();
    }
}

QWidget *besideEachOther(QWidget *first, QWidget *second)
{
    auto *const widget = new QWidget;
    QHBoxLayout *const row = rowLayout(widget, 0, Metrics::iconGap);
    // With a second widget, the first gets all the stretch. Otherwise the empty stretch after it
    // takes the free width.
    row->addWidget(first, second ? 1 : 0);
    if (second)
        row->addWidget(second);
    else
        row->addStretch();
    return widget;
}

QWidget *withNote(QWidget *button, const XStr &note)
{
    // Without a note the button is returned unwrapped, so callers can't assume that the result is
    // a new widget.
    if (note.IsEmpty())
        return button;
    auto *const widget = new QWidget;
    auto *const rows = new ColumnsLayout(widget, 0, 0);
    Label *const label = noteLabel(toQ(note));
    const QStyle *const style = button->style();
    // Aligns the note with the button's text instead of its indicator: an indicator of 16 and a
    // spacing of 6 give an indent of 22.
    label->setIndent(style->pixelMetric(QStyle::PM_IndicatorWidth) +
                     style->pixelMetric(QStyle::PM_CheckBoxLabelSpacing));
    rows->addWidget(button);
    rows->addWidget(label);
    return widget;
}
