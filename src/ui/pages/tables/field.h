#pragma once

#include "core/text/options.h"

#include <map>
#include <optional>
#include <vector>

// These types describe a settings page as data. option_strings.h and stored_settings.h read and write its
// values, and Form shows it.

// The value of a field. Numbers are kept in their original text form, so that storing an unchanged number
// doesn't alter it.
class Value
{
public:
    Value() = default;
    Value(const wchar_t *text) : text_(text) {}
    Value(XStr text) : text_(std::move(text)) {}
    Value(double number) : text_(XStr::FromDouble(number, 6)) {}
    template <std::integral Integer>
    Value(Integer number) : text_(XStr::FromInt64(static_cast<int64_t>(number)))
    {
    }

    const XStr &text() const { return text_; }
    int64_t integer() const { return text_.ToInt64(); }
    double real() const { return ParseDouble(text_); }
    bool isOn() const { return integer() != 0; }
    bool operator==(const Value &other) const { return text_ == other.text_; }

private:
    XStr text_;
};

// The values of a page, by the ids of its fields.
class Values
{
public:
    const Value &operator[](std::wstring_view id) const;   // an empty one for an unknown id
    void set(std::wstring_view id, Value value) { values_[XStr(id)] = std::move(value); }
    bool operator==(const Values &) const = default;

private:
    std::map<XStr, Value> values_;
};

enum class FieldKind {
    Check,
    Popup,    // one of the choices
    Radio,    // the same, with all choices visible
    Number,   // within the range; with choices, it is a sample rate, and they are suggestions
    Slider,   // selects a choice; without choices, a number in the range, with a number box beside it
    Text,     // the choices are suggestions
    File,
    AudioFile,
    Folder,
    Pattern,   // a naming pattern, with a button that opens its editor or inserts one of the choices
    Encoder,   // an encoder's name, with a button for its options, which are in the field "enc_settings"
    Note,      // secondary text: the label, or what `describe` returns
    Button,    // emits Form::buttonClicked
    Custom,    // holds the widget of Form::setCustomWidget
    Group,     // a heading with a card for the fields that follow
    Title,     // a heading over several groups
    Hidden,    // stored, but without a control
};

enum class StoredAs {
    None,
    Flag,           // when on: present in an option string, 1 in the settings
    InvertedFlag,   // the same when off
    Number,
    Text,
    FlagName,   // the value is the name of a flag in the option string; no flag if it is empty
};

struct Choice {
    XStr title;
    Value value;
    XStr note = {};        // under a radio button
    bool offered = true;   // if false, it is listed only if it is the stored value
};
using Choices = std::vector<Choice>;

// Choices whose values are 0, 1, 2 …
Choices indexedChoices(const XStrList &titles);
// Choices whose titles are created from their values.
Choices numberChoices(const std::vector<int> &numbers, XStr (*title)(int64_t));

// The condition that another field has one of these values. Without a field it is always true.
struct FieldCondition {
    XStr id = {};
    std::vector<Value> values = {};

    bool holds(const Values &page) const;
};

struct Range {
    double minimum = 0;
    double maximum = 2'000'000'000;
    int decimals = 0;
    bool isLogarithmic = false;   // on a slider; requires minimum > 0
};

struct Field {
    XStr id;   // the name of the option or of the setting
    FieldKind kind;
    StoredAs storedAs = StoredAs::None;
    XStr label = {};
    Value initial = {};
    Choices choices = {};
    FieldCondition enabled = {};
    FieldCondition shown = {};
    Range range = {};
    std::optional<Range> typedRange = {};   // if the number box allows more than the slider
    XStr unit = {};
    XStr hint = {};                  // shown in an empty text field, or under a check box
    XStr dialogTitle = {};           // of the dialog that chooses a folder or a file; empty for the label
    XStr quotePlaceholder = {};      // replaces a double quote in the option string
    XStr lineFeedPlaceholder = {};   // replaces a line feed
    XStr (*describe)(const Values &) = nullptr;
    XStr (*unlistedTitle)(int64_t) = nullptr;
    std::optional<double> (*typedNumber)(const XStr &) = nullptr;
    bool omitsInitial = false;
    bool omitsInactive = false;
    bool isAdvanced = false;
    bool showsEnds = false;

    // For writing tables: Field{L"window", FieldKind::Number, …}.withRange(1, 9000).withUnit(L"ms")
    Field withRange(double minimum, double maximum, int decimals = 0) &&;
    Field withTypedRange(double minimum, double maximum) &&;
    Field withUnit(XStr unitName) &&;
    Field withHint(XStr text) &&;
    Field withDialogTitle(XStr text) &&;
    Field enabledWhen(XStr other, std::vector<Value> values = {1}) &&;
    Field shownWhen(XStr other, std::vector<Value> values = {1}) &&;
    Field quotedAs(XStr quote, XStr lineFeed = {}) &&;
    Field describedBy(XStr (*text)(const Values &)) &&;
    // A stored number that is not among the choices is kept and shown with this title, instead of being
    // replaced by the initial value.
    Field keepingUnlisted(XStr (*title)(int64_t)) &&;
    // For a text that is stored as a number: returns the number that the user typed, or nothing if the text
    // isn't understood. Form::validate reports such texts, and numbers outside the range.
    Field readingTyped(std::optional<double> (*number)(const XStr &)) &&;
    Field omitInitial() &&;    // no element for the initial value
    Field omitInactive() &&;   // no element while the field is disabled or hidden
    Field showingEnds() &&;    // the first and the last choice beside a slider
    Field advanced() &&;       // on the sheet that "Advanced..." opens

    // Returns the whole number within the range that a text stands for, if readingTyped was called.
    std::optional<int64_t> numberForTyped(const Value &typed) const;
    bool isActive(const Values &page) const { return enabled.holds(page) && shown.holds(page); }
    const Choice *findChoice(const Value &value) const;
    // Returns the value that the field shows for a stored one.
    Value valueForStored(const Value &stored) const;
};

Field noteField(XStr text);
Field noteField(XStr (*describe)(const Values &));

// Why a page can't be confirmed, and the field that gets the focus.
struct ValidationError {
    XStr message;
    XStr id = {};
};

struct PageTable {
    XStr name;
    // In the order in which they are shown and written. Fields that are never shown at the same time may
    // share an id.
    std::vector<Field> fields;
    XStr (*summary)(const Values &) = nullptr;
    std::optional<ValidationError> (*check)(const Values &) = nullptr;
    void (*confirmed)(const Values &) = nullptr;   // called when the user confirms values without an error
    // Updates other fields after the user has changed one.
    void (*changed)(Values &, std::wstring_view id) = nullptr;
    // For elements that don't fit any StoredAs. Called after the fields were read or written.
    void (*read)(const XListElementValue &, Values &) = nullptr;
    void (*write)(const Values &, XListElementValue &) = nullptr;
    // Returns whether a stored option string lacks elements that the module requires.
    bool (*isIncomplete)(const XListElementValue &) = nullptr;
    // Elements that must be at the end of the string, in this order.
    XStrList writtenLast = {};

    const Field *find(std::wstring_view id) const;
    Values initialValues() const;
    void change(Values &values, std::wstring_view id, Value value) const;   // like a change by the user
};
