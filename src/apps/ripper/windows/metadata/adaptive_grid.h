#pragma once

#include <QGridLayout>

// Arranges its widgets in one of two grids: in the wide one if its minimum width fits, and otherwise in the
// narrow one.
class AdaptiveGrid : public QLayout
{
public:
    struct Cell {
        int row, column, columnSpan = 1, rowSpan = 1;
    };

    explicit AdaptiveGrid(QWidget *parent);
    void add(QWidget *widget, const Cell &inWide, const Cell &inNarrow, Qt::Alignment alignment = {});

    QGridLayout wide;
    QGridLayout narrow;

    int count() const override { return wide.count(); }
    QLayoutItem *itemAt(int index) const override { return wide.itemAt(index); }
    QLayoutItem *takeAt(int index) override;
    void invalidate() override;
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;
    QSize minimumSize() const override;
    QSize sizeHint() const override { return wide.sizeHint(); }
    void setGeometry(const QRect &area) override;

private:
    void addItem(QLayoutItem *item) override { delete item; }   // nothing calls it: see add
    bool isWide(int width) const { return width >= wide.minimumSize().width(); }
};
