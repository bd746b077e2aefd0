#pragma once

#include "tags/tag.h"

// Pairs of lines, a condition and what it leads to:
//     if genre=
//     SET genre=Unknown
// IFCONTAINS looks for a part of the value; [anyvalue] stands for every text but the empty one. What SET
// gives to a field is a naming pattern; an empty result deletes the field. The source is for patterns such
// as [origfilename].
void ApplyConditionalRules(NTag &tags, const XStr &rules, const XStr &source);

XStrList PatternsInRules(const XStr &rules);   // those that SET expands
