#pragma once

#include "ui/pages/tables/field.h"

#include <functional>

class Form;
class QWidget;

// The widgets of one field. They tell the form what the user does.
struct FieldControl {
    QWidget *widget = nullptr;
    QWidget *focus = nullptr;   // the part that the label names
    std::function<void(const Value &)> show = {};
    bool wantsLabel = true;
};

// For every kind but the headings and Kind::Hidden. The field is one of the form's table.
FieldControl makeFieldControl(const Field &field, Form *form);

// In choice_controls.cpp.
FieldControl makePopup(const Field &field, Form *form);
FieldControl makeRadioButtons(const Field &field, Form *form);
FieldControl makeChoiceSlider(const Field &field, Form *form);
FieldControl makeEncoderChooser(const Field &field, Form *form);
// In typed_controls.cpp.
FieldControl makeNumberBox(const Field &field, Form *form);
FieldControl makeRangeSlider(const Field &field, Form *form);
FieldControl makeTextField(const Field &field, Form *form);
FieldControl makeLinesField(const Field &field, Form *form);
FieldControl makePathField(const Field &field, Form *form);
FieldControl makePatternField(const Field &field, Form *form);

// A row in which the first widget takes the width that the second leaves.
QWidget *besideEachOther(QWidget *first, QWidget *second);
// A check box or a radio button with a note under its text.
QWidget *withNote(QWidget *button, const XStr &note);
