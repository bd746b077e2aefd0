#pragma once

#include "core/text/string_list.h"

#include <QPointer>
#include <QWidget>

#include <memory>

class ZKTPanelHostBase;

// A work area that a host window shows, one at a time. Panels are made by std::make_shared and have no Qt
// parent of their own choosing: the host lends them one while they are shown.
class ZKTPanel : public QWidget, public std::enable_shared_from_this<ZKTPanel>
{
    Q_OBJECT

public:
    ZKTPanelHostBase *host() const;   // that shows it, or did last; null before, and when that window is gone

    virtual QString panelName() const { return {}; }        // for the window's title
    virtual QString panelHelpURL() const { return {}; }     // a section of the user guide
    virtual QString panelSizeClass() const { return {}; }   // the name under which the window's size is kept
    virtual QSize panelMinSize() const { return {}; }       // beyond what the layout needs; before scaling
    virtual QSize panelPreferredSize() const { return {}; }   // before scaling; 0 or less: the layout's
    virtual bool panelSizeToHost() const { return false; }    // the window keeps its size
    virtual bool panelResizable() const { return true; }
    virtual bool panelIsRoot() const { return false; }   // returnToRoot leads back to it
    virtual bool panelIsLauncher() const { return false; }
    virtual bool panelIsWorking() const { return false; }   // closing and quitting ask first
    virtual bool panelAllowsOpenFileMenu() const { return false; }
    virtual bool panelHasMenuBar() const { return true; }
    virtual QWidget *panelInitialFirstResponder() { return nullptr; }

    virtual void panelWillBecomeVisible() {}
    virtual void panelDidBecomeVisible() {}
    virtual void panelAttachedToHost(ZKTPanelHostBase *) {}
    virtual void panelBeforeBacktraceFrom(ZKTPanel *) {}
    // The user wants the window closed. A panel that says no may ask, and call closeWithoutAsking later.
    virtual bool panelShouldClose() { return true; }
    virtual void panelWillClose() {}   // another panel takes its place, or the window closes
    virtual void panelCancel() {}      // Escape
    virtual void panelWindowDidResignKey() {}

    // "Preferences" of the menu.
    virtual bool panelCanConfigure() const { return false; }
    virtual void panelConfigure() {}

    // Files and addresses that are dropped on the window, where no control takes them.
    virtual bool panelAcceptsDrop(const XStrList &) const { return false; }
    virtual void panelDrop(const XStrList &) {}

private:
    friend class ZKTPanelHostBase;
    QPointer<QWidget> host_;
};

using PanelPtr = std::shared_ptr<ZKTPanel>;
