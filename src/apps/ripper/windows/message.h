#pragma once

#include <QString>

class QWidget;

// A sheet with a short notice. With a number of seconds it has no button and closes by itself.
void showRipperMessage(QWidget *parent, const QString &message, int autoDismissSeconds = 0);
