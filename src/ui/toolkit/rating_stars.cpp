/*
 * Draws ratings from 0 to 10 as five stars and turns clicks and keys into new ratings, both in a
 * widget of its own and in the cells of an item view. Painting and hit testing share the same
 * centred row of stars, so a click gives the rating that is seen at that place. The widget keeps
 * its rating and emits a signal when the user sets one. The delegate keeps nothing: it reads the
 * rating from the model's EditRole and writes a new one back with setData.
 */
#include "ui/toolkit/rating_stars.h"

#include "ui/models/formatters.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/shapes.h"
#include "ui/toolkit/theme.h"

#include <QKeyEvent>

#include <cmath>
#include <optional>

namespace
{

constexpr double StarsBelowTextOpacity = 0.3;
constexpr int StarCount = 5;
constexpr double MaxRating = 10;

QRect starsRect(const QRect &area)
{
    return QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, ratingStarsSize(), area);
}

// Rounds to whole numbers, which are half stars. In a row 75 pixels wide, a click 20 pixels from
// its left edge gives 20 * 10 / 75 = 2.67, so 3, or one and a half stars. Clicks beside the row
// are clamped to 0 or 10.
double ratingAt(int x, const QRect &area)
{
    const QRect row = starsRect(area);
    return std::clamp(std::round((x - row.left()) * MaxRating / row.width()), 0.0, MaxRating);
}

// Digits set whole stars, so 3 gives 6. Plus and minus round first, so 7.4 becomes 8 or 6. Callers
// must tell an empty result, for other keys, from the valid rating 0.
std::optional<double> ratingForKey(int key, double rating)
{
    if (key >= Qt::Key_0 && key <= Qt::Key_5)
        return 2 * (key - Qt::Key_0);
    if (key == Qt::Key_Plus || key == Qt::Key_Minus)
        return std::clamp(std::round(rating) + (key == Qt::Key_Plus ? 1 : -1), 0.0, MaxRating);
    return std::nullopt;
}

}   // namespace

QSize ratingStarsSize()
{
    return {StarCount * scaled(15), scaled(Metrics::iconSize)};
}

void paintRatingStars(QPainter &painter, const QRect &area, double rating, const QPalette &palette)
{
    const QRect row = starsRect(area);
    const int step = row.width() / StarCount;
    const auto paintRow = [&](const QIcon &star) {
        for (int i = 0; i < StarCount; ++i)
            star.paint(&painter, {row.left() + i * step + 1, row.top(), step - 2, row.height()});
    };
    painter.save();
    paintRow(icon("star", blendColors(toneColor(Tone::Disabled, palette), borderColor(palette), 0.5)));
    // The filled stars are cut off at the rating's share of the row: 7 shows 70 percent of it,
    // three stars and half of the fourth. Intersecting keeps a clip that the painter already has.
    painter.setClipRect(
        QRectF(row.left(), row.top(), row.width() * std::clamp(rating / MaxRating, 0.0, 1.0), row.height()),
        Qt::IntersectClip);
    paintRow(icon("star-fill", Tone::Secondary));
    painter.restore();
}

QXRatingStarsCtrl::QXRatingStarsCtrl(QWidget *parent) : QWidget(parent)
{
    setAccessibleName("Rating");
    setRating(0);
}

// Doesn't emit rated, so a value set by the program isn't taken for the user's choice.
void QXRatingStarsCtrl::setRating(double rating)
{
    rating_ = rating;
    setAccessibleDescription(describeRating(rating));
    update();
}

void QXRatingStarsCtrl::setEditable(bool editable)
{
    editable_ = editable;
    // With TabFocus, a click rates without moving the keyboard focus here.
    setFocusPolicy(editable ? Qt::TabFocus : Qt::NoFocus);
}

void QXRatingStarsCtrl::setSummary(bool summary)
{
    summary_ = summary;
    update();
}

void QXRatingStarsCtrl::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    if (summary_) {
        painter.setOpacity(StarsBelowTextOpacity);
        paintRatingStars(painter, rect(), 0, palette());
        painter.setOpacity(1);
    }
    if (summary_ || rating_ <= 0) {
        painter.setPen(toneColor(summary_ ? Tone::Normal : Tone::Disabled, palette()));
        painter.drawText(rect(), Qt::AlignCenter, summary_ ? "Rate All" : "Not Rated");
    } else {
        paintRatingStars(painter, rect(), rating_, palette());
    }
    if (hasFocus())
        paintFocusRing(painter, rect(), palette(), scaled(4));
}

void QXRatingStarsCtrl::rate(double rating)
{
    // The rating is stored first, so a slot that calls rating() gets the new one.
    setRating(rating);
    Q_EMIT rated(rating);
}

void QXRatingStarsCtrl::mousePressEvent(QMouseEvent *event)
{
    if (editable_ && event->button() == Qt::LeftButton)
        rate(ratingAt(event->pos().x(), rect()));
    else
        event->ignore();
}

void QXRatingStarsCtrl::keyPressEvent(QKeyEvent *event)
{
    const int key = event->key() == Qt::Key_Right  ? Qt::Key_Plus
                    : event->key() == Qt::Key_Left ? Qt::Key_Minus
                                                   : event->key();
    std::optional<double> rating = ratingForKey(key, rating_);
    // From 5 this goes to 6, from 9 to 10, and from 10 to 0.
    if (key == Qt::Key_Space)   // the next whole star, and no stars after the last one
        rating = rating_ < MaxRating ? std::floor(rating_ / 2) * 2 + 2 : 0;
    if (rating && editable_)
        rate(*rating);
    else
        event->ignore();
}

void RatingDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                           const QModelIndex &index) const
{
    const QVariant rating = index.data(Qt::EditRole);
    if (!rating.isValid())
        return ItemDelegate::paint(painter, option, index);
    paintBackground(painter, option);
    const QString text = index.data(Qt::DisplayRole).toString();   // "Rate All", over empty stars
    painter->save();
    painter->setOpacity(text.isEmpty() ? 1 : StarsBelowTextOpacity);
    paintRatingStars(*painter, option.rect, rating.toDouble(), option.palette);
    painter->setOpacity(1);
    painter->setFont(index.data(BoldRole).toBool() ? boldFont() : option.font);
    painter->setPen(toneColor(Tone::Normal, option.palette));
    painter->drawText(option.rect, Qt::AlignCenter, text);
    painter->restore();
}

QSize RatingDelegate::sizeHint(const QStyleOptionViewItem &, const QModelIndex &) const
{
    return {ratingStarsSize().width() + 2 * scaled(Metrics::gap), scaled(Metrics::rowHeight)};
}

bool RatingDelegate::editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                                 const QModelIndex &index)
{
    std::optional<double> rating;
    if (event->type() == QEvent::KeyPress)
        rating = ratingForKey(static_cast<QKeyEvent *>(event)->key(), index.data(Qt::EditRole).toDouble());
    else if (event->type() == QEvent::MouseButtonPress &&
             static_cast<QMouseEvent *>(event)->button() == Qt::LeftButton)
        rating = ratingAt(static_cast<QMouseEvent *>(event)->pos().x(), option.rect);
    // False leaves the event to the view: for other input, for a cell that isn't both editable and
    // enabled, and when the model refuses the value.
    return rating && index.flags().testFlags(Qt::ItemIsEditable | Qt::ItemIsEnabled) &&
           model->setData(index, *rating);
}
