/*
 * Keeps texts in order and converts them from and to separated text, command lines and blocks of
 * zero-terminated texts. Split and FromMultiString replace the content of the list, whereas
 * ParseCommandLine adds to it. A block is read by one template for both character sizes, and it
 * uses the same substitute for empty texts as ToMultiString, so that these survive the way there
 * and back.
 */
#include "core/text/string_list.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{

// Represents an empty text, because an empty one would end the block.
constexpr std::wstring_view EmptyItem = L"[Empty]";

XStr ToText(std::wstring_view item)
{
    return item;
}

XStr ToText(std::string_view item)
{
    return XStr::FromAnsi(item);
}

template <class Unit>
XStrList ReadBlock(const void *data, size_t byteLength, wchar_t separator, bool skipEmpty)
{
    XStrList list;
    const uint8_t *at = static_cast<const uint8_t *>(data);
    // Bytes after the last complete unit are ignored.
    const uint8_t *const end = at + byteLength / sizeof(Unit) * sizeof(Unit);
    std::basic_string<Unit> item;
    // A last text without a terminating zero also counts, since the end of the data ends it.
    while (at != end) {
        Unit unit;
        for (item.clear(); at != end; item += unit) {
            std::memcpy(&unit, at, sizeof unit);   // the address may be unaligned
            at += sizeof unit;
            // With the separator |, a block of "a|b" and "c|d" gives a, b and c|d.
            if (unit == 0)
                separator = 0;   // separates only the first text
            if (unit == 0 || (separator && unit == static_cast<Unit>(separator)))
                break;
        }
        // An empty text is the end of the block. With skipEmpty it is passed over, and reading
        // continues to the end of the data.
        if (item.empty() && !skipEmpty)
            break;
        const XStr text = ToText(item);
        if (!text.IsEmpty())
            list.Add(text == EmptyItem ? XStr() : text);
    }
    return list;
}

}   // namespace

XStrList::XStrList(std::initializer_list<const wchar_t *> texts) : items_(texts.begin(), texts.end()) {}

void XStrList::Add(XStr text)
{
    items_.push_back(std::move(text));
}

void XStrList::Add(XStr text, uint64_t userData)
{
    text.UserData = userData;
    Add(std::move(text));
}

void XStrList::InsertAt(int64_t index, XStr text)
{
    const int64_t count = static_cast<int64_t>(items_.size());
    // The index counts from 0, and one outside the list means the end.
    items_.insert(items_.begin() + (index < 0 || index > count ? count : index), std::move(text));
}

void XStrList::Append(const XStrList &other, bool allowDuplicates, bool noCase)
{
    // Adding to the list while walking through it would invalidate the iterators, so the texts
    // come from a copy.
    if (&other == this)
        return Append(XStrList(other), allowDuplicates, noCase);
    // Find also sees the texts that were just added, so one that is repeated in other is added
    // once.
    for (const XStr &text : other)
        if (allowDuplicates || !Find(text, noCase))
            items_.push_back(text);
}

bool XStrList::Find(std::wstring_view text, bool noCase, size_t *index) const
{
    const auto found =
        std::ranges::find_if(items_, [&](const XStr &item) { return item.Equals(text, noCase); });
    if (found == items_.end())
        return false;
    // Without a match index keeps its value.
    if (index)
        *index = static_cast<size_t>(found - items_.begin());
    return true;
}

void XStrList::RemoveAt(size_t index)
{
    if (index < items_.size())
        items_.erase(items_.begin() + static_cast<std::ptrdiff_t>(index));
}

size_t XStrList::RemoveAll(std::wstring_view text, bool noCase)
{
    const XStr copy(text);   // a copy, since text may be an item of this list
    return std::erase_if(items_, [&](const XStr &item) { return item.Equals(copy, noCase); });
}

void XStrList::Sort(bool noCase)
{
    // The sort is stable, so texts that differ only in ignored case keep their order.
    std::ranges::stable_sort(
        items_, [noCase](const XStr &a, const XStr &b) { return XStr::Compare(a, b, 0, noCase) < 0; });
}

XStr XStrList::Join(std::wstring_view separator) const
{
    XStr text;
    for (const XStr &item : items_) {
        // The address identifies the first item, because a later one can have the same text.
        if (&item != &items_.front())
            text += separator;
        text += item;
    }
    return text;
}

void XStrList::Split(std::wstring_view text, std::wstring_view separator)
{
    XStrList parts;   // a new list, since text may be an item of this one
    // An empty separator would be found at 0 forever. An empty text gives no items, but separators
    // at the edges count: "a,,b," gives a, an empty text, b and another empty text.
    if (!text.empty() && !separator.empty()) {
        for (size_t end; (end = text.find(separator)) != std::wstring_view::npos;) {
            parts.Add(text.substr(0, end));
            text.remove_prefix(end + separator.size());
        }
        parts.Add(text);
    }
    *this = std::move(parts);
}

void XStrList::ParseCommandLine(std::wstring_view text)
{
    std::wstring argument;
    argument.reserve(text.size());
    // Tells an empty argument, written as "", from a mere run of blanks.
    bool started = false;
    bool quoted = false;
    for (size_t at = 0; at < text.size(); ++at) {
        const wchar_t c = text[at];
        if (c == L' ' && !quoted) {
            if (started)
                Add(argument);
            argument.clear();
            started = false;
            continue;
        }
        // A backslash is handled together with the next character, and here there is none. It is
        // dropped, but an argument started before it is still added after the loop.
        if (c == L'\\' && at + 1 == text.size())
            break;
        started = true;
        // Quotes can start in the middle of an argument and are not part of it: -n="a b" becomes
        // the single argument -n=a b.
        if (c == L'"') {
            quoted = !quoted;
        } else {
            // A backslash before an ordinary character is kept.
            if (c != L'\\' || !NeedsShellQuoting(text[at + 1]))
                argument += c;
            // Taking the next character here prevents an escaped quote or blank from acting as a
            // quote or separator.
            if (c == L'\\')
                argument += text[++at];
        }
    }
    if (started)
        Add(argument);
}

XStr XStrList::ToCommandLine() const
{
    XStrList quoted;
    for (const XStr &item : items_)
        quoted.Add(QuoteArgument(item));
    return quoted.Join(L" ");
}

XMem XStrList::ToMultiString(Unit unit) const
{
    XMem block;
    const auto append = [&](const auto &text) {   // includes the terminating zero
        const uint8_t *bytes = reinterpret_cast<const uint8_t *>(text.c_str());
        block.insert(block.end(), bytes, bytes + (text.size() + 1) * sizeof(*text.c_str()));
    };
    const auto appendItem = [&](const XStr &text) {
        unit == Unit::Wide ? append(text.Text()) : append(text.ToAnsi());
    };
    // The texts a and "" become a, zero, [Empty], zero and the final zero, which is 11 bytes in
    // the narrow form.
    for (const XStr &item : items_)
        appendItem(item.IsEmpty() ? XStr(EmptyItem) : item);
    // The zero of an empty text ends the block. For an empty list it is the whole block.
    appendItem({});
    return block;
}

void XStrList::FromMultiString(const void *data, size_t byteLength, Unit unit, wchar_t separator,
                               bool skipEmpty)
{
    if (unit == Unit::Wide)
        *this = ReadBlock<wchar_t>(data, byteLength, separator, skipEmpty);
    else
        *this = ReadBlock<char>(data, byteLength, separator, skipEmpty);
}

void SplitTextLines(std::wstring_view text, XStrList &lines)
{
    XStrList result;
    for (size_t end; (end = text.find(L'\n')) != std::wstring_view::npos; text.remove_prefix(end + 1)) {
        // Both \n and \r\n end a line: "a\r\nb\n" gives a, b and an empty text.
        const bool returned = end > 0 && text[end - 1] == L'\r';
        result.Add(text.substr(0, end - returned));
    }
    // The rest after the last line break is added even if it is empty, so there is at least one
    // line.
    result.Add(text);
    lines = std::move(result);
}
