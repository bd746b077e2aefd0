// The least that a Qt program with a window takes to start.

#include "first_paint.h"

#include <QWidget>

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    const ExitAfterFirstPaint exit;
    QWidget window;
    window.resize(820, 380);
    window.show();
    return application.exec();
}
