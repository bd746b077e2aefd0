#pragma once

#include "ui/toolkit/options_window.h"

class Form;

// The converter's general options: tags, resampling, temporary files and units.
class ZKTConfigPanelConverter : public QXPanelCommit
{
    Q_OBJECT

public:
    ZKTConfigPanelConverter();
    bool panelValidate() override;
    void panelCommit() override;

private:
    Form *form_;
};
