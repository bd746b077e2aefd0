#pragma once

#include "apps/converter/state/batch/session.h"
#include "ui/toolkit/command_combo_box.h"

// Lets the user choose, create and delete batch profiles.
class BatchProfileBox : public CommandComboBox
{
public:
    explicit BatchProfileBox(BatchSession &session);

    void saveProfile();   // reports only the first of several failures in a row

private:
    void refresh();
    void onActivated(int item);
    void createProfile();
    void deleteProfile();

    BatchSession &session_;
    bool hasReportedFailure_ = false;
};
