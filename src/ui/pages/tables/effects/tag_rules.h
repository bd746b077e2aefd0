#pragma once

#include "ui/pages/tables/field.h"

// The page of "ID Tag Processing" and of "[ID Tag Update]". Its fields are general changes to tags and
// pictures; its values also contain the lists below.
PageTable tagRulesTable(XStr name);

// A rule has two texts: a name and its value, a name and its new name, a word and its replacement, or the
// kind of a deletion and the name to delete.
using TagRule = std::pair<XStr, XStr>;
using TagRuleList = std::vector<TagRule>;

constexpr const wchar_t *TagAdditions = L"additions";
constexpr const wchar_t *TagMappings = L"mappings";
constexpr const wchar_t *TagDeletions = L"deletions";

// The kinds of deletions, which are also the names of their elements in the option string.
constexpr const wchar_t *DeleteAllTags = L"delall";
constexpr const wchar_t *DeleteOneTag = L"delsingle";
constexpr const wchar_t *DeleteOtherTags = L"delexcept";

// The value of a new addition until the user has typed one. It can't be empty, since an empty value is valid.
constexpr const wchar_t *TagValuePlaceholder = L"[type tag value]";

// Returns a text for each rule and each setting that changes tags, such as "Add Album: Night Ferry".
XStrList describeTagRules(const XStr &options);

// Incomplete rules stay in the list, but are not written to the option string.
TagRuleList unpackRules(const Value &value);
Value packRules(const TagRuleList &rules);

// In the field "charreplacement", words and their replacements alternate, one per line.
TagRuleList wordsFromLines(const XStr &lines);
XStr linesFromWords(const TagRuleList &words);
