/*
 * Finds, stores and asks for the read offset of a drive. configureDriveOffset() answers at once
 * from the stored list, or downloads the list first behind a sheet, while askForDriveOffset()
 * takes a typed number. An offset found either way goes to StoreDriveOffset(). The sheets don't
 * block, so results come through callbacks, and what these need is captured by value or shared.
 */
#include "apps/ripper/windows/drive_offset_sheets.h"

#include "cdrip/verification/drive_offsets.h"
#include "ui/models/main_thread.h"
#include "ui/models/quantities.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"

#include <QLineEdit>
#include <QProgressBar>

#include <cmath>

// Needs a list that is not stale. notInDatabase tells a drive that is absent from the list from
// one whose offset could not be stored, since both give an error message and no offset.
static OffsetLookup configureNow(const CDDADrive &drive)
{
    const std::optional<int32_t> offset = LookupDriveOffset(drive.name());
    if (!offset)
        return {.notInDatabase = true,
                .errorMessage = L"Drive '" + drive.driveDeviceName() + L"' not in Corrivex database."};
    if (!StoreDriveOffset(drive.name(), *offset))
        return {.errorMessage = L"The offset could not be stored."};
    return {offset};
}

// The offset is typed as text: a number box would ignore the separator of "30.5".
class OffsetSheet : public Sheet
{
public:
    using Sheet::Sheet;

    void addOffset(std::optional<int32_t> offset)
    {
        offset_->setObjectName("sampleOffset");
        offset_->setText(offset ? QString::number(*offset) : QString());
        QFormLayout *const form = formLayout();
        addRow(form, "Read &offset", offset_);
        body()->addLayout(form);
        selectOffset();
    }
    // Returns nothing for a text that is no number, for a fraction such as 30.5 and for values
    // beyond 99999 in either direction, while "-12" gives -12. The range is checked before the
    // conversion, as casting a double that doesn't fit into int32_t is undefined.
    std::optional<int32_t> typedOffset() const
    {
        constexpr double maxOffset = 99999;
        constexpr QuantityUnit units[] = {{L"sample", 1}, {L"samples", 1}};
        const std::optional<double> number = parseQuantity(toX(offset_->text()), units);
        return number && *number == std::round(*number) && std::abs(*number) <= maxOffset
                   ? std::optional(static_cast<int32_t>(*number))
                   : std::nullopt;
    }
    // Keeps the sheet open until the text is a valid offset, so that whoever gets Accepted as the
    // result can dereference typedOffset().
    void accept() override
    {
        if (typedOffset())
            return Sheet::accept();
        tell(this,
             offset_->text().isEmpty() ? "The read offset is missing."
                                       : "'" + offset_->text() + "' is not a read offset.",
             "Type a whole number of samples, such as 667 or -12.", [this] { selectOffset(); });
    }

private:
    void selectOffset()
    {
        offset_->setFocus();
        offset_->selectAll();
    }

    QLineEdit *const offset_ = new QLineEdit;
};

template <class DriveSheet = Sheet>
static DriveSheet *newDriveSheet(const QString &title, const CDDADrive &drive)
{
    auto *const sheet = new DriveSheet(title);
    sheet->body()->addWidget(headingLabel("Drive: " + toQ(drive.driveDeviceName())));
    sheet->addCancelButton();
    sheet->setPreferredSize(440);
    return sheet;
}

void configureDriveOffset(const CDDADrive &drive, QWidget *parent, std::function<void(OffsetLookup)> done)
{
    if (!DriveOffsetsCacheIsStale())
        return done(configureNow(drive));
    Sheet *const sheet = newDriveSheet("Configuring Corrivex", drive);
    QProgressBar *const progress = progressBar("progress", "Downloading");
    progress->setRange(0, 0);
    sheet->body()->addWidget(noteLabel("Looking up the read offset of this drive."));
    sheet->body()->addWidget(progress);
    // Shared by the two callbacks below. It stays as it is if the user cancels, which gives
    // neither an offset nor an error message.
    const auto result = std::make_shared<OffsetLookup>();
    runSheet(sheet, parent, [result, done](int) { done(*result); });
    runInBackground(sheet, [=] {
        // The capture is evaluated when the outer function runs, so the download happens in the
        // background. The returned function touches the sheet, so it belongs to the main thread.
        return [=, error = DownloadDriveOffsets()] {
            if (!sheet->isVisible())
                return;
            *result = error.IsEmpty() ? configureNow(drive) : OffsetLookup{.errorMessage = error};
            // Ends the sheet, whose callback passes the result on, so the result must be set
            // before.
            sheet->accept();
        };
    });
}

void showOffsetConfigured(const CDDADrive &drive, int32_t offset, QWidget *parent)
{
    tell(parent, "Corrivex is configured for this drive.",
         QString("%1 has a read offset of %2 samples.")
             .arg(toQ(drive.driveDeviceName()), QString::asprintf("%+d", offset)));
}

void askForDriveOffset(const CDDADrive &drive, QWidget *parent, bool lite, std::function<void()> stored)
{
    auto *const sheet = newDriveSheet<OffsetSheet>("Drive Read Offset", drive);
    if (!lite)
        sheet->body()->addWidget(noteLabel("Corrivex does not know this drive."));
    sheet->body()->addWidget(
        noteLabel("Every model of drive reads audio early or late by a fixed number of "
                  "samples. Rips match those of other drives only when it is corrected."));
    // Who accepts a 0 that nobody has found out gets shifted rips without a warning.
    sheet->addOffset(IsDriveOffsetConfigured(drive.name()) ? std::optional(GetDriveOffset(drive.name()))
                                                           : std::nullopt);
    sheet->addAcceptButton();
    runSheet(sheet, parent, [=](int result) {
        if (result != QDialog::Accepted)
            return;
        // accept() let only a valid number through, so the optional has a value here.
        if (StoreDriveOffset(drive.name(), *sheet->typedOffset()))
            stored();
        else
            tell(parent, "The offset could not be stored.");
    });
}
