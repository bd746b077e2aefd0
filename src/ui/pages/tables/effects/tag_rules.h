#pragma once

#include "ui/pages/tables/field.h"

// The page of "ID Tag Processing" and of "[ID Tag Update]". Its fields are the manipulations; the lists below
// lie in its values too.
PageTable tagRulesTable(XStr name);

// Two texts of a rule: a name and its value, a name and its new name, a word and its replacement; or the kind
// of a deletion and the name that it concerns.
using TagRule = std::pair<XStr, XStr>;
using TagRuleList = std::vector<TagRule>;

constexpr const wchar_t *TagAdditions = L"additions";
constexpr const wchar_t *TagMappings = L"mappings";
constexpr const wchar_t *TagDeletions = L"deletions";

// The kinds of deletions, which are the names of their elements.
constexpr const wchar_t *DeleteAllTags = L"delall";
constexpr const wchar_t *DeleteOneTag = L"delsingle";
constexpr const wchar_t *DeleteOtherTags = L"delexcept";

// Stands in a new addition until the user types: an empty value is one that can be meant.
constexpr const wchar_t *TagValuePlaceholder = L"[type tag value]";

// Rules that lack a name or a value stay in the list, and are left out of the option string.
TagRuleList unpackRules(const Value &value);
Value packRules(const TagRuleList &rules);

// The field "charreplacement" has a line for each word and for its replacement.
TagRuleList wordsFromLines(const XStr &lines);
XStr linesFromWords(const TagRuleList &words);
