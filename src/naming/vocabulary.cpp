#include "naming/vocabulary.h"

#include "core/text/letter_case.h"
#include "tags/common_names.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <utility>
#include <vector>

namespace
{

constexpr NamingVariable Variables[] = {
    {L"[origdrive]", L"Source Drive:\\", false},
    {L"[origpath]", L"[Source Path]", false},
    {L"[subpath]", L"[Sub Path]", false},
    {L"[origfilename]", L"[Source Filename]", false},
    {L"[extension]", L"[Encoder Extension]", false},
    {L"[origext]", L"[Source Extension]", false},
    {L"[unique]", L"[Unique]", false},
    {L"[discunique]", L"[Disc Unique]", false},

    {L"[artist]", L"[Artist]", true},
    {L"[album]", L"[Album]", true},
    {L"[album artist]", L"[Album Artist]", true},
    {L"[composer]", L"[Composer]", true},
    {L"[conductor]", L"[Conductor]", true},
    {L"[title]", L"[Title]", true},
    {L"[genre]", L"[Genre]", true},
    {L"[year]", L"[Year]", true},
    {L"[track]", L"[TrackNum]", true},
    {L"[track_unpad]", L"[TrackNum Unpaddded]", true},
    {L"[track_total]", L"[Track Total]", true},
    {L"[track_total_unpad]", L"[Track Total Unpaddded]", true},
    {L"[disc]", L"[Disc]", true},
    {L"[disc_total]", L"[Disc Total]", true},
    {L"[band]", L"[Band]", true},
    {L"[rating]", L"[Rating]", true},
    {L"[tempo]", L"[Tempo]", true},
    {L"[label]", L"[Label]", true},
    {L"[isrc]", L"[ISRC]", true},
    {L"[upc]", L"[UPC]", true},
    {L"[compilation]", L"[Compilation]", true},
    {L"[mood]", L"[Mood]", true},
    {L"[style]", L"[Style]", true},
    {L"[copyright]", L"[Copyright]", true},
    {L"[subtitle]", L"[Subtitle]", true},
    {L"[orchestra]", L"[Orchestra]", true},
    {L"[soloists]", L"[Soloists]", true},
    {L"[instrument]", L"[Instrument]", true},
    {L"[period]", L"[Period]", true},
    {L"[chorus]", L"[Chorus]", true},
    {L"[catalog #]", L"[Catalog #]", true},
    {L"[work]", L"[Work]", true},
    {L"[movement name]", L"[Movement Name]", true},
    {L"[movement count]", L"[Movement Count]", true},
    {L"[movement number]", L"[Movement Number]", true},
    {L"[title sort]", L"[Title Sort]", true},
    {L"[artist sort]", L"[Artist Sort]", true},
    {L"[album artist sort]", L"[Album Artist Sort]", true},
    {L"[album sort]", L"[Album Sort]", true},
    {L"[soloistssort]", L"[Soloists Sort]", true},
    {L"[composersort]", L"[Composer Sort]", true},
    {L"[conductorsort]", L"[Conductor Sort]", true},

    {L"[length]", L"[Length MS]", true},
    {L"[length_seconds]", L"[Length Seconds]", true},
    {L"[length_mmss]", L"[Length mm:ss]", true},
    {L"[length_hhmmss]", L"[Length hh:mm:ss]", true},
    {L"[encoder]", L"[Encoder]", true},
    {L"[encoder+]", L"[Encoder Extra]", true},
    {L"[cddb_id]", L"[CDDB ID]", true},
    {L"[protected]", L"[Protected]", true},
    {L"[id_tag]", L"[ID Tag]", true},
    {L"[audio_quality]", L"[Audio Quality]", true},
    {L"[gapless]", L"[Gapless]", true},
    {L"[frequency]", L"[Frequency]", true},
    {L"[channels]", L"[Channels]", true},
    {L"[channels_subone]", L"[Channels -1]", true},
    {L"[bits_per_sample]", L"[Bits Per Sample]", true},
    {L"[bytes_per_sample]", L"[Bytes Per Sample]", true},
    {L"[bitrate]", L"[Bitrate]", true},
    {L"[k_bitrate]", L"[Kbps]", true},

    {L"[date]", L"[Date]", false},
    {L"[time]", L"[Now Time]", false},
    {L"[day_of_week]", L"[Now Day of Week]", false},
    {L"[now_year]", L"[Now Year]", false},
    {L"[batchname]", L"", false},
    {L"[batchid]", L"", false},
};

struct Function {
    std::wstring_view Text;
    bool NeedsTags = false;
};
constexpr Function Functions[] = {
    {L"[]"},
    {L"[TAG]", true},
    {L"[TAGS]", true},
    {L"[MULTITAG]", true},
    {L"[IFVALUE]", true},
    {L"[IFEQUALS]", true},
    {L"[IF!EQUALS]", true},
    {L"[IFCOMP]", true},
    {L"[IF!COMP]", true},
    {L"[IFMULTI]", true},
    {L"[IF!MULTI]", true},
    {L"[IF]"},
    {L"[UPPER]"},
    {L"[LOWER]"},
    {L"[RIGHT]"},
    {L"[GRAB]"},
    {L"[DEL]"},
    {L"[TRIM]"},
    {L"[SETLEN]"},
    {L"[TRIMFIRSTFOLDER]"},
    {L"[TRIMLASTFOLDER]"},
    {L"[MAXLENGTH]"},
    {L"[FRONTFOLDER]"},
    {L"[BACKFOLDER]"},
    {L"[REPLACE]"},
    {L"[WORD]"},
    {L"[GROUP]"},
    {L"[SPLIT]"},
    {L"[SOURCE_DATE]"},
};

// Returns the table entry whose text is at this position of the pattern, ignoring case.
template <class Form, size_t Count>
const Form *Find(const Form (&forms)[Count], std::wstring_view pattern, size_t place)
{
    const size_t end = pattern.find(L']', place);
    if (end == pattern.npos)
        return nullptr;
    const std::wstring_view text = pattern.substr(place, end + 1 - place);
    const Form *const found =
        std::ranges::find_if(forms, [&](const Form &form) { return WStrEqualNoCase(form.Text, text); });
    return found == std::end(forms) ? nullptr : found;
}

// Returns how many characters must be inserted, deleted, replaced or swapped with the next one to turn one
// text into the other.
size_t CountTypingErrors(std::wstring_view typed, std::wstring_view meant)
{
    const auto isSame = [&](size_t i, size_t j) { return FoldCase(typed[i]) == FoldCase(meant[j]); };
    std::vector<size_t> errors(meant.size() + 1);   // for the typed text so far, and each start of the other
    std::vector<size_t> before, twoBefore;          // for one and two typed characters less
    std::iota(errors.begin(), errors.end(), 0);
    for (size_t i = 0; i < typed.size(); ++i) {
        twoBefore = std::exchange(before, errors);
        errors[0] = i + 1;
        for (size_t j = 0; j < meant.size(); ++j) {
            errors[j + 1] = std::min({before[j] + (isSame(i, j) ? 0 : 1), errors[j] + 1, before[j + 1] + 1});
            if (i > 0 && j > 0 && isSame(i, j - 1) && isSame(i - 1, j))
                errors[j + 1] = std::min(errors[j + 1], twoBefore[j - 1] + 1);
        }
    }
    return errors.back();
}

// These functions take it as their first argument, also in brackets.
bool IsNameOfAnyTag(std::wstring_view pattern, size_t place)
{
    const XStr before = pattern.substr(0, place);
    return before.EndsWith(L"[IFVALUE]", true) || before.EndsWith(L"EQUALS]", true);
}

// Takes the text at the bracket for a variable: "track" in "[track - [title]".
PatternMistake DescribeSingleBracket(std::wstring_view pattern, size_t place)
{
    constexpr std::wstring_view ends = L"[]/,", separators = L" -_.";
    const bool opens = pattern[place] == L'[';
    std::wstring_view word = opens ? pattern.substr(place + 1) : pattern.substr(0, place);
    word = opens ? word.substr(0, word.find_first_of(ends)) : word.substr(word.find_last_of(ends) + 1);
    word.remove_prefix(std::min(word.find_first_not_of(separators), word.size()));
    word = word.substr(0, word.find_last_not_of(separators) + 1);
    const XStr variable = L"[" + XStr(word) + L"]";
    return {PatternMistake::SingleBracket, opens ? variable.Left(variable.Length() - 1) : variable.Mid(2),
            word.empty() ? XStr() : FindSimilar(variable)};
}

}   // namespace

const NamingVariable *FindNamingVariable(std::wstring_view pattern, size_t place)
{
    return Find(Variables, pattern, place);
}

XStr FindSimilar(const XStr &text)
{
    const XStr name = text.SubStr(2, text.Length() - 1);
    // In tags, "movement" is the common name of its number, but in a file name, its title is meant.
    for (const XStr &field : {name, name + L" name", FieldOfCommonName(name)})
        if (const NamingVariable *const variable = FindNamingVariable(L"[" + field + L"]", 0))
            return variable->Text;
    XStr similar;
    size_t fewest = static_cast<size_t>(text.Length()) / 4 + 1;
    const auto compare = [&](const auto &form) {
        const size_t errors = CountTypingErrors(text, form.Text);
        if (errors < fewest) {
            fewest = errors;
            similar = form.Text;
        }
    };
    std::ranges::for_each(Variables, compare);
    std::ranges::for_each(Functions, compare);
    return similar;
}

bool NamingPatternUsesTags(std::wstring_view pattern)
{
    for (size_t place = pattern.find(L'['); place != pattern.npos; place = pattern.find(L'[', place + 1)) {
        const NamingVariable *const variable = Find(Variables, pattern, place);
        const Function *const function = Find(Functions, pattern, place);
        if ((variable && variable->NeedsTags) || (function && function->NeedsTags))
            return true;
    }
    return false;
}

std::optional<PatternMistake> FindPatternMistake(std::wstring_view pattern)
{
    constexpr std::wstring_view brackets = L"[]";
    std::map<size_t, PatternMistake::Kind> mistakes;   // by their places
    std::vector<size_t> openBrackets, openFunctions;
    for (size_t place = 0; (place = pattern.find_first_of(brackets, place)) != pattern.npos;) {
        const NamingVariable *const variable = Find(Variables, pattern, place);
        const Function *const function = Find(Functions, pattern, place);
        const bool isEndOfWord = pattern[place] == L']' && !openBrackets.empty();
        const bool isArgument =   // as in "[REPLACE][,(,[title][]"
            !openFunctions.empty() && !isEndOfWord && pattern.substr(place + 1).starts_with(L',');
        const bool isPlainBracket = !variable && !function && !isArgument;
        if (function && function->Text != brackets)
            openFunctions.push_back(place);
        else if (function && openFunctions.empty())
            mistakes[place] = PatternMistake::EndWithoutFunction;
        else if (function)
            openFunctions.pop_back();
        else if (isPlainBracket && pattern[place] == L'[')
            openBrackets.push_back(place);
        else if (isPlainBracket && openBrackets.empty())
            mistakes[place] = PatternMistake::SingleBracket;
        else if (isPlainBracket) {
            const size_t start = openBrackets.back();
            openBrackets.pop_back();
            // Around a variable, brackets are for the name: "[[year]]".
            if (pattern.find_first_of(brackets, start + 1) == place && !IsNameOfAnyTag(pattern, start))
                mistakes[start] = PatternMistake::UnknownVariable;
        }
        place += variable ? variable->Text.size() : function ? function->Text.size() : 1;
    }
    for (const size_t place : openBrackets)
        mistakes[place] = PatternMistake::SingleBracket;
    for (const size_t place : openFunctions)
        mistakes[place] = PatternMistake::FunctionWithoutEnd;
    if (mistakes.empty())
        return std::nullopt;

    const auto [place, kind] = *mistakes.begin();
    if (kind == PatternMistake::SingleBracket)
        return DescribeSingleBracket(pattern, place);
    const XStr text = pattern.substr(place, pattern.find(L']', place) + 1 - place);
    return PatternMistake{kind, text, kind == PatternMistake::UnknownVariable ? FindSimilar(text) : XStr()};
}

XStr ColouriseNamingPattern(std::wstring_view pattern)
{
    constexpr const wchar_t *colours[] = {L"000-000-120", L"000-120-000", L"120-000-000"};
    constexpr std::wstring_view mark = L"_RGB_-RGB-";
    size_t coloured = 0;
    XStr text;
    for (size_t place = 0; place < pattern.size();) {
        const NamingVariable *const variable = Find(Variables, pattern, place);
        const Function *const function = Find(Functions, pattern, place);
        const std::wstring_view shown = variable ? variable->Shown : function ? function->Text : L"";
        if (shown.empty()) {
            text += pattern[place++];
            continue;
        }
        text += XStr(mark) + colours[coloured++ % std::size(colours)] + shown + mark + L"000-000-000";
        place += variable ? variable->Text.size() : function->Text.size();
    }
    text.Replace(L"{_._}", L"");
    return text;
}
