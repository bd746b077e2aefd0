#pragma once

#include "ui/toolkit/item_delegate.h"

#include <QWidget>

// Ratings are numbers from 0 to 10, shown as five stars.

QSize ratingStarsSize();
void paintRatingStars(QPainter &painter, const QRect &area, double rating, const QPalette &palette);

class QXRatingStarsCtrl : public QWidget
{
    Q_OBJECT

public:
    explicit QXRatingStarsCtrl(QWidget *parent = nullptr);

    double rating() const { return rating_; }
    void setRating(double rating);
    void setEditable(bool editable);   // with a click, the arrow keys, Space or a digit
    void setSummary(bool summary);     // shows "Rate All" instead of the rating
    QSize sizeHint() const override { return ratingStarsSize(); }

Q_SIGNALS:
    void rated(double rating);

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    void rate(double rating);

    double rating_ = 0;
    bool editable_ = false;
    bool summary_ = false;
};

// Shows stars in a column whose EditRole is the rating; cells without a rating are painted as usual. The user
// changes an editable cell with a click, the keys 0 to 5, or + and - for half a star.
class RatingDelegate : public ItemDelegate
{
public:
    using ItemDelegate::ItemDelegate;

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    QWidget *createEditor(QWidget *, const QStyleOptionViewItem &, const QModelIndex &) const override
    {
        return nullptr;
    }
    bool opensEditor(const QModelIndex &) const override { return false; }
    bool editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                     const QModelIndex &index) override;
};
