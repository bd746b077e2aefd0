/*
 * Fills the menu bar of a host window and keeps the state of its items current. Actions are
 * created through one helper that also names them. Where an action depends on a condition, the
 * condition is evaluated when its menu is about to open. Text commands look up the focused field
 * both then and when they run, so they keep no pointer to a field that could be gone.
 */
#include "ui/toolkit/menus.h"

#include "core/application.h"
#include "ui/models/text.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/sheets.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenuBar>

namespace
{

template <class Function>
QAction *addCommand(QMenu *menu, const char *name, const QString &text, const QKeySequence &keys,
                    Function function)
{
    // The menu is also the context of the connection, so the function can't run after the menu is
    // destroyed.
    QAction *const action = menu->addAction(text, keys, menu, std::move(function));
    action->setObjectName(name);
    return action;
}

// These commands act on the text field that has the focus. It also handles their shortcuts itself.
void addTextCommands(QMenu *menu)
{
    static constexpr struct {
        const char *text, *slot;
        QKeySequence::StandardKey keys;
    } commands[] = {
        {"&Undo", "undo", QKeySequence::Undo},    {"&Redo", "redo", QKeySequence::Redo},
        {"Cu&t", "cut", QKeySequence::Cut},       {"&Copy", "copy", QKeySequence::Copy},
        {"&Paste", "paste", QKeySequence::Paste}, {"Select &All", "selectAll", QKeySequence::SelectAll}};
    for (const auto &command : commands) {
        // Finds the focused widget if it has a slot of that name without parameters, such as
        // "copy()", and otherwise returns null. The window is looked up here once, so the menu
        // needs its parent before it is filled.
        const auto target = [slot = command.slot, window = menu->parentWidget()->window()]() -> QWidget * {
            QWidget *const focus = window->focusWidget();
            return focus && focus->metaObject()->indexOfSlot(QByteArray(slot) + "()") >= 0 ? focus : nullptr;
        };
        // Qt shows the text after the tab in the shortcut column. The action itself gets no
        // shortcut, so the key press still reaches the field.
        const QString text =
            QString(command.text) + '\t' + QKeySequence(command.keys).toString(QKeySequence::NativeText);
        QAction *const action = addCommand(menu, command.slot, text, {}, [target, command] {
            QWidget *const field = target();
            if (!field)
                return;
            // As the keys do, since some tables handle those of their open cells.
            const QKeyCombination keys = QKeySequence(command.keys)[0];
            QKeyEvent press(QEvent::KeyPress, keys.key(), keys.keyboardModifiers());
            // sendEvent returns after the event was handled, so the event can live on the stack.
            QApplication::sendEvent(field, &press);
        });
        QObject::connect(menu, &QMenu::aboutToShow, action, [=] { action->setEnabled(target()); });
    }
}

void openPreferences(ZKTPanelHostBase *host)
{
    // A panel with a configuration of its own takes precedence over the application's preferences.
    if (const PanelPtr panel = host->currentPanel(); panel && panel->panelCanConfigure())
        panel->panelConfigure();
    else if (ApplicationDelegate *const delegate = ApplicationDelegate::instance())
        delegate->openPreferences(host);
}

}   // namespace

void enableInMenu(QMenu *menu, QAction *action, std::function<bool()> condition)
{
    QObject::connect(menu, &QMenu::aboutToShow, action,
                     [=, condition = std::move(condition)] { action->setEnabled(condition()); });
    QObject::connect(menu, &QMenu::aboutToHide, action, [=] { action->setEnabled(true); });
}

void fillMenuBar(ZKTPanelHostBase *host)
{
    QMenu *const file = host->menuBar()->addMenu("&File");
    if (ApplicationDelegate *const delegate = ApplicationDelegate::instance())
        delegate->fillFileMenu(file, host);
    file->addSeparator();
    // The host gets these actions too, since shortcuts of a hidden menu bar don't work.
    host->addAction(
        addCommand(file, "closeWindow", "&Close Window", Qt::CTRL | Qt::Key_W, [host] { host->close(); }));
    host->addAction(addCommand(file, "quit", "&Quit", Qt::CTRL | Qt::Key_Q, quitApplication));

    QMenu *const edit = host->menuBar()->addMenu("&Edit");
    addTextCommands(edit);
    edit->addSeparator();
    QAction *const preferences = addCommand(edit, "preferences", "Pre&ferences...", Qt::CTRL | Qt::Key_Comma,
                                            [host] { openPreferences(host); });
    // Without a panel the item is enabled too, since openPreferences then turns to the delegate.
    enableInMenu(edit, preferences,
                 [host] { return !host->currentPanel() || host->currentPanel()->panelAllowsPreferences(); });

    QMenu *const help = host->menuBar()->addMenu("&Help");
    host->addAction(addCommand(help, "userGuide", "&User Guide", Qt::Key_F1, [host] { host->showHelp(); }));
    addCommand(help, "about", "&About", {},
               [host] { tell(host, toQ(GetAppName()), "Version " + toQ(GetAppVersion())); });
}
