#pragma once

#include "core/text/text.h"

#include <QStringList>

// Tag values as boxes and cells show them: several values are parted by "; ", lines end in a line feed.
XStr toEditingForm(std::wstring_view field, XStr value);
XStr fromEditingForm(std::wstring_view field, XStr text);

QStringList standardGenres();   // what editors of a genre offer
