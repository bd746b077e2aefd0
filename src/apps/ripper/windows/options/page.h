#pragma once

#include "apps/ripper/state/options/storage.h"
#include "ui/pages/form.h"
#include "ui/toolkit/options_window.h"

// A page with a table of options for a profile and a drive. Further widgets are added after the form.
class OptionsPage : public QXPanelCommit
{
public:
    OptionsPage(PageTable table, OptionsTarget target);

    Form &form() const { return *form_; }
    const std::optional<CDDADrive> &drive() const { return target_.drive; }
    void addWidget(QWidget *widget, int stretch = 0);

    // Loads the options of the drive. Other options keep the values that the user has entered.
    void setDrive(const CDDADrive &drive);
    bool panelValidate() override { return form_->validate(); }
    void panelCommit() override;

private:
    void showDriveName();

    OptionsTarget target_;
    Form *form_;
};
