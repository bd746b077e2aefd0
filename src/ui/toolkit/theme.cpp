/*
 * Derives lengths and fonts from the application's font, and colours from the palette that the
 * caller passes. Most tones, lines and highlights are mixtures of two palette colours, so they
 * follow light and dark desktops; good, warning and bad have fixed values for either. Colours come
 * from the active group, so they stay the same when a window loses the focus. standardPalette
 * works the other way round: it fills a palette first and then lets toneColor derive the weaker
 * text from it.
 */
#include "ui/toolkit/theme.h"

#include <QFontDatabase>
#include <QFontInfo>
#include <QGuiApplication>

#include <algorithm>

static QFont scaledFont(QFont font, double factor)
{
    // A font has either a point size or a pixel size, and the getter of the other returns -1.
    // Scaling that would give an invalid size.
    if (font.pointSizeF() > 0)
        font.setPointSizeF(font.pointSizeF() * factor);
    else
        font.setPixelSize(qRound(font.pixelSize() * factor));
    return font;
}

int scaled(int length)
{
    constexpr double usualPixelSize = 14;
    // Kept from the first call on, which therefore needs a QGuiApplication that already has its
    // font. A font of 21 pixels gives 1.5, so a length of 30 becomes 45. Fonts below 14 pixels
    // shrink nothing.
    static const double factor =
        std::max(QFontInfo(QGuiApplication::font()).pixelSize() / usualPixelSize, 1.0);
    return qRound(length * factor);
}

QFont titleFont()
{
    return scaledFont(boldFont(), 1.4);
}

QFont boldFont()
{
    QFont font = QGuiApplication::font();
    font.setBold(true);
    return font;
}

QFont noteFont()
{
    return scaledFont(QGuiApplication::font(), 0.92);
}

QFont monospacedFont()
{
    QFont font = noteFont();
    font.setFamily(QFontDatabase::systemFont(QFontDatabase::FixedFont).family());
    font.setStyleHint(QFont::Monospace);
    return font;
}

static QColor active(const QPalette &palette, QPalette::ColorRole role)
{
    return palette.color(QPalette::Active, role);
}

bool isDark(const QPalette &palette)
{
    return active(palette, QPalette::Window).lightness() < active(palette, QPalette::Text).lightness();
}

QColor blendColors(const QColor &top, const QColor &bottom, double topOpacity)
{
    // The result is opaque: black at 0.24 over white gives 194 in each channel.
    const auto blend = [&](int a, int b) { return qRound(a * topOpacity + b * (1 - topOpacity)); };
    return {blend(top.red(), bottom.red()), blend(top.green(), bottom.green()),
            blend(top.blue(), bottom.blue())};
}

static QColor textOverWindow(const QPalette &palette, double opacity)
{
    return blendColors(active(palette, QPalette::Text), active(palette, QPalette::Window), opacity);
}

QColor toneColor(Tone tone, const QPalette &palette)
{
    const bool dark = isDark(palette);
    switch (tone) {
    case Tone::Normal:
        break;
    case Tone::Secondary:
        return textOverWindow(palette, 0.68);
    case Tone::Disabled:
        return textOverWindow(palette, 0.48);
    case Tone::Link:
        return active(palette, QPalette::Link);
    case Tone::Good:
        return QColor(dark ? 0x5fc97f : 0x17703a);
    case Tone::Warning:
        return QColor(dark ? 0xe8b84a : 0x8a5a00);
    case Tone::Bad:
        return QColor(dark ? 0xff8a80 : 0xbb2525);
    }
    return active(palette, QPalette::Text);
}

QColor borderColor(const QPalette &palette)
{
    return textOverWindow(palette, 0.24);
}

QColor hairlineColor(const QPalette &palette)
{
    return textOverWindow(palette, 0.13);
}

static QColor highlightOverBase(const QPalette &palette, int strength)
{
    // Strength 2 means an opacity of 0.28 on light palettes and 0.48 on dark ones. The product
    // must not exceed 1.
    return blendColors(active(palette, QPalette::Highlight), active(palette, QPalette::Base),
                       strength * (isDark(palette) ? 0.24 : 0.14));
}

QColor selectionColor(const QPalette &palette)
{
    return highlightOverBase(palette, 1);
}

QColor cellBarColor(const QPalette &palette)
{
    return highlightOverBase(palette, 2);
}

QPalette standardPalette(bool dark)
{
    static constexpr struct {
        QPalette::ColorRole role;
        QRgb light, dark;
    } colors[] = {
        {QPalette::Window, 0xf4f4f5, 0x282a2f},          {QPalette::Base, 0xffffff, 0x1e2024},
        {QPalette::AlternateBase, 0xf4f4f5, 0x282a2f},   {QPalette::Button, 0xfdfdfd, 0x35383e},
        {QPalette::ToolTipBase, 0xffffff, 0x35383e},     {QPalette::Highlight, 0x2b66cc, 0x3a70d4},
        {QPalette::HighlightedText, 0xffffff, 0xffffff}, {QPalette::Link, 0x1f5bbf, 0x8fb6fa},
        {QPalette::LinkVisited, 0x1f5bbf, 0x8fb6fa},
    };
    constexpr QPalette::ColorRole textRoles[] = {QPalette::Text, QPalette::WindowText, QPalette::ButtonText,
                                                 QPalette::ToolTipText};
    // This constructor derives the roles that aren't set below, such as Light, Mid and Dark, from
    // the two colours.
    QPalette palette(QColor(dark ? 0x35383e : 0xfdfdfd), QColor(dark ? 0x282a2f : 0xf4f4f5));
    for (const auto &color : colors)
        palette.setColor(color.role, QColor(dark ? color.dark : color.light));
    for (const QPalette::ColorRole role : textRoles)
        palette.setColor(role, QColor(dark ? 0xe9eaed : 0x1f2226));
    // Must come after the loops above, because toneColor mixes this palette's active Text and
    // Window.
    for (const QPalette::ColorRole role : textRoles)
        palette.setColor(QPalette::Disabled, role, toneColor(Tone::Disabled, palette));
    palette.setColor(QPalette::PlaceholderText, toneColor(Tone::Disabled, palette));
    return palette;
}
