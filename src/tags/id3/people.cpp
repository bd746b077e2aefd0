/*
 * Converts between the flat lists of ID3v2, in which functions and names alternate, and one field
 * per function. ReadPeople adds the fields for a list, and TakePeople takes them out of the map
 * again to build the lists. Both use the Functions table. A function without a row there is kept
 * in brackets behind the performer's name, from where SplitPerformer recovers it.
 */
#include "tags/id3/people.h"

#include "core/text/text_tools.h"

#include <algorithm>

namespace
{

constexpr struct {
    std::wstring_view Function;
    const wchar_t *Field;
} Functions[] = {{L"arranger", L"Arranger"},
                 {L"engineer", L"Engineer"},
                 {L"producer", L"Producer"},
                 {L"mix", L"Mixer"},
                 {L"DJ-mix", L"DJMixer"}};
constexpr wchar_t Performer[] = L"Performer";

// Lists that are no pairs, and those that older versions of this program wrote to other formats as they are.
constexpr wchar_t InvolvedList[] = L"Involved People", MusicianList[] = L"Musician Credits";

std::vector<XStr> Take(ID3FieldMap &fields, const wchar_t *name)
{
    // Extracting removes the field, so that the caller doesn't write it a second time.
    const auto field = fields.extract(XStr(name));
    return field.empty() ? std::vector<XStr>() : field.mapped();
}

std::vector<XStr> TakePairs(ID3FieldMap &fields, const wchar_t *name)
{
    // A list with an odd number of texts has no clear pairs. It stays in the map for the caller to
    // store.
    const auto field = fields.find(name);
    return field != fields.end() && field->second.size() % 2 == 0 ? Take(fields, name) : std::vector<XStr>();
}

// Splits "Name (function)", where both may contain brackets.
void SplitPerformer(std::wstring_view performer, XStr &function, XStr &name)
{
    // Searches backwards for the partner of the last bracket. In "Ben (violin (solo))", the depth
    // goes 1, 2, 1, 0 and the search ends at index 4, which gives "Ben" and "violin (solo)".
    size_t bracket = performer.size();   // the one that belongs to the last
    int depth = 0;
    while (bracket > 0 && (depth > 0 || bracket == performer.size())) {
        bracket--;
        depth += (performer[bracket] == L')') - (performer[bracket] == L'(');
    }
    // Without a blank before the bracket, as in "Ben(violin)", the whole text is the name.
    const bool hasFunction =
        performer.ends_with(L')') && depth == 0 && bracket > 0 && performer[bracket - 1] == L' ';
    name = hasFunction ? performer.substr(0, bracket - 1) : performer;
    function = hasFunction ? performer.substr(bracket + 1, performer.size() - bracket - 2) : L"performer";
}

}   // namespace

bool IsPeopleField(std::wstring_view field)
{
    return IsOneOfNoCase(field, {Performer, InvolvedList, MusicianList}) ||
           std::ranges::any_of(Functions,
                               [field](const auto &row) { return WStrEqualNoCase(row.Field, field); });
}

void ReadPeople(const std::vector<XStr> &list, ID3FieldMap &fields)
{
    if (list.size() % 2 != 0)
        std::ranges::copy(list, std::back_inserter(fields[InvolvedList]));
    // An odd list was stored whole above, so the loop skips it.
    for (size_t i = 0; i + 1 < list.size() && list.size() % 2 == 0; i += 2) {
        const XStr &function = list[i], &name = list[i + 1];
        if (name.IsEmpty())
            continue;
        const auto *const row = std::ranges::find_if(
            Functions, [&function](const auto &row) { return function.Equals(row.Function, true); });
        if (row != std::end(Functions))
            fields[row->Field].push_back(name);
        else if (function.IsEmpty() || function.Equals(Performer, true))
            fields[Performer].push_back(name);
        else
            fields[Performer].push_back(name + L" (" + function + L")");
    }
}

ID3People TakePeople(ID3FieldMap &fields)
{
    // Lists that are pairs already come first, followed by the pairs built from single fields in
    // the order of the table.
    ID3People people{TakePairs(fields, InvolvedList), TakePairs(fields, MusicianList)};
    for (const auto &[function, field] : Functions)
        for (const XStr &name : Take(fields, field))
            people.Involved.insert(people.Involved.end(), {function, name});
    for (const XStr &performer : Take(fields, Performer)) {
        XStr function, name;
        SplitPerformer(performer, function, name);
        people.Musicians.insert(people.Musicians.end(), {function, name});
    }
    return people;
}
