#pragma once

#include "tags/tag.h"

// Rules that move, copy and delete fields.

// One element, at the end, in the place of all of that name.
void ReplaceField(NTag &tags, XStr name, XStr value);

// "Song (feat. B; C)" by A, and back to "Song" by A, B and C.
void MoveArtistsToTitle(NTag &tags);
void MoveArtistsFromTitle(NTag &tags);

void CutYear(NTag &tags);                             // "2001-05-03" to "2001"
void DropTotal(NTag &tags, const wchar_t *name);      // "3/12" to "3"
void CopyFields(NTag &tags, const XStrList &rules);   // "source=destination"
void DeleteFields(NTag &tags, const XStrList &names);
void KeepOnlyFields(NTag &tags, const XStrList &names);
void AddFields(NTag &tags, const XStrList &rules);   // "name=value"
