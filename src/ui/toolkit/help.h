#pragma once

#include <QString>

class QWidget;

// Opens the user guide that ships with the programs. Its sections: "converting", "batches", "ripping",
// "marks", "offset", "metadata", "tags", "naming", "encoders", "effects", "settings", "permissions",
// "command-line".
void showUserGuide(QWidget *parent, const QString &section = {});
