/*
 * Converts a tree of JSON values to text and back. The writer walks the tree recursively and
 * appends to one string, except that each array element is first rendered by a writer of its own.
 * The parser keeps a view of the text that is still unread; each step looks at its first character
 * and removes what it consumes, so the order of calls matters. A failure at any depth ends the
 * whole parse, and the partly filled tree is dropped.
 */
#include "core/json.h"

#include <algorithm>
#include <cmath>

namespace XJSON
{

namespace
{

// The two strings are parallel: a character and its escape letter share one index, as the line
// feed and "n" do at index 5. Both must change together. The slash matters only for reading,
// because the writer emits it unescaped.
constexpr std::wstring_view EscapedCharacters = L"\"\\/\b\f\n\r\t";
constexpr std::wstring_view EscapeLetters = L"\"\\/bfnrt";

class Writer
{
public:
    explicit Writer(int form) : form_(form) {}

    std::wstring Text(const AnyType &value, size_t level = 0)
    {
        Write(value, level);
        return std::move(text_);
    }

private:
    void Write(const AnyType &value, size_t level)
    {
        switch (value.GetType()) {
        case Type::Object:
            return WriteObject(value.AsObject(), level);
        case Type::Array:
            return WriteArray(value.AsArray(), level);
        case Type::String:
            return WriteQuoted(value.AsString());
        case Type::Number:
            return WriteNumber(value.AsNumber());
        case Type::Boolean:
            text_ += value.AsBoolean() ? L"true" : L"false";
            return;
        case Type::Null:
            text_ += L"null";
        }
    }

    void StartLine(size_t level)
    {
        if (form_ & Indented)
            text_.append(1, L'\n').append(level * 4, L' ');
    }

    void WriteObject(const Object &object, size_t level)
    {
        text_ += L'{';
        for (const Object::Member &member : object) {
            // Comparing addresses tells the first member apart, even if several members are equal.
            if (&member != &*object.begin())
                text_ += L',';
            StartLine(level + 1);
            WriteQuoted(member.Name);
            text_ += L':';
            Write(member.Value, level + 1);
        }
        StartLine(level);
        text_ += L'}';
    }

    // Short arrays without nested values are written on one line.
    void WriteArray(const Array &array, size_t level)
    {
        std::vector<std::wstring> elements;
        size_t size = 0;
        bool oneLine = true;
        for (const AnyType &value : array) {
            // Each element is rendered before the bracket is written, because the layout depends
            // on all of them. An element counts as its length plus 4, and the sum must stay below
            // 200: 39 one-digit numbers give 195 and share a line, 40 give 200 and do not. Line
            // feeds inside strings are escaped, so one found here comes from a nested value.
            elements.push_back(Writer(form_).Text(value, level + 1));
            size += elements.back().size() + 4;
            oneLine = oneLine && size < 200 && elements.back().find(L'\n') == std::wstring::npos;
        }
        text_ += L'[';
        for (const std::wstring &element : elements) {
            if (&element != &elements.front())
                text_ += (form_ & Indented) && oneLine ? L", " : L",";
            if (!oneLine)
                StartLine(level + 1);
            text_ += element;
        }
        if (!oneLine)
            StartLine(level);
        text_ += L']';
    }

    void WriteNumber(double number)
    {
        // The cast to int64_t is defined only in this range; 2^63 itself is already too large. NaN
        // fails both comparisons and takes the path below.
        const bool fits64Bits = number >= -0x1p63 && number < 0x1p63;
        if (fits64Bits && number == std::trunc(number)) {
            text_ += XStr::FromInt64(static_cast<int64_t>(number));
            return;
        }
        const XStr text = XStr::FromDouble(number, 7);
        // JSON has no literal for NaN, so such a text is quoted and reads back as a string.
        text_ += text.IsNAN() ? L'"' + text.Text() + L'"' : text.Text();
    }

    void WriteQuoted(const XStr &string)
    {
        text_ += L'"';
        for (const wchar_t c : string) {
            if (c >= L' ' && c != L'"' && c != L'\\' && !((form_ & AsciiOnly) && c > 0x7F))
                text_ += c;
            else if (const size_t place = EscapedCharacters.find(c); place != std::wstring_view::npos)
                text_.append({L'\\', EscapeLetters[place]});
            else
                for (const char16_t unit : XStr(std::wstring(1, c)).ToUTF16())
                    text_ += L"\\u" + XStr::Hex(unit, 4).Text();
        }
        text_ += L'"';
    }

    int form_;
    std::wstring text_;
};

class Parser
{
public:
    explicit Parser(std::wstring_view text) : text_(text) {}

    // On failure, value may hold the part read so far. The level counts the enclosing arrays and
    // objects: the 200th nested one is opened at level 199 and accepted, the next one is refused,
    // which also bounds the recursion.
    bool Read(AnyType &value, int level = 0)
    {
        SkipBlanks();
        const wchar_t c = Next();
        if (c == L'"')
            value = ReadString();
        else if ((c >= L'0' && c <= L'9') || c == L'+' || c == L'-')
            value = ReadNumber();
        else if (c == L'[' || c == L'{')
            return level < MaxLevels && (c == L'[' ? ReadArray(value.MakeArray(), level + 1)
                                                   : ReadObject(value.MakeObject(), level + 1));
        else if (SkipWord(L"true"))
            value = true;
        else if (SkipWord(L"false"))
            value = false;
        else if (SkipWord(L"null"))
            value = AnyType();
        else
            return false;
        return true;
    }

private:
    static constexpr int MaxLevels = 200;

    // Returns a null character at the end of the text, so callers can test the next character
    // without checking the length.
    wchar_t Next() const { return text_.empty() ? L'\0' : text_.front(); }

    bool Skip(wchar_t c)
    {
        SkipBlanks();
        if (Next() != c)
            return false;
        text_.remove_prefix(1);
        return true;
    }

    void SkipBlanks()
    {
        // Control characters count as blanks too. The test for zero ends the loop when the text is
        // used up.
        while (Next() > 0 && Next() <= L' ')
            text_.remove_prefix(1);
    }

    bool SkipWord(std::wstring_view word)
    {
        if (!WStrEqualNoCase(text_.substr(0, word.size()), word))
            return false;
        text_.remove_prefix(word.size());
        return true;
    }

    bool ReadArray(Array &array, int level)
    {
        // Read() has already seen the bracket, so the result needs no check.
        Skip(L'[');
        if (Skip(L']'))
            return true;
        do {
            // The reference from Add() is used up before the next element is added, so growth of
            // the array does no harm. After a comma a value must follow: "[1,]" fails, as Read()
            // rejects the bracket.
            if (!Read(array.Add({}), level))
                return false;
        } while (Skip(L','));
        return Skip(L']');
    }

    bool ReadObject(Object &object, int level)
    {
        Skip(L'{');
        if (Skip(L'}'))
            return true;
        do {
            AnyType name;
            // The name is read like any value and then has to be a string. Repeated names are all
            // added, in the order of the text.
            if (!Read(name, level) || name.GetType() != Type::String || !Skip(L':') ||
                !Read(object.Add(name.AsString(), {}), level))
                return false;
        } while (Skip(L','));
        return Skip(L'}');
    }

    double ReadNumber()
    {
        // Takes the whole run of number characters: six for "12.5e3,", which leaves the comma. At
        // the end of the text the search gives npos, and min() turns that into the remaining
        // length.
        const size_t size = std::min(text_.find_first_not_of(L"0123456789+-.eE"), text_.size());
        const double number = ParseDoubleWithExponent(text_.substr(0, size));
        text_.remove_prefix(size);
        return number;
    }

    // A string without a closing quote extends to the end of the text.
    XStr ReadString()
    {
        std::wstring string;
        text_.remove_prefix(1);
        for (;;) {
            const size_t plain = std::min(text_.find_first_of(L"\"\\"), text_.size());
            string += text_.substr(0, plain);
            text_.remove_prefix(plain);
            const wchar_t c = Next();
            // At the end of the text there is nothing left to remove, and remove_prefix() must not
            // exceed the size.
            text_.remove_prefix(std::min<size_t>(text_.size(), 1));
            if (c != L'\\')
                return string;
            ReadEscape(string);
        }
    }

    void ReadEscape(std::wstring &string)
    {
        // The backslash is already consumed. A letter that is not in the table adds nothing to the
        // string.
        const wchar_t letter = Next();
        text_.remove_prefix(std::min<size_t>(text_.size(), 1));
        if (letter == L'u' || letter == L'U')
            AddUnit(string, ReadHex());
        else if (const size_t place = EscapeLetters.find(letter); place != std::wstring_view::npos)
            string += EscapedCharacters[place];
    }

    wchar_t ReadHex()
    {
        const size_t digits = std::min(text_.substr(0, 4).find_first_not_of(L"0123456789abcdefABCDEF"),
                                       std::min<size_t>(text_.size(), 4));
        const uint64_t unit = XStr(text_.substr(0, digits)).HexToUInt64();
        text_.remove_prefix(digits);
        return static_cast<wchar_t>(unit);
    }

    // Characters above U+FFFF are written as two escapes (a surrogate pair).
    static void AddUnit(std::wstring &string, wchar_t unit)
    {
        const bool isLow = unit >= 0xDC00 && unit <= 0xDFFF;
        // D83D followed by DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600, which replaces the first
        // half. This needs a wchar_t of more than 16 bits. A half without its partner is kept as
        // it is, and a zero unit is dropped.
        if (isLow && !string.empty() && string.back() >= 0xD800 && string.back() <= 0xDBFF)
            string.back() = 0x10000 + ((string.back() & 0x3FF) << 10) + (unit & 0x3FF);
        else if (unit)
            string += unit;
    }

    std::wstring_view text_;
};

}   // namespace

XStr AnyType::ToString(int form) const
{
    return Writer(form).Text(*this);
}

std::optional<AnyType> Parse(std::wstring_view text)
{
    constexpr wchar_t byteOrderMark = 0xFEFF;   // some editors write it at the start of a file
    // The bool counts as 0 or 1 characters to remove.
    text.remove_prefix(text.starts_with(byteOrderMark));
    AnyType value;
    if (!Parser(text).Read(value))
        return {};
    return value;
}

}   // namespace XJSON
