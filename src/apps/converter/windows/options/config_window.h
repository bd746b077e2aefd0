#pragma once

#include "ui/toolkit/options_window.h"

// The converter's configuration window. All pages that were opened are saved however the window is closed.
class ZKTConfigPanel : public OptionsWindow
{
    Q_OBJECT

public:
    ZKTConfigPanel();
    void reject() override;
};
