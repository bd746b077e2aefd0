#include "tasks/filename_pattern.h"

#include "core/files/paths.h"

#include <ranges>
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
    for (size_t place = 0; place < pattern.size(); ++place) {
        const size_t end = pattern.find(L']', place);
        if (pattern[place] != L'[') {
            literal += pattern[place];
        } else if (pattern.substr(place + 1).starts_with(L'[')) {
            literal += pattern[++place];
        } else if (end == pattern.npos) {
            break;
        } else {
            endLiteral();
            pieces.push_back({pattern.substr(place + 1, end - place - 1), true});
            place = end;
        }
    }
    endLiteral();
    return pieces;
}

void SetParsedTagValue(NTag &tags, const XStr &name, XStr value)
{
    value.Trim();
    if (name.Equals(L"track", true) || name.Equals(L"year", true)) {
        const int64_t number = value.ToInt64();
        value = number ? XStr::FromInt64(number) : XStr();
    }
    if (value.IsEmpty())
        return;
    tags.RemoveByName(name);
    tags.Add(name, value);
}

// Where a text between two fields stands, first as it is, then without the blanks around it.
template <class Search>
int64_t FindLiteral(XStr &literal, Search search)
{
    int64_t place = search(literal);
    if (!place) {
        literal.Trim();
        place = literal.IsEmpty() ? 0 : search(literal);
    }
    return place;
}

// A field takes what stands before the next text that is found.
void MatchFromStart(XStr text, std::vector<PatternPiece> pieces, NTag &tags)
{
    XStr field;
    for (PatternPiece &piece : pieces) {
        if (piece.IsField) {
            field = piece.Text;
            continue;
        }
        const int64_t place =
            FindLiteral(piece.Text, [&](const XStr &literal) { return text.Find(literal); });
        if (!place)
            continue;
        if (!field.IsEmpty())
            SetParsedTagValue(tags, field, text.Left(place - 1));
        field.Clear();
        text = text.Mid(place + piece.Text.Length());
    }
    if (!field.IsEmpty())
        SetParsedTagValue(tags, field, text);
}

// The same from the other end: folders count from the file upwards.
void MatchFromEnd(XStr text, std::vector<PatternPiece> pieces, NTag &tags)
{
    XStr field;
    for (PatternPiece &piece : pieces | std::views::reverse) {
        if (piece.IsField) {
            field = piece.Text;
            continue;
        }
        const int64_t place = FindLiteral(piece.Text, [&](const XStr &literal) {
            return static_cast<int64_t>(text.Text().rfind(literal) + 1);
        });
        if (!place)
            continue;
        if (!field.IsEmpty())
            SetParsedTagValue(tags, field, text.Mid(place + piece.Text.Length()));
        field.Clear();
        text = text.Left(place - 1);
    }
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

NTag ReadTagsFromPath(const XStr &path, const XStr &pattern)
{
    const XStr whole = pattern.StartsWith(L"/") ? pattern : L"/" + pattern;
    const int64_t lastSlash = whole.ReverseFindChar(L'/');
    NTag tags;
    if (lastSlash > 1)
        MatchFromEnd(GetParentFolder(path), SplitPattern(whole.Left(lastSlash)), tags);
    MatchFromStart(GetFileTitle(path), SplitPattern(whole.Mid(lastSlash)), tags);
    return tags;
}
