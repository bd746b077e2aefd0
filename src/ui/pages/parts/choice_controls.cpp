/*
 * Builds the controls for fields that offer a choice: a popup, radio buttons, a slider, and an
 * encoder list with a settings button. Each maker returns the widget, the part that takes the
 * focus and a function that shows a value. User input goes to Form::change(), and Form::refresh()
 * calls the show function while the form ignores the resulting signals. The callbacks keep a
 * reference to the field, so it must stay in place as long as they can run.
 */
#include "ui/models/text.h"
#include "ui/pages/encoder_picker.h"
#include "ui/pages/form.h"
#include "ui/pages/page_sheet.h"
#include "ui/pages/parts/field_controls.h"
#include "ui/pages/parts/reflow_layouts.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QAbstractItemView>
#include <QButtonGroup>
#include <QRadioButton>
#include <QSlider>

#include <algorithm>

namespace
{

constexpr size_t MaxTicks = 46;

// Adds an item for a value that is not among the choices, so that the user can select it again.
void selectValue(QComboBox *popup, const Field &field, const Value &value)
{
    const Choice *const choice = field.findChoice(value);
    const QString data = toQ((choice ? choice->value : value).text());
    if (popup->findData(data) < 0) {
        // A choice that is not offered has no item at first, but gets its own title here. A value
        // without a choice uses unlistedTitle, or its plain text if there is no such function or
        // the number is 0.
        const bool hasTitle = field.unlistedTitle && value.integer() != 0;
        popup->addItem(choice     ? toQ(choice->title)
                       : hasTitle ? toQ(field.unlistedTitle(value.integer()))
                                  : data,
                       data);
    }
    popup->setCurrentIndex(popup->findData(data));
}

// Returns the first position whose value is at least the given one, or at most if the choices descend.
int positionOf(const Choices &choices, double value)
{
    // Needs at least one choice. With the choices 0, 10 and 20, the value 15 gives position 2;
    // with 20, 10 and 0, it gives 1.
    const bool ascends = choices.front().value.real() <= choices.back().value.real();
    // Leaving the last choice out of the search makes it the result if no other matches, so 99
    // also gives position 2 in the first case.
    const auto found = std::find_if(choices.begin(), choices.end() - 1, [&](const Choice &choice) {
        return ascends ? choice.value.real() >= value : choice.value.real() <= value;
    });
    return static_cast<int>(found - choices.begin());
}

QWidget *betweenEnds(QSlider *slider, const Choices &choices)
{
    auto *const widget = new QWidget;
    QHBoxLayout *const row = rowLayout(widget);
    row->addWidget(new Label(toQ(choices.front().title), Tone::Secondary));
    row->addWidget(slider, 1);
    row->addWidget(new Label(toQ(choices.back().title), Tone::Secondary));
    return widget;
}

}   // namespace

FieldControl makePopup(const Field &field, Form *form)
{
    auto *const popup = new QComboBox;
    popup->setFocusPolicy(Qt::StrongFocus);
    popup->setMaxVisibleItems(20);
    for (const Choice &choice : field.choices)
        if (choice.offered)
            popup->addItem(toQ(choice.title), toQ(choice.value.text()));
    // At a scale of 1, a popup that needs 500 pixels can shrink to 150 and grow to 500; one that
    // needs 100 gets the limits 100 and 340. The open list keeps the whole width even if the popup
    // is narrower.
    const int whole = popup->sizeHint().width();
    popup->setMinimumWidth(std::min(whole, scaled(150)));
    popup->setMaximumWidth(std::max(whole, scaled(340)));
    popup->view()->setMinimumWidth(whole);
    // Connected after the items were added, since adding the first one selects it and would report
    // a change.
    QObject::connect(popup, &QComboBox::currentIndexChanged, form,
                     [=, &field] { form->change(field.id, toX(popup->currentData().toString())); });
    return {popup, popup, [popup, &field](const Value &value) { selectValue(popup, field, value); }};
}

FieldControl makeRadioButtons(const Field &field, Form *form)
{
    auto *const widget = new QWidget;
    const bool hasNotes =
        std::ranges::any_of(field.choices, [](const Choice &choice) { return !choice.note.IsEmpty(); });
    QLayout *const layout = hasNotes ? new ColumnsLayout(widget, 0, Metrics::gap) : new LineLayout(widget);
    auto *const group = new QButtonGroup(widget);
    for (const Choice &choice : field.choices) {
        auto *const button = new QRadioButton(toQ(choice.title));
        button->setObjectName(toQ(field.id + L"=" + choice.value.text()));
        // The ids count up from 0 and so equal the positions in field.choices, which both lambdas
        // below depend on. Choices that are not offered must get a button too, or the ids would
        // shift.
        group->addButton(button, static_cast<int>(group->buttons().size()));
        layout->addWidget(withNote(button, choice.note));
    }
    QObject::connect(group, &QButtonGroup::idToggled, form, [form, &field](int index, bool on) {
        // Selecting a button also reports the one that goes off, which is ignored.
        if (on)
            form->change(field.id, field.choices[static_cast<size_t>(index)].value);
    });
    const auto show = [widget, group, &field](const Value &value) {
        if (const Choice *const choice = field.findChoice(value)) {
            QAbstractButton *const button = group->button(static_cast<int>(choice - field.choices.data()));
            button->setChecked(true);
            // Giving the row the focus then leads to the selected button.
            widget->setFocusProxy(button);
        }
    };
    return {widget, widget, show};
}

FieldControl makeChoiceSlider(const Field &field, Form *form)
{
    auto *const slider = new QSlider(Qt::Horizontal);
    const int last = static_cast<int>(field.choices.size()) - 1;
    slider->setRange(0, last);
    slider->setPageStep(std::max(last / 10, 1));
    slider->setTickPosition(QSlider::TicksBelow);
    // With 101 choices, the page step and the tick interval are both 10. Up to 46 choices, each
    // position has a tick.
    slider->setTickInterval(field.choices.size() <= MaxTicks ? 1 : slider->pageStep());
    slider->setAccessibleName(removeMnemonics(toQ(field.label)));
    const auto valueAt = [&field](int position) {
        return field.choices[static_cast<size_t>(position)].value;
    };
    QObject::connect(slider, &QSlider::valueChanged, form,
                     [=, &field](int position) { form->change(field.id, valueAt(position)); });
    const auto show = [=, &field](const Value &value) {
        // Keeps the position if its value is right already: adjacent positions can have the same value, and
        // the slider would otherwise jump back to the first.
        if (valueAt(slider->value()) != value)
            slider->setValue(positionOf(field.choices, value.real()));
    };
    return {field.showsEnds ? betweenEnds(slider, field.choices) : slider, slider, show, false};
}

FieldControl makeEncoderChooser(const Field &field, Form *form)
{
    auto *const picker = new QXEncoderPicker;
    // The picker doesn't emit a null encoder, so its name can be read.
    QObject::connect(picker, &QXEncoderPicker::encoderChosen, form,
                     [form, &field](const QXEncoderDesc *encoder) { form->change(field.id, encoder->name); });
    QPushButton *const button = pushButton("encoderSettings", "Settings...");
    QObject::connect(button, &QPushButton::clicked, form, [form, &field] {
        // The values are read at the time of the click, so the page opens with the current encoder
        // and settings.
        editEncoderSettings(form->values()[field.id].text(), form->values()[L"enc_settings"].text(),
                            form->context(), form,
                            [form](const XStr &options) { form->change(L"enc_settings", options); });
    });
    QWidget *const row = besideEachOther(picker, button);
    row->setMaximumWidth(scaled(340));
    const auto show = [picker](const Value &value) {
        // The list depends on the encoder to show, so it is refilled before that encoder is
        // selected. Neither call emits encoderChosen().
        picker->setEncoders(
            QXEncoderDesc::listEncoders_dropSpecial(QXEncoderDesc::findEncoder(value.text())));
        picker->setEncoder(value.text());
    };
    return {row, picker, show};
}
