#pragma once

#include "core/text/string_list.h"

#include <QStringList>

// The only border between the engine's text and Qt's. Lone surrogates, which stand for the bytes of a file
// name that are not UTF-8, survive in both directions.
QString toQ(std::wstring_view text);
XStr toX(QStringView text);
QStringList toQ(const XStrList &texts);

// The order of a file manager: case is ignored and numbers count by value. Negative, 0 or positive.
int compareNaturally(QStringView a, QStringView b);
