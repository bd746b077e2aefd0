#pragma once

#include "apps/converter/state/batch/session.h"

#include <QComboBox>

// Chooses, creates and deletes the batch profiles of a session.
class BatchProfileBox : public QComboBox
{
public:
    explicit BatchProfileBox(BatchSession &session);

    void saveProfile();   // tells the user when that fails, once

private:
    void refresh();
    void onActivated(int item);
    void createProfile();
    void deleteProfile();

    BatchSession &session_;
    bool hasReportedFailure_ = false;
};
