/*
 * Shows a message with an icon in a sheet that closes itself after four seconds.
 */
#include "apps/converter/windows/batch/no_files_message.h"

#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QTimer>

void QXNoFilesSelectedMsg::runWithWindow(QWidget *window, const QString &message)
{
    runSheet(new QXNoFilesSelectedMsg(message), window);
}

QXNoFilesSelectedMsg::QXNoFilesSelectedMsg(const QString &message)
{
    setAccessibleName(message);
    QHBoxLayout *const row = rowLayout(this, Metrics::pageMargin, 12);
    row->addWidget(new IconLabel(icon("info-circle", Tone::Link), 24));
    row->addWidget(headingLabel(message));
    // The dialog is the context of the timer, so the call is dropped if it was destroyed before.
    QTimer::singleShot(4000, this, &QDialog::accept);
}
