/*
 * Shows lines of text in a read-only box under a message, either to inform or to ask for consent.
 * Both functions let makeListSheet() build the sheet, then add their buttons, set the focus and
 * pass it to runSheet().
 */
#include "ui/toolkit/list_sheet.h"

#include "core/application.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QPlainTextEdit>
#include <QPushButton>

static Sheet *makeListSheet(const QString &message, const QString &lines)
{
    auto *const list = new QPlainTextEdit(lines);
    list->setObjectName("list");
    list->setAccessibleName(message);
    list->setReadOnly(true);
    list->setTabChangesFocus(true);
    list->setMinimumSize(scaled(400), scaled(120));
    auto *const sheet = new Sheet(toQ(GetAppName()));
    sheet->body()->addWidget(headingLabel(message));
    sheet->body()->addWidget(list);
    sheet->setPreferredSize(560, 320);
    return sheet;
}

void tellList(QWidget *parent, const QString &message, const QString &lines)
{
    Sheet *const sheet = makeListSheet(message, lines);
    sheet->addAcceptButton()->setFocus();
    runSheet(sheet, parent);
}

void askAboutList(QWidget *parent, const QString &question, const QString &lines, const QString &acceptText,
                  std::function<void()> accepted)
{
    Sheet *const sheet = makeListSheet(question, lines);
    QPushButton *const cancel = sheet->addCancelButton();
    sheet->addAcceptButton(acceptText);
    // Space presses the focused button and Enter the default one, so both cancel until the user
    // moves the focus.
    cancel->setDefault(true);
    cancel->setFocus();
    runSheet(sheet, parent, [accepted = std::move(accepted)](int result) {
        // Any result other than 1 ends the question without a call.
        if (result == 1)
            accepted();
    });
}
