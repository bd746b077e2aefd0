/*
 * Implements layouts whose arrangement depends on the available width. A subclass supplies only
 * arrange, which computes rectangles relative to the top left corner without moving anything. The
 * base class calls it both to measure the height for a width and to place the items, so the two
 * always agree. Hidden items are removed beforehand, and arrange is never called with an empty
 * list, on which the subclasses rely when they use the first or last item.
 */
#include "ui/pages/parts/reflow_layouts.h"

#include "ui/toolkit/theme.h"

#include <QWidget>

#include <algorithm>

static constexpr int PreferredWidth = 420;

ReflowLayout::ReflowLayout(QWidget *parent) : QLayout(parent)
{
    setContentsMargins(0, 0, 0, 0);
}

ReflowLayout::~ReflowLayout()
{
    // A layout owns its items, though not the widgets in them, which belong to their parent
    // widget.
    qDeleteAll(items_);
}

QLayoutItem *ReflowLayout::takeAt(int index)
{
    // Qt calls this with index 0 until it gets null, so an invalid index must not be an error. The
    // caller becomes the owner of the item.
    return index >= 0 && index < items_.size() ? items_.takeAt(index) : nullptr;
}

ReflowLayout::Items ReflowLayout::visibleItems() const
{
    Items items = items_;
    items.removeIf([](const QLayoutItem *item) { return item->isEmpty(); });
    return items;
}

int ReflowLayout::heightOf(const QLayoutItem *item, int width)
{
    // Wrapped texts and nested reflow layouts get higher as they get narrower, so their size hint
    // alone would be wrong here.
    return item->hasHeightForWidth() ? item->heightForWidth(width) : item->sizeHint().height();
}

int ReflowLayout::heightForWidth(int width) const
{
    int height = 0;
    if (const Items items = visibleItems(); !items.isEmpty())
        for (const QRect &place : arrange(items, width))
            height = std::max(height, place.y() + place.height());
    return height;
}

// Returns the minimum height for the current width, since windows don't use heightForWidth to determine their
// minimum size.
QSize ReflowLayout::minimumSize() const
{
    int width = 0;
    for (const QLayoutItem *item : visibleItems())
        width = std::max(width, item->minimumSize().width());
    // Before the layout has a real width, a huge one is assumed. Items then go side by side where
    // possible, and the minimum height doesn't start out too large.
    const bool isPlaced = parentWidget()->isVisible() && geometry().isValid();
    return {width, heightForWidth(isPlaced ? geometry().width() : QWIDGETSIZE_MAX / 2)};
}

QSize ReflowLayout::sizeHint() const
{
    const int width = std::max(minimumSize().width(), scaled(PreferredWidth));
    return {width, heightForWidth(width)};
}

void ReflowLayout::setGeometry(const QRect &area)
{
    QLayout::setGeometry(area);
    const Items items = visibleItems();
    if (items.isEmpty())
        return;
    const std::vector<QRect> places = arrange(items, area.width());
    // arrange counts from (0, 0), so each rectangle is moved to where the area begins.
    for (qsizetype i = 0; i < items.size(); ++i)
        items[i]->setGeometry(places[static_cast<size_t>(i)].translated(area.topLeft()));
}

ColumnsLayout::ColumnsLayout(QWidget *parent, int columnGap, int rowGap)
    : ReflowLayout(parent), columnGap_(scaled(columnGap)), rowGap_(scaled(rowGap))
{
}

void ColumnsLayout::setMaxColumns(int columns, int minColumnWidth)
{
    maxColumns_ = std::max(columns, 1);
    minColumnWidth_ = scaled(minColumnWidth);
    invalidate();
}

std::vector<QRect> ColumnsLayout::arrange(const Items &items, int width) const
{
    // At least 1, so that the division below can't be by zero when the gap is 0 as well.
    int minColumnWidth = std::max(minColumnWidth_, 1);
    for (const QLayoutItem *item : items)
        if (maxColumns_ > 1)
            minColumnWidth =
                std::max(minColumnWidth, (minColumnWidth_ ? item->minimumSize() : item->sizeHint()).width());
    // Each column counts with one gap, and the width gets one extra gap for the last column. A
    // width of 420, a gap of 20 and a minimum of 100 give 440 / 120 = 3 columns of 440 / 3 - 20 =
    // 126. The clamp keeps one column even if it is too narrow.
    const int columns = std::clamp((width + columnGap_) / (minColumnWidth + columnGap_), 1, maxColumns_);
    const int columnWidth = (width + columnGap_) / columns - columnGap_;

    std::vector<QRect> places;
    for (int first = 0, top = 0; first < items.size(); first += columns) {
        const Items row = items.mid(first, columns);
        int height = 0;
        // All items in a row get the height of the highest, so the next row starts below every one
        // of them.
        for (const QLayoutItem *item : row)
            height = std::max(height, heightOf(item, columnWidth));
        for (int column = 0; column < row.size(); ++column)
            places.emplace_back(column * (columnWidth + columnGap_), top, columnWidth, height);
        top += height + rowGap_;
    }
    return places;
}

LineLayout::LineLayout(QWidget *parent) : ColumnsLayout(parent, 4, 4)
{
    setMaxColumns(2);
}

std::vector<QRect> LineLayout::arrange(const Items &items, int width) const
{
    std::vector<QRect> places;
    int left = 0;
    for (const QLayoutItem *item : items) {
        places.emplace_back(QPoint(left, 0), item->sizeHint());
        left += item->sizeHint().width() + scaled(Metrics::pageMargin);
    }
    // right() is the last pixel inside, so a line that ends at 299 still fits into a width of 300.
    // The columns are used only if the line is too long.
    return places.back().right() < width ? places : ColumnsLayout::arrange(items, width);
}

std::vector<QRect> LabelledLayout::arrange(const Items &items, int width) const
{
    const QSize label = items.first()->sizeHint();
    const QLayoutItem *const control = items.last();
    const int gap = scaled(Metrics::gap);
    // The column is limited to half the width, but never cuts off the label: with a column of 150
    // and a width of 260, the control starts at 130, or at 170 if label and gap need that much.
    const int left = std::max(std::min(labelColumn_, width / 2), label.width() + gap);
    const auto controlAt = [&](int x, int y) {
        const int room = std::min(width - x, control->maximumSize().width());
        return QRect(x, y, room, heightOf(control, room));
    };
    // If even the narrowest control doesn't fit beside the label, it goes below and starts at the
    // left edge.
    if (left + control->minimumSize().width() > width)
        return {QRect(0, 0, width, label.height()), controlAt(0, label.height() + gap / 2)};
    const QRect place = controlAt(left, 0);
    // Beside a high control, such as a list, the label stays level with its first line instead of
    // being centred on the whole height.
    const int lineHeight =
        std::clamp(place.height(), label.height(), std::max(label.height(), scaled(Metrics::controlHeight)));
    return {QRect(0, 0, left - gap, lineHeight), place};
}

std::vector<QRect> TrailingButtonLayout::arrange(const Items &items, int width) const
{
    // The button must be the last item added. When it is the only visible one, it stays at the
    // right.
    const QSize size = items.last()->sizeHint();
    const QRect button(QPoint(width - size.width(), 0), size);
    if (items.size() == 1)
        return {button};
    const int gap = scaled(Metrics::gap);
    // The text needs a scaled 260 to stay beside the button. Without scaling, a width of 400, a
    // button of 80 and a gap of 10 leave 310, which is enough, but a width of 340 leaves 250, and
    // the button moves below the text.
    if (const int beside = button.left() - gap; beside >= scaled(260))
        return {QRect(0, 0, beside, std::max(size.height(), heightOf(items.first(), beside))), button};
    const int height = heightOf(items.first(), width);
    return {QRect(0, 0, width, height), button.translated(0, height + gap / 2)};
}
