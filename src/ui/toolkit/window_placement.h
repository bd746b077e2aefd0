#pragma once

#include <QPoint>
#include <QSize>

class QWidget;

// These functions keep windows on their screen, including the frame that the desktop draws around them.

// The largest size that a window can have without its frame.
QSize largestWindowSize(const QWidget *window);
// Call this after a visible window has grown, since its right and lower edges may have moved off the screen.
void moveOntoScreen(QWidget *window);
// Returns a position at which a window of this size is on the screen, but does not hide the other one: below
// and to the right of it. In a direction without room for that, it starts again at the edge of the screen.
QPoint positionBeside(const QWidget *other, const QSize &size);
// Calls moveOntoScreen when the window is first shown, since the desktop chooses its position and frame. A
// dialog is also moved if it hides that of another window, which may ask the same.
void keepNewWindowOnScreen(QWidget *window);
