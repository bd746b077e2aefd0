/*
 * Builds icons that are painted on demand. glyphIcon and tileIcon wrap a painting function in a
 * PaintedIcon, which gives it a centred square, and the public functions choose glyph, colour and
 * tile. Glyphs are SVG resources whose "currentColor" is replaced by the wanted colour; the
 * rendered pixmaps are cached by name, colour and width, so a new palette leads to new pixmaps and
 * not to stale ones.
 */
#include "ui/toolkit/icons.h"

#include "ui/toolkit/theme.h"

#include <QGuiApplication>
#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QResource>
#include <QSvgRenderer>

#include <functional>

namespace
{

// Paints the icon each time it is needed, so that it is sharp at every size and follows the palette.
class PaintedIcon : public QIconEngine
{
public:
    using Paint = std::function<void(QPainter &, const QRect &, QIcon::Mode)>;
    explicit PaintedIcon(Paint paint) : paint_(std::move(paint)) {}

    void paint(QPainter *painter, const QRect &area, QIcon::Mode mode, QIcon::State) override
    {
        // The largest square that fits, centred: in an area of 30 x 20 the side is 20, and the
        // square starts 5 to the right.
        const int side = std::min(area.width(), area.height());
        // The painting functions change pen, brush, font and opacity, which must not leak to the
        // caller's painter.
        painter->save();
        painter->setRenderHint(QPainter::Antialiasing);
        paint_(*painter,
               {area.topLeft() + QPoint(area.width() - side, area.height() - side) / 2, QSize(side, side)},
               mode);
        painter->restore();
    }
    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override
    {
        QPixmap result(size);
        // An empty size gives a null pixmap, on which no painter can work.
        if (result.isNull())
            return result;
        // The content of a new pixmap is undefined, and the glyph does not cover all of it.
        result.fill(Qt::transparent);
        QPainter painter(&result);
        paint(&painter, result.rect(), mode, state);
        return result;
    }
    QIconEngine *clone() const override { return new PaintedIcon(paint_); }

private:
    Paint paint_;
};

QByteArray loadGlyph(const QString &name)
{
    const QResource glyph(":/icons/" + name + ".svg");
    // After this message the data is empty, so that the icon stays blank.
    if (!glyph.isValid())
        qCritical("The icon \"%s\" is not compiled in.", qUtf8Printable(name));
    return glyph.uncompressedData();
}

void paintGlyph(QPainter &painter, const QRect &area, const QString &name, const QColor &color)
{
    // Renders in device pixels and draws into the logical area: a glyph of 16 at a ratio of 2 is
    // rendered with 32 pixels and stays sharp. The key holds only the width, so callers must pass
    // square areas.
    const QSize pixels = area.size() * painter.device()->devicePixelRatio();
    const QString key = QString("%1 %2 %3").arg(name, color.name()).arg(pixels.width());
    QPixmap pixmap;
    if (!pixels.isEmpty() && !QPixmapCache::find(key, &pixmap)) {
        pixmap = QPixmap(pixels);
        pixmap.fill(Qt::transparent);
        QPainter into(&pixmap);
        QSvgRenderer(loadGlyph(name).replace("currentColor", color.name().toLatin1())).render(&into);
        // Copying a pixmap that is still being painted on would duplicate its data.
        into.end();
        QPixmapCache::insert(key, pixmap);
    }
    painter.drawPixmap(area, pixmap);
}

QIcon glyphIcon(const QString &name, std::function<QColor()> color)
{
    if (name.isEmpty())
        return {};
    // The colour is asked for at each painting, not when the icon is made, so that a tone follows
    // the palette. A disabled icon ignores it, even if the caller gave a fixed colour.
    return QIcon(new PaintedIcon([name, color](QPainter &painter, const QRect &area, QIcon::Mode mode) {
        paintGlyph(painter, area, name,
                   mode == QIcon::Disabled ? toneColor(Tone::Disabled, QGuiApplication::palette()) : color());
    }));
}

QIcon tileIcon(const QColor &background, std::function<void(QPainter &, const QRect &)> paintSymbol)
{
    return QIcon(new PaintedIcon([=](QPainter &painter, const QRect &area, QIcon::Mode mode) {
        if (mode == QIcon::Disabled)
            painter.setOpacity(0.45);
        QLinearGradient fill(area.topLeft(), area.bottomLeft());
        // lighter(100) changes nothing, so small tiles are plain and only larger ones get a
        // gradient.
        fill.setColorAt(0, background.lighter(area.width() > scaled(40) ? 118 : 100));
        fill.setColorAt(1, background);
        painter.setPen(Qt::NoPen);
        painter.setBrush(fill);
        // Relative radii are percentages of half the side: a tile of 100 has corners with a radius
        // of 24.
        painter.drawRoundedRect(area, 48, 48, Qt::RelativeSize);
        paintSymbol(painter, area);
    }));
}

}   // namespace

QIcon icon(const QString &name, Tone tone)
{
    return glyphIcon(name, [tone] { return toneColor(tone, QGuiApplication::palette()); });
}

QIcon icon(const QString &name, const QColor &color)
{
    return glyphIcon(name, [color] { return color; });
}

QIcon glyphLogo(const QString &iconName, const QColor &background)
{
    return tileIcon(background, [iconName](QPainter &painter, const QRect &area) {
        // A tile of 40 has an inset of 9 on each side, which leaves 22 for the glyph. Equal insets
        // keep the area square, as paintGlyph needs it.
        const int inset = qRound(area.width() * 0.225);
        paintGlyph(painter, area.adjusted(inset, inset, -inset, -inset), iconName, Qt::white);
    });
}

QIcon textLogo(const QString &shortName, const QColor &background)
{
    // Which text fits depends on the size before device scaling, which can't be read from a pixmap for a
    // high-resolution screen.
    return tileIcon(background, [shortName](QPainter &painter, const QRect &area) {
        // A pixmap that the tile fills across its whole width is measured in device pixels. With a
        // ratio of 2, its 40 pixels count as 20, so it gets the same text as a tile of 20 on a
        // normal screen.
        const bool isPixmap =
            painter.device()->devType() == QInternal::Pixmap && painter.device()->width() == area.width();
        const double side = area.width() / (isPixmap ? qApp->devicePixelRatio() : 1);
        const QString text = side <= scaled(20) ? shortName.left(1) : shortName;
        QFont font = boldFont();
        // In a tile of 100, one letter is 62 pixels high and a longer name 37. Qt rejects a size
        // of 0, hence the minimum.
        font.setPixelSize(std::max(qRound(area.width() * (text.size() == 1 ? 0.62 : 0.37)), 1));
        const int width = QFontMetrics(font).horizontalAdvance(text);
        // Shrinks in proportion: a text 120 wide at 37 pixels in a tile of 100 gets 37 * 86 / 120,
        // cut to 26.
        if (width > area.width() * 0.86)
            font.setPixelSize(std::max(static_cast<int>(font.pixelSize() * area.width() * 0.86 / width), 1));
        painter.setFont(font);
        painter.setPen(Qt::white);
        painter.drawText(area, Qt::AlignCenter, text);
    });
}

QIcon logo(Logo which)
{
    constexpr std::pair<const char *, QRgb> logos[] = {{"collection-fill", 0x6a4bc4},
                                                       {"file-earmark-music-fill", 0xd4562a},
                                                       {"disc-fill", 0x15808a},
                                                       {"question-lg", 0x667080}};
    // The table is indexed by the enum, so its order must match Logo, and a new value needs an
    // entry here. The colours have no alpha, which QColor ignores in a QRgb.
    const auto &[name, color] = logos[static_cast<int>(which)];
    return glyphLogo(name, QColor(color));
}

QIcon statusIcon(Status status)
{
    constexpr std::pair<const char *, Tone> icons[] = {{"check-circle-fill", Tone::Good},
                                                       {"shield-check", Tone::Good},
                                                       {"exclamation-triangle-fill", Tone::Warning},
                                                       {"x-octagon-fill", Tone::Bad},
                                                       {"shield-x", Tone::Bad},
                                                       {"dash-circle", Tone::Secondary},
                                                       {"clock", Tone::Secondary}};
    // In the order of Status: Warning is 2 and takes the third entry.
    const auto &[name, tone] = icons[static_cast<int>(status)];
    return icon(name, tone);
}
