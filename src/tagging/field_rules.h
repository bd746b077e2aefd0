#pragma once

#include "tags/tag.h"

// Rules that move, copy and delete fields.

// Returns the name of a field in the tags for a name that a user typed, which may be another common one, or
// that of a foreign field with a leading "_".
XStr FindFieldName(const NTag &tags, XStr typed);

// Returns the value of such a field. A total, such as "TRACKTOTAL", is a part of its number's field.
XStr GetFieldValue(const NTag &tags, const XStr &typed);

// Removes all elements with this name and appends a new one.
void ReplaceField(NTag &tags, XStr name, XStr value, bool hasSeveralValues = false);

void MoveArtistsToTitle(NTag &tags);     // "Song" by A, B and C becomes "Song (feat. B; C)" by A
void MoveArtistsFromTitle(NTag &tags);   // the reverse: "Song" by A and "B; C"

void CutYear(NTag &tags);                             // "2001-05-03" becomes "2001"
void DropTotal(NTag &tags, const wchar_t *name);      // "3/12" becomes "3"
void CopyFields(NTag &tags, const XStrList &rules);   // "source=destination"
void DeleteFields(NTag &tags, const XStrList &names);
void KeepOnlyFields(NTag &tags, const XStrList &names);
void AddFields(NTag &tags, const XStrList &rules);   // "name=value"
