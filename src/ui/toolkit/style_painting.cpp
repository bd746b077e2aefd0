/*
 * Paints the controls from the palette, with flat fills, thin borders and chevrons. The three draw
 * functions of FlatStyle save the painter, choose a helper by element or option type, or hand over
 * to Fusion, and restore the painter afterwards. Helpers may therefore leave pens, clips and hints
 * changed. Geometry comes from the style's own rectangle queries, so that the painted parts match
 * those that react to the mouse. States are turned into colours by a few small functions at the
 * top, which the helpers share.
 */
#include "ui/toolkit/style.h"

#include "ui/toolkit/icons.h"
#include "ui/toolkit/shapes.h"
#include "ui/toolkit/theme.h"

#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QComboBox>
#include <QGuiApplication>
#include <QStyleOption>

namespace
{

bool is(const QStyleOption &option, QStyle::StateFlag flag)
{
    return option.state.testFlag(flag);
}

// True after the focus was moved by keyboard. A button that was clicked has the focus too, but
// shows no ring.
bool showsFocus(const QStyleOption &option)
{
    return is(option, QStyle::State_HasFocus) && is(option, QStyle::State_KeyboardFocusChange);
}

// Reads the active group even for disabled controls and inactive windows, so colours don't change
// when a window loses activation. Callers must handle the disabled state themselves.
QColor colorOf(const QStyleOption &option, QPalette::ColorRole role)
{
    return option.palette.color(QPalette::Active, role);
}

// The disabled tone replaces whichever tone was asked for.
QColor textColor(const QStyleOption &option, Tone tone = Tone::Normal)
{
    return toneColor(is(option, QStyle::State_Enabled) ? tone : Tone::Disabled, option.palette);
}

// Disabled controls get a grey between text and background, so that a checked box or filled slider
// remains recognisable without the accent.
QColor accentColor(const QStyleOption &option)
{
    return is(option, QStyle::State_Enabled)
               ? colorOf(option, QPalette::Highlight)
               : blendColors(colorOf(option, QPalette::Text), colorOf(option, QPalette::Window), 0.34);
}

QColor trackColor(const QStyleOption &option)
{
    return hairlineColor(option.palette);
}

// Darkens or lightens the colour of a control that is pressed or under the pointer.
QColor shaded(const QStyleOption &option, const QColor &color)
{
    // A disabled control doesn't react to the pointer.
    if (!is(option, QStyle::State_Enabled))
        return color;
    // Pressed comes first, because a pressed control is normally under the pointer too. Mixing in
    // the text colour darkens controls of a light palette and lightens those of a dark one,
    // without a case for each.
    const double share = is(option, QStyle::State_Sunken)      ? 0.14
                         : is(option, QStyle::State_MouseOver) ? 0.07
                                                               : 0;
    return blendColors(colorOf(option, QPalette::Text), color, share);
}

double radius()
{
    return scaled(Metrics::controlRadius);
}

// The common background of buttons and fields. A disabled one ignores the given fill and takes the
// window's colour with a fainter border. The ring comes last, so that the surface doesn't cover
// it.
void paintSurface(QPainter &painter, const QStyleOption &option, const QColor &fill, bool isFocused)
{
    if (is(option, QStyle::State_Enabled))
        paintRounded(painter, option.rect, radius(), fill, borderColor(option.palette));
    else
        paintRounded(painter, option.rect, radius(), colorOf(option, QPalette::Window),
                     hairlineColor(option.palette));
    if (isFocused)
        paintFocusRing(painter, option.rect, option.palette, radius());
}

void paintButton(QPainter &painter, const QStyleOption &option)
{
    // A button that is switched on has the colour of a selection, and still reacts to the pointer
    // through shaded().
    const QColor fill =
        is(option, QStyle::State_On) ? selectionColor(option.palette) : colorOf(option, QPalette::Button);
    paintSurface(painter, option, shaded(option, fill), showsFocus(option));
}

void paintFlatButton(QPainter &painter, const QStyleOption &option)
{
    // The role gives the hue and the opacity gives the state. Switched on wins over pressed, and
    // pressed over hovered. At rest the opacity is 0, so whatever is behind the button remains
    // visible.
    QColor fill = colorOf(option, is(option, QStyle::State_On) ? QPalette::Highlight : QPalette::Text);
    const bool isHovered = is(option, QStyle::State_MouseOver) && is(option, QStyle::State_Enabled);
    fill.setAlphaF(is(option, QStyle::State_On)       ? 0.2F
                   : is(option, QStyle::State_Sunken) ? 0.16F
                   : isHovered                        ? 0.08F
                                                      : 0);
    paintRounded(painter, option.rect, radius(), fill);
    if (showsFocus(option))
        paintFocusRing(painter, option.rect, option.palette, radius());
}

void paintField(QPainter &painter, const QStyleOption &option)
{
    // Read-only fields blend into the window, which tells them from those that can be edited.
    const QPalette::ColorRole fill = is(option, QStyle::State_ReadOnly) ? QPalette::Window : QPalette::Base;
    // Unlike buttons, a field shows its focus after a click as well, because the user must see
    // where typed text goes.
    paintSurface(painter, option, colorOf(option, fill), is(option, QStyle::State_HasFocus));
}

// Centres icon, gap and text as one group; push buttons, tool buttons and menu bar items share it.
// In an area of 100 pixels, a text of 50 with 20 for icon and gap leaves 30, so the icon starts at
// 15 and the text at 35.
void paintButtonLabel(QPainter &painter, const QStyle &style, const QStyleOption &option,
                      const QWidget *widget, const QIcon &icon, const QSize &iconSize, const QString &text,
                      const QColor &color, bool hasMenu)
{
    QRect area = option.rect;
    if (hasMenu) {
        // The arrow's strip begins 24 before the right edge, but the label gives up just 16 of
        // that: the rest falls into the margin that the centred label leaves free. The area must
        // shrink before the label is measured against it.
        const QRect arrow(area.right() - scaled(24), area.top(), scaled(18), area.height());
        paintChevron(painter, arrow, Qt::DownArrow, color);
        area.setRight(area.right() - scaled(16));
    }
    // Both flags remove the ampersand from the text. Measuring and drawing use the same ones, and
    // the width stays equal when Alt shows the underline, so the label doesn't jump.
    const int flags = style.styleHint(QStyle::SH_UnderlineShortcut, &option, widget) ? Qt::TextShowMnemonic
                                                                                     : Qt::TextHideMnemonic;
    const int textWidth = text.isEmpty() ? 0 : painter.fontMetrics().size(flags, text).width();
    // The gap is needed just between an icon and a text; an icon alone is centred by its own
    // width.
    const int iconWidth =
        icon.isNull() ? 0 : iconSize.width() + (text.isEmpty() ? 0 : scaled(Metrics::iconGap));
    // A label that is too wide starts at the left edge, so that its beginning stays readable
    // instead of losing both ends.
    area.setLeft(area.left() + std::max((area.width() - textWidth - iconWidth) / 2, 0));
    icon.paint(&painter, {area.left(), area.top(), iconSize.width(), area.height()}, Qt::AlignCenter,
               is(option, QStyle::State_Enabled) ? QIcon::Normal : QIcon::Disabled,
               is(option, QStyle::State_On) ? QIcon::On : QIcon::Off);
    painter.setPen(color);
    // The text starts after the icon and its gap, and is centred vertically in the full height.
    painter.drawText(area.adjusted(iconWidth, 0, 0, 0), flags | Qt::AlignVCenter, text);
}

// Chooses one background by priority: link, primary, flat, then the normal button. The label is
// painted last, over any of them.
void paintPushButton(QPainter &painter, const QStyle &style, const QStyleOptionButton &button,
                     const QWidget *widget)
{
    QColor color = textColor(button);
    // A link has no surface at all, even under the pointer; its colour and the focus ring are all
    // that is added.
    if (hasVariant(widget, LinkProperty)) {
        color = textColor(button, Tone::Link);
        if (showsFocus(button))
            paintFocusRing(painter, button.rect, button.palette, radius());
    } else if (hasVariant(widget, PrimaryProperty) && is(button, QStyle::State_Enabled)) {
        // A disabled primary button doesn't get here: it is painted as a flat or normal one, with
        // the disabled text colour set above.
        color = colorOf(button, QPalette::HighlightedText);
        paintRounded(painter, button.rect, radius(), shaded(button, accentColor(button)));
        // The ring lies inside the button and has the label's colour, which stands out from the
        // accent fill. Its radius is smaller by the inset of 2, so that both curves run parallel.
        if (showsFocus(button))
            paintRounded(painter, button.rect.adjusted(2, 2, -2, -2), radius() - 2, {}, color, 1.5);
    } else if (button.features & QStyleOptionButton::Flat) {
        paintFlatButton(painter, button);
    } else {
        paintButton(painter, button);
    }
    paintButtonLabel(painter, style, button, widget, button.icon, button.iconSize, button.text, color,
                     button.features & QStyleOptionButton::HasMenu);
}

// Buttons that raise themselves, as in tool bars, have no surface at rest. The others look like
// push buttons.
void paintToolButton(QPainter &painter, const QStyle &style, const QStyleOptionToolButton &button,
                     const QWidget *widget)
{
    is(button, QStyle::State_AutoRaise) ? paintFlatButton(painter, button) : paintButton(painter, button);
    // A button with the arrow feature shows its chevron in place of icon and text.
    if (button.features & QStyleOptionToolButton::Arrow)
        return paintChevron(painter, button.rect, button.arrowType, textColor(button));
    // Without an icon, an icon-only button falls back to its text, since it would be blank
    // otherwise.
    const bool hasText = button.toolButtonStyle != Qt::ToolButtonIconOnly || button.icon.isNull();
    // The menu arrow appears beside a text. A button that shows just its icon has no space for it,
    // as toolButtonSize() reserves none.
    paintButtonLabel(painter, style, button, widget,
                     button.toolButtonStyle == Qt::ToolButtonTextOnly ? QIcon() : button.icon,
                     button.iconSize, hasText ? button.text : QString(), textColor(button),
                     hasText && (button.features & QStyleOptionToolButton::HasMenu));
}

// Paints the current item of a drop-down list, shortened to fit.
void paintCurrentItem(QPainter &painter, const QStyleOptionComboBox &list, QRect area)
{
    // Together with the edit field's offset this gives the full padding of fields, so texts of
    // editable and other lists line up.
    area.adjust(1, 0, 0, 0);
    if (!list.currentIcon.isNull()) {
        list.currentIcon.paint(&painter, {area.topLeft(), QSize(list.iconSize.width(), area.height())},
                               Qt::AlignCenter,
                               is(list, QStyle::State_Enabled) ? QIcon::Normal : QIcon::Disabled);
        // The icon's width has to be taken off before the text is shortened to the remaining area.
        area.setLeft(area.left() + list.iconSize.width() + scaled(Metrics::gap));
    }
    // Uses the painter's current pen, as no colour is chosen here.
    painter.drawText(area, Qt::AlignVCenter | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(list.currentText, Qt::ElideRight, area.width()));
}

// The largest square that fits in the middle of the area. It returns floating-point values, as
// marks and corners are calculated as fractions of its side.
QRectF centredSquare(const QRect &area)
{
    const int side = std::min(area.width(), area.height());
    return QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, {side, side}, area);
}

// Paints a check box or radio button without its mark.
void paintIndicator(QPainter &painter, const QStyleOption &option, const QRectF &box, double corner,
                    bool isFocused)
{
    // There are three looks: a filled box when on, an empty one with an accent border when focused
    // or partly checked, and a plain one otherwise. A box that is on shows its focus by a border
    // in the text colour, as an accent border would vanish in the fill.
    const bool isOn = is(option, QStyle::State_On);
    const bool isPartial = is(option, QStyle::State_NoChange);
    if (isOn)
        paintRounded(painter, box, corner, shaded(option, accentColor(option)),
                     isFocused ? colorOf(option, QPalette::Text) : QColor(), 2);
    else if (isFocused || isPartial)
        paintRounded(painter, box, corner, colorOf(option, QPalette::Base), accentColor(option), 2);
    else
        paintRounded(painter, box, corner, shaded(option, colorOf(option, QPalette::Base)),
                     is(option, QStyle::State_Enabled) ? toneColor(Tone::Disabled, option.palette)
                                                       : borderColor(option.palette));
}

// The caller decides about the focus, because check boxes within item views share this painting
// but must not show one.
void paintCheckBox(QPainter &painter, const QStyleOption &option, bool isFocused)
{
    const QRectF box = centredSquare(option.rect);
    paintIndicator(painter, option, box, box.width() / 4, isFocused);
    // Maps coordinates of a grid of 16 by 16 to the box, so the mark scales with it. In a box of
    // 24 pixels a unit is 1.5, and (4, 8) lies at (6, 12).
    const auto at = [&](double x, double y) { return box.topLeft() + QPointF(x, y) * box.width() / 16; };
    painter.setRenderHint(QPainter::Antialiasing);
    // Uses the application's palette, since that of a table cell has the text colour in this role.
    QPen pen(QGuiApplication::palette().color(QPalette::HighlightedText), box.width() / 9, Qt::SolidLine,
             Qt::RoundCap, Qt::RoundJoin);
    // The partial state leaves the box unfilled, so its dash needs the accent colour instead of
    // the one for marks on a fill.
    if (is(option, QStyle::State_NoChange)) {
        pen.setColor(accentColor(option));
        painter.setPen(pen);
        painter.drawLine(at(5, 8), at(11, 8));
    } else if (is(option, QStyle::State_On)) {
        painter.setPen(pen);
        painter.drawPolyline(QPolygonF({at(4.3, 8.3), at(6.9, 10.9), at(11.8, 5.4)}));
    }
}

void paintRadioButton(QPainter &painter, const QStyleOption &option)
{
    const QRectF box = centredSquare(option.rect);
    // A corner of half the width turns the box into a circle.
    paintIndicator(painter, option, box, box.width() / 2, showsFocus(option));
    // In a button of 16 pixels the inset is about 5 on each side, which leaves a dot of about 6.
    const double inset = box.width() * 0.31;
    if (is(option, QStyle::State_On))
        paintRounded(painter, box.adjusted(inset, inset, -inset, -inset), box.width(),
                     colorOf(option, QPalette::HighlightedText));
}

void paintSlider(QPainter &painter, const QStyleOptionSlider &slider, const QRect &handle)
{
    const bool isHorizontal = slider.orientation == Qt::Horizontal;
    // Coordinates are calculated for a horizontal slider, and swapped for a vertical one.
    const auto turned = [&](const QRectF &r) {
        // Swapping the axes twice gives the original, so this converts both to the horizontal
        // system and back. Everything between is written once, and each rectangle must be turned
        // again before painting.
        return isHorizontal ? r : QRectF(r.y(), r.x(), r.height(), r.width());
    };
    const QRectF all = turned(slider.rect), knob = turned(handle);
    const double thickness = scaled(4);
    // Follows the centre of the handle and not that of the widget, because tick marks push the
    // handle to one side.
    const QRectF track(all.left(), knob.center().y() - thickness / 2, all.width(), thickness);
    QRectF filled = track;
    // The filled part lies between the minimum and the handle. In an upside-down slider the
    // minimum is at the far end, as in a vertical one that grows upwards.
    slider.upsideDown ? filled.setLeft(knob.center().x()) : filled.setRight(knob.center().x());
    paintRounded(painter, turned(track), thickness / 2, trackColor(slider));
    paintRounded(painter, turned(filled), thickness / 2, accentColor(slider));

    // Uses the page step if no interval is set, and at least 1, since the range is divided by it.
    const int step = slider.tickInterval > 0 ? slider.tickInterval : std::max(slider.pageStep, 1);
    // The way that the handle can move, which is shorter than the slider by the handle's own
    // length.
    const int span = static_cast<int>(all.width() - knob.width());
    // Leaves out ticks that would be closer than about three pixels. With a span of 90 the limit
    // is 30: a range of 100 in steps of 10 has its ticks, while steps of 1 give none. The
    // difference is taken in 64 bits, as it can exceed an int.
    if (slider.tickPosition != QSlider::NoTicks &&
        (int64_t{slider.maximum} - slider.minimum) / step < span / 3) {
        // Ticks are four pixels long. With ticks on both sides, just the lower row is painted.
        const double y = slider.tickPosition == QSlider::TicksAbove ? all.top() : all.bottom() - 4;
        // The counter has 64 bits, so that the last addition can pass a maximum near the limit of
        // int without overflowing.
        for (int64_t value = slider.minimum; value <= slider.maximum; value += step) {
            // The position is an offset from 0 to span. Adding half the handle's length puts the
            // tick below the centre of the handle at that value; with a handle of 16, the minimum
            // lies at 8.
            const int x = QStyle::sliderPositionFromValue(slider.minimum, slider.maximum,
                                                          static_cast<int>(value), span, slider.upsideDown);
            painter.fillRect(turned({all.left() + knob.width() / 2 + x, y, 1, 4}),
                             borderColor(slider.palette));
        }
    }
    // Painted last, so that the handle covers the track and the place where its filled part ends.
    // Keyboard focus changes the colour of its middle, not its outline.
    const QRectF circle = centredSquare(handle);
    paintRounded(painter, circle, circle.width() / 2,
                 showsFocus(slider) ? colorOf(slider, QPalette::Text)
                                    : colorOf(slider, QPalette::HighlightedText),
                 shaded(slider, accentColor(slider)), circle.width() / 4);
}

// Needs a maximum above the minimum, as the range is a divisor; drawControl() leaves busy bars
// without a range to Fusion.
void paintProgressBar(QPainter &painter, const QStyleOptionProgressBar &bar, bool quiet)
{
    const double height = std::min(scaled(quiet ? 4 : 8), bar.rect.height());
    // Centres the bar in floating-point values, as the centre of an integer rectangle is rounded.
    QRectF part(bar.rect.left(), QRectF(bar.rect).center().y() - height / 2, bar.rect.width(), height);
    paintRounded(painter, part, height / 2, trackColor(bar));
    const double done =
        double(int64_t{bar.progress} - bar.minimum) / double(int64_t{bar.maximum} - bar.minimum);
    // The filled part is at least as long as it is high, so that its round ends keep their shape.
    // At 1% of a bar of 200 by 8 pixels, 2 becomes 8.
    part.setWidth(std::max(part.width() * done, height));
    // Nothing is filled at the minimum, nor after a reset, when Qt sets the progress to one less
    // than the minimum.
    if (done > 0)
        paintRounded(painter, part, height / 2,
                     blendColors(accentColor(bar), colorOf(bar, QPalette::Base), quiet ? 0.72 : 1));
}

// Paints the parts separately, since Fusion would place the sort indicator by its own metrics.
void paintHeaderParts(QPainter &painter, const QStyle &style, const QStyleOptionHeader &header,
                      const QWidget *widget)
{
    // Keeps the label and arrow of a narrow section from reaching into its neighbour. The clip
    // ends when drawControl() restores the painter.
    painter.setClipRect(header.rect, Qt::IntersectClip);
    // Goes through the style again, so that background and label are handled by their own branches
    // of drawControl(). The background must come first, as it fills the whole section.
    style.drawControl(QStyle::CE_HeaderSection, &header, &painter, widget);
    QStyleOptionHeader part = header;
    part.rect = style.subElementRect(QStyle::SE_HeaderLabel, &header, widget);
    style.drawControl(QStyle::CE_HeaderLabel, &part, &painter, widget);
    // The copy is used again with another rectangle; the indicator reads its direction and palette
    // from it.
    part.rect = style.subElementRect(QStyle::SE_HeaderArrow, &header, widget);
    if (header.sortIndicator != QStyleOptionHeader::None)
        style.drawPrimitive(QStyle::PE_IndicatorHeaderArrow, &part, &painter, widget);
}

// The line covers the lowest row of pixels and separates the header from the rows below.
void paintHeaderBackground(QPainter &painter, const QStyleOption &option)
{
    painter.fillRect(option.rect, shaded(option, colorOf(option, QPalette::Base)));
    painter.fillRect(option.rect.adjusted(0, option.rect.height() - 1, 0, 0), hairlineColor(option.palette));
}

// Works on its own copy of the option, which it changes to look like a flat button: a selected tab
// counts as switched on and so gets the accent tint. The focus is removed, or the button would add
// its ring. The inset leaves space between neighbouring tabs.
void paintTab(QPainter &painter, QStyleOption tab)
{
    tab.state.setFlag(QStyle::State_On, is(tab, QStyle::State_Selected))
        .setFlag(QStyle::State_HasFocus, false);
    tab.rect.adjust(2, 1, -2, -1);
    paintFlatButton(painter, tab);
}

void paintSplitter(QPainter &painter, const QStyleOption &option)
{
    // The horizontal state belongs to a splitter with panes side by side, whose line is vertical.
    // If the handle is wider than the line, the line is centred in it.
    const QSize line =
        is(option, QStyle::State_Horizontal) ? QSize(1, option.rect.height()) : QSize(option.rect.width(), 1);
    painter.fillRect(QStyle::alignedRect(option.direction, Qt::AlignCenter, line, option.rect),
                     hairlineColor(option.palette));
}

void paintMenuBarItem(QPainter &painter, const QStyle &style, QStyleOptionMenuItem item,
                      const QWidget *widget)
{
    // Menu bars mark the current item as selected, while paintFlatButton() looks for the hovered
    // state, so one is translated to the other.
    item.state.setFlag(QStyle::State_MouseOver, is(item, QStyle::State_Selected));
    item.state.setFlag(QStyle::State_HasFocus, false);
    // The flat button is translucent, so the background has to be filled before it; otherwise an
    // earlier highlight would show through.
    painter.fillRect(item.rect, item.palette.window());
    paintFlatButton(painter, item);
    paintButtonLabel(painter, style, item, widget, {}, {}, item.text, textColor(item), false);
}

// Returns false for elements that the base style must paint.
bool paintPrimitive(QStyle::PrimitiveElement element, const QStyleOption &option, QPainter &painter,
                    const QWidget *widget)
{
    switch (element) {
    case QStyle::PE_PanelButtonCommand:
        paintButton(painter, option);
        return true;
    // A line edit with a frame is a complete field. One without a frame fills its background,
    // unless it belongs to a drop-down list or spin box, which has already painted the field
    // around it.
    case QStyle::PE_PanelLineEdit:
        if (const auto *frame = qstyleoption_cast<const QStyleOptionFrame *>(&option);
            frame && frame->lineWidth > 0)
            paintField(painter, option);
        else if (!widget || !(qobject_cast<QComboBox *>(widget->parent()) ||
                              qobject_cast<QAbstractSpinBox *>(widget->parent())))
            painter.fillRect(option.rect, option.palette.base());
        return true;
    // Text areas look like line edits. Other frames are just an outline, so that their contents
    // aren't covered.
    case QStyle::PE_Frame:
    case QStyle::PE_FrameTabWidget:
        if (isTextArea(widget))
            paintField(painter, option);
        else
            paintRounded(painter, option.rect, 2, {}, borderColor(option.palette));
        return true;
    // Returns true even if no ring is painted, because Fusion would add its own otherwise.
    case QStyle::PE_FrameFocusRect:
        if (is(option, QStyle::State_KeyboardFocusChange) && option.rect.isValid())
            paintFocusRing(painter, option.rect, option.palette, scaled(4));
        return true;
    case QStyle::PE_IndicatorCheckBox:
    case QStyle::PE_IndicatorItemViewItemCheck:
        paintCheckBox(painter, option, element == QStyle::PE_IndicatorCheckBox && showsFocus(option));
        return true;
    case QStyle::PE_IndicatorRadioButton:
        paintRadioButton(painter, option);
        return true;
    // Replaces the connecting lines of trees: items without children get nothing.
    case QStyle::PE_IndicatorBranch:
        if (is(option, QStyle::State_Children))
            paintChevron(painter, option.rect,
                         is(option, QStyle::State_Open) ? Qt::DownArrow : Qt::RightArrow,
                         textColor(option, Tone::Secondary));
        return true;
    case QStyle::PE_IndicatorHeaderArrow:
        if (const auto *header = qstyleoption_cast<const QStyleOptionHeader *>(&option))
            paintChevron(painter, option.rect,
                         header->sortIndicator == QStyleOptionHeader::SortDown ? Qt::DownArrow : Qt::UpArrow,
                         textColor(option, Tone::Secondary));
        return true;
    // Paints the selection itself, and leaves other items to Fusion, which fills alternating rows
    // and backgrounds of their own.
    case QStyle::PE_PanelItemViewRow:
    case QStyle::PE_PanelItemViewItem:
        if (is(option, QStyle::State_Selected))
            painter.fillRect(option.rect, selectionColor(option.palette));
        return is(option, QStyle::State_Selected);
    // Fills the corner between two scroll bars like the contents, to match the background of the
    // bars.
    case QStyle::PE_PanelScrollAreaCorner:
        if (const auto *const area = qobject_cast<const QAbstractScrollArea *>(widget))
            painter.fillRect(option.rect, colorOf(option, area->viewport()->backgroundRole()));
        return true;
    // Leaves out the line below the tabs.
    case QStyle::PE_FrameTabBarBase:
        return true;
    default:
        return false;
    }
}

}   // namespace

// Every menu bar requests this icon. Qt would load all its image plug-ins for its own version.
QIcon FlatStyle::standardIcon(StandardPixmap which, const QStyleOption *option, const QWidget *widget) const
{
    return which == SP_ToolBarHorizontalExtensionButton ? icon("three-dots")
                                                        : QProxyStyle::standardIcon(which, option, widget);
}

// Saving here covers both ways, so neither a helper nor Fusion can pass its pen or hints on to
// what the widget paints next.
void FlatStyle::drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
                              const QWidget *widget) const
{
    painter->save();
    if (!paintPrimitive(element, *option, *painter, widget))
        QProxyStyle::drawPrimitive(element, option, painter, widget);
    painter->restore();
}

void FlatStyle::drawControl(ControlElement element, const QStyleOption *option, QPainter *painter,
                            const QWidget *widget) const
{
    painter->save();
    // Null if the option is of another type, so it has to be tested before use.
    const auto *const bar = qstyleoption_cast<const QStyleOptionProgressBar *>(option);
    if (element == CE_PushButton) {
        paintPushButton(*painter, *this, *static_cast<const QStyleOptionButton *>(option), widget);
    } else if (element == CE_ProgressBar && bar && bar->maximum > bar->minimum) {
        paintProgressBar(*painter, *bar, hasVariant(widget, QuietProperty));
    } else if (const auto *const list = qstyleoption_cast<const QStyleOptionComboBox *>(option);
               element == CE_ComboBoxLabel && list && !list->editable) {
        // An editable list is excluded, since its line edit shows the text and would be painted
        // over the same place.
        paintCurrentItem(*painter, *list, subControlRect(CC_ComboBox, list, SC_ComboBoxEditField, widget));
    } else if (element == CE_Header) {
        paintHeaderParts(*painter, *this, *static_cast<const QStyleOptionHeader *>(option), widget);
    } else if (element == CE_HeaderSection || element == CE_HeaderEmptyArea) {
        paintHeaderBackground(*painter, *option);
    } else if (element == CE_HeaderLabel) {
        // Changes a copy, because the option belongs to the caller. The text is shortened after
        // the rectangle has its final size, and Fusion then draws it.
        QStyleOptionHeader header = *static_cast<const QStyleOptionHeader *>(option);
        // Removes the vertical margin: only the sides need one.
        header.rect.adjust(0, -scaled(Metrics::gap), 0, scaled(Metrics::gap));
        header.palette.setColor(QPalette::ButtonText, textColor(header, Tone::Secondary));
        header.text = header.fontMetrics.elidedText(header.text, Qt::ElideRight, header.rect.width());
        QProxyStyle::drawControl(element, &header, painter, widget);
    } else if (element == CE_ItemViewItem) {
        // The selection has a pale background, so its text keeps the normal colour.
        QStyleOptionViewItem item = *static_cast<const QStyleOptionViewItem *>(option);
        item.palette.setColor(QPalette::HighlightedText, item.palette.color(QPalette::Text));
        QProxyStyle::drawControl(element, &item, painter, widget);
    } else if (element == CE_TabBarTabShape) {
        // Shapes only; the label of a tab is a separate element, which Fusion paints.
        paintTab(*painter, *option);
    } else if (element == CE_Splitter) {
        paintSplitter(*painter, *option);
    } else if (element == CE_MenuBarItem) {
        paintMenuBarItem(*painter, *this, *static_cast<const QStyleOptionMenuItem *>(option), widget);
    } else if (element == CE_MenuItem && is(*option, State_Selected)) {
        // Paints the highlight first and then lets Fusion draw the entry as if it weren't
        // selected. With the flag still set, Fusion would cover the round highlight with its own.
        QStyleOptionMenuItem item = *static_cast<const QStyleOptionMenuItem *>(option);
        item.state &= ~State_Selected;
        paintRounded(*painter, item.rect, scaled(4), cellBarColor(item.palette));
        QProxyStyle::drawControl(element, &item, painter, widget);
    } else if (element != CE_MenuBarEmptyArea) {
        // The empty area of a menu bar is left unpainted. Everything that no branch has taken goes
        // to Fusion.
        QProxyStyle::drawControl(element, option, painter, widget);
    }
    painter->restore();
}

void FlatStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex *option,
                                   QPainter *painter, const QWidget *widget) const
{
    // Asks the style itself, so the mirrored and adjusted rectangles of subControlRect() apply.
    const auto part = [&](SubControl which) { return subControlRect(control, option, which, widget); };
    painter->save();
    // paintButtonLabel() places icon and text side by side, so buttons with the text below the
    // icon fail every test here and end at Fusion.
    if (const auto *const button = qstyleoption_cast<const QStyleOptionToolButton *>(option);
        button && button->toolButtonStyle != Qt::ToolButtonTextUnderIcon) {
        paintToolButton(*painter, *this, *button, widget);
    } else if (const auto *const list = qstyleoption_cast<const QStyleOptionComboBox *>(option)) {
        // The look follows the use: an editable list is a field to type in, another one is a
        // button that opens a list.
        list->editable ? paintField(*painter, *list) : paintButton(*painter, *list);
        paintChevron(*painter, part(SC_ComboBoxArrow), Qt::DownArrow, textColor(*list));
    } else if (const auto *const box = qstyleoption_cast<const QStyleOptionSpinBox *>(option)) {
        paintField(*painter, *box);
        // At an end of the range the step in that direction isn't enabled, and its arrow is
        // greyed. In a disabled box both are grey, because textColor() checks that too.
        const auto color = [&](auto step) {
            return textColor(*box, box->stepEnabled & step ? Tone::Normal : Tone::Disabled);
        };
        paintChevron(*painter, part(SC_SpinBoxUp), Qt::UpArrow, color(QAbstractSpinBox::StepUpEnabled));
        paintChevron(*painter, part(SC_SpinBoxDown), Qt::DownArrow, color(QAbstractSpinBox::StepDownEnabled));
    } else if (control == CC_Slider) {
        paintSlider(*painter, *static_cast<const QStyleOptionSlider *>(option), part(SC_SliderHandle));
    } else if (control == CC_ScrollBar) {
        // Qt puts the bars of a scroll area into a container, so the area is the grandparent. A
        // bar elsewhere finds none and takes the window's colour.
        const QWidget *const area =
            widget && widget->parentWidget() ? widget->parentWidget()->parentWidget() : nullptr;
        const auto *const view = qobject_cast<const QAbstractScrollArea *>(area);
        // Filling with the background of the contents makes the bar look like a part of them; no
        // groove is painted.
        painter->fillRect(option->rect,
                          colorOf(*option, view ? view->viewport()->backgroundRole() : QPalette::Window));
        // At a scale of 1 the bar is 12 wide, so the insets leave a handle of 6, and a radius of 3
        // makes its ends round. The free pixels still belong to the handle for the mouse.
        paintRounded(*painter, part(SC_ScrollBarSlider).adjusted(3, 3, -3, -3), scaled(3),
                     shaded(*option, borderColor(option->palette)));
    } else {
        QProxyStyle::drawComplexControl(control, option, painter, widget);
    }
    painter->restore();
}
