#pragma once

#include <QListWidget>

// Shows covers as tiles, each with a title and a line of details.
class CoverGrid : public QListWidget
{
public:
    CoverGrid();

    static QSize thumbnailSize();   // in device pixels; call it on the main thread
    void addCover(const QImage &thumbnail, const QString &title, const QString &details,
                  const QString &toolTip);
    void setEmptyMessage(const QString &message, const QString &iconName = "images");

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QString emptyMessage_, emptyIcon_;
};
