#pragma once

#include "ui/artwork/picture_view.h"

// Shows a picture with a frame around the part to use, which is the whole picture at first. The mouse draws a
// new frame. The arrow keys move it, or its lower right corner while Shift is pressed.
class CropView : public QWidget
{
public:
    explicit CropView(const QString &accessibleName, QWidget *parent = nullptr);

    void setImage(const QImage &image);
    bool hasImage() const { return !image_.isNull(); }
    void setEmptyMessage(const QString &message);   // shown while there is no picture
    QImage croppedImage() const { return image_.copy(frame_); }

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    void setFrame(const QRect &frame);
    QRect pictureArea() const { return picture_.areaIn(rect().adjusted(1, 1, -1, -1)); }
    QPoint imagePosition(const QPoint &position) const;

    QImage image_;
    QRect frame_;   // in pixels of the image
    PicturePainter picture_;
    QPoint dragStart_;
    QString emptyMessage_;
};
