#pragma once

#include "ui/toolkit/options_window.h"

// The converter's configuration window. All pages that were opened are saved, no matter how the window is
// closed.
class ZKTConfigPanel : public OptionsWindow
{
    Q_OBJECT

public:
    ZKTConfigPanel();
    void reject() override;

private:
    bool mayDiscard_ = false;   // saving has failed once, so the next attempt to close discards the changes
};
