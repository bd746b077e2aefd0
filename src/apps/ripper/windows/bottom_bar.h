#pragma once

#include "apps/ripper/state/session.h"

#include <QStackedWidget>

class PlayerBar;
class ProgressRow;

// The foot of the main window: the progress of a rip or of a lookup, and otherwise the preview's controls.
class BottomBar : public QStackedWidget
{
    Q_OBJECT

public:
    explicit BottomBar(RipperSession &session);

private:
    void refresh();

    RipperSession &session_;
    PlayerBar *player_;
    ProgressRow *rip_, *lookup_;
};
