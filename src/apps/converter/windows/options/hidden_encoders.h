#pragma once

#include "apps/converter/state/check_list_model.h"
#include "ui/toolkit/sheets.h"

// Chooses the encoders that the lists leave out. Accepting stores them at once.
class QXOptionsHiddenEncoders : public Sheet
{
public:
    QXOptionsHiddenEncoders();
    void accept() override;

private:
    ValueListModel encoders_;
};
