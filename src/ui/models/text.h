#pragma once

#include "core/text/string_list.h"

#include <QStringList>

// Convert between the engine's strings and Qt's. Use no other conversion: these keep lone surrogates, which
// stand for the bytes of a file name that are not valid UTF-8.
QString toQ(std::wstring_view text);
XStr toX(QStringView text);
QStringList toQ(const XStrList &texts);

// Compares texts in the order of a file manager: case is ignored, and numbers are compared by value. Returns
// a negative number, 0 or a positive number.
int compareNaturally(QStringView a, QStringView b);

// The first few texts, one a line, and the number of the others. For messages that name files.
QString firstLines(const XStrList &texts);
