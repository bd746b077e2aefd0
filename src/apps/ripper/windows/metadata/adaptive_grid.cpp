/*
 * Lays out widgets by keeping an item for each widget in all three grids, of which current_ is the
 * one in use. setGeometry picks the grid by the width and updates the Tab order if the grid has
 * changed. heightForWidth makes the same choice through gridFor, but leaves current_ alone.
 */
#include "apps/ripper/windows/metadata/adaptive_grid.h"

#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QWidget>

AdaptiveGrid::AdaptiveGrid(QWidget *parent) : QLayout(parent)
{
    setContentsMargins({});
    for (QGridLayout *const grid : grids) {
        grid->setContentsMargins({});
        grid->setSpacing(scaled(Metrics::gap));
    }
}

void AdaptiveGrid::add(QWidget *widget, const Cell &inWide, const Cell &inMedium, const Cell &inNarrow,
                       Qt::Alignment alignment)
{
    // The grids have no parent of their own, so this layout gives the widget its parent.
    addChildWidget(widget);
    for (const auto &[grid, cell] : {std::pair{&wide, inWide}, {&medium, inMedium}, {&narrow, inNarrow}})
        grid->addItem(new QWidgetItem(widget), cell.row, cell.column, cell.rowSpan, cell.columnSpan,
                      alignment);
}

QLayoutItem *AdaptiveGrid::takeAt(int index)
{
    const QLayoutItem *const item = itemAt(index);
    if (!item)
        return nullptr;
    // The index counts in the current grid, so the items in the other grids are found by their
    // widget. The caller gets only the current grid's item; the others are deleted here.
    for (QGridLayout *const grid : grids)
        if (grid != current_)
            delete grid->takeAt(grid->indexOf(item->widget()));
    return current_->takeAt(index);
}

void AdaptiveGrid::invalidate()
{
    for (QGridLayout *const grid : grids)
        grid->invalidate();
    QLayout::invalidate();
}

QGridLayout &AdaptiveGrid::gridFor(int width) const
{
    // With minimum widths of 900, 600 and 400, a width of 700 gives the medium grid. A width of
    // 300 gives the narrow one, although it doesn't fit.
    for (QGridLayout *const grid : grids)
        if (width >= grid->minimumSize().width())
            return *grid;
    return *grids[2];
}

int AdaptiveGrid::heightForWidth(int width) const
{
    const QGridLayout &grid = gridFor(width);
    return grid.hasHeightForWidth() ? grid.heightForWidth(width) : grid.sizeHint().height();
}

// Returns the minimum height for the current width, since windows don't use heightForWidth to determine their
// minimum size.
QSize AdaptiveGrid::minimumSize() const
{
    const bool isPlaced = parentWidget()->isVisible() && geometry().isValid();
    return {narrow.minimumSize().width(),
            heightForWidth(isPlaced ? geometry().width() : QWIDGETSIZE_MAX / 2)};
}

void AdaptiveGrid::setGeometry(const QRect &area)
{
    QLayout::setGeometry(area);
    QGridLayout &grid = gridFor(area.width());
    grid.invalidate();   // otherwise it does nothing if it had this area before the other grid was used
    grid.setGeometry(area);
    if (std::exchange(current_, &grid) != &grid)
        orderTabsByLayout(parentWidget());
}
