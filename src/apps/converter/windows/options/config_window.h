#pragma once

#include "ui/toolkit/options_window.h"

// The converter's configuration window. However it is closed, the pages that were opened are stored.
class ZKTConfigPanel : public OptionsWindow
{
    Q_OBJECT

public:
    ZKTConfigPanel();
    void reject() override;

private:
    bool mayDiscard_ = false;   // storing has failed once
};
