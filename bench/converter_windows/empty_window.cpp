// Shows an empty window, to measure the minimum start time of a Qt program. If there is an argument, the
// window shows it as text, for which Qt has to load the fonts.

#include "first_paint.h"

#include <QLabel>

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    const ExitAfterFirstPaint exit;
    QWidget window;
    if (argc > 1)
        new QLabel(argv[1], &window);
    window.resize(820, 380);
    window.show();
    return application.exec();
}
