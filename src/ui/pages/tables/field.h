#pragma once

#include "core/text/options.h"

#include <map>
#include <optional>
#include <vector>

// A settings page as data. option_strings.h and stored_settings.h read and write it, Form shows it.

// What a field holds. Numbers are kept as the text they came in, so that storing one again changes nothing.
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

enum class Kind {
    Check,
    Popup,    // one of the choices
    Radio,    // the same, all in view
    Number,   // within the range; the choices are suggestions
    Slider,   // over the choices; without any, over the range and with a number box beside it
    Text,     // the choices are suggestions
    Lines,    // text of several lines
    File,
    AudioFile,
    Folder,
    Pattern,   // a naming pattern, with a button for its editor, or for the choices that can be inserted
    Encoder,   // an encoder's name, with the button for its options, which the field "enc_settings" holds
    Note,      // secondary text: the label, or what `describe` returns
    Button,    // Form::pressed tells the page's owner
    Custom,    // a place for Form::setCustomWidget
    Group,     // a heading; the fields that follow lie on its card
    Title,     // a heading over several groups
    Hidden,    // stored, but without a control
};

enum class Store {
    None,
    Flag,      // in an option string present when on; in the settings 1 when on
    NotFlag,   // the same when off
    Number,
    Text,
    KeyFlag,   // the chosen value is the name of a flag in the option string; an empty one writes none
};

struct Choice {
    XStr title;
    Value value;
    XStr note = {};        // under a radio button
    bool offered = true;   // otherwise it is listed only while it is the stored value
};
using Choices = std::vector<Choice>;

// Choices whose values are 0, 1, 2 …
Choices indexedChoices(const XStrList &titles);
// Choices whose titles are made from their values.
Choices numberChoices(const std::vector<int> &numbers, XStr (*title)(int64_t));

// Another field has one of these values. Without a field it always holds.
struct When {
    XStr id = {};
    std::vector<Value> values = {};

    bool holds(const Values &page) const;
};

struct Range {
    double lowest = 0;
    double highest = 2'000'000'000;
    int decimals = 0;
    bool isLogarithmic = false;   // on a slider; lowest is above 0 then
};

struct Field {
    XStr id;   // the name of the option or of the setting
    Kind kind;
    Store store = Store::None;
    XStr label = {};
    Value initial = {};
    Choices choices = {};
    When enabled = {};
    When shown = {};
    Range range = {};
    std::optional<Range> typedRange = {};   // where more can be typed than the slider reaches
    XStr unit = {};
    XStr hint = {};        // in an empty text field; under a check box
    XStr quoteMark = {};   // stands for a double quote in the option string
    XStr lineMark = {};    // and for a line feed
    XStr (*describe)(const Values &) = nullptr;
    XStr (*unlistedTitle)(int64_t) = nullptr;
    bool omitsInitial = false;
    bool omitsInactive = false;
    bool isAdvanced = false;

    // For writing tables: Field{L"window", Kind::Number, …}.within(1, 9000).in(L"ms")
    Field within(double lowest, double highest, int decimals = 0) &&;
    Field typedWithin(double lowest, double highest) &&;
    Field in(XStr unitName) &&;
    Field withHint(XStr text) &&;
    Field enabledWhen(XStr other, std::vector<Value> values = {1}) &&;
    Field shownWhen(XStr other, std::vector<Value> values = {1}) &&;
    Field quotedAs(XStr mark, XStr markOfLineFeed = {}) &&;
    Field describedBy(XStr (*text)(const Values &)) &&;
    // A stored number that is none of the choices is shown under this title, not as the initial value.
    Field keepingUnlisted(XStr (*title)(int64_t)) &&;
    Field omitInitial() &&;    // no element for the initial value
    Field omitInactive() &&;   // no element while the field is disabled or hidden
    Field advanced() &&;       // on the sheet behind the page's "Advanced..." button

    bool isActive(const Values &page) const { return enabled.holds(page) && shown.holds(page); }
    const Choice *findChoice(const Value &value) const;
    // What the field shows for a stored value.
    Value accept(const Value &stored) const;
};

Field noteField(XStr text);
Field noteField(XStr (*describe)(const Values &));

// Why a page can't be confirmed, and the field that gets the focus.
struct Refusal {
    XStr message;
    XStr id = {};
};

struct PageTable {
    XStr name;
    // In the order of showing and of writing. Fields that are never shown together may share an id.
    std::vector<Field> fields;
    XStr (*summary)(const Values &) = nullptr;
    std::optional<Refusal> (*check)(const Values &) = nullptr;
    // Keeps other fields in step with the one that the user changed.
    void (*changed)(Values &, std::wstring_view id) = nullptr;
    // For elements that no Store describes. Both run after the fields were read or written.
    void (*read)(const XListElementValue &, Values &) = nullptr;
    void (*write)(const Values &, XListElementValue &) = nullptr;
    // Whether a stored option string lacks something that the module can't do without.
    bool (*isIncomplete)(const XListElementValue &) = nullptr;
    // Elements that go to the end of the string, in this order.
    XStrList writtenLast = {};

    const Field *find(std::wstring_view id) const;
    Values initialValues() const;
    void change(Values &values, std::wstring_view id, Value value) const;   // as the user would
};
