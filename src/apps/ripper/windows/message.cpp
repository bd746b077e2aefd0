#include "apps/ripper/windows/message.h"

#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QTimer>

void showRipperMessage(QWidget *parent, const QString &message, int autoDismissSeconds)
{
    if (autoDismissSeconds == 0)
        return tell(parent, message);
    auto *const sheet = new QDialog;
    sheet->setWindowTitle("Vellumsong");
    QHBoxLayout *const row = rowLayout(sheet, Metrics::pageMargin, Metrics::groupGap);
    row->addWidget(new IconLabel(statusIcon(Status::Warning), 32));
    row->addWidget(new Label(message), 1);
    QTimer::singleShot(autoDismissSeconds * 1000, sheet, &QDialog::reject);
    runSheet(sheet, parent);
}
