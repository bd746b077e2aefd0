/*
 * Parses option strings into a list of names and values, looks up values and writes the list back
 * as text. Parse and ParseArgs only produce tokens, and ParseTokens decides what is a name and
 * what is a value. Values are stored as text: the typed Add functions convert to it, and the typed
 * getters fetch it through GetValue and convert it back. HideQuotes and ShowQuotes allow a
 * complete command to be stored within a single value.
 */
#include "core/text/options.h"

#include <algorithm>
#include <cmath>

void XListElementValue::Parse(std::wstring_view text, int64_t start)
{
    // start counts from 1, and anything lower means the beginning. A start beyond the end gives an
    // empty text, where substr alone would throw.
    const size_t skipped = start > 1 ? static_cast<size_t>(start - 1) : 0;
    XStrList tokens;
    tokens.ParseCommandLine(text.substr(std::min(skipped, text.size())));
    ParseTokens(tokens);
}

void XListElementValue::ParseArgs(int count, const char *const *arguments, int first)
{
    XStrList tokens;
    for (int i = first; i < count; ++i)
        tokens.Add(PathFromOS(arguments[i]));   // file names must be preserved exactly
    ParseTokens(tokens);
}

void XListElementValue::ParseTokens(const XStrList &tokens)
{
    elements_.clear();
    for (size_t i = 0; i < tokens.Count(); ++i) {
        std::wstring_view token = tokens[i];
        const size_t dash = token.find(L'-');
        // A token without a dash ends the parsing, and the elements found so far remain.
        if (dash == std::wstring_view::npos)
            return;
        // Anything before the first dash is dropped, and one more dash is accepted, so --name is
        // the same as -name.
        token.remove_prefix(dash + 1);
        token.remove_prefix(token.starts_with(L'-'));

        // Only the first = separates, so a value can contain others. Without one, the next token
        // is the value unless it starts with a dash: "-a 5" sets a to 5, but a negative number has
        // to be written as -a=-5.
        const size_t equals = token.find(L'=');
        if (equals != std::wstring_view::npos)
            Add(token.substr(0, equals), token.substr(equals + 1));
        else if (i + 1 < tokens.Count() && !tokens[i + 1].StartsWith(L"-"))
            Add(token, tokens[++i]);
        else
            Add(token);
    }
}

XStr XListElementValue::ToCommandLine() const
{
    XStr text;
    for (const Element &element : elements_) {
        text += text.IsEmpty() ? L"-" : L" -";
        text += element.Name;
        // An empty value can be left out, because the token after it starts with a dash and is not
        // taken for the value.
        if (!element.Value.IsEmpty())
            text.Append(L"=\"").Append(EscapeQuoted(element.Value)).Append(L"\"");
    }
    return text;
}

XStr XListElementValue::ToCommandLineAlternate() const
{
    XStr text;
    for (const Element &element : elements_) {
        text += text.IsEmpty() ? L"-" : L" -";
        const wchar_t *quote = element.Value.Contains(L" ") ? L"\"" : L"";
        text.Append(element.Name)
            .Append(L" ")
            .Append(quote)
            .Append(EscapeQuoted(element.Value))
            .Append(quote);
    }
    return text;
}

void XListElementValue::AddDouble(XStr name, double value, int precision)
{
    Add(std::move(name), XStr::FromDouble(value, precision));
}

void XListElementValue::AddMS(XStr name, int64_t milliseconds)
{
    // Three decimals are enough for each millisecond: 1001 is written as 1.001, which MSValue
    // turns into 1001 again.
    AddDouble(std::move(name), static_cast<double>(milliseconds) / 1000, 3);
}

void XListElementValue::AddBinary(XStr name, const XMem &bytes)
{
    Add(std::move(name), XStr::FromUTF8(Base64Encode(bytes.data(), bytes.size())));
}

void XListElementValue::Append(const XListElementValue &other)
{
    const std::vector<Element> added = other.elements_;   // a copy, since other may be this list
    elements_.insert(elements_.end(), added.begin(), added.end());
}

bool XListElementValue::Remove(std::wstring_view name)
{
    const int64_t index = IndexOf(name);
    if (index >= 0)
        RemoveAt(static_cast<size_t>(index));
    return index >= 0;
}

int64_t XListElementValue::IndexOf(std::wstring_view name, bool noCase) const
{
    const auto found = std::ranges::find_if(
        elements_, [&](const Element &element) { return element.Name.Equals(name, noCase); });
    return found == elements_.end() ? -1 : found - elements_.begin();
}

bool XListElementValue::GetValue(std::wstring_view name, XStr &value) const
{
    const int64_t index = IndexOf(name);
    // A missing name clears value, so no earlier text of the caller remains in it.
    value = index >= 0 ? elements_[static_cast<size_t>(index)].Value : XStr();
    return index >= 0;
}

XStr XListElementValue::Value(std::wstring_view name, std::wstring_view otherwise) const
{
    XStr value;
    return GetValue(name, value) ? value : XStr(otherwise);
}

int32_t XListElementValue::IntValue(std::wstring_view name, int32_t otherwise) const
{
    XStr value;
    // The default is only for a missing name. An element with an empty value is converted like any
    // other.
    return GetValue(name, value) ? static_cast<int32_t>(value.ToInt64()) : otherwise;
}

double XListElementValue::DoubleValue(std::wstring_view name, double otherwise) const
{
    XStr value;
    return GetValue(name, value) ? ParseDouble(value) : otherwise;
}

int64_t XListElementValue::MSValue(std::wstring_view name) const
{
    // An int64_t ends at about 9.2e18, and the conversion of a larger double would be undefined.
    const double milliseconds = std::clamp(DoubleValue(name) * 1000, -9e18, 9e18);
    // Most decimal fractions have no exact double: 1.001 seconds are stored as slightly less, which would be
    // truncated to 1000 ms.
    return static_cast<int64_t>(milliseconds + std::copysign(0.001, milliseconds));
}

bool XListElementValue::BinaryValue(std::wstring_view name, XMem &bytes) const
{
    XStr value;
    std::string decoded;
    // If the name is missing or the decoding fails, bytes keeps its content.
    if (!GetValue(name, value) || !Base64Decode(value.ToAnsi(), decoded))
        return false;
    bytes.assign(decoded.begin(), decoded.end());
    return true;
}

void XListElementValue::AddCLIVal(std::wstring_view command)
{
    Add(L"cli_cmd", HideQuotes(command));
}

bool XListElementValue::GetCLIVal(XStr &command) const
{
    const bool found = GetValue(L"cli_cmd", command);
    command = ShowQuotes(std::move(command));
    return found;
}

bool XListElementValue::IsSubsetOf(const XListElementValue &other) const
{
    // The order of the elements does not matter, and an empty list is a subset of any other. If a
    // name is repeated in other, only its first value is compared.
    return std::ranges::all_of(elements_, [&](const Element &element) {
        XStr value;
        return other.GetValue(element.Name, value) && value == element.Value;
    });
}

int64_t XListElementValue::BestMatch(const XStrList &candidates) const
{
    int64_t best = -1;
    size_t bestCount = 0;
    for (size_t i = 0; i < candidates.Count(); ++i) {
        const XListElementValue candidate(candidates[i]);
        if (candidate.Count() == 0 && Count() == 0)
            return static_cast<int64_t>(i);
        // A candidate must have more elements than the best so far. The first of several equally
        // long ones therefore wins, and an empty one never matches a list with elements.
        if (candidate.Count() > bestCount && candidate.IsSubsetOf(*this)) {
            best = static_cast<int64_t>(i);
            bestCount = candidate.Count();
        }
    }
    return best;
}

// The text may contain the mark {qt} itself. It is then stored as {qt_}, that one as {qt__}, and so on.
// Returns the position of the closing brace if such a mark starts at place, otherwise 0.
static size_t FindMarkEnd(std::wstring_view text, size_t place, std::wstring_view mark)
{
    const std::wstring_view opening = mark.substr(0, mark.size() - 1);
    if (!text.substr(place).starts_with(opening))
        return 0;
    // For {qt__} at place 0 the underscores end at 5, where the brace is, so 5 is returned. With a
    // mark of two or more characters, no real position is 0.
    const size_t end = text.find_first_not_of(L'_', place + opening.size());
    return end != std::wstring_view::npos && text[end] == mark.back() ? end : 0;
}

XStr HideQuotes(XStr text, std::wstring_view mark)
{
    std::wstring hidden;
    for (size_t place = 0; place < text.Text().size(); ++place) {
        // A mark that is already in the text gets one more underscore. Its closing brace is then
        // added below like an ordinary character. The text "{qt}" including its quotes becomes
        // {qt}{qt_}{qt}.
        if (const size_t end = FindMarkEnd(text, place, mark)) {
            hidden.append(text.Text(), place, end - place).push_back(L'_');
            place = end;
        }
        hidden += text[place] == L'"' ? mark : std::wstring_view(&text[place], 1);
    }
    return hidden;
}

XStr ShowQuotes(XStr text, std::wstring_view mark)
{
    std::wstring shown;
    for (size_t place = 0; place < text.Text().size(); ++place) {
        const size_t end = FindMarkEnd(text, place, mark);
        // The mark without additional underscores is a quote. A longer one loses a single
        // underscore, so {qt_} becomes {qt} again.
        if (!end)
            shown += text[place];
        else if (end + 1 - place == mark.size())
            shown += L'"';
        else
            shown.append(text.Text(), place, end - place - 1).push_back(mark.back());
        // Moves on to the closing brace. Without a mark end is 0, and place stays.
        place = std::max(place, end);
    }
    return shown;
}
