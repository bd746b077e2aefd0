#pragma once

#include "core/text/text.h"

#include <QStringList>

// Converts tag values to and from the text that the user edits. There, "; " separates several values, and
// lines end with a line feed. Ratings are numbers of stars, such as "3.5".
XStr toEditingForm(std::wstring_view field, XStr value);
XStr fromEditingForm(std::wstring_view field, XStr text);

// Text from web pages and PDF files can have accents as separate characters, and invisible ones. It would
// look like the same name, but be another one.
QString composeText(QString text);
bool mayHaveSeveralLines(std::wstring_view field);
// Removes the blanks and line breaks that come along with pasted text, unless the field may have several
// lines.
XStr tidyInput(std::wstring_view field, const QString &text);

// Tells beside the value of a sort name that the files don't get it, as is the default; otherwise empty.
// Needs the profile's value "WriteTagElements".
QString unwrittenNote(const XStr &field, const XStr &writeTagElements);

QStringList standardGenres();   // the suggestions for a genre
