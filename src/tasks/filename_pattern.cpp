#include "tasks/filename_pattern.h"

#include "core/files/paths.h"
#include "core/text/letter_case.h"
#include "tags/dates.h"

#include <algorithm>
#include <cwctype>
#include <set>
#include <vector>

namespace
{

struct PatternPiece {
    XStr Text;
    bool IsField;
};

// "[[" and "]]" stand for one bracket. A bracket that is not closed ends the pattern.
std::vector<PatternPiece> SplitPattern(std::wstring_view pattern)
{
    std::vector<PatternPiece> pieces;
    XStr literal;
    const auto endLiteral = [&] {
        literal.Replace(L"]]", L"]");
        if (!literal.IsEmpty())
            pieces.push_back({std::move(literal), false});
        literal.Clear();
    };
    for (size_t position = 0; position < pattern.size(); ++position) {
        const size_t end = pattern.find(L']', position);
        if (pattern[position] != L'[') {
            literal += pattern[position];
        } else if (pattern.substr(position + 1).starts_with(L'[')) {
            literal += pattern[++position];
        } else if (end == pattern.npos) {
            break;
        } else {
            endLiteral();
            pieces.push_back({pattern.substr(position + 1, end - position - 1), true});
            position = end;
        }
    }
    endLiteral();
    return pieces;
}

// These are parts of a field that holds a number and a total.
constexpr struct {
    const wchar_t *Placeholder, *Field;
    bool IsTotal;
} NumberParts[] = {{L"track", L"track", false},      {L"track_unpad", L"track", false},
                   {L"track_total", L"track", true}, {L"track_total_unpad", L"track", true},
                   {L"disc", L"disc", false},        {L"disc_total", L"disc", true}};

// Takes the number or the total from the old text if the new text lacks it.
XStr MergeNumberAndTotal(const XStr &text, const XStr &old)
{
    XStr number, total, oldNumber, oldTotal;
    SplitNumberAndTotal(text, number, total);
    SplitNumberAndTotal(old, oldNumber, oldTotal);
    if (number.IsEmpty())
        number = oldNumber;
    if (total.IsEmpty())
        total = oldTotal;
    return total.IsEmpty() ? number : number + L"/" + total;
}

constexpr wchar_t Digits[] = L"0123456789";

constexpr bool IsLatinLetter(wchar_t c)
{
    return (c >= L'A' && c <= L'Z') || (c >= L'a' && c <= L'z');
}

// The sides of records have "A1".
bool IsSideNumber(const XStr &text)
{
    return text.Length() >= 2 && IsLatinLetter(text[0]) &&
           text.Text().find_first_not_of(Digits, 1) == std::wstring::npos;
}

void SetParsedTagValue(NTag &tags, XStr name, XStr value)
{
    value.Trim();
    const auto part = std::ranges::find_if(
        NumberParts, [&name](const auto &entry) { return name.Equals(entry.Placeholder, true); });
    const bool isNumberPart = part != std::end(NumberParts);
    const bool isTotal = isNumberPart && part->IsTotal;
    if (isNumberPart)
        name = part->Field;
    const bool isTrack = name.Equals(L"track", true) && !IsSideNumber(value);
    if (isTotal || isTrack || name.Equals(L"year", true)) {
        const int64_t number = (isNumberPart ? value : YearWithoutDate(value)).ToInt64();
        const bool isHiddenTrack =
            isTrack && !isTotal && value.StartsWith(L"0");   // the audio before track 1
        value = number || isHiddenTrack ? XStr::FromInt64(number) : XStr();
    }
    if (value.IsEmpty())
        return;
    if (isNumberPart)
        value = MergeNumberAndTotal(isTotal ? L"/" + value : value, tags.GetValue(name));
    tags.RemoveByName(name);
    tags.Add(name, value);
}

// Returns the position of a literal text of the pattern. If it is not found, it is trimmed and searched
// again.
size_t FindLiteral(std::wstring_view text, XStr &literal, size_t from, bool isAtStart, bool isAtEnd)
{
    const auto find = [&]() -> size_t {
        if (literal.IsEmpty() || literal.Text().size() > text.size())
            return text.npos;
        const size_t end = text.size() - literal.Text().size();
        if (isAtStart)
            return text.starts_with(literal) && (!isAtEnd || end == 0) ? 0 : text.npos;
        if (isAtEnd)
            return text.ends_with(literal) && end > 0 ? end : text.npos;
        return text.find(literal, std::max<size_t>(from, 1));   // the field before it must not be empty
    };
    size_t position = find();
    if (position == text.npos) {
        literal.Trim();
        position = find();
    }
    return position;
}

// A literal text without its blanks may be part of a name or date: "Ave-Maria", "2024-05-12". In "07a-Song",
// it ends a number.
bool IsHyphenWithinWord(std::wstring_view text, size_t position, std::wstring_view literal)
{
    const XStr before = StripCombiningMarks(text.substr(0, position));
    if (literal != L"-" || before.IsEmpty() || position + 1 == text.size())
        return false;
    const bool isAfterNumber = before.Length() > 1 && std::iswdigit(before.Text().end()[-2]);
    if (IsLetter(before.Text().back()) && IsLetter(text[position + 1]))
        return !isAfterNumber;
    constexpr std::wstring_view ofDates = L"0123456789-";
    const size_t start = text.find_last_not_of(ofDates, position) + 1;
    const std::wstring_view date = text.substr(start, text.find_first_not_of(ofDates, start) - start);
    return MatchesPattern(date, L"####-##-##") || MatchesPattern(date, L"##-##-####");
}

bool IsBlank(std::wstring_view text)
{
    return text.find_first_not_of(L' ') == text.npos;
}

bool IsNumberField(const XStr &name)
{
    return name.Equals(L"year", true) || std::ranges::any_of(NumberParts, [&](const auto &part) {
               return name.Equals(part.Placeholder, true) && !name.Equals(L"disc", true);   // "CD 1"
           });
}

// Only the number is stored, so the text may contain nothing else that matters: "02.", "07a" and "2 of 12"
// are fine. A year is recognised anyway, as in "1999-05-12", "12.05.1999" and "1999 live".
bool IsNumber(const XStr &field, XStr text, bool ignoresTitle)
{
    constexpr wchar_t separators[] = L" .,:)-_";
    text.Trim();
    std::wstring_view rest = text;
    const auto skipDigits = [&rest] {
        const size_t count = std::min(rest.find_first_not_of(Digits), rest.size());
        rest.remove_prefix(count);
        return count;
    };
    const size_t digits = skipDigits();
    if (field.Equals(L"year", true))
        return digits > 0 && (rest.empty() || (digits == 4 && !IsLetter(rest[0])) ||
                              (text.Text().find_first_not_of(L"0123456789.-") == std::wstring::npos &&
                               YearWithoutDate(text) != text));
    if (digits == 0)
        return IsSideNumber(text);
    // In "1-05 - Song", the first number is that of the disc.
    if (ignoresTitle &&
        (rest.starts_with(L' ') || (rest.find_first_of(separators) == 0 && rest.find_first_of(Digits) != 1)))
        return true;
    if (rest.starts_with(L" of ")) {
        rest.remove_prefix(4);
        return skipDigits() > 0 && rest.empty();
    }
    return rest.find_first_not_of(separators) == rest.npos || (rest.size() == 1 && IsLatinLetter(rest[0]));
}

// Divides a name among the fields of a pattern: each gets the text up to the next literal text.
class NameMatcher
{
public:
    // If the title is ignored, it may follow a number at the end of the pattern: "01 - Song" is "[track]".
    NameMatcher(const std::vector<PatternPiece> &pieces, bool ignoresTitle)
        : pieces_(pieces), ignoresTitle_(ignoresTitle)
    {
    }

    // Returns false if the name does not match. A literal text that would leave words to the field of a
    // number is searched for further on: "Blue Moon 03" is "[title] [track]".
    bool Match(std::wstring_view name) { return MatchFrom(0, {}, name); }
    void AddTo(NTag &tags) const
    {
        for (auto found = found_.rbegin(); found != found_.rend(); ++found)
            SetParsedTagValue(tags, found->first, found->second);
    }

private:
    bool MatchFrom(size_t piece, XStr field, std::wstring_view rest)
    {
        for (; piece < pieces_.size() && pieces_[piece].IsField; ++piece)
            field = pieces_[piece].Text;
        if (piece == pieces_.size())
            return Fits(field, rest, ignoresTitle_) && Take(field, rest);
        if (!failed_.emplace(piece, rest.size()).second)
            return false;
        XStr literal = pieces_[piece].Text;
        const bool isAtStart = field.IsEmpty(), isAtEnd = piece + 1 == pieces_.size();
        size_t position = 0;
        do {
            position = FindLiteral(rest, literal, position, isAtStart, isAtEnd);
            if (position == rest.npos)
                return false;
            const std::wstring_view text = rest.substr(0, position);
            const bool isSeparator =
                literal == pieces_[piece].Text || !IsHyphenWithinWord(rest, position, literal);
            if (isSeparator && Fits(field, text) &&
                MatchFrom(piece + 1, {}, rest.substr(position + literal.Text().size())))
                return Take(field, text);
            ++position;
        } while (!isAtStart && !isAtEnd);
        return false;
    }
    static bool Fits(const XStr &field, std::wstring_view text, bool ignoresTitle = false)
    {
        return field.IsEmpty()
                   ? IsBlank(text)
                   : !IsBlank(text) && (!IsNumberField(field) || IsNumber(field, text, ignoresTitle));
    }
    bool Take(const XStr &field, std::wstring_view text)
    {
        if (!field.IsEmpty())
            found_.emplace_back(field, text);
        return true;
    }

    const std::vector<PatternPiece> &pieces_;
    const bool ignoresTitle_;
    std::vector<std::pair<XStr, XStr>> found_;     // the fields, from the last to the first
    std::set<std::pair<size_t, size_t>> failed_;   // the piece, and the length of the remaining name
};

// Returns whether words after the last number can only be a title that the pattern doesn't read. If a blank
// divides fields, it isn't clear which number of a name is meant: "Hits 85 04 Song".
bool MayIgnoreTitle(const std::vector<PatternPiece> &pieces)
{
    return std::ranges::none_of(pieces, [](const PatternPiece &piece) {
        return piece.IsField ? piece.Text.Equals(L"title", true) : IsBlank(piece.Text);
    });
}

bool MatchName(std::wstring_view name, const std::vector<PatternPiece> &pieces, NTag &tags)
{
    for (const bool ignoresTitle : {false, MayIgnoreTitle(pieces)}) {
        NameMatcher matcher(pieces, ignoresTitle);
        if (matcher.Match(name)) {
            matcher.AddTo(tags);
            return true;
        }
    }
    return false;
}

}   // namespace

void GetTagFieldPlaceholders(XStrList &names, XStrList &placeholders)
{
    constexpr const wchar_t *fields[][2] = {
        {L"Artist", L"[artist]"},
        {L"Album Artist", L"[album artist]"},
        {L"Album Title", L"[album]"},
        {L"Composer", L"[composer]"},
        {L"Conductor", L"[conductor]"},
        {L"Disc number", L"[disc]"},
        {L"Disc total", L"[disc_total]"},
        {L"Band", L"[band]"},
        {L"Compilation", L"[compilation]"},
        {L"Genre", L"[genre]"},
        {L"ISRC", L"[isrc]"},
        {L"Label", L"[label]"},
        {L"Mood", L"[mood]"},
        {L"Style", L"[style]"},
        {L"Tempo", L"[tempo]"},
        {L"Title", L"[title]"},
        {L"Track number", L"[track]"},
        {L"Track number (unpadded)", L"[track_unpad]"},
        {L"Total track count", L"[track_total]"},
        {L"Total track count (unpadded)", L"[track_total_unpad]"},
        {L"Year", L"[year]"},
        {L"UPC", L"[upc]"},
        {L"Orchestra", L"[orchestra]"},
        {L"Soloists", L"[soloists]"},
        {L"Instrument", L"[instrument]"},
        {L"Period", L"[period]"},
        {L"Chorus", L"[chorus]"},
        {L"Catalog #", L"[catalog #]"},
        {L"Work", L"[work]"},
        {L"Movement Name", L"[movement name]"},
        {L"Movement Count", L"[movement count]"},
        {L"Movement Number", L"[movement number]"},
        {L"Title Sort", L"[title sort]"},
        {L"Artist Sort", L"[artist sort]"},
        {L"Album Artist Sort", L"[album artist sort]"},
        {L"Album Sort", L"[album sort]"},
        {L"Soloists Sort", L"[soloistssort]"},
        {L"Composer Sort", L"[composersort]"},
        {L"Conductor Sort", L"[conductorsort]"},
        {L"User defined tag", L"[your_tag_name]"},
    };
    for (const auto &[name, placeholder] : fields) {
        names.Add(name);
        placeholders.Add(placeholder);
    }
}

XStr FilenamePattern(const XListElementValue &options)
{
    return options.Value(L"naming", L"[artist] - [title]");
}

// The folders are read first, so that a field in the file's name replaces the same field of a folder: tracks
// of a compilation have their own artists.
std::optional<NTag> ReadTagsFromPath(const XStr &path, const XStr &pattern)
{
    const XStrList levels(pattern, L"/");
    XStrList names = {GetFileTitle(path).c_str()};
    for (XStr folder = GetParentFolder(path); names.Count() < levels.Count();
         folder = GetParentFolder(RemoveTrailingSlashes(folder)))
        names.InsertAt(0, GetFileName(RemoveTrailingSlashes(folder)));
    NTag tags;
    for (size_t level = 0; level < levels.Count(); ++level)
        // An empty level of the pattern matches any name.
        if (!levels[level].IsEmpty() && !MatchName(names[level], SplitPattern(levels[level]), tags))
            return std::nullopt;
    if (tags.Tags.empty())
        return std::nullopt;
    return tags;
}

void KeepFullerValues(NTag &tags, const NTag &old)
{
    for (STInternalTag &element : tags.Tags) {
        const XStr before = old.GetValue(element.Name);
        if (element.Name.Equals(L"track", true) || element.Name.Equals(L"disc", true))
            element.Value = MergeNumberAndTotal(element.Value, before);
        else if (element.Name.Equals(L"year", true) && YearWithoutDate(before) == element.Value)
            element.Value = before;
    }
}
