#pragma once

#include "ui/toolkit/sheets.h"

// Shows for one second that there are no files to process.
class QXNoFilesSelectedMsg : public QDialog
{
public:
    static void runWithWindow(QWidget *window,
                              const QString &message = "No audio files selected for conversion!");

private:
    explicit QXNoFilesSelectedMsg(const QString &message);
};
