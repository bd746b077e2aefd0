#pragma once

#include "ui/toolkit/options_window.h"

class Form;
class QXFolderListPanel;

// What the batch converter shows, and where and with which profile it starts.
class QXConfigPanelBatchConverter : public QXPanelCommit
{
    Q_OBJECT

public:
    QXConfigPanelBatchConverter();
    void panelCommit() override;

private:
    QXFolderListPanel *favourites_;
    Form *form_;
};
