#pragma once

#include "apps/ripper/state/session.h"
#include "ui/toolkit/layouts.h"

class CommandComboBox;
class QComboBox;
class QPushButton;
class QToolButton;

// The toolbar of the main window, with the Rip button, the drive, the profile and all other commands.
class MainToolbar : public Toolbar
{
    Q_OBJECT

public:
    explicit MainToolbar(RipperSession &session);

    void refreshProfiles();

Q_SIGNALS:
    void ripRequested();
    void ejectRequested();
    void refreshRequested();
    void optionsRequested();
    void menuRequested(QWidget *below);

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    void onProfileSelected(int index);
    void askToCreateProfile();
    void askToDeleteProfile();
    void closeWhenRipping(QDialog *sheet);
    void refresh();

    RipperSession &session_;
    QPushButton *rip_;
    QComboBox *drives_;
    CommandComboBox *profiles_;
    QToolButton *eject_, *refresh_, *options_;
    QTimer blinkTimer_;   // makes the Refresh icon blink during a lookup
};
