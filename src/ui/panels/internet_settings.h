#pragma once

#include "ui/toolkit/options_window.h"

class QCheckBox;
class QLineEdit;

// Switches all online access on or off, and sets the HTTP proxy.
class QXInternetSettings : public QXPanelCommit
{
    Q_OBJECT

public:
    QXInternetSettings();

    void loadData();
    bool panelValidate() override;
    void panelCommit() override;

private:
    QWidget *makeProxyFields();
    void detectProxy();
    void refresh();
    void storePassword();

    QCheckBox *allowAccess_, *useProxy_;
    QWidget *proxyFields_ = nullptr;
    QPushButton *detect_ = nullptr;
    QLineEdit *address_, *port_, *user_, *password_;
    bool isPasswordEdited_ = false;   // only then is the credential store written
};
