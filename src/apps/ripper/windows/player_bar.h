#pragma once

#include "apps/ripper/state/preview.h"

#include <QWidget>

class QLabel;
class QSlider;
class QToolButton;

// The controls of a preview: buttons, position and volume.
class PlayerBar : public QWidget
{
    Q_OBJECT

public:
    PlayerBar(RangePreview &preview, bool hasTracks);

Q_SIGNALS:
    void playRequested();
    void stepRequested(int step);   // 1 for the next track, -1 for the previous one

private:
    void refresh();

    RangePreview &preview_;
    QToolButton *play_, *pause_, *stop_;
    QSlider *position_;
    QLabel *elapsed_, *remaining_;
    QSlider *volume_;
};
