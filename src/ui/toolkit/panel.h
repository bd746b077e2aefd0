#pragma once

#include "core/text/string_list.h"

#include <QPointer>
#include <QWidget>

#include <functional>
#include <memory>

class ZKTPanelHostBase;

// The contents of a host window, which shows one panel at a time. Create panels with std::make_shared and
// without a Qt parent: the host is the parent while it shows them.
class ZKTPanel : public QWidget, public std::enable_shared_from_this<ZKTPanel>
{
    Q_OBJECT

public:
    // Returns the host that shows the panel or showed it last. Null before that, and after that host was
    // destroyed.
    ZKTPanelHostBase *host() const;

    virtual QString panelName() const { return {}; }        // for the window's title
    virtual QString panelHelpURL() const { return {}; }     // a section of the user guide
    virtual QString panelSizeClass() const { return {}; }   // the key under which the window's size is stored
    virtual QSize panelMinSize() const { return {}; }       // used when the layout needs less; before scaling
    virtual QSize panelPreferredSize() const { return {}; }   // before scaling; 0 or less: the layout's
    virtual bool panelSizeToHost() const { return false; }    // the window keeps its size
    virtual bool panelResizable() const { return true; }
    virtual bool panelIsRoot() const { return false; }   // returnToRoot shows it again
    virtual bool panelIsLauncher() const { return false; }
    virtual bool panelIsWorking() const { return false; }   // closing and quitting ask first
    virtual bool panelAllowsOpenFileMenu() const { return false; }
    virtual bool panelHasMenuBar() const { return true; }
    virtual QWidget *panelInitialFirstResponder() { return nullptr; }

    virtual void panelWillBecomeVisible() {}
    virtual void panelDidBecomeVisible() {}
    virtual void panelAttachedToHost(ZKTPanelHostBase *) {}
    virtual void panelBeforeBacktraceFrom(ZKTPanel *) {}
    // Called when the user closes the window or quits. A panel that returns false can ask the user, and call
    // the function later, which closes the window and continues to quit.
    virtual bool panelShouldClose(const std::function<void()> &) { return true; }
    virtual void panelWillClose() {}   // before another panel replaces it, or the window closes
    virtual void panelCancel() {}      // Escape
    virtual void panelWindowDidBecomeKey() {}
    virtual void panelWindowDidResignKey() {}

    // For "Preferences" in the Edit menu.
    virtual bool panelCanConfigure() const { return false; }
    virtual bool panelAllowsPreferences() const { return true; }
    virtual void panelConfigure() {}

    // For files and URLs that are dropped on the window, unless a control accepts them.
    virtual bool panelAcceptsDrop(const XStrList &) const { return false; }
    virtual void panelDrop(const XStrList &) {}

private:
    friend class ZKTPanelHostBase;
    QPointer<QWidget> host_;
};

using PanelPtr = std::shared_ptr<ZKTPanel>;
