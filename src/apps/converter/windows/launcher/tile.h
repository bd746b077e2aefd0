#pragma once

#include <QAbstractButton>

// A large button of the launcher, with a logo, a title and a short description.
class QXLauncherApp : public QAbstractButton
{
public:
    QXLauncherApp(const char *name, const QString &title, const QString &subTitle, const QIcon &logo);
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void paintEvent(QPaintEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    QString subTitle_;
};
