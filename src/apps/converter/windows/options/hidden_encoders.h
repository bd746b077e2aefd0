#pragma once

#include "apps/converter/state/check_list_model.h"
#include "ui/toolkit/sheets.h"

// Lets the user choose which encoders the lists don't show. The choice is saved when the sheet is accepted.
class QXOptionsHiddenEncoders : public Sheet
{
public:
    QXOptionsHiddenEncoders();
    void accept() override;

private:
    ValueListModel encoders_;
};
