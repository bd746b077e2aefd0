/*
 * Runs the windows that show one panel at a time, from replacing a panel to sizing and closing the
 * window. Setting a panel saves the window's size for the old one, releases that, inserts the new
 * one and fits the window to it. Closing by the user and closing from code both end in
 * finishClosing, which does its work once. Calls into a panel can replace it or close its window,
 * so several methods hold their own shared pointer during a call or check the current panel
 * afterwards.
 */
#include "ui/toolkit/panel_host.h"

#include "ui/models/main_thread.h"
#include "ui/models/urls.h"
#include "ui/models/window_state.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/dimming.h"
#include "ui/toolkit/drop_target.h"
#include "ui/toolkit/help.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/menus.h"
#include "ui/toolkit/minimum_size.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"
#include "ui/toolkit/window_placement.h"

#include <QAbstractButton>
#include <QCloseEvent>
#include <QDialogButtonBox>
#include <QMenuBar>

namespace
{

// Windows that are not closing. finishClosing removes its window, although the object lives on
// until the event loop deletes it. The destructor removes it as well, for windows that are
// destroyed in another way.
QList<ZKTPanelHostBase *> hosts;

QSize scaledSize(const QSize &size)
{
    // Negative parts count as 0, as in a default QSize, which is -1 by -1.
    return {scaled(std::max(size.width(), 0)), scaled(std::max(size.height(), 0))};
}

// Returns the button that Return presses, as in a sheet. Null if there is none.
QAbstractButton *defaultButtonOf(const ZKTPanel &panel)
{
    for (const QDialogButtonBox *footer : panel.findChildren<QDialogButtonBox *>())
        for (QAbstractButton *button : footer->buttons())
            if (footer->buttonRole(button) == QDialogButtonBox::AcceptRole && button->isVisible())
                return button;
    return nullptr;
}

QString sizeKey(const QString &sizeClass)
{
    return "autosave-size-" + sizeClass;
}

QString maximizedKey(const QString &sizeClass)
{
    return "autosave-maximized-" + sizeClass;
}

// Stored as "x y width height". The position is ignored, since the desktop places windows.
QSize savedSize(const QString &sizeClass)
{
    // "10 20 800 600" gives 800 by 600. Text without exactly four parts gives an invalid size,
    // which fitToPanel skips.
    const QStringList numbers = loadWindowState(sizeKey(sizeClass)).toString().split(' ');
    return numbers.size() == 4 ? QSize(numbers[2].toInt(), numbers[3].toInt()) : QSize();
}

}   // namespace

ZKTPanelHostBase *ZKTPanel::host() const
{
    // Only the host class assigns host_, and it assigns itself, so the cast is valid.
    return static_cast<ZKTPanelHostBase *>(host_.data());
}

ZKTPanelHostBase::ZKTPanelHostBase()
{
    hosts << this;
    setCentralWidget(new QWidget);
    columnLayout(centralWidget());
    // The function is evaluated at each update, so it follows the current panel.
    enforceMinimumSize(centralWidget(),
                       [this] { return current_ ? scaledSize(current_->panelMinSize()) : QSize(); });
    fillMenuBar(this);
    keepNewWindowOnScreen(this);
    dimWhileBlocked(this);
    new QXDropTarget(
        centralWidget(),
        [this](const QMimeData *data) {
            const XStrList locations = locationsFromMimeData(data);
            return current_ && !locations.IsEmpty() && current_->panelAcceptsDrop(locations);
        },
        [this](const QMimeData *data, const QPoint &) {
            // The temporary pointer keeps the panel alive if it is replaced during the call.
            PanelPtr(current_)->panelDrop(locationsFromMimeData(data));
        });
}

ZKTPanelHostBase::~ZKTPanelHostBase()
{
    hosts.removeOne(this);
    // A QWidget deletes its children, but panels belong to shared pointers, so the panel must
    // leave the window first. If another host shows it by now, its parent is left alone.
    if (current_ && current_->host() == this)
        current_->setParent(nullptr);
}

ZKTPanelHostBase *ZKTPanelHostBase::newWindow()
{
    return new ZKTPanelHostBase;
}

const QList<ZKTPanelHostBase *> &ZKTPanelHostBase::allInstances()
{
    return hosts;
}

ZKTPanelHostBase *ZKTPanelHostBase::findLauncher()
{
    const auto found = std::ranges::find_if(std::as_const(hosts), &ZKTPanelHostBase::isCurrentPanelLauncher);
    return found == hosts.cend() ? nullptr : *found;
}

bool ZKTPanelHostBase::isAnyWorking()
{
    return std::ranges::any_of(std::as_const(hosts), &ZKTPanelHostBase::isCurrentPanelWorking);
}

void ZKTPanelHostBase::setCurrentPanel(PanelPtr panel)
{
    if (!panel)
        return closeWithoutAsking();
    if (panel == current_ || isClosed_)
        return;
    // Needs the old panel and its size class, which are both replaced below.
    saveSize();
    // Set first, so that host() already works in panelWillBecomeVisible. The old panel is still in
    // place during that call.
    panel->host_ = this;
    panel->panelWillBecomeVisible();
    releaseCurrentPanel();
    current_ = panel;
    centralWidget()->layout()->addWidget(panel.get());
    orderTabsByLayout(panel.get());
    panel->show();
    menuBar()->setVisible(panel->panelHasMenuBar());
    panelNameChanged();
    const QSize before = size();
    fitToPanel();
    if (size() != before)
        moveOntoScreen(this);
    show();
    if (panel->panelIsRoot())
        root_ = panel;
    if (QWidget *const first = panel->panelInitialFirstResponder())
        first->setFocus();
    // Either of these calls may replace the panel.
    panel->panelDidBecomeVisible();
    if (panel == current_)
        panel->panelAttachedToHost(this);
}

void ZKTPanelHostBase::releaseCurrentPanel()
{
    // Cleared before the old panel is told, so a nested call finds nothing left to release.
    const PanelPtr old = std::exchange(current_, nullptr);
    if (!old)
        return;
    old->panelWillClose();
    old->hide();
    old->setParent(nullptr);
    // Keeps the panel alive until the next turn of the event loop, since one of its functions may be the
    // caller.
    RunOnMainThreadAsync([old] {});
}

void ZKTPanelHostBase::fitToPanel()
{
    const QString sizeClass = current_->panelSizeClass();
    // Stores the new size class and compares it with the previous one. Consecutive panels of the
    // same class share the size that the user gave the window; an empty class matches nothing.
    const bool isSameClass = std::exchange(sizeClass_, sizeClass) == sizeClass && !sizeClass.isEmpty();
    const bool keepsSize =
        isVisible() && (isSameClass || (sizeClass.isEmpty() && current_->panelSizeToHost()));

    // Lifts the limits that the previous panel left, such as a fixed size, which would restrict
    // the resize below.
    setMinimumSize(0, 0);
    setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    current_->ensurePolished();
    const QSize maxSize = largestWindowSize(this);
    const QSize menu(0, menuBar()->isVisibleTo(this) ? menuBar()->sizeHint().height() : 0);
    // The menu bar takes part of the height, so the content is limited to what remains of the
    // largest window.
    const QSize minSize = scaledSize(current_->panelMinSize())
                              .expandedTo(current_->minimumSizeHint())
                              .boundedTo(maxSize - menu);
    centralWidget()->setMinimumSize(minSize);
    // Applies the new minimum sizes now instead of at the next layout request, since the resize
    // below depends on them.
    centralWidget()->layout()->activate();
    layout()->activate();
    // A maximized window stays so for a resizable panel. For one of fixed size, the state is
    // removed below.
    if (keepsSize || (isMaximized() && current_->panelResizable()))
        return;
    setWindowState(windowState() & ~Qt::WindowMaximized);

    const QSize preferred = scaledSize(current_->panelPreferredSize());
    QSize size = current_->sizeHint().expandedTo(minSize);
    // The width is settled before the height, since wrapped text needs a height that depends on
    // it. Without a preferred value, the size hint is the starting point.
    if (preferred.width() > 0)
        size.setWidth(std::max(preferred.width(), current_->minimumSizeHint().width()));
    if (preferred.height() > 0)
        size.setHeight(preferred.height());
    else if (current_->hasHeightForWidth())
        size.setHeight(current_->heightForWidth(size.width()));
    if (current_->panelSizeToHost())
        size = size.expandedTo(scaledSize({480, 240}));
    size += menu;
    if (!current_->panelResizable())
        return setFixedSize(size.boundedTo(maxSize));
    // Replaces the calculated size completely. It was saved from the whole window, so it already
    // includes the menu bar.
    if (const QSize saved = savedSize(sizeClass); !sizeClass.isEmpty() && !saved.isEmpty())
        size = saved;
    // Keeps the size before and after the limit of the screen, which saveSize needs to tell a
    // small screen from a user who made the window smaller.
    wantedSize_ = size;
    fittedSize_ = size.boundedTo(maxSize);
    resize(fittedSize_);
    // Follows the resize, so that the window has a normal size to return to from the maximized
    // state.
    if (remembersMaximized() && loadWindowState(maximizedKey(sizeClass)).toBool())
        setWindowState(windowState() | Qt::WindowMaximized);
}

// A panel that was opened from the root panel only shares its window.
bool ZKTPanelHostBase::remembersMaximized() const
{
    return !sizeClass_.isEmpty() && (!root_ || current_->panelIsRoot());
}

void ZKTPanelHostBase::saveSize()
{
    if (remembersMaximized())
        saveWindowState(maximizedKey(sizeClass_), isMaximized() ? QVariant(true) : QVariant());
    // A maximized window's size would replace the normal size that was stored earlier.
    if (sizeClass_.isEmpty() || isMaximized())
        return;
    // Where the window is only as small as its screen requires, the wanted size is kept for larger screens.
    const QSize limit = fittedSize_.boundedTo(largestWindowSize(this));
    QSize size = this->size();
    // Width and height are treated separately. If a height of 1200 was wanted but the screen
    // allows 1000, a window that is still 1000 high is stored with 1200. If the user reduced it to
    // 800, 800 is stored.
    if (size.width() >= limit.width())
        size.setWidth(std::max(size.width(), wantedSize_.width()));
    if (size.height() >= limit.height())
        size.setHeight(std::max(size.height(), wantedSize_.height()));
    saveWindowState(sizeKey(sizeClass_),
                    QString::asprintf("%i %i %i %i", x(), y(), size.width(), size.height()));
}

void ZKTPanelHostBase::panelBacktraceTo(PanelPtr panel)
{
    // Called while the panel being left is still the current one. A null panel skips this, and
    // setCurrentPanel then closes the window.
    if (panel)
        panel->panelBeforeBacktraceFrom(current_.get());
    setCurrentPanel(std::move(panel));
}

bool ZKTPanelHostBase::returnToRoot()
{
    if (!root_)
        return false;
    panelBacktraceTo(root_);
    return true;
}

void ZKTPanelHostBase::returnToRootOrClose()
{
    if (!returnToRoot())
        closeWithoutAsking();
}

void ZKTPanelHostBase::closeWithoutAsking()
{
    hide();
    finishClosing();
}

void ZKTPanelHostBase::bringToFront()
{
    setWindowState(windowState() & ~Qt::WindowMinimized);
    raise();
    activateWindow();
    // Activation can take effect later or be refused. The timer marks the time in between: event()
    // invalidates it when the window becomes active, and isComingToFront gives up after a second.
    if (!isActiveWindow())
        sinceBroughtToFront_.start();
}

bool ZKTPanelHostBase::isComingToFront() const
{
    constexpr int maxMs = 1000;   // some window managers refuse
    return sinceBroughtToFront_.isValid() && sinceBroughtToFront_.elapsed() < maxMs;
}

void ZKTPanelHostBase::panelNameChanged()
{
    const QString name = current_ ? current_->panelName() : QString();
    const ApplicationDelegate *const delegate = ApplicationDelegate::instance();
    setWindowTitle(delegate ? delegate->windowTitleFromPanel(name) : name.isEmpty() ? "untitled" : name);
}

void ZKTPanelHostBase::showHelp()
{
    showUserGuide(this, current_ ? current_->panelHelpURL() : QString());
}

bool ZKTPanelHostBase::event(QEvent *event)
{
    if (event->type() == QEvent::WindowDeactivate && current_)
        current_->panelWindowDidResignKey();
    if (event->type() == QEvent::WindowActivate)
        sinceBroughtToFront_.invalidate();
    if (event->type() == QEvent::WindowActivate && current_)
        current_->panelWindowDidBecomeKey();
    return QMainWindow::event(event);
}

// Receives the keys that the focused widget didn't accept. Return and Enter press the panel's
// accept button if no modifier is held, apart from the keypad's own, and a key that is held down
// doesn't press it repeatedly.
void ZKTPanelHostBase::keyPressEvent(QKeyEvent *event)
{
    // In a text field, Return only ends typing.
    const bool isReturn = (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) &&
                          !(event->modifiers() & ~Qt::KeypadModifier) && !event->isAutoRepeat() &&
                          !isTextField(focusWidget());
    if (event->matches(QKeySequence::Cancel) && current_)
        PanelPtr(current_)->panelCancel();
    else if (QAbstractButton *const button = isReturn && current_ ? defaultButtonOf(*current_) : nullptr)
        button->click();
    else
        QMainWindow::keyPressEvent(event);
}

void ZKTPanelHostBase::closeEvent(QCloseEvent *event)
{
    // Ignored at first, so that each early return below leaves the window open.
    event->ignore();
    if (current_ && !PanelPtr(current_)->panelShouldClose([this] { closeWithoutAsking(); }))
        return;
    // Such a panel looks like a window of its own, so closing it returns to what it was opened from.
    if (root_ && current_ != root_ && !isCurrentPanelWorking())
        return PanelPtr(current_)->panelCancel();
    if (isCurrentPanelWorking()) {
        // The answer arrives later through the function, so the window stays open for now.
        QDialog *const question = ask(this, "Stop and close this window?", "Work is still going on in it.",
                                      "Stop and Close", [this](bool accepted) {
                                          if (accepted)
                                              closeWithoutAsking();
                                      });
        // Withdraws the question if the work ends before the user answers. The window then stays
        // open.
        return checkWhileOpen(question, [this, question] {
            if (!isCurrentPanelWorking())
                question->reject();
        });
    }
    event->accept();
    finishClosing();
}

void ZKTPanelHostBase::finishClosing()
{
    // Rejecting a sheet or releasing the panel can lead here again, so the flag is set before
    // anything else. It also makes setCurrentPanel ignore further panels.
    if (std::exchange(isClosed_, true))
        return;
    // Saving the size and checking for a launcher both read the current panel, so they come before
    // its release.
    saveSize();
    const bool returnsToLauncher = !suppressReturnToLauncher && !isCurrentPanelLauncher();
    hosts.removeOne(this);
    // Open sheets are rejected while the panel still exists, since their handlers may use it.
    for (QDialog *sheet : findChildren<QDialog *>())
        if (sheet->isVisible())
            sheet->reject();
    releaseCurrentPanel();
    // Moving the root panel into the function keeps it alive until that has run. By then this
    // window is off the list, so a search for a launcher can't find it.
    RunOnMainThreadAsync([root = std::move(root_), returnsToLauncher] { onWindowClosed(returnsToLauncher); });
    // Deleted later, since one of the window's own functions or event handlers may be the caller.
    deleteLater();
}
