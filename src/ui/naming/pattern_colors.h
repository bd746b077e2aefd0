#pragma once

#include <QTextLayout>

class QPalette;

// Returns the colours of the variables and functions in the pattern that begins at the offset `start` of the
// text.
QList<QTextLayout::FormatRange> patternFormats(const QString &text, int start, const QPalette &palette);

// The role with the offset at which a pattern begins in an item's text. Items without it are not coloured.
constexpr int PatternStartRole = Qt::UserRole + 800;

// Paints one line, which is truncated at its end to fit.
void paintPattern(QPainter &painter, const QRect &area, const QString &text, int start,
                  const QPalette &palette);
