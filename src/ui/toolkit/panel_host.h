#pragma once

#include "ui/toolkit/panel.h"

#include <QElapsedTimer>
#include <QMainWindow>

#include <any>
#include <map>

// A window that shows one panel at a time. It deletes itself after it has closed.
class ZKTPanelHostBase : public QMainWindow
{
    Q_OBJECT

public:
    static ZKTPanelHostBase *newWindow();   // shown when it gets its first panel
    static const QList<ZKTPanelHostBase *> &allInstances();
    static ZKTPanelHostBase *findLauncher();
    template <class Panel>
    static ZKTPanelHostBase *findHostOf()
    {
        for (ZKTPanelHostBase *host : allInstances())
            if (dynamic_cast<Panel *>(host->currentPanel().get()))
                return host;
        return nullptr;
    }
    static bool isAnyWorking();
    ~ZKTPanelHostBase() override;

    // Null closes the window. The replaced panel is kept until the next turn of the event loop.
    void setCurrentPanel(PanelPtr panel);
    const PanelPtr &currentPanel() const { return current_; }
    const PanelPtr &rootPanel() const { return root_; }
    // Returns to a panel that was shown before, after calling its panelBeforeBacktraceFrom.
    void panelBacktraceTo(PanelPtr panel);
    bool returnToRoot();
    void returnToRootOrClose();
    void conversionAllDone() { returnToRootOrClose(); }
    void closeWithoutAsking();
    void bringToFront();
    bool isComingToFront() const;   // the window manager has yet to activate it

    void panelNameChanged();
    bool isCurrentPanelLauncher() const { return current_ && current_->panelIsLauncher(); }
    bool isCurrentPanelWorking() const { return current_ && current_->panelIsWorking(); }
    bool canOpenFileNow() const { return !current_ || current_->panelAllowsOpenFileMenu(); }
    void showHelp();

    bool suppressReturnToLauncher = false;
    std::map<QString, std::any> context;   // values that panels share

protected:
    bool event(QEvent *event) override;
    void closeEvent(QCloseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    ZKTPanelHostBase();
    void releaseCurrentPanel();
    void fitToPanel();
    bool remembersMaximized() const;
    void saveSize();
    void finishClosing();

    PanelPtr current_;
    PanelPtr root_;
    QString sizeClass_;
    QSize wantedSize_, fittedSize_;       // without and with the limits of the screen
    QElapsedTimer sinceBroughtToFront_;   // until it is active
    bool isClosed_ = false;
};
