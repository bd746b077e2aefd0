#pragma once

#include "apps/ripper/state/rip/sector_range.h"

#include <QWidget>

// Shows the disc as a bar with marks for the tracks. Dragging with the mouse moves the nearer end of the
// range, which snaps to the marks.
class CDRipperRipAsOneBar : public QWidget
{
    Q_OBJECT

public:
    struct TrackMark {
        int number;
        uint32_t startLBA;
    };

    CDRipperRipAsOneBar(SectorRange &range, std::vector<TrackMark> marks);

Q_SIGNALS:
    void dragged();

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;

private:
    double xOf(uint32_t sector) const;
    uint32_t sectorAt(double x) const;

    SectorRange &range_;
    std::vector<TrackMark> marks_;
    bool isDraggingStart_ = true;
};
