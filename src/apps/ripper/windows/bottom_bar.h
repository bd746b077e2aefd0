#pragma once

#include "apps/ripper/state/session.h"

#include <QStackedWidget>

class PlayerBar;
class ProgressRow;

// The bar at the bottom of the main window. It shows the progress of a rip or of what a rip needs, and
// otherwise the controls of the preview.
class BottomBar : public QStackedWidget
{
    Q_OBJECT

public:
    explicit BottomBar(RipperSession &session);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void refresh();
    void showPreparation(QString text, std::optional<int> percent);

    RipperSession &session_;
    PlayerBar *player_;
    ProgressRow *rip_, *lookup_;
    class QPushButton *cancelLookup_;
};
