/*
 * Decides how large controls are and where their parts lie, and tracks the Alt key for the
 * underlines of mnemonics. Qt asks for a size first, through sizeFromContents(), and later for the
 * parts within the rectangle that the layout granted. The paddings in both answers must agree, or
 * texts are cut off or sit off centre. Most lengths pass through scaled(), while corrections of a
 * few pixels stay unscaled. Rectangles are calculated for left-to-right layouts and mirrored by
 * visualRect() where the sides differ.
 */
#include "ui/toolkit/style.h"

#include "ui/toolkit/theme.h"

#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QMenu>
#include <QScreen>
#include <QStyleOption>
#include <QStyledItemDelegate>

namespace
{

constexpr int FieldPadding = 8;
constexpr int ArrowWidth = 26;   // of drop-down lists
constexpr int StepperWidth = 20;

// Gives controls in one row the same height, unless large contents need more. The 4 leaves two
// pixels above and below the contents.
QSize controlSize(int width, int contentHeight)
{
    return {width, std::max(contentHeight + 4, scaled(Metrics::controlHeight))};
}

// Tells whether the widget is the editor within a drop-down list or spin box. The outer control
// supplies the padding and frame then, so adding them here would count them twice.
bool isInsideField(const QWidget *widget)
{
    const QWidget *const parent = widget ? widget->parentWidget() : nullptr;
    return qobject_cast<const QComboBox *>(parent) || qobject_cast<const QAbstractSpinBox *>(parent);
}

// A link stays as small as its text, without the common control height. Other buttons get side
// margins, and those in a dialog's button box or with the primary variant also a minimum width. At
// a scale of 1, a text of 40 pixels needs 40 + 28 = 68, which becomes 88 in a button box.
QSize pushButtonSize(const QStyleOptionButton &button, const QSize &contents, const QWidget *widget)
{
    if (hasVariant(widget, LinkProperty))
        return contents + QSize(4, 4);
    const int width = contents.width() + scaled(button.icon.isNull() ? 28 : 30);
    const bool isInFooter = widget && qobject_cast<const QDialogButtonBox *>(widget->parentWidget());
    return controlSize(std::max(width, isInFooter || hasVariant(widget, PrimaryProperty) ? scaled(88) : 0),
                       contents.height());
}

QSize toolButtonSize(const QStyleOptionToolButton &button, const QSize &contents)
{
    // At least as wide as the common height, so that a small icon gets a square button.
    if (button.toolButtonStyle == Qt::ToolButtonIconOnly)
        return controlSize(std::max(contents.width() + 4, scaled(Metrics::controlHeight)), contents.height());
    // The additional 16 for an arrow are what paintButtonLabel() takes away from the label's area
    // again.
    const bool hasArrow = button.features & QStyleOptionToolButton::HasMenu;
    return controlSize(contents.width() + scaled(hasArrow ? 30 : 14), contents.height());
}

// Returns the part for a left-to-right layout; the caller mirrors it. Without buttons the steppers
// have no width, and the edit field extends over their space.
QRect spinBoxPart(const QStyleOptionSpinBox &box, QStyle::SubControl part)
{
    const QRect all = box.rect;
    const int steppers = box.buttonSymbols == QAbstractSpinBox::NoButtons ? 0 : scaled(StepperWidth);
    // The upper stepper; the lower one follows directly below it. In a box 28 pixels high each
    // gets 28 / 2 - 3 = 11 rows, from 3 to 13 and from 14 to 24, which leaves three rows free at
    // the top and at the bottom.
    const QRect right(all.right() - steppers - 1, all.top() + 3, steppers, all.height() / 2 - 3);
    switch (part) {
    case QStyle::SC_SpinBoxUp:
        return right;
    case QStyle::SC_SpinBoxDown:
        return right.translated(0, right.height());
    case QStyle::SC_SpinBoxEditField:
        // Two pixels less than the padding, because the line edit inside adds two of its own.
        return all.adjusted(scaled(FieldPadding) - 2, 2, -steppers - 3, -2);
    default:
        return all;
    }
}

}   // namespace

// Qt calls this before a widget is first shown. The new delegate is a child of its list, which
// deletes it. A delegate that the application has set doesn't match the class name and is kept,
// and a repeated call finds nothing to replace.
void FlatStyle::polish(QWidget *widget)
{
    QProxyStyle::polish(widget);
    // The default delegate of a drop-down list paints menu items, and ignores the row height of the style.
    if (auto *const box = qobject_cast<QComboBox *>(widget);
        box && box->itemDelegate()->inherits("QComboMenuDelegate"))
        box->setItemDelegate(new QStyledItemDelegate(box));
    // Key events reach the window's filter as they are passed up or checked for shortcuts, so
    // single controls need no filter. Installing it again doesn't make it run twice.
    if (widget->isWindow())
        widget->installEventFilter(this);
}

bool FlatStyle::eventFilter(QObject *, QEvent *event)
{
    // After Alt+Tab the release of the key goes to another window, so losing activation must end
    // the underlines as well.
    bool shows = showsMnemonics_ && event->type() != QEvent::WindowDeactivate;
    // A focused widget may consume the key press, but ShortcutOverride is sent before it. Both
    // count as pressed.
    if (event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease ||
        event->type() == QEvent::ShortcutOverride)
        if (static_cast<QKeyEvent *>(event)->key() == Qt::Key_Alt)
            shows = event->type() != QEvent::KeyRelease;
    // Repaints just when the value changes, since a held key repeats its events. All windows share
    // the value, so all of them are updated.
    if (std::exchange(showsMnemonics_, shows) != shows)
        for (QWidget *window : QApplication::topLevelWidgets())
            window->update();
    // The event is observed, not consumed, so that Alt still opens the menu bar.
    return false;
}

int FlatStyle::pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const
{
    switch (metric) {
    case PM_SmallIconSize:
    case PM_ButtonIconSize:
    case PM_TabBarIconSize:
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
    case PM_ExclusiveIndicatorWidth:
    case PM_ExclusiveIndicatorHeight:
    case PM_SliderLength:
    case PM_SliderControlThickness:
        return scaled(Metrics::iconSize);
    case PM_SliderThickness:
    case PM_TreeViewIndentation:
    case PM_MenuButtonIndicator:
        return scaled(20);
    case PM_CheckBoxLabelSpacing:
    case PM_RadioButtonLabelSpacing:
    case PM_LayoutHorizontalSpacing:
    case PM_LayoutVerticalSpacing:
    case PM_HeaderMargin:
        return scaled(Metrics::gap);
    case PM_FocusFrameHMargin:   // item views pad their texts, icons and check boxes by one more than this
        return qobject_cast<const QAbstractItemView *>(widget) ? scaled(Metrics::gap) - 1 : 2;
    case PM_DefaultFrameWidth:   // space for round corners and the focus ring
        return isTextArea(widget) ? scaled(3) : QProxyStyle::pixelMetric(metric, option, widget);
    case PM_ScrollBarExtent:
        return scaled(12);
    case PM_MenuBarHMargin:
    case PM_MenuHMargin:
    case PM_MenuVMargin:
        return scaled(4);
    // Qt leaves three times this value free when a menu is higher than the screen.
    case PM_MenuDesktopFrameWidth:
        // A third of the screen stays free beside a long menu: with 900 available pixels this is
        // 100, and three times that is 300. hasVariant() is false for null, so the widget can be
        // used here.
        return hasVariant(widget, LongProperty) ? widget->screen()->availableGeometry().height() / 9 : 0;
    case PM_SplitterWidth:
        return 1;
    // Labels of pressed buttons and selected tabs stay in place; the colour shows the state.
    case PM_ButtonShiftHorizontal:
    case PM_ButtonShiftVertical:
    case PM_TabBarTabShiftVertical:
        return 0;
    default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

int FlatStyle::styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                         QStyleHintReturn *result) const
{
    switch (hint) {
    case SH_DialogButtonBox_ButtonsHaveIcons:
    case SH_EtchDisabledText:
    case SH_ComboBox_Popup:
    case SH_ItemView_ChangeHighlightOnFocus:
    case SH_ItemView_ActivateItemOnSingleClick:
        return false;
    case SH_ItemView_ShowDecorationSelected:
    case SH_Menu_Scrollable:   // rather than in several columns
        return true;
    case SH_UnderlineShortcut:
        // Menus show their underlines even without Alt, since their letters work alone once the
        // menu is open.
        return showsMnemonics_ || qobject_cast<const QMenu *>(widget);
    case SH_DialogButtonLayout:
        return QDialogButtonBox::GnomeLayout;
    case SH_LineEdit_PasswordCharacter:
        return u'\u2022';
    // A click on the groove moves the handle there instead of by a page.
    case SH_Slider_AbsoluteSetButtons:
        return Qt::LeftButton;
    default:
        return QProxyStyle::styleHint(hint, option, widget, result);
    }
}

QSize FlatStyle::sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &contents,
                                  const QWidget *widget) const
{
    // Calculated for every type, as many cases merely raise Fusion's height to a minimum and keep
    // its width.
    const QSize defaultSize = QProxyStyle::sizeFromContents(type, option, contents, widget);
    switch (type) {
    case CT_PushButton:
        return pushButtonSize(*static_cast<const QStyleOptionButton *>(option), contents, widget);
    case CT_ToolButton:
        return toolButtonSize(*static_cast<const QStyleOptionToolButton *>(option), contents);
    case CT_LineEdit:
        return isInsideField(widget)
                   ? contents
                   : controlSize(contents.width() + 2 * scaled(FieldPadding), contents.height());
    case CT_ComboBox:
        // The width covers the padding before the text, the arrow, and a gap between them. It must
        // not be less than what subControlRect() takes away.
        return controlSize(contents.width() + scaled(FieldPadding + ArrowWidth + Metrics::gap),
                           contents.height() + 4);
    case CT_SpinBox:
        return controlSize(contents.width() + scaled(FieldPadding + StepperWidth) + 4, contents.height());
    case CT_CheckBox:
    case CT_RadioButton:
        return defaultSize.expandedTo({0, scaled(22)});
    case CT_HeaderSection:
        return {defaultSize.width(), std::max(option->fontMetrics.height(), scaled(Metrics::controlHeight))};
    case CT_MenuBarItem:
        return contents.isEmpty() ? defaultSize : contents + QSize(scaled(16), scaled(7));
    case CT_TabBarTab:
        return defaultSize.expandedTo({0, scaled(Metrics::controlHeight)});
    case CT_ItemViewItem:
        return defaultSize.expandedTo({0, scaled(Metrics::rowHeight)});
    // Separators keep their low height; the minimum is for entries that can be chosen.
    case CT_MenuItem:
        return static_cast<const QStyleOptionMenuItem *>(option)->menuItemType ==
                       QStyleOptionMenuItem::Separator
                   ? defaultSize
                   : defaultSize.expandedTo({0, scaled(26)});
    default:
        return defaultSize;
    }
}

QRect FlatStyle::subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const
{
    switch (element) {
    case SE_LineEditContents: {
        // A line edit adds two pixels of its own.
        const int padding = isInsideField(widget) ? 0 : scaled(FieldPadding) - 2;
        return option->rect.adjusted(padding, 0, -padding, 0);
    }
    case SE_HeaderArrow: {
        // The space at the right end of the section, one gap away from its edge.
        // paintHeaderParts() passes it to the arrow's painting.
        const int width = scaled(9), left = option->rect.right() - scaled(Metrics::gap) - width;
        return visualRect(option->direction, option->rect,
                          {left, option->rect.top(), width, option->rect.height()});
    }
    case SE_CheckBoxFocusRect:
    case SE_RadioButtonFocusRect:
        // An empty rectangle also makes PE_FrameFocusRect paint nothing, because it checks for a
        // valid one.
        return {};   // the indicator shows the focus
    default:
        return QProxyStyle::subElementRect(element, option, widget);
    }
}

QRect FlatStyle::subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part,
                                const QWidget *widget) const
{
    const QRect all = option->rect;
    if (control == CC_SpinBox)
        return visualRect(option->direction, all,
                          spinBoxPart(*static_cast<const QStyleOptionSpinBox *>(option), part));
    // Moves both edges: the arrow's area keeps its full width and ends two pixels before the
    // border.
    if (control == CC_ComboBox && part == SC_ComboBoxArrow)
        return visualRect(option->direction, all,
                          all.adjusted(all.width() - scaled(ArrowWidth) - 2, 0, -2, 0));
    // One pixel less than the padding, which paintCurrentItem() adds again for lists that aren't
    // editable.
    if (control == CC_ComboBox && part == SC_ComboBoxEditField)
        return visualRect(option->direction, all,
                          all.adjusted(scaled(FieldPadding) - 1, 2, -scaled(ArrowWidth), -2));
    if (control == CC_ScrollBar && (part == SC_ScrollBarAddLine || part == SC_ScrollBarSubLine))
        return {};
    if (control == CC_ScrollBar) {
        // Hides the arrow buttons: Fusion lays out a scroll bar that is longer by their size, so that they
        // are outside.
        QStyleOptionSlider bar = *static_cast<const QStyleOptionSlider *>(option);
        // Both ends lose one arrow's length. A vertical bar of 200 pixels with arrows of 12 is
        // laid out as 224, so its groove covers 12 to 211, and moving it back by 12 gives 0 to
        // 199. The thickness stays the same, since the other coordinate is 0.
        const int arrow = pixelMetric(PM_ScrollBarExtent, option, widget);
        const QPoint along = bar.orientation == Qt::Horizontal ? QPoint(arrow, 0) : QPoint(0, arrow);
        bar.rect.setBottomRight(all.bottomRight() + 2 * along);
        return QProxyStyle::subControlRect(control, &bar, part, widget).translated(-along);
    }
    return QProxyStyle::subControlRect(control, option, part, widget);
}
