/*
 * Searches, compares, cuts and edits texts by 1-based positions. The helpers in the unnamed
 * namespace work on 0-based views; the searching members check the position first, then subtract 1
 * for the standard string and add 1 to what it finds, so that 0 is free to mean "nothing found".
 * Equality without case goes letter by letter through SameLetter, while Compare needs an order and
 * folds both sides itself. Editing members ignore positions outside the text instead of failing.
 */
#include "core/text/text.h"

#include "core/text/letter_case.h"

#include <algorithm>
#include <utility>

namespace
{

// Most texts that are compared are names in ASCII, for which this is faster than FoldCase.
bool SameLetter(wchar_t a, wchar_t b)
{
    if (a == b)
        return true;
    if (static_cast<uint32_t>(a | b) >= 0x80)
        return FoldCase(a) == FoldCase(b);
    // The two cases of an ASCII letter differ only in bit 0x20, but so do pairs such as "[" (0x5B)
    // and "{" (0x7B). The range check rejects these.
    const auto lower = static_cast<uint32_t>(a | 0x20);
    return (a ^ b) == 0x20 && lower >= L'a' && lower <= L'z';
}

bool SameLetters(std::wstring_view a, std::wstring_view b)
{
    return std::ranges::equal(a, b, SameLetter);
}

// Returns the 0-based position of the first match, or npos.
size_t Search(std::wstring_view text, std::wstring_view needle, size_t from, bool noCase)
{
    if (!noCase)
        return text.find(needle, from);
    const std::wstring_view rest = text.substr(from);
    const auto found = std::search(rest.begin(), rest.end(), needle.begin(), needle.end(), SameLetter);
    const size_t place = from + static_cast<size_t>(found - rest.begin());
    // std::search returns the end if it finds nothing. Then place is text.size(), and adding the
    // size of a needle that isn't empty exceeds it. An empty needle matches at from.
    return place + needle.size() <= text.size() ? place : std::wstring_view::npos;
}

}   // namespace

// Resets the source to an empty text with UserData 0, whereas a defaulted move would leave the
// number behind in it.
XStr::XStr(XStr &&other) noexcept
    : UserData(std::exchange(other.UserData, 0)), text_(std::exchange(other.text_, {}))
{
}

XStr &XStr::operator=(XStr &&other) noexcept
{
    if (this != &other) {
        UserData = std::exchange(other.UserData, 0);
        text_ = std::exchange(other.text_, {});
    }
    return *this;
}

int XStr::Compare(std::wstring_view a, std::wstring_view b, int64_t count, bool noCase)
{
    if (count == -1)
        count = static_cast<int64_t>(b.size());
    // With count -1, "abcdef" against "abc" gives count 3, and the cut texts are equal. An empty b
    // gives 0, which sets no limit, so any other text then compares as greater.
    if (count > 0) {
        a = a.substr(0, static_cast<size_t>(count));
        b = b.substr(0, static_cast<size_t>(count));
    }
    const size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; ++i) {
        const wchar_t left = noCase ? FoldCase(a[i]) : a[i];
        const wchar_t right = noCase ? FoldCase(b[i]) : b[i];
        if (left != right)
            return left < right ? -1 : 1;
    }
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool XStr::Equals(std::wstring_view other, bool noCase) const
{
    return noCase ? SameLetters(text_, other) : text_ == other;
}

bool XStr::StartsWith(std::wstring_view prefix, bool noCase) const
{
    // substr stops at the end of a shorter text, and SameLetters then fails because the lengths
    // differ.
    return noCase ? SameLetters(std::wstring_view(text_).substr(0, prefix.size()), prefix)
                  : text_.starts_with(prefix);
}

bool XStr::EndsWith(std::wstring_view suffix, bool noCase) const
{
    if (suffix.size() > text_.size())
        return false;
    const std::wstring_view end = std::wstring_view(text_).substr(text_.size() - suffix.size());
    return noCase ? SameLetters(end, suffix) : end == suffix;
}

int64_t XStr::Find(std::wstring_view needle, int64_t start, bool noCase) const
{
    // An empty text has no valid start, so even an empty needle returns 0 there.
    if (start < 1 || start > Length())
        return 0;
    const size_t place = Search(text_, needle, static_cast<size_t>(start - 1), noCase);
    return place == std::wstring::npos ? 0 : static_cast<int64_t>(place) + 1;
}

int64_t XStr::FindChar(wchar_t c, int64_t start) const
{
    return Find({&c, 1}, start);
}

int64_t XStr::ReverseFindChar(wchar_t c, int64_t start) const
{
    if (start == End)
        start = Length();
    if (start < 1 || start > Length())
        return 0;
    const size_t place = text_.rfind(c, static_cast<size_t>(start - 1));
    return place == std::wstring::npos ? 0 : static_cast<int64_t>(place) + 1;
}

XStr XStr::SubStr(int64_t from, int64_t to) const
{
    if (from < 1 || from > Length() || to < from)
        return {};
    // "abcd" from 2 to 3 gives substr(1, 2), which is "bc". If to lies after the end, the result
    // stops at the end.
    return text_.substr(static_cast<size_t>(from - 1), static_cast<size_t>(to - from + 1));
}

XStr XStr::Left(int64_t count) const
{
    return SubStr(1, count);
}

XStr XStr::Right(int64_t count) const
{
    return count < 1 ? XStr() : SubStr(std::max<int64_t>(Length() - count, 0) + 1, Length());
}

XStr XStr::Mid(int64_t position) const
{
    return SubStr(position, Length());
}

void XStr::SplitAt(std::wstring_view separator, XStr &left, XStr &right, int64_t start, bool noCase) const
{
    // "key=value" split at "=" has place 4, so Left(3) is "key" and Mid(5) is "value". Without a
    // match the whole text goes left. Both results are complete before the assignments, since left
    // or right may be this object.
    const int64_t place = Find(separator, start, noCase);
    XStr before = place ? Left(place - 1) : XStr(text_);
    XStr after = place ? Mid(place + static_cast<int64_t>(separator.size())) : XStr();
    left = std::move(before);
    right = std::move(after);
}

XStr &XStr::Append(std::wstring_view text)
{
    text_.append(text);
    return *this;
}

XStr &XStr::operator+=(wchar_t c)
{
    text_.push_back(c);
    return *this;
}

void XStr::EnsureEndsWith(wchar_t c)
{
    if (!text_.ends_with(c))
        text_.push_back(c);
}

void XStr::TrimRightChar(wchar_t c)
{
    // If the text has no other character, npos + 1 wraps to 0 and everything is erased.
    text_.erase(text_.find_last_not_of(c) + 1);
}

void XStr::InsertChar(wchar_t c, int64_t position)
{
    Insert({&c, 1}, position == End ? Length() + 1 : position);
}

void XStr::Insert(std::wstring_view text, int64_t position)
{
    if (position >= 1 && position <= Length() + 1)
        text_.insert(static_cast<size_t>(position - 1), text);
}

wchar_t XStr::DeleteChar(int64_t position)
{
    if (position == End)
        position = Length();
    if (position < 1 || position > Length())
        return 0;
    const wchar_t c = text_[static_cast<size_t>(position - 1)];
    text_.erase(static_cast<size_t>(position - 1), 1);
    return c;
}

void XStr::DeleteRange(int64_t from, int64_t to)
{
    if (from >= 1 && from <= Length() && to >= from)
        text_.erase(static_cast<size_t>(from - 1), static_cast<size_t>(to - from + 1));
}

void XStr::Delete(int64_t position, int64_t count)
{
    // Limiting count to the length keeps the sum from overflowing. In "abcde", position 4 and
    // count 100 give the range 4 to 8, and erase stops at the end.
    if (count > 0 && position <= Length())
        DeleteRange(position, position + std::min(count, Length()) - 1);
}

void XStr::RemoveRight(int64_t count)
{
    if (count > 0)
        text_.resize(static_cast<size_t>(std::max<int64_t>(Length() - count, 0)));
}

void XStr::Resize(int64_t length, wchar_t fill, bool allowGrow)
{
    if (length >= 0 && (length < Length() || allowGrow))
        text_.resize(static_cast<size_t>(length), fill);
}

void XStr::TrimLeft()
{
    text_.erase(0, text_.find_first_not_of(L' '));
}

void XStr::TrimRight()
{
    TrimRightChar(L' ');
}

void XStr::Trim()
{
    TrimRight();
    TrimLeft();
}

void XStr::Replace(std::wstring_view from, std::wstring_view to, bool noCase)
{
    // An empty needle would match at the same place again and again, and the loop below would
    // never end.
    if (from.empty())
        return;
    size_t place = Search(text_, from, 0, noCase);
    if (place == std::wstring::npos)
        return;
    std::wstring result;
    result.reserve(text_.size() + to.size());
    size_t copied = 0;
    // The search goes on in the old text after each match, so replacements aren't searched: "aa"
    // to "a" turns "aaaa" into "aa". text_ stays unchanged until the end, so from and to may be
    // views of it.
    for (; place != std::wstring::npos; place = Search(text_, from, copied, noCase)) {
        result.append(text_, copied, place - copied).append(to);
        copied = place + from.size();
    }
    text_ = result.append(text_, copied);
}

bool XStr::ReplacePrefix(std::wstring_view prefix, std::wstring_view replacement)
{
    if (!text_.starts_with(prefix))
        return false;
    text_.replace(0, prefix.size(), replacement);
    return true;
}

XStr XStr::Upper() const
{
    XStr result(text_);
    for (wchar_t &c : result.text_)
        if (c >= L'a' && c <= L'z')
            c -= L'a' - L'A';
    return result;
}

XStr XStr::Lower() const
{
    XStr result(text_);
    for (wchar_t &c : result.text_)
        if (c >= L'A' && c <= L'Z')
            c += L'a' - L'A';
    return result;
}

XStr operator+(const XStr &a, std::wstring_view b)
{
    std::wstring text;
    text.reserve(a.Text().size() + b.size());
    return text.append(a.Text()).append(b);
}

XStr operator+(const wchar_t *a, const XStr &b)
{
    // The constructor turns a null pointer into an empty text.
    return XStr(a) + std::wstring_view(b);
}

bool WStrEqual(std::wstring_view a, std::wstring_view b)
{
    return a == b;
}

bool WStrEqualNoCase(std::wstring_view a, std::wstring_view b)
{
    return SameLetters(a, b);
}
