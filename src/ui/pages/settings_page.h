#pragma once

#include "core/text/text.h"

#include <QWidget>

#include <functional>

// The controls for the option string of one encoder or effect. It has no margins.
class SettingsPage : public QWidget
{
    Q_OBJECT

public:
    using QWidget::QWidget;

    virtual void setOptions(const XStr &options) = 0;   // an empty string: the defaults
    // Returns the string that was set until the user changes a control. Defaults are written out.
    virtual XStr options() const = 0;
    // Returns whether the values are valid. If not, the page has shown the reason.
    virtual bool validate() { return true; }

    virtual bool hasOwnCards() const { return false; }       // if false, its host adds one
    virtual bool scrollsByItself() const { return false; }   // if false, its host scrolls long pages

    // For pages that must load data before they can be shown. `done` is called once, on the main thread; if
    // `ready` is false, `error` is the reason.
    virtual void initialize(std::function<void(bool ready, const QString &error)> done) { done(true, {}); }
    // Pages that have a separate window, such as a plug-in's editor, open it and return true. `done` is
    // called once, with 1 if the user confirmed, or 0 if cancelled.
    virtual bool beginModal(QWidget * /*parent*/, std::function<void(int)> /*done*/) { return false; }

Q_SIGNALS:
    void changed();   // by the user
};
