#pragma once

class QString;
class QWidget;

// An alert with a list that may be long, and that can be copied.
void showFailures(QWidget *parent, const QString &message, const QString &failures);
