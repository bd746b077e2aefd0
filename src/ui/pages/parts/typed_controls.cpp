/*
 * Builds the editing controls for form fields that hold numbers, sample rates, free text, paths or
 * naming patterns. A maker returns a FieldControl with the widget to lay out, the widget that
 * takes the focus and a function that shows a value. What the user types or drags goes from a Qt
 * signal to the form, under the field's id; values come back through the show function. Showing
 * text can emit the same signal as typing, so the text and slider paths compare first and leave a
 * matching control alone. Handlers keep references to the Field, which must therefore outlive the
 * controls.
 */
#include "core/files/files.h"
#include "core/files/paths.h"
#include "engine/queries/media_format_filter.h"
#include "ui/models/formatters.h"
#include "ui/models/main_thread.h"
#include "ui/models/quantities.h"
#include "ui/models/text.h"
#include "ui/naming/naming_dialog.h"
#include "ui/pages/form.h"
#include "ui/pages/parts/field_controls.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/number_box.h"
#include "ui/toolkit/text_edit.h"
#include "ui/toolkit/theme.h"

#include <QAction>
#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QRegularExpressionValidator>
#include <QSlider>

#include <algorithm>
#include <cmath>

namespace
{

// The step for small ranges such as 0 to 1, for which a step of 1 is too large.
constexpr double FineStep = 0.01;

// Both conditions must hold. A range of 0 to 1 with two decimals qualifies; 0 to 100 with two
// decimals doesn't, as it would need 10,000 slider positions.
bool needsFineSteps(const Range &range)
{
    return range.decimals >= 2 && range.maximum - range.minimum <= 10;
}

// One position of a logarithmic slider multiplies the value by 2^(1/24), which is about 3 %,
// wherever the slider stands.
constexpr double PositionsPerOctave = 24;

// Applies to linear ranges. One with a single decimal gets half steps, so 0 to 100 has 200 of
// them; the values in between can still be typed into the number box.
double sliderStep(const Range &range)
{
    return needsFineSteps(range) ? FineStep : range.decimals ? 0.5 : 1;
}

// Positions are counted from zero and not from the minimum: 2.5 with steps of 0.5 is position 5. A
// logarithmic range needs a minimum above 0, since log2(0) is no finite number. There, 1000 is
// 9.966 octaves above 1, which times 24 gives 239.
int sliderPosition(const Range &range, double number)
{
    // The number can come from a typed range that differs from that of the slider.
    number = std::clamp(number, range.minimum, range.maximum);
    return static_cast<int>(std::lround(range.isLogarithmic ? std::log2(number) * PositionsPerOctave
                                                            : number / sliderStep(range)));
}

// The reverse of sliderPosition(), though not an exact one for logarithmic ranges: 1000 gives
// position 239, and that gives 994.85, rounded to 995 without decimals.
double sliderValue(const Range &range, int position)
{
    if (!range.isLogarithmic)
        return position * sliderStep(range);
    const double scale = std::pow(10, range.decimals);
    // Clamps last, because rounding to a position can overshoot the range. A maximum of 20,000 is
    // position 343, which alone would give about 20,055.
    return std::clamp(std::round(std::exp2(position / PositionsPerOctave) * scale) / scale, range.minimum,
                      range.maximum);
}

// A field for milliseconds, in which durations such as "10 min" and "10:00" can be typed, too. It then shows
// them in milliseconds.
class DurationBox : public NumberBox
{
public:
    using NumberBox::NumberBox;

protected:
    // A duration outside the limits is Intermediate rather than Invalid, so that the user can go
    // on typing. Qt calls fixup() if the text is still like that when editing ends.
    QValidator::State validate(QString &text, int &position) const override
    {
        const std::optional<double> duration = readDuration(text);
        return !duration                                          ? NumberBox::validate(text, position)
               : *duration >= minimum() && *duration <= maximum() ? QValidator::Acceptable
                                                                  : QValidator::Intermediate;
    }
    // Moves a duration to the nearest limit: with a maximum of 60,000, "10 min" is 600,000 ms and
    // becomes 60000. The suffix is added because Qt expects the whole text of the box here.
    void fixup(QString &text) const override
    {
        if (const std::optional<double> duration = readDuration(text))
            text = textFromValue(std::clamp(*duration, minimum(), maximum())) + suffix();
        else
            NumberBox::fixup(text);
    }
    double valueFromText(const QString &text) const override
    {
        const std::optional<double> duration = readDuration(text);
        return duration ? *duration : NumberBox::valueFromText(text);
    }

private:
    // Returns nothing for a plain number.
    std::optional<double> readDuration(QString text) const
    {
        static const QRegularExpression unitOrColon("[\\pL:]");
        // The suffix must go first. It has letters itself, so "250 ms" would otherwise be taken
        // for a duration instead of a plain number.
        if (text.endsWith(suffix()))
            text.chop(suffix().size());
        // Any letter or a colon marks a duration. Everything else is left to NumberBox, with its
        // own rules for decimals and limits.
        return text.contains(unitOrColon) ? parseDuration(toX(text)) : std::nullopt;
    }
};

// Takes the range separately from the field, because the box beside a slider may accept other
// limits than the slider.
NumberBox *connectedNumberBox(const Field &field, const Range &range, Form *form, int width)
{
    const bool isDuration = field.unit == L"ms";
    auto *const box = isDuration ? new DurationBox(range.minimum, range.maximum, range.decimals)
                                 : new NumberBox(range.minimum, range.maximum, range.decimals);
    // The unit is part of the box's text from here on, which is why DurationBox strips it before
    // it reads a number.
    box->setSuffix(field.unit.IsEmpty() ? QString() : ' ' + toQ(field.unit));
    // An arrow key moves a duration of up to 60,000 ms by 100, but one of up to 500 ms by 1.
    box->setSingleStep(needsFineSteps(range) ? FineStep : isDuration && range.maximum > 10'000 ? 100 : 1);
    box->setFixedWidth(scaled(width));
    QObject::connect(box, &QDoubleSpinBox::valueChanged, form,
                     [form, &field](double number) { form->change(field.id, number); });
    return box;
}

// Setting equal text again would move the cursor to the end and clear the undo history, so it is
// skipped. While the user is in the field, the cursor stays where it was; otherwise it goes to 0,
// so that a long text shows its beginning.
void showText(QLineEdit *edit, const Value &value)
{
    if (const QString text = toQ(value.text()); edit->text() != text) {
        const int cursor = edit->hasFocus() ? edit->cursorPosition() : 0;
        edit->setText(text);
        edit->setCursorPosition(cursor);
    }
}

// Returns the suggestion that stands for no value, such as "(any)". An empty field shows it as a hint, so
// that nothing can be typed behind it.
XStr suggestionForEmpty(const Field &field)
{
    const auto found = std::ranges::find_if(
        field.choices, [](const Choice &choice) { return choice.value.text().StartsWith(L"("); });
    // The first match counts. Without one, the result is empty, and an empty field then simply
    // stands for an empty value.
    return found == field.choices.end() ? XStr() : found->value.text();
}

// Translates in both directions between an empty field and the suggestion for no value: clearing
// the field stores "(any)", for example, and a stored "(any)" is shown as an empty field with that
// hint.
FieldControl connectedEdit(QLineEdit *edit, const Field &field, Form *form)
{
    const XStr empty = suggestionForEmpty(field);
    edit->setPlaceholderText(toQ(empty.IsEmpty() ? field.hint : empty));
    QObject::connect(edit, &QLineEdit::textChanged, form, [=, &field](const QString &text) {
        // Picking "(any)" from a list writes it into the field. clear() then emits textChanged
        // again, and that second call stores the value. The check for empty text matters if there
        // is no such suggestion: both sides would be equal, clear() would do nothing, and the
        // change would be lost.
        if (!text.isEmpty() && toX(text) == empty)
            edit->clear();
        else
            form->change(field.id, text.isEmpty() ? empty : toX(text));
    });
    return {edit, edit,
            [edit, empty](const Value &value) { showText(edit, value.text() == empty ? Value() : value); }};
}

// A sample rate with a decimal separator is in kHz: "44.1" and "44,100" both mean 44100 Hz.
XStr rateFromText(const QString &text)
{
    // Both separators become a point first, so "44,100" is read as 44.1. Rounding removes the
    // small error of the multiplication. Text without a separator, such as "48000", is passed on
    // as typed.
    const QString number = replaceDecimalSeparators(text, '.');
    return number.contains('.') ? XStr::FromInt64(std::llround(ParseDouble(toX(number)) * 1000)) : toX(text);
}

FieldControl connectedRateEdit(QLineEdit *edit, const Field &field, Form *form)
{
    // Allows up to seven digits for Hz, or up to four digits, a separator and up to three decimals
    // for kHz. U+066B is the Arabic decimal separator. An empty text is valid, too.
    edit->setValidator(new QRegularExpressionValidator(
        QRegularExpression("[0-9]{0,7}|[0-9]{1,4}[.,\u066B][0-9]{0,3}"), edit));
    QObject::connect(edit, &QLineEdit::textChanged, form,
                     [form, &field](const QString &text) { form->change(field.id, rateFromText(text)); });
    // Replaces an entry in kHz by the stored number once editing is finished: "44.1" turns into
    // "44100".
    QObject::connect(edit, &QLineEdit::editingFinished, form,
                     [edit, form, &field] { showText(edit, form->values()[field.id]); });
    return {edit, edit, [edit](const Value &value) {
                // Compares the rates and not the texts. Otherwise, "44.1" would be replaced by
                // "44100" while the user is still typing.
                if (rateFromText(edit->text()) != value.text())
                    showText(edit, value);
            }};
}

// Adds a button to connectedEdit(). `run` gets the edit for commands that insert text, and the
// button as the anchor for a menu.
FieldControl editWithButton(const Field &field, Form *form, const QString &command, const QString &iconName,
                            std::function<void(QLineEdit *, QWidget *button)> run)
{
    auto *const edit = new QLineEdit;
    edit->setMinimumWidth(scaled(170));
    QToolButton *const button = iconButton("", command, iconName, true);
    button->setObjectName(toQ(field.id + L"Button"));
    QObject::connect(button, &QToolButton::clicked, form, [=] { run(edit, button); });
    FieldControl control = connectedEdit(edit, field, form);
    // Only the widget for the layout is replaced. The focus stays the line edit, on which
    // makePathField() relies.
    control.widget = besideEachOther(edit, button);
    return control;
}

QStringList audioFilters()
{
    return {"Audio files (" + toQ(QXMediaFormatFilter().dialogPatterns()) + ')', "All files (*)"};
}

void choosePath(const Field &field, Form *form)
{
    const XStr &path = form->values()[field.id].text();
    const QString title =
        field.dialogTitle.IsEmpty() ? removeMnemonics(toQ(field.label)) : toQ(field.dialogTitle);
    // Only an absolute path is handed to the dialog as its start. For anything else, such as a
    // half-typed name, the path is left empty.
    const FileDialogOptions options = {title, path.StartsWith(L"/") ? path : XStr(),
                                       field.kind == FieldKind::AudioFile ? audioFilters() : QStringList()};
    (field.kind == FieldKind::Folder ? chooseOutputFolder : chooseFile)(form, options,
                                                                        [form, &field](const XStr &chosen) {
                                                                            // An empty result leaves the field as it is.
                                                                            if (!chosen.IsEmpty())
                                                                                form->pick(field.id, chosen);
                                                                        });
}

// Shows an icon in the field while it names an existing folder. The check runs in the background, since
// network drives can take long to answer. The icon is at the end, so that the text doesn't move while it is
// typed.
void markExistingFolder(QLineEdit *edit)
{
    QAction *const mark = edit->addAction(icon("folder-fill", Tone::Secondary), QLineEdit::TrailingPosition);
    mark->setText("The folder exists");
    mark->setVisible(false);
    // The mark starts hidden and is updated with each change of the text, whether typed or set by
    // the form.
    QObject::connect(edit, &QLineEdit::textChanged, edit, [edit, mark](const QString &text) {
        runInBackground(edit, [=] {
            // `exists` is computed when this inner function is created, which is still in the
            // background. The inner function itself just touches the widgets.
            return [=, exists = IsFolder(toX(text))] {
                // Checks can finish late or in another order than they were started. A result for
                // a text that has changed since is dropped.
                if (edit->text() == text)
                    mark->setVisible(exists);
            };
        });
    });
}

void editPattern(const Field &field, Form *form)
{
    const PageContext &context = form->context();
    auto *const dialog = new ZKTDynamicNamingDialogV2({.allowSameFolder = context.allowSameFolder,
                                                       .encoder = context.encoder,
                                                       .exampleURL = context.exampleSource});
    dialog->setCurPattern(form->values()[field.id].text());
    runSheet(dialog, form, [=, &field](int result) {
        // Any result but 1 keeps the stored pattern. The pattern is read from the dialog here, so
        // the dialog must still exist when this runs.
        if (result == 1)
            form->change(field.id, dialog->curPattern());
    });
}

void showInsertMenu(const Choices &choices, QLineEdit *edit, QWidget *button)
{
    auto *const menu = new QMenu(button);
    // The menu shows the titles but inserts the value texts. Escaping keeps an "&" in a title from
    // becoming a keyboard shortcut.
    for (const Choice &choice : choices)
        menu->addAction(escapeMnemonics(toQ(choice.title)), edit,
                        [edit, text = toQ(choice.value.text())] { insertText(edit, text); });
    popUpMenu(menu, button);
}

}   // namespace

FieldControl makeNumberBox(const Field &field, Form *form)
{
    NumberBox *const box = connectedNumberBox(field, field.range, form, 140);
    return {box, box, [box](const Value &value) { box->showValue(value.real()); }};
}

// Combines two controls for one field. Both report to the same id, and the show function updates
// both, which keeps them in step.
FieldControl makeRangeSlider(const Field &field, Form *form)
{
    const auto positionOf = [&field](double number) { return sliderPosition(field.range, number); };
    auto *const slider = new QSlider(Qt::Horizontal);
    // The slider works in whole positions, not in values: a logarithmic range of 20 to 20,000
    // becomes 104 to 343.
    slider->setRange(positionOf(field.range.minimum), positionOf(field.range.maximum));
    slider->setMinimumWidth(scaled(110));
    slider->setObjectName(toQ(field.id + L"Slider"));
    slider->setAccessibleName(removeMnemonics(toQ(field.label)));
    QObject::connect(slider, &QSlider::valueChanged, form, [form, &field](int position) {
        form->change(field.id, sliderValue(field.range, position));
    });
    NumberBox *const box = connectedNumberBox(field, field.typedRange.value_or(field.range), form, 116);
    return {besideEachOther(slider, box), box, [=, &field](const Value &value) {
                // Keeps the position if its value is right already: adjacent positions can have the same
                // value, and the slider would otherwise jump back to the first.
                if (std::abs(sliderValue(field.range, slider->value()) - value.real()) > 1e-9)
                    slider->setValue(positionOf(value.real()));
                box->showValue(value.real());
            }};
}

// Fields without choices get a plain line edit, others an editable list whose line edit is
// connected in the same way, so a picked item is handled like typed text.
FieldControl makeTextField(const Field &field, Form *form)
{
    if (field.choices.empty()) {
        auto *const edit = new QLineEdit;
        edit->setMinimumWidth(scaled(150));
        return connectedEdit(edit, field, form);
    }
    auto *const box = new QComboBox;
    box->setEditable(true);
    // Without this, Qt would add typed texts to the list when Return is pressed.
    box->setInsertPolicy(QComboBox::NoInsert);
    // The default completer would extend what is typed to a matching item, so "44" could become
    // "44100" unasked.
    box->setCompleter(nullptr);
    box->setMaxVisibleItems(20);
    for (const Choice &choice : field.choices)
        box->addItem(toQ(choice.value.text()));
    box->setMinimumWidth(scaled(120));
    // A number with suggestions is treated as a sample rate, with input in Hz or kHz.
    const bool isRate = field.kind == FieldKind::Number;
    FieldControl control = (isRate ? connectedRateEdit : connectedEdit)(box->lineEdit(), field, form);
    // The line edit belongs to the box, so the box takes its place in the layout and for the
    // focus. The show function still writes to the line edit.
    control.widget = control.focus = box;
    if (isRate) {
        box->setFixedWidth(scaled(140));
        control.widget = besideEachOther(box, new Label(toQ(field.unit), Tone::Secondary));
        // Keeps the row from growing, so that the unit stays next to the box.
        control.widget->setMaximumWidth(control.widget->sizeHint().width());
    }
    return control;
}

FieldControl makePathField(const Field &field, Form *form)
{
    const bool isFolder = field.kind == FieldKind::Folder;
    const FieldControl control =
        editWithButton(field, form, isFolder ? "Choose Folder" : "Choose File", "folder2-open",
                       [form, &field](QLineEdit *, QWidget *) { choosePath(field, form); });
    // The cast is valid because connectedEdit() sets the line edit as the focus.
    auto *const edit = static_cast<QLineEdit *>(control.focus);
    // Workers and other programs don't know "~".
    QObject::connect(edit, &QLineEdit::editingFinished, form, [form, &field] {
        // Works on a copy of the path and reports it only if the expansion succeeded. This waits
        // for the end of editing, so that a "~" isn't replaced during typing.
        if (XStr path = form->values()[field.id].text(); ExpandTildePath(path))
            form->change(field.id, path);
    });
    if (isFolder)
        markExistingFolder(edit);
    return control;
}

// A pattern with choices gets a menu that inserts them as tags; one without is edited in the
// naming dialog.
FieldControl makePatternField(const Field &field, Form *form)
{
    if (field.choices.empty())
        return editWithButton(field, form, "Edit Naming", "pencil",
                              [form, &field](QLineEdit *, QWidget *) { editPattern(field, form); });
    return editWithButton(field, form, "Insert Tag", "plus-lg", [&field](QLineEdit *edit, QWidget *button) {
        showInsertMenu(field.choices, edit, button);
    });
}
