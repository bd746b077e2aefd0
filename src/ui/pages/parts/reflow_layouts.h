#pragma once

#include <QLayout>

#include <vector>

// Layouts that put their items side by side where there is room, and below each other where there is not.
class ReflowLayout : public QLayout
{
public:
    explicit ReflowLayout(QWidget *parent);
    ~ReflowLayout() override;

    void addItem(QLayoutItem *item) override { items_.append(item); }
    int count() const override { return static_cast<int>(items_.size()); }
    QLayoutItem *itemAt(int index) const override { return items_.value(index); }
    QLayoutItem *takeAt(int index) override;
    Qt::Orientations expandingDirections() const override { return Qt::Horizontal; }
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;
    QSize minimumSize() const override;
    QSize sizeHint() const override;
    void setGeometry(const QRect &area) override;

protected:
    using Items = QList<QLayoutItem *>;
    // A rectangle for each of the visible items, of which there is at least one.
    virtual std::vector<QRect> arrange(const Items &items, int width) const = 0;
    static int heightOf(const QLayoutItem *item, int width);

private:
    Items visibleItems() const;

    Items items_;
};

// As many columns of equal width as fit.
class ColumnsLayout : public ReflowLayout
{
public:
    ColumnsLayout(QWidget *parent, int columnGap, int rowGap);   // before scaling
    void setMostColumns(int columns, int narrowest = 0);         // without a width: what the items ask for

protected:
    std::vector<QRect> arrange(const Items &items, int width) const override;

private:
    int columnGap_, rowGap_;
    int mostColumns_ = 1;
    int narrowest_ = 0;
};

// One line at the items' own widths, or else columns.
class LineLayout : public ColumnsLayout
{
public:
    explicit LineLayout(QWidget *parent);

protected:
    std::vector<QRect> arrange(const Items &items, int width) const override;
};

// A label and its control, which begins at the label column.
class LabelledLayout : public ReflowLayout
{
public:
    // The column is never wider than half the row.
    LabelledLayout(QWidget *parent, int labelColumn) : ReflowLayout(parent), labelColumn_(labelColumn) {}

protected:
    std::vector<QRect> arrange(const Items &items, int width) const override;

private:
    int labelColumn_;
};

// A button at the right, and before it a wrapping text, if any.
class TrailingButtonLayout : public ReflowLayout
{
public:
    using ReflowLayout::ReflowLayout;

protected:
    std::vector<QRect> arrange(const Items &items, int width) const override;
};
