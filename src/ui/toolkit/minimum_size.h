#pragma once

#include <QSize>

#include <functional>

class QWidget;

// Keeps the minimum size of a window's content at what its layout needs, with wrapped text at the present
// width: window systems know no height for a width, and would let the user cut such text off. The function
// gives a size to stay above in any case.
void keepMinimumSize(QWidget *content, std::function<QSize()> least = {});
