/*
 * Draws a launcher tile as a button with a logo above two centred lines of text, and makes it
 * usable by mouse and keyboard. The size hint and the painting use the same fonts and constants,
 * so a change to one must be matched in the other. Hover, focus and press state are read afresh at
 * each paint.
 */
#include "apps/converter/windows/launcher/tile.h"

#include "ui/toolkit/theme.h"

#include <QKeyEvent>
#include <QPainter>

namespace
{

constexpr int LogoSize = 72;
constexpr int Padding = 26;
constexpr int Radius = 12;

QFont tileTitleFont()
{
    QFont font = boldFont();
    font.setPointSizeF(font.pointSizeF() * 1.15);
    return font;
}

}   // namespace

QXLauncherApp::QXLauncherApp(const char *name, const QString &title, const QString &subTitle,
                             const QIcon &logo)
    : subTitle_(subTitle)
{
    setObjectName(name);
    setText(title);
    setAccessibleDescription(subTitle);
    setIcon(logo);
    // Makes Qt repaint the tile when the pointer enters or leaves, which the underMouse() checks
    // in paintEvent() rely on.
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::StrongFocus);
    setCursor(Qt::PointingHandCursor);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

QSize QXLauncherApp::sizeHint() const
{
    const QFontMetrics title(tileTitleFont()), note(noteFont());
    const int textWidth = std::max(title.horizontalAdvance(text()), note.horizontalAdvance(subTitle_));
    // At a scale of 1, the constants add up to 126 plus groupGap. Painting uses 102 plus groupGap
    // of that, which leaves 28 above the logo and 24 below the note.
    return {std::max(scaled(180), textWidth + scaled(2 * Metrics::gap)),
            scaled(2 * Padding + LogoSize + Metrics::groupGap + 2) + title.height() + note.height()};
}

void QXLauncherApp::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QColor highlight = palette().color(QPalette::Active, QPalette::Highlight);
    // Pressed wins over focus and hover, which share the weaker tint.
    const double tint = isDown() ? 0.16 : hasFocus() || underMouse() ? 0.06 : 0;
    const double line = hasFocus() ? 2 : 1;
    painter.setBrush(blendColors(highlight, palette().color(QPalette::Base), tint));
    painter.setPen(QPen(hasFocus()     ? highlight
                        : underMouse() ? borderColor(palette())
                                       : hairlineColor(palette()),
                        line));
    // A pen is centred on its path, so the rectangle shrinks by half the line width. A focus line
    // of 2 is inset by 1 and is not clipped at the edge.
    painter.drawRoundedRect(QRectF(rect()).adjusted(line / 2, line / 2, -line / 2, -line / 2), scaled(Radius),
                            scaled(Radius));

    const int side = scaled(LogoSize);
    int top = scaled(Padding + 2);
    icon().paint(&painter, (width() - side) / 2, top, side, side);
    top += side + scaled(Metrics::groupGap);
    const auto drawLine = [&](const QString &words, const QFont &font, Tone tone) {
        painter.setFont(font);
        painter.setPen(toneColor(tone, palette()));
        painter.drawText(QRect(0, top, width(), painter.fontMetrics().height()), Qt::AlignCenter, words);
        // Moves the shared top down, so the order of the calls below sets the order of the lines.
        top += painter.fontMetrics().height() + scaled(2);
    };
    drawLine(text(), tileTitleFont(), Tone::Normal);
    drawLine(subTitle_, noteFont(), Tone::Secondary);
}

void QXLauncherApp::keyPressEvent(QKeyEvent *event)
{
    // Return and Enter click on the press itself. Repeats from a held key are swallowed, so one
    // press gives one click.
    if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
        QAbstractButton::keyPressEvent(event);
    else if (!event->isAutoRepeat())
        click();
}
