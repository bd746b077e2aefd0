#pragma once

#include <QGridLayout>

// Arranges its widgets in one of three grids: in the first one whose minimum width fits. Tab follows the
// order of the items in that grid.
class AdaptiveGrid : public QLayout
{
public:
    struct Cell {
        int row, column, columnSpan = 1, rowSpan = 1;
    };

    explicit AdaptiveGrid(QWidget *parent);
    void add(QWidget *widget, const Cell &inWide, const Cell &inMedium, const Cell &inNarrow,
             Qt::Alignment alignment = {});

    QGridLayout wide, medium, narrow;
    QGridLayout *const grids[3] = {&wide, &medium, &narrow};

    int count() const override { return wide.count(); }
    QLayoutItem *itemAt(int index) const override { return current_->itemAt(index); }
    QLayoutItem *takeAt(int index) override;
    void invalidate() override;
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;
    QSize minimumSize() const override;
    QSize sizeHint() const override { return wide.sizeHint(); }
    void setGeometry(const QRect &area) override;

private:
    void addItem(QLayoutItem *item) override { delete item; }   // nothing calls it: see add
    QGridLayout &gridFor(int width) const;

    QGridLayout *current_ = &wide;
};
