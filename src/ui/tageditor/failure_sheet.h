#pragma once

class QString;
class QWidget;

// Shows a message with a list of failures, which scrolls if it is long, and can be copied.
void showFailures(QWidget *parent, const QString &message, const QString &failures);
