/*
 * Edits internet access and the proxy. Address, port and user name are read and written under the
 * object names of their fields, while the password goes to the keyring in the background,
 * separately from the other settings. isPasswordEdited_ coordinates this: it keeps a late reply
 * from replacing newer input, and decides whether a commit stores the password. panelValidate
 * should run before panelCommit, as it puts the address into the form that is stored.
 */
#include "ui/panels/internet_settings.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "net/proxy_settings.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QCoreApplication>
#include <QLineEdit>

#include <utility>

// Fields have the names of their values in the settings.
static QLineEdit *textField(const char *name)
{
    auto *field = new QLineEdit;
    // loadData and panelCommit use this name to find the setting, so renaming a field would lose
    // its stored value.
    field->setObjectName(name);
    return field;
}

QXInternetSettings::QXInternetSettings()
    : allowAccess_(checkBox("allowInternetAccess", "&Allow internet access")),
      useProxy_(checkBox("connectThroughProxy", "Connect through a &proxy")),
      address_(textField("CD-CDDBProxyServer")), port_(textField("CD-CDDBProxyPort")),
      user_(textField("CD-CDDBProxyUser")), password_(textField("proxyPassword"))
{
    auto *access = new Group("Internet");
    access->body()->addWidget(allowAccess_);
    access->body()->addWidget(noteLabel("For metadata, artwork, the verification of rips and updates."));

    detect_ = pushButton("detectProxy", "Auto-&Detect");
    detect_->setToolTip("Use the proxy of this computer");
    QHBoxLayout *row = rowLayout();
    row->addWidget(useProxy_, 1);
    row->addWidget(detect_);
    auto *proxy = new Group("Proxy");
    proxy->body()->addLayout(row);
    proxy->body()->addWidget(makeProxyFields());

    QVBoxLayout *layout = columnLayout(this, 0, Metrics::groupGap);
    layout->addWidget(access);
    layout->addWidget(proxy);
    layout->addStretch(1);

    // The clicked signal comes only from the user, not from setChecked, so refresh can change the
    // boxes without being called again.
    connect(allowAccess_, &QCheckBox::clicked, this, &QXInternetSettings::refresh);
    connect(useProxy_, &QCheckBox::clicked, this, &QXInternetSettings::refresh);
    connect(detect_, &QPushButton::clicked, this, &QXInternetSettings::detectProxy);
    // Unlike textChanged, textEdited isn't emitted by setText, so filling in the loaded password
    // doesn't count as an edit.
    connect(password_, &QLineEdit::textEdited, this, [this] { isPasswordEdited_ = true; });
    loadData();
}

QWidget *QXInternetSettings::makeProxyFields()
{
    // One parent for all four fields lets refresh enable or disable them together.
    proxyFields_ = new QWidget;
    password_->setEchoMode(QLineEdit::Password);
    password_->setToolTip("Kept in the desktop's keyring");
    port_->setMaximumWidth(scaled(100));
    QFormLayout *form = formLayout(proxyFields_);
    addRow(form, "Add&ress", address_);
    addRow(form, "Por&t", port_);
    addRow(form, "&User name", user_);
    addRow(form, "Pass&word", password_);
    return proxyFields_;
}

void QXInternetSettings::loadData()
{
    allowAccess_->setChecked(QXGlobalOptions::allowInternetAccess());
    useProxy_->setChecked(XRegistry::GetDWORD(L"CD-Proxy") != 0);
    for (QLineEdit *field : {address_, port_, user_})
        field->setText(toQ(XRegistry::GetString(toX(field->objectName()))));
    password_->clear();
    isPasswordEdited_ = false;
    refresh();

    // Loads no password when there is no user name, since the keyring may ask the user to unlock it.
    if (user_->text().isEmpty())
        return;
    runInBackground(this, [this] {
        // The keyring may take long to reply. By then the user may have typed a password or
        // detected another proxy, and that input wins.
        return [this, password = LoadProxyPassword()] {
            if (!isPasswordEdited_)
                password_->setText(toQ(password));
        };
    });
}

void QXInternetSettings::refresh()
{
    const bool isOnline = allowAccess_->isChecked();
    // Switching off internet access also unticks the proxy, and it stays unticked when access is
    // allowed again. This must precede the last line, which follows the proxy's box.
    useProxy_->setChecked(isOnline && useProxy_->isChecked());
    useProxy_->setEnabled(isOnline);
    detect_->setEnabled(isOnline);
    proxyFields_->setEnabled(useProxy_->isChecked());
}

void QXInternetSettings::detectProxy()
{
    const XProxySettings system = GetSystemProxySettings();
    // If the system has no proxy, only the box is cleared and the fields keep their contents.
    useProxy_->setChecked(system.use);
    if (system.use) {
        address_->setText(toQ(system.host));
        port_->setText(system.port > 0 ? QString::number(system.port) : QString());
        // The old user name and password don't belong to the detected proxy and are cleared.
        // Marking the password as edited makes the commit store the empty one, and stops a pending
        // load from bringing back the old one. This has to be evaluated before the fields are
        // cleared.
        isPasswordEdited_ |= !user_->text().isEmpty() || !password_->text().isEmpty();
        user_->clear();
        password_->clear();
    }
    refresh();
}

bool QXInternetSettings::panelValidate()
{
    XProxySettings proxy;
    // A blank address is accepted, because panelCommit then turns the proxy off.
    if (!useProxy_->isChecked() || address_->text().trimmed().isEmpty())
        return true;
    if (!ReadProxyAddress(toX(address_->text()), toX(port_->text()), proxy)) {
        tell(this, "This is not the address of an HTTP proxy.",
             "It consists of a name, such as proxy.example or 127.0.0.1, and a port from 1 to 65535.",
             [this] { address_->setFocus(); });
        return false;
    }
    // Shows the address as it was understood, split into host and port, and panelCommit stores
    // these texts.
    address_->setText(toQ(proxy.host));
    port_->setText(QString::number(proxy.port));
    return true;
}

void QXInternetSettings::panelCommit()
{
    // A proxy without an address can't be used, so it is stored as switched off.
    useProxy_->setChecked(useProxy_->isChecked() && !address_->text().trimmed().isEmpty());
    refresh();
    XRegistryTransactionWeak transaction;
    XRegistry::SetDWORD(!allowAccess_->isChecked(), L"NoInternetForDB");
    XRegistry::SetDWORD(useProxy_->isChecked(), L"CD-Proxy");
    for (const QLineEdit *field : {address_, port_, user_})
        XRegistry::SetString(toX(field->text()), toX(field->objectName()));
    if (!transaction.Commit())
        tell(this, "The settings could not be saved.");
    // Resetting the flag keeps a second commit from storing the same password again.
    if (std::exchange(isPasswordEdited_, false))
        storePassword();
}

// The message has no parent, since this window has closed when the keyring replies.
void QXInternetSettings::storePassword()
{
    // The text is copied here, on the main thread, since the field may be gone when the work runs.
    runInBackground(qApp, [password = toX(password_->text())] {
        // An empty password is saved too, to replace an earlier one, but a failure to do so isn't
        // reported.
        return [isUnstored = !SaveProxyPassword(password) && !password.IsEmpty()] {
            if (isUnstored)
                tell(nullptr, "The proxy password could not be stored.",
                     "It is used until Vellumsong quits. Only the desktop's keyring can keep it for longer, "
                     "and that did not answer or is locked.");
        };
    });
}
