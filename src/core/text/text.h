#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <type_traits>

static_assert(sizeof(wchar_t) == 4, "The engine's text holds one code point in each unit.");

class FormatArgument;

// The text class used everywhere: a sequence of Unicode code points. Positions start at 1; searches return 0
// if they find nothing. Text is converted when it enters or leaves the program, file names with PathToOS.
class XStr
{
public:
    // Means the last character for DeleteChar and ReverseFindChar, and the position after it for InsertChar.
    static constexpr int64_t End = -12345;

    uint64_t UserData = 0;

    XStr() = default;
    XStr(const wchar_t *text) : text_(text ? text : L"") {}
    XStr(std::wstring text) : text_(std::move(text)) {}
    XStr(std::wstring_view text) : text_(text) {}
    XStr(const XStr &) = default;
    XStr(XStr &&other) noexcept;
    XStr &operator=(const XStr &) = default;
    XStr &operator=(XStr &&other) noexcept;

    // The conversion stops at a zero and at invalid UTF-8.
    static XStr FromUTF8(std::string_view bytes);
    static XStr FromAnsi(std::string_view bytes);   // Windows-1252
    static XStr FromUTF16(std::u16string_view units);
    std::string ToUTF8() const;
    std::string ToAnsi() const;
    std::u16string ToUTF16() const;

    const wchar_t *c_str() const { return text_.c_str(); }
    const std::wstring &Text() const { return text_; }
    operator std::wstring_view() const { return text_; }
    int64_t Length() const { return static_cast<int64_t>(text_.size()); }
    bool IsEmpty() const { return text_.empty(); }
    void Clear() { text_.clear(); }
    wchar_t &operator[](size_t index) { return text_[index]; }   // counts from 0
    wchar_t operator[](size_t index) const { return text_[index]; }
    auto begin() const { return text_.begin(); }
    auto end() const { return text_.end(); }

    // Returns -1, 0 or 1. noCase ignores the case of all letters. A positive count limits the compared
    // length; a count of -1 means the length of b, so that the result 0 means "a starts with b" (unless b is
    // empty).
    static int Compare(std::wstring_view a, std::wstring_view b, int64_t count = 0, bool noCase = false);
    bool Equals(std::wstring_view other, bool noCase = false) const;
    bool StartsWith(std::wstring_view prefix, bool noCase = false) const;
    bool EndsWith(std::wstring_view suffix, bool noCase = false) const;
    bool IsNAN() const { return Equals(L"NAN", true); }

    int64_t Find(std::wstring_view needle, int64_t start = 1, bool noCase = false) const;
    int64_t FindChar(wchar_t c, int64_t start = 1) const;
    int64_t ReverseFindChar(wchar_t c, int64_t start = End) const;
    bool Contains(std::wstring_view needle, bool noCase = false) const
    {
        return Find(needle, 1, noCase) != 0;
    }

    XStr SubStr(int64_t from, int64_t to) const;
    XStr Left(int64_t count) const;
    XStr Right(int64_t count) const;
    XStr Mid(int64_t position) const;
    void SplitAt(std::wstring_view separator, XStr &left, XStr &right, int64_t start = 1,
                 bool noCase = false) const;

    XStr &Append(std::wstring_view text);
    XStr &operator+=(std::wstring_view text) { return Append(text); }
    XStr &operator+=(wchar_t c);
    void EnsureEndsWith(wchar_t c);
    void TrimRightChar(wchar_t c);
    void InsertChar(wchar_t c, int64_t position);
    void Insert(std::wstring_view text, int64_t position);
    wchar_t DeleteChar(int64_t position);
    void DeleteRange(int64_t from, int64_t to);
    void Delete(int64_t position, int64_t count);
    void RemoveRight(int64_t count);
    void Resize(int64_t length, wchar_t fill = L' ', bool allowGrow = false);
    void TrimLeft();   // removes only blanks
    void TrimRight();
    void Trim();
    void Replace(std::wstring_view from, std::wstring_view to, bool noCase = false);
    bool ReplacePrefix(std::wstring_view prefix, std::wstring_view replacement);
    XStr Upper() const;   // changes only ASCII letters, for identifiers
    XStr Lower() const;

    static XStr FromInt64(int64_t value);
    static XStr FromUInt64(uint64_t value);
    int64_t ToInt64() const;
    uint64_t ToUInt64() const;
    static XStr Hex(uint64_t value, int digits);
    static XStr Hex32(uint32_t value) { return Hex(value, 8); }
    static XStr Hex64(uint64_t value);
    static XStr FromBytesHex(const void *bytes, size_t count);
    uint64_t HexToUInt64() const;
    static XStr FromDouble(double value, int decimals, bool keepZeros = false);

    // Supports %d %i %u %x %X %f %c %s %%. Integers can have a width and "0", %f a precision, %d %i %f a "+".
    // Integers have 32 bits, or 64 bits with "ll" before the letter. A malformed format returns an empty
    // text.
    template <class... Arguments>
    static XStr Printf(std::wstring_view format, const Arguments &...arguments);
    static XStr FormatV(std::wstring_view format, std::initializer_list<FormatArgument> arguments);

private:
    std::wstring text_;
};

using XFileName = XStr;

class FormatArgument
{
public:
    template <class Number>
    requires std::integral<Number> || std::is_enum_v<Number> FormatArgument(Number value)
        : integer(static_cast<int64_t>(value)), real(static_cast<double>(value))
    {
    }
    FormatArgument(double value) : real(value) {}
    FormatArgument(const wchar_t *value) : text(value ? value : L"") {}
    FormatArgument(const std::wstring &value) : text(value) {}
    FormatArgument(const XStr &value) : text(value) {}
    FormatArgument(std::wstring_view value) : text(value) {}

    int64_t integer = 0;
    double real = 0;
    std::wstring_view text;
};

template <class... Arguments>
XStr XStr::Printf(std::wstring_view format, const Arguments &...arguments)
{
    return FormatV(format, {FormatArgument(arguments)...});
}

template <std::derived_from<XStr> Text, std::convertible_to<std::wstring_view> Other>
bool operator==(const Text &a, const Other &b)
{
    return a.Equals(b);
}
inline auto operator<=>(const XStr &a, const XStr &b)
{
    return a.Text() <=> b.Text();
}
XStr operator+(const XStr &a, std::wstring_view b);
XStr operator+(const wchar_t *a, const XStr &b);

bool WStrEqual(std::wstring_view a, std::wstring_view b);
bool WStrEqualNoCase(std::wstring_view a, std::wstring_view b);

double ParseDouble(std::wstring_view text);   // without exponents
double ParseDoubleWithExponent(std::wstring_view text);
bool NeedsShellQuoting(wchar_t c);
// Quotes one argument of a command line, such that XStrList::ParseCommandLine returns the same text.
XStr QuoteArgument(std::wstring_view text);
// Escapes backslashes and double quotes, for text within double quotes.
XStr EscapeQuoted(std::wstring_view text);
XStr StripCombiningMarks(std::wstring_view text);
XStr FoldToAscii(std::wstring_view text);

// File names are bytes. Invalid UTF-8 is represented as U+DC80 to U+DCFF, and converted back unchanged.
XStr PathFromOS(std::string_view bytes);
std::string PathToOS(std::wstring_view path);

// Standard base64 with padding and no line breaks.
std::string Base64Encode(const void *bytes, size_t count);
bool Base64Decode(std::string_view text, std::string &out);
