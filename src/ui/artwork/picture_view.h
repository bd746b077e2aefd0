#pragma once

#include <QImage>
#include <QPixmap>
#include <QWidget>

// Paints a picture as large as fits into an area, with rounded corners. Without a picture, it paints a card
// with a disc. The scaled picture is cached until the area changes.
class PicturePainter
{
public:
    void setImage(QImage image);
    bool hasImage() const { return !image_.isNull(); }
    QRect areaIn(const QRect &area) const;                                        // where it will be painted
    QRect paint(QPainter &painter, const QRect &area, const QPalette &palette);   // returns the painted area

private:
    QImage image_;
    QPixmap scaledPixmap_;
};

class PictureView : public QWidget
{
public:
    explicit PictureView(const QString &accessibleName, QWidget *parent = nullptr);
    void setImage(QImage image);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    PicturePainter picture_;
};
