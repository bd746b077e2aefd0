#pragma once

#include "ui/toolkit/sheets.h"

// Says for some seconds, or until the user clicks it, that there are no files to process.
class QXNoFilesSelectedMsg : public QDialog
{
public:
    static void runWithWindow(QWidget *window,
                              const QString &message = "No audio files selected for conversion!");

protected:
    void mousePressEvent(QMouseEvent *) override { accept(); }

private:
    explicit QXNoFilesSelectedMsg(const QString &message);
};
