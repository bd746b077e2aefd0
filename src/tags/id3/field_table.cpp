/*
 * Finds the rule for an ID3v2 frame and settles what the static table can't express: fields that
 * depend on options or on a second frame, and user texts whose names have a special meaning. The
 * functions keep no state; a rule found by its id is passed back in to get the name of its field.
 */
#include "tags/id3/field_table.h"

#include "core/text/string_list.h"
#include "core/text/text_tools.h"
#include "tags/common_names.h"
#include "tags/dates.h"

#include <algorithm>

namespace id3fields
{

const Rule *FindRule(uint32_t id)
{
    const auto rule = std::ranges::find(Rules, id, &Rule::Id);
    return rule == std::end(Rules) ? nullptr : rule;
}

std::wstring_view FieldOf(const Rule &rule, const ID3FieldOptions &options)
{
    if (options.OrchestraInTPE2 && rule.Id() == id3parser::frameId("TPE2"))
        return L"Orchestra";
    if (options.StyleInTIT1 && rule.Id() == id3parser::frameId("TIT1"))
        return L"Style";
    // Comes after the test for the style, which therefore wins if both options are set.
    if (options.WorkInTIT1 && rule.Id() == id3parser::frameId("TIT1"))
        return L"Work";
    return rule.Field;
}

bool HasWorkInTIT1(std::span<const id3parser::frame> frames)
{
    const auto find = [frames](std::string_view id) {
        const auto found = std::ranges::find(frames, id3parser::frameId(id), &id3parser::frame::id);
        return found == frames.end() ? std::vector<XStr>() : getTexts(*found);
    };
    const std::vector<XStr> grouping = find("GRP1");
    // If GRP1 merely repeats the texts of TIT1, both hold the grouping. A GRP1 without any TIT1
    // also returns true.
    return !grouping.empty() && grouping != find("TIT1");
}

bool HoldsMonth(const id3parser::frame &item)
{
    if (item.id != id3parser::frameId("TXXX") || item.opaque)
        return false;
    const std::vector<XStr> texts = getTexts(item);
    // The first text is the description, the second the value, such as "2004-05".
    return texts.size() == 2 && texts[0] == L"Year" && MatchesPattern(texts[1], L"####-##");
}

XStr Join(const std::vector<XStr> &values, std::wstring_view separator)
{
    XStrList list;
    for (const XStr &value : values)
        list.Add(value);
    return list.Join(separator);
}

bool IsReplayGain(std::wstring_view field)
{
    return std::ranges::any_of(ReplayGainFields,
                               [&](const wchar_t *name) { return WStrEqualNoCase(field, name); });
}

bool SeparatesValuesBySlashes(std::wstring_view field)
{
    return IsOneOfNoCase(field, {L"Soloist", L"SoloistSort", L"Soloists", L"SoloistsSort", L"ConductorSort"});
}

XStr WithoutIndex(std::wstring_view name)
{
    const size_t bracket = name.rfind(L'[');
    if (bracket == name.npos || !name.ends_with(L']') || bracket + 2 == name.size())
        return name;
    // In "name[2]", the bracket is at 4 and the size is 7, which leaves one character, "2".
    // "name[]" and "name[a]" keep their brackets.
    const std::wstring_view index = name.substr(bracket + 1, name.size() - bracket - 2);
    return index.find_first_not_of(L"0123456789") == index.npos ? name.substr(0, bracket) : name;
}

}   // namespace id3fields
