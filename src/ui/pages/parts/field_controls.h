#pragma once

#include "ui/pages/tables/field.h"

#include <functional>

class Form;
class QWidget;

// The widgets of one field, which report changes to the form.
struct FieldControl {
    QWidget *widget = nullptr;
    QWidget *focus = nullptr;   // the part to which the label belongs
    std::function<void(const Value &)> show = {};
    bool needsLabel = true;
};

// Supports every kind except headings and FieldKind::Hidden. The field must belong to the form's table.
FieldControl makeFieldControl(const Field &field, Form *form);

// Defined in choice_controls.cpp.
FieldControl makePopup(const Field &field, Form *form);
FieldControl makeRadioButtons(const Field &field, Form *form);
FieldControl makeChoiceSlider(const Field &field, Form *form);
FieldControl makeEncoderChooser(const Field &field, Form *form);
// Defined in typed_controls.cpp.
FieldControl makeNumberBox(const Field &field, Form *form);
FieldControl makeRangeSlider(const Field &field, Form *form);
FieldControl makeTextField(const Field &field, Form *form);
FieldControl makePathField(const Field &field, Form *form);
FieldControl makePatternField(const Field &field, Form *form);

// Makes a row in which the first widget gets the width that the second leaves free.
QWidget *besideEachOther(QWidget *first, QWidget *second);
// Adds a note under the text of a check box or radio button.
QWidget *withNote(QWidget *button, const XStr &note);
