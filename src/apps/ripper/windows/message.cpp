/*
 * Shows short messages, and asks before a command throws away what the user has edited. The work
 * that follows a question is passed as a callback. confirmLookup fills in the texts for
 * confirmLossOfEdits, which decides whether a question is needed at all.
 */
#include "apps/ripper/windows/message.h"

#include "apps/ripper/state/metadata/tag_changes.h"
#include "apps/ripper/state/shown_disc.h"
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
    // The sheet is the context of the timer, so nothing is called if the sheet is gone before the
    // time is up.
    QTimer::singleShot(autoDismissSeconds * 1000, sheet, &QDialog::reject);
    runSheet(sheet, parent);
}

void confirmLossOfEdits(const ShownDisc &disc, QWidget *parent, const QString &command, const QString &detail,
                        std::function<void()> confirmed, const TrackTags &next)
{
    const CDDATrackList::Pointer shown = disc.trackList();
    // Without a disc or without edits to lose, the callback runs at once, before this function
    // returns.
    if (!shown || !wouldLoseEdits(shown->metadata(), next))
        return confirmed();
    QDialog *const sheet = ask(parent, command + " what you typed or chose for this disc?", detail, command,
                               [confirmed = std::move(confirmed)](bool isConfirmed) {
                                   if (isConfirmed)
                                       confirmed();
                               });
    // If the question stayed open, the answer would apply to another disc.
    QObject::connect(&disc, &ShownDisc::trackListChanged, sheet, &QDialog::reject);
}

void confirmLookup(const ShownDisc &disc, QWidget *parent, std::function<void()> confirmed)
{
    confirmLossOfEdits(
        disc, parent, "Replace",
        "If the disc is found, its titles, names and cover take the place of yours. To keep yours, "
        "hold Shift while you choose a service from \"Retrieve Metadata From\".",
        std::move(confirmed));
}
