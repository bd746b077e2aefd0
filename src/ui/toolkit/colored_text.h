#pragma once

#include <QColor>
#include <QList>
#include <QString>

class QPalette;

// Text with the engine's colour codes, "_RGB_-RGB-120-000-000", as runs of one colour each.
struct ColoredRun {
    QString text;
    QColor color;   // invalid: that of the surrounding text
};
QList<ColoredRun> importColorsW(std::wstring_view text, const QPalette &palette);
