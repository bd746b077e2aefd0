#pragma once

#include <QSize>

class QWidget;

// These functions keep windows on their screen, including the frame that the desktop draws around them.

// The largest size that a window can have without its frame.
QSize largestWindowSize(const QWidget *window);
// Call this after a visible window has grown, since its right and lower edges may have moved off the screen.
void moveOntoScreen(QWidget *window);
// Calls moveOntoScreen when the window is first shown, since the desktop chooses its position and frame.
void keepNewWindowOnScreen(QWidget *window);
