#pragma once

#include "ui/toolkit/sheets.h"

// Says for a second that there is nothing to work on.
class QXNoFilesSelectedMsg : public QDialog
{
public:
    static void runWithWindow(QWidget *window,
                              const QString &message = "No audio files selected for conversion!");

private:
    explicit QXNoFilesSelectedMsg(const QString &message);
};
