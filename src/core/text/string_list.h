#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <vector>

// A list of texts. Each XStr keeps its UserData.
class XStrList
{
public:
    XStrList() = default;
    XStrList(std::initializer_list<const wchar_t *> texts);
    XStrList(std::wstring_view text, std::wstring_view separator) { Split(text, separator); }

    size_t Count() const { return items_.size(); }
    bool IsEmpty() const { return items_.empty(); }
    XStr &operator[](size_t index) { return items_[index]; }
    const XStr &operator[](size_t index) const { return items_[index]; }
    auto begin() { return items_.begin(); }
    auto end() { return items_.end(); }
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }
    bool operator==(const XStrList &other) const { return items_ == other.items_; }

    void Add(XStr text);
    void Add(XStr text, uint64_t userData);
    void InsertAt(int64_t index, XStr text);   // -1 and indices after the end append
    void Append(const XStrList &other, bool allowDuplicates = true, bool noCase = false);
    bool Find(std::wstring_view text, bool noCase = false, size_t *index = nullptr) const;
    void RemoveAt(size_t index);
    size_t RemoveAll(std::wstring_view text, bool noCase = false);
    void Clear() { items_.clear(); }
    void Sort(bool noCase = false);

    XStr Join(std::wstring_view separator) const;
    void Split(std::wstring_view text, std::wstring_view separator);

    // Appends the arguments of a command line. Blanks separate arguments except within double quotes. A
    // backslash escapes the next character, but is kept before one that needs no quotes.
    void ParseCommandLine(std::wstring_view text);
    XStr ToCommandLine() const;

    // A block of zero-terminated texts, with an empty one at its end. Ansi texts are Windows-1252.
    enum class Unit { Wide, Ansi };
    XMem ToMultiString(Unit unit) const;
    void FromMultiString(const void *data, size_t byteLength, Unit unit, wchar_t separator = 0,
                         bool skipEmpty = false);

private:
    std::vector<XStr> items_;
};

// Splits a text at line feeds, and removes carriage returns before them. text_lines.h splits text files.
void SplitTextLines(std::wstring_view text, XStrList &lines);
