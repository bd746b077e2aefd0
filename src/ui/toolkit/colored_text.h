#pragma once

#include <QColor>
#include <QList>
#include <QString>

class QPalette;

// Splits text with the engine's colour codes, such as "_RGB_-RGB-120-000-000", into runs of one colour each.
struct ColoredRun {
    QString text;
    QColor color;   // invalid: that of the surrounding text
};
QList<ColoredRun> importColorsW(std::wstring_view text, const QPalette &palette);
