/*
 * Finds the bracketed tokens of a pattern, gives known variables and functions a colour, and
 * paints a pattern as one line. patternFormats does the colouring both for paintPattern and for
 * the highlighter of PatternEdit.
 */
#include "ui/naming/pattern_colors.h"

#include "naming/pattern_functions.h"
#include "naming/vocabulary.h"
#include "ui/models/text.h"
#include "ui/toolkit/theme.h"

#include <QPainter>

static Tone tokenTone(const XStr &token)
{
    if (FindNamingVariable(token, 0))
        return Tone::Link;
    // "[]" closes a function and shares its colour.
    return token == L"[]" || FindPatternFunction(token, 0) ? Tone::Good : Tone::Normal;
}

QList<QTextLayout::FormatRange> patternFormats(const QString &text, int start, const QPalette &palette)
{
    QList<QTextLayout::FormatRange> formats;
    // Goes on just after the opening bracket, so in "[x[artist]" the inner variable is still
    // found.
    for (qsizetype open = text.indexOf('[', start); open >= 0; open = text.indexOf('[', open + 1)) {
        // Without a closing bracket the length is not positive: "a[b" gives -1 + 1 - 1 = -1.
        const qsizetype length = text.indexOf(']', open) + 1 - open;
        const Tone tone = length > 0 ? tokenTone(toX(QStringView(text).mid(open, length))) : Tone::Normal;
        if (tone == Tone::Normal)
            continue;
        QTextCharFormat format;
        format.setForeground(toneColor(tone, palette));
        formats.append({static_cast<int>(open), static_cast<int>(length), format});
    }
    return formats;
}

void paintPattern(QPainter &painter, const QRect &area, const QString &text, int start,
                  const QPalette &palette)
{
    QTextLayout layout(painter.fontMetrics().elidedText(text, Qt::ElideRight, area.width()), painter.font(),
                       painter.device());
    // The offsets refer to the full text, and still fit because only its end is cut.
    if (palette.currentColorGroup() != QPalette::Disabled)
        layout.setFormats(patternFormats(text, start, palette));
    layout.beginLayout();
    const QTextLine line = layout.createLine();
    layout.endLayout();
    painter.setPen(palette.color(QPalette::Text));
    layout.draw(&painter, QPointF(area.left(), area.top() + (area.height() - line.height()) / 2));
}
