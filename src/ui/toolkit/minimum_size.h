#pragma once

#include <QSize>

#include <functional>

class QWidget;

// Keeps the minimum size of a window's content at what its layout needs, including the height of wrapped text
// at the current width. Window systems don't support a minimum height that depends on the width, so the user
// could otherwise make the window too small for its text. `minimum` returns an additional lower limit.
void enforceMinimumSize(QWidget *content, std::function<QSize()> minimum = {});
