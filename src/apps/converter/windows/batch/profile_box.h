#pragma once

#include "apps/converter/state/batch/session.h"
#include "ui/toolkit/command_combo_box.h"

// Lets the user choose, create and delete batch profiles.
class BatchProfileBox : public CommandComboBox
{
public:
    explicit BatchProfileBox(BatchSession &session);

    // Reports only the first of several failures in a row.
    void saveProfile(bool mayLoseSelection = false);
    // Asks first if the profile would lose most of its selection. Does not continue after "Cancel".
    void saveProfileAndThen(QWidget *parent, const std::function<void()> &next);

private:
    void refresh();
    void onActivated(int item);
    void chooseProfile(const XStr &name);
    void createProfile();
    void deleteProfile();

    BatchSession &session_;
    bool hasReportedFailure_ = false;
    std::function<void()> afterAnswer_;
};
