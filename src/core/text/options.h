#pragma once

#include "core/text/string_list.h"

// An option string: -name="value" elements separated by blanks, in their original order. Names ignore case,
// and the first element with a name counts. Any value is escaped such that Parse returns it unchanged.
class XListElementValue
{
public:
    struct Element {
        XStr Name;
        XStr Value;
    };

    XListElementValue() = default;
    explicit XListElementValue(std::wstring_view text, int64_t start = 1) { Parse(text, start); }

    void Parse(std::wstring_view text, int64_t start = 1);
    void ParseArgs(int count, const char *const *arguments, int first);   // each argument is one token
    void ParseTokens(const XStrList &tokens);
    XStr ToCommandLine() const;
    // The format for other programs with a command line: -name value, quoted only if there are blanks.
    XStr ToCommandLineAlternate() const;

    size_t Count() const { return elements_.size(); }
    const Element &operator[](size_t index) const { return elements_[index]; }
    auto begin() const { return elements_.begin(); }
    auto end() const { return elements_.end(); }

    void Add(XStr name, XStr value = {}) { elements_.push_back({std::move(name), std::move(value)}); }
    void AddInt(XStr name, int64_t value) { Add(std::move(name), XStr::FromInt64(value)); }
    void AddDouble(XStr name, double value, int precision);
    void AddMS(XStr name, int64_t milliseconds);   // written in seconds
    void AddBinary(XStr name, const XMem &bytes);
    void Append(const XListElementValue &other);
    void RemoveAt(size_t index) { elements_.erase(elements_.begin() + static_cast<std::ptrdiff_t>(index)); }
    bool Remove(std::wstring_view name);   // only the first element with that name
    void Clear() { elements_.clear(); }

    int64_t IndexOf(std::wstring_view name, bool noCase = true) const;
    bool Contains(std::wstring_view name) const { return IndexOf(name) >= 0; }
    bool GetValue(std::wstring_view name, XStr &value) const;
    XStr Value(std::wstring_view name, std::wstring_view otherwise = L"") const;
    int32_t IntValue(std::wstring_view name, int32_t otherwise = 0) const;
    double DoubleValue(std::wstring_view name, double otherwise = 0) const;
    int64_t MSValue(std::wstring_view name) const;
    bool BinaryValue(std::wstring_view name, XMem &bytes) const;

    // The element "cli_cmd" holds a complete command, in which {qt} stands for double quotes.
    void AddCLIVal(std::wstring_view command);
    bool GetCLIVal(XStr &command) const;

    bool IsSubsetOf(const XListElementValue &other) const;
    // Returns the index of the longest candidate whose elements are all in this list, or -1.
    int64_t BestMatch(const XStrList &candidates) const;

private:
    std::vector<Element> elements_;
};

// Replace double quotes with {qt} or another mark, for texts within option strings, and restore them.
XStr HideQuotes(XStr text, std::wstring_view mark = L"{qt}");
XStr ShowQuotes(XStr text, std::wstring_view mark = L"{qt}");
