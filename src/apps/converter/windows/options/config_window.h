#pragma once

#include "ui/toolkit/options_window.h"

// The converter's configuration window. All pages that were opened are saved when the window closes,
// unless a value is invalid or saving fails, and the user presses Escape again, or the application quits.
class ZKTConfigPanel : public OptionsWindow
{
    Q_OBJECT

public:
    ZKTConfigPanel();
    void reject() override;

private:
    bool mayDiscard_ =
        false;   // Escape has failed to save once; the next time, the window closes without saving
};
