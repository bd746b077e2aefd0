/*
 * Adapts Qt's Fusion style by answering for the elements that look different here and leaving the
 * rest to QProxyStyle. The size and rectangle queries decide the geometry, and the draw functions
 * paint into the same rectangles, so both sides have to change together. Variants are read from
 * dynamic properties of the widget whenever Qt asks for a size or paints. Set them before the
 * widget is laid out, since changing one later doesn't start a new layout.
 */
#pragma once

#include <QProxyStyle>
#include <QVariant>

// Properties that select a variant of a widget's style.
constexpr const char *PrimaryProperty = "primary";   // a push button
constexpr const char *LinkProperty = "link";         // a push button
constexpr const char *QuietProperty = "quiet";       // a progress bar
constexpr const char *LongProperty = "long";         // a menu

// A flat variant of Qt's Fusion style. Sizes are in style_metrics.cpp, painting is in style_painting.cpp.
class FlatStyle : public QProxyStyle
{
public:
    FlatStyle() : QProxyStyle("fusion") {}

    using QProxyStyle::polish;
    void polish(QWidget *widget) override;
    int pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const override;
    int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                  QStyleHintReturn *result) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &contents,
                           const QWidget *widget) const override;
    QRect subElementRect(SubElement element, const QStyleOption *option,
                         const QWidget *widget) const override;
    QRect subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part,
                         const QWidget *widget) const override;

    QIcon standardIcon(StandardPixmap which, const QStyleOption *option,
                       const QWidget *widget) const override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
                       const QWidget *widget) const override;
    void drawControl(ControlElement element, const QStyleOption *option, QPainter *painter,
                     const QWidget *widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
                            const QWidget *widget) const override;

protected:
    // Receives the events of the windows that polish() registered, and lets them continue.
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    // A single value for all windows of the style, read by styleHint().
    bool showsMnemonics_ = false;   // while Alt is held
};

// A null widget or a property that was not set counts as false.
inline bool hasVariant(const QObject *widget, const char *property)
{
    return widget && widget->property(property).toBool();
}

// Compares class names, so that subclasses match too and this header needs no widget classes.
inline bool isTextArea(const QObject *widget)
{
    return widget && (widget->inherits("QPlainTextEdit") || widget->inherits("QTextEdit"));
}
