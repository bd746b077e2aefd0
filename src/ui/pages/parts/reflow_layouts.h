#pragma once

#include <QLayout>

#include <vector>

// The base class of layouts that place items side by side if there is enough width, and otherwise below each
// other.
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
    // Returns a rectangle for each of the visible items. There is at least one.
    virtual std::vector<QRect> arrange(const Items &items, int width) const = 0;
    static int heightOf(const QLayoutItem *item, int width);

private:
    Items visibleItems() const;

    Items items_;
};

// Arranges items in as many columns of equal width as fit.
class ColumnsLayout : public ReflowLayout
{
public:
    ColumnsLayout(QWidget *parent, int columnGap, int rowGap);   // before scaling
    void setMaxColumns(int columns, int minColumnWidth = 0);   // minColumnWidth 0: the items' preferred width

protected:
    std::vector<QRect> arrange(const Items &items, int width) const override;

private:
    int columnGap_, rowGap_;
    int maxColumns_ = 1;
    int minColumnWidth_ = 0;
};

// Arranges items in one line with their preferred widths, or in columns if that is too wide.
class LineLayout : public ColumnsLayout
{
public:
    explicit LineLayout(QWidget *parent);

protected:
    std::vector<QRect> arrange(const Items &items, int width) const override;
};

// Places a control beside its label, after the label column.
class LabelledLayout : public ReflowLayout
{
public:
    // The label column takes at most half the width of the row.
    LabelledLayout(QWidget *parent, int labelColumn) : ReflowLayout(parent), labelColumn_(labelColumn) {}

protected:
    std::vector<QRect> arrange(const Items &items, int width) const override;

private:
    int labelColumn_;
};

// Places a button at the right, and a wrapped text, if there is one, to its left.
class TrailingButtonLayout : public ReflowLayout
{
public:
    using ReflowLayout::ReflowLayout;

protected:
    std::vector<QRect> arrange(const Items &items, int width) const override;
};
