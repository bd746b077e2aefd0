#include "formats/cli/settings_markup.h"

#include <algorithm>

namespace
{

// A control consists of its keyword and the lines after it. Most of these lines are texts for the settings
// page; only those for the command line are used here.
class MarkupReader
{
public:
    explicit MarkupReader(const XStrList &lines) : lines_(lines) {}

    XStr Read()
    {
        while (at_ < lines_.Count())
            ReadLine();
        return std::move(command_);
    }

private:
    enum class Kind { Text, CheckBox, DisablingCheckBox, EndOfDisabled, Items, RadioWithSliders, Literal };
    struct Control {
        const wchar_t *Keyword;
        Kind What;
        size_t MinLines;      // if fewer lines follow, the keyword is ignored
        size_t HeadLines;     // before the items; the last one is the number of the initial choice
        size_t LinesOfItem;   // the last one is its part of the command line
    };
    static constexpr Control Controls[] = {
        {L"[image]", Kind::Text, 4, 4, 0},
        {L"[label]", Kind::Text, 4, 4, 0},
        {L"[helpbutton]", Kind::Text, 3, 3, 0},
        {L"[msgifnoencoder]", Kind::Text, 1, 1, 0},
        {L"[checkbox]", Kind::CheckBox, 6, 6, 0},
        {L"[disablecheckbox]", Kind::DisablingCheckBox, 6, 6, 0},
        {L"[/disablecheckbox]", Kind::EndOfDisabled, 0, 0, 0},
        {L"[combo]", Kind::Items, 6, 4, 2},
        {L"[slider]", Kind::Items, 6, 4, 2},
        {L"[radio]", Kind::Items, 9, 1, 4},
        {L"[radio&slider]", Kind::RadioWithSliders, 11, 4, 0},
        {L"[clistring]", Kind::Literal, 1, 1, 0},
    };

    // Returns one of the following lines, or an empty text after the end.
    XStr Line(size_t index) const { return at_ + index < lines_.Count() ? lines_[at_ + index] : XStr(); }
    int64_t Number(size_t index) const { return Line(index).ToInt64(); }

    void ReadLine()
    {
        const auto control = std::ranges::find_if(
            Controls, [this](const Control &known) { return Line(0).Equals(known.Keyword, true); });
        ++at_;
        if (control == std::end(Controls) || lines_.Count() - at_ < control->MinLines)
            return;
        const bool isChecked = Number(2) != 0;
        const int64_t chosen = control->HeadLines ? Number(control->HeadLines - 1) : 0;
        if (control->What == Kind::CheckBox || control->What == Kind::DisablingCheckBox)
            Add(Line(isChecked ? 4 : 5));
        if (control->What == Kind::Literal && !isDisabled_)
            command_ += Line(0);
        if (control->What == Kind::DisablingCheckBox && isChecked)
            isDisabled_ = true;
        if (control->What == Kind::EndOfDisabled)
            isDisabled_ = false;
        at_ += control->HeadLines;
        if (control->What == Kind::Items)
            AddItem(chosen, control->LinesOfItem);
        if (control->What == Kind::RadioWithSliders)
            AddOptionWithSlider(chosen);
    }

    void Add(const XStr &text)
    {
        if (!isDisabled_)
            command_ += (command_.IsEmpty() ? L"" : L" ") + text;
    }

    // Adds the chosen item. Items are numbered from 1 and end at an empty line.
    void AddItem(int64_t chosen, size_t lines, std::wstring_view end = {})
    {
        for (int64_t number = 1; !Line(0).IsEmpty() && !IsEnd(end); ++number, at_ += lines)
            if (number == chosen)
                Add(Line(lines - 1));
    }
    bool IsEnd(std::wstring_view end) const { return !end.empty() && Line(0).Equals(end, true); }

    void AddOptionWithSlider(int64_t chosen)
    {
        constexpr size_t optionLines = 5;
        constexpr std::wstring_view end = L"[/sliderend]";
        for (int64_t number = 1; !Line(0).IsEmpty(); ++number) {
            const bool isChosen = number == chosen;
            const int64_t position = isChosen ? Number(4) : 0;
            if (isChosen)
                Add(Line(3));
            at_ += optionLines;
            AddItem(position, 2, end);
            if (IsEnd(end))
                ++at_;
        }
    }

    const XStrList &lines_;
    size_t at_ = 0;
    bool isDisabled_ = false;
    XStr command_;
};

}   // namespace

XStr BuildDefaultCommandLine(const XStrList &lines)
{
    return MarkupReader(lines).Read();
}
