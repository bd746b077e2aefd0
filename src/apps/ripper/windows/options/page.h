#pragma once

#include "apps/ripper/state/options/storage.h"
#include "ui/pages/form.h"
#include "ui/toolkit/options_window.h"

// A page that shows a table of options for a profile and a drive. Further widgets go below the form.
class OptionsPage : public QXPanelCommit
{
public:
    OptionsPage(PageTable table, OptionsTarget target);

    Form &form() const { return *form_; }
    const std::optional<CDDADrive> &drive() const { return target_.drive; }
    void addWidget(QWidget *widget, int stretch = 0);

    // Shows the values of that drive; the others stay as the user left them.
    void setDrive(const CDDADrive &drive);
    void panelCommit() override;

private:
    void showDriveName();

    OptionsTarget target_;
    Form *form_;
};
