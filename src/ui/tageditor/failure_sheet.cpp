/*
 * Shows a sheet with a message as its heading and a read-only list of files below, which can be
 * scrolled and copied.
 */
#include "ui/tageditor/failure_sheet.h"

#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QPlainTextEdit>
#include <QPushButton>

void showFailures(QWidget *parent, const QString &message, const QString &failures)
{
    auto *const list = new QPlainTextEdit(failures);
    list->setObjectName("failures");
    list->setAccessibleName(message);
    list->setReadOnly(true);
    list->setTabChangesFocus(true);
    list->setMinimumSize(scaled(400), scaled(120));
    auto *const sheet = new Sheet("Edit Tags");
    sheet->body()->addWidget(headingLabel(message));
    sheet->body()->addWidget(list);
    // The focus starts on the button rather than in the text, so the sheet can be dismissed from
    // the keyboard at once.
    sheet->addAcceptButton()->setFocus();
    sheet->setPreferredSize(560, 320);
    runSheet(sheet, parent);
}
