#pragma once

#include <QTextLayout>

class QPalette;

// The variables and functions of the pattern that begins at this place of the text, with their colours.
QList<QTextLayout::FormatRange> patternFormats(const QString &text, int start, const QPalette &palette);

// A role of list items: where in the item's text a pattern begins. Items without it are plain.
constexpr int PatternStartRole = Qt::UserRole + 800;

// One line, shortened at its end to fit.
void paintPattern(QPainter &painter, const QRect &area, const QString &text, int start,
                  const QPalette &palette);
