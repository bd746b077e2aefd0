/*
 * Connects a form with the stored options of a profile and a drive: values are loaded when the
 * page is built or the drive changes, and written by panelCommit().
 */
#include "apps/ripper/windows/options/page.h"

#include "ui/models/text.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

OptionsPage::OptionsPage(PageTable table, OptionsTarget target)
    : target_(std::move(target)), form_(new Form(std::move(table)))
{
    form_->setValues(loadOptions(form_->table(), target_));
    QVBoxLayout *const column = columnLayout(this, 0, Metrics::groupGap);
    column->addWidget(form_);
    column->addStretch();
    showDriveName();
}

void OptionsPage::addWidget(QWidget *widget, int stretch)
{
    auto *const column = static_cast<QVBoxLayout *>(layout());
    // The last item is the stretch, so a widget goes just before it, below those added earlier.
    column->insertWidget(column->count() - 1, widget, stretch);
}

void OptionsPage::showDriveName()
{
    if (auto *const group = dynamic_cast<Group *>(form_->control(L"drive")))
        group->setDetail(drive() ? toQ(drive()->driveDeviceName()) : "No drive selected");
}

void OptionsPage::setDrive(const CDDADrive &drive)
{
    target_.drive = drive;
    Values values = loadOptions(form_->table(), target_);
    // Options that belong to the drive come from the new drive; the others keep what the user has
    // entered but not saved.
    for (const Field &field : form_->table().fields)
        if (!isDriveOption(field.id))
            values.set(field.id, form_->values()[field.id]);
    form_->setValues(values);
    showDriveName();
}

// The window's transaction reports whether the values were stored.
void OptionsPage::panelCommit()
{
    (void)commitOptions(form_->table(), target_, form_->values());
}
