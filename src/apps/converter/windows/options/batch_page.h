#pragma once

#include "ui/toolkit/options_window.h"

class Form;
class QXFolderListPanel;

// The settings of the batch converter: what it shows, and with which folder and profile it starts.
class QXConfigPanelBatchConverter : public QXPanelCommit
{
    Q_OBJECT

public:
    QXConfigPanelBatchConverter();
    bool panelValidate() override;
    void panelCommit() override;

private:
    QXFolderListPanel *favourites_;
    Form *form_;
};
