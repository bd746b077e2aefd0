#pragma once

#include <QString>

class QWidget;

// Shows a short message in a sheet. If a number of seconds is given, the sheet has no button and closes by
// itself.
void showRipperMessage(QWidget *parent, const QString &message, int autoDismissSeconds = 0);
