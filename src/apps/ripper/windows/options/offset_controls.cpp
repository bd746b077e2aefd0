/*
 * Shows the read offset of one drive and lets the user set it, forget it or look it up. The offset
 * itself is not kept here: each action is followed by refresh(), which reads the stored value
 * again and derives the texts, the icon and the state of the buttons from it.
 */
#include "apps/ripper/windows/options/offset_controls.h"

#include "apps/ripper/windows/drive_offset_sheets.h"
#include "cdrip/verification/corrivex.h"
#include "cdrip/verification/drive_offsets.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"

#include <QLineEdit>

OffsetControls::OffsetControls(std::optional<CDDADrive> drive)
    : drive_(std::move(drive)), offset_(new QLineEdit), set_(pushButton("setOffset", "Set...")),
      reset_(pushButton("resetOffset", "Reset")), configure_(pushButton("configureOffset", "Configure")),
      icon_(new IconLabel), state_(noteLabel())
{
    offset_->setObjectName("sampleOffset");
    offset_->setReadOnly(true);
    QHBoxLayout *const value = rowLayout(nullptr, 0, 4);
    value->addWidget(buddyLabel("Sample offset", offset_));
    value->addSpacing(8);
    value->addWidget(offset_, 1);
    value->addWidget(set_);
    value->addWidget(reset_);
    QHBoxLayout *const state = rowLayout();
    state->addWidget(icon_);
    state->addWidget(state_, 1);
    state->addWidget(configure_);
    QVBoxLayout *const column = columnLayout(this);
    column->addLayout(value);
    column->addLayout(state);

    // The handlers read *drive_ without a test. refresh() allows this by keeping each button
    // disabled or hidden while there is no drive.
    connect(set_, &QPushButton::clicked, this,
            [this] { askForDriveOffset(*drive_, this, true, [this] { refresh(); }); });
    connect(reset_, &QPushButton::clicked, this, [this] {
        ForgetDriveOffset(drive_->name());
        refresh();
    });
    connect(configure_, &QPushButton::clicked, this, &OffsetControls::configureFromDatabase);
    refresh();
}

void OffsetControls::setDrive(const CDDADrive &drive)
{
    drive_ = drive;
    refresh();
}

void OffsetControls::configureFromDatabase()
{
    configureDriveOffset(*drive_, this, [this](const OffsetLookup &lookup) {
        // The lookup may have stored an offset, so the display is renewed before anything is asked
        // or told. A drive missing from the database leads to the question even if there is an
        // error message as well.
        refresh();
        if (lookup.notInDatabase)
            askForDriveOffset(*drive_, this, false, [this] { refresh(); });
        else if (!lookup.errorMessage.IsEmpty())
            tell(this, toQ(lookup.errorMessage));
    });
}

void OffsetControls::refresh()
{
    const bool hasServer = !GetCorrivexServer().IsEmpty();
    // Being configured implies a drive. It is asked separately because 0 is an offset like any
    // other, not a sign that none is set.
    const bool isConfigured = drive_ && IsDriveOffsetConfigured(drive_->name());
    if (isConfigured) {
        const int32_t offset = GetDriveOffset(drive_->name());
        // 6 is shown as +6, -12 as -12 and 0 as 0.
        offset_->setText((offset > 0 ? "+" : "") + QString::number(offset));
        state_->setText((hasServer ? "Corrivex configured for:\n" : "The read offset is set for:\n") +
                        toQ(drive_->driveDeviceName()));
    } else {
        offset_->setText(hasServer ? "(Corrivex to Find)" : "(not set)");
        state_->setText("The read offset of the drive is not set.");
    }
    // setText() leaves the cursor at the end, which would scroll the start of a long text out of
    // view.
    offset_->setCursorPosition(0);
    icon_->setIcon(statusIcon(isConfigured ? Status::Accurate : Status::Warning));
    set_->setEnabled(drive_.has_value());
    reset_->setEnabled(isConfigured);
    configure_->setVisible(drive_ && hasServer && !isConfigured);
}
