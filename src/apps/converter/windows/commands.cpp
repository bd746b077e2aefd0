/*
 * Creates menu items and footer buttons, and connects each to a function. The helpers for buttons
 * differ only in look and role, and share add().
 */
#include "apps/converter/windows/commands.h"

#include "core/files/paths.h"
#include "ui/models/desktop_services.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"

#include <QDialogButtonBox>
#include <QMenu>

#include <set>

QAction *addCommand(QMenu *menu, const QString &iconName, const QString &text, bool enabled,
                    QObject *receiver, std::function<void()> command)
{
    QAction *const action = menu->addAction(iconName.isEmpty() ? QIcon() : icon(iconName), text);
    action->setEnabled(enabled);
    // Qt drops the connection when the receiver is destroyed, so objects that the command captures
    // by reference should live as long as the receiver.
    QObject::connect(action, &QAction::triggered, receiver, std::move(command));
    return action;
}

void addRevealCommand(QMenu *menu, const QString &text, const XStrList &files)
{
    // The list is copied into the command, since the caller's list may be gone when the user
    // clicks.
    addCommand(menu, "folder2-open", text, !files.IsEmpty(), menu, [files] {
        constexpr size_t maxWindows = 10;
        std::set<XStr> folders;
        // With a/1, a/2 and b/3, the calls are for a/1 and b/3. After ten folders, further files
        // are passed over, so a large selection can't flood the desktop with windows.
        for (const XStr &file : files)
            if (folders.size() < maxWindows && folders.insert(GetParentFolder(file)).second)
                showInFileManager(file);
    });
}

static QPushButton *add(Footer *footer, QPushButton *button, QDialogButtonBox::ButtonRole role,
                        std::function<void()> command)
{
    footer->buttons()->addButton(button, role);
    QObject::connect(button, &QPushButton::clicked, footer, std::move(command));
    return button;
}

QPushButton *addPrimaryButton(Footer *footer, const char *name, const QString &text,
                              std::function<void()> command)
{
    return add(footer, primaryButton(name, text), QDialogButtonBox::AcceptRole, std::move(command));
}

QPushButton *addRejectButton(Footer *footer, const char *name, const QString &text,
                             std::function<void()> command)
{
    return add(footer, pushButton(name, text), QDialogButtonBox::RejectRole, std::move(command));
}
