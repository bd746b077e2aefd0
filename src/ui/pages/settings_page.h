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
    // What was set, until the user changes a control; the defaults are spelled out.
    virtual XStr options() const = 0;
    // A page that refuses its values tells the user why.
    virtual bool validate() { return true; }

    virtual bool hasOwnCards() const { return false; }       // otherwise its host gives it one
    virtual bool scrollsByItself() const { return false; }   // otherwise its host does that, where it is long

    // For a page that must load something before it can be shown. It calls back once, on the main thread;
    // when it is not ready, with the reason.
    virtual void initialize(std::function<void(bool ready, const QString &error)> done) { done(true, {}); }
    // A page that has a window of its own, such as a plug-in's editor, opens it and returns true. It calls
    // back once: 1 confirmed, 0 cancelled.
    virtual bool beginModal(QWidget * /*parent*/, std::function<void(int)> /*done*/) { return false; }

Q_SIGNALS:
    void changed();   // by the user
};
