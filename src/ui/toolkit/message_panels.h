#pragma once

#include "ui/toolkit/panel.h"

class Label;
class QPushButton;

// Shown while work runs in the background. A subclass that can be cancelled overrides showCancel and
// onCancel.
class QXPleaseWaitDialog : public ZKTPanel
{
    Q_OBJECT

public:
    QXPleaseWaitDialog();
    void setMessage(const QString &message);

    bool panelSizeToHost() const override { return true; }
    QSize panelMinSize() const override { return {200, 40}; }
    void panelCancel() override;

protected:
    virtual bool showCancel() const { return false; }
    virtual void onCancel() {}
    void showEvent(QShowEvent *event) override;

private:
    Label *label_;
    QPushButton *cancel_;
};

// Shows a message in the centre of the window.
class FWMessageView : public ZKTPanel
{
    Q_OBJECT

public:
    explicit FWMessageView(const QString &message = {});
    void setMessage(const QString &message);
    bool panelSizeToHost() const override { return true; }

private:
    Label *label_;
};
