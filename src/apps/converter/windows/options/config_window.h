#pragma once

#include "ui/toolkit/options_window.h"

// The converter's configuration window. All pages that were opened are saved when the window closes,
// unless saving fails twice or the application quits.
class ZKTConfigPanel : public OptionsWindow
{
    Q_OBJECT

public:
    ZKTConfigPanel();
    void reject() override;

private:
    bool mayDiscard_ = false;   // saving has failed once; if it fails again, the window closes without it
};
