#pragma once

#include <QSize>

class QWidget;

// Windows are kept on their screen together with the frame that the desktop draws around them.

// The most that the window's own area can take.
QSize largestWindowSize(const QWidget *window);
// Call it after a visible window has grown: that happens to the right and downwards, where the screen may
// end.
void moveOntoScreen(QWidget *window);
// Calls moveOntoScreen whenever the window has appeared, since the desktop chooses its place and frame.
void keepNewWindowOnScreen(QWidget *window);
