/*
 * Lets widget tests run without a screen, operates windows for them and checks how they look. A
 * global test environment creates the QApplication before the first test and destroys it after the
 * last one, and a listener closes leftover windows in between. checkLooks combines the helpers
 * above it: it checks names and truncated texts, and saves pictures and the tab order if a folder
 * is set. In that case, the environment finally starts the program once more with a larger font.
 */
#include "support/windows.h"

#include "ui/models/main_thread.h"
#include "ui/models/urls.h"
#include "ui/toolkit/accessible_views.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QAbstractItemView>
#include <QAbstractSlider>
#include <QAbstractSpinBox>
#include <QAccessible>
#include <QApplication>
#include <QComboBox>
#include <QDropEvent>
#include <QLayout>
#include <QLineEdit>
#include <QMimeData>
#include <QProcess>
#include <QScrollBar>

#include <clocale>
#include <fstream>

namespace
{

QtMessageHandler defaultHandler;

// Turns critical messages of Qt into failures of the running test. Other messages go to the
// previous handler, except for one that is dropped.
void failOnCritical(QtMsgType type, const QMessageLogContext &context, const QString &message)
{
    if (type == QtCriticalMsg)
        ADD_FAILURE() << message.toStdString();
    else if (!message.startsWith("This plugin does not support"))
        defaultHandler(type, context, message);
}

// The end of a test is reported after its fixture is gone. Fixtures whose files are still used by
// windows must therefore call closeAllWindows themselves.
class WindowCloser : public testing::EmptyTestEventListener
{
    void OnTestEnd(const testing::TestInfo &) override { closeAllWindows(); }
};

QString pictureFolder()
{
    return qEnvironmentVariable("VELLUMSONG_PICTURES");
}

bool hasScaledFont()
{
    return qEnvironmentVariableIsSet("VELLUMSONG_FONT_SCALE");
}

// Windows calculate their sizes from the font when they are created, so testing another font requires another
// run.
void repeatTestsWithLargeFont()
{
    // The child process inherits this variable, so hasScaledFont() is true there and its TearDown
    // does not start another run. It gets the same filter and thus repeats the same tests.
    qputenv("VELLUMSONG_FONT_SCALE", "1.5");
    const QString filter = QString::fromStdString("--gtest_filter=" + GTEST_FLAG_GET(filter));
    EXPECT_EQ(QProcess::execute(QCoreApplication::applicationFilePath(), {filter, "--gtest_brief=1"}), 0)
        << "with the large font";
}

class Application : public testing::Environment
{
    void SetUp() override
    {
        // By default, the screen of the off-screen platform is smaller than our windows.
        setenv("QT_QPA_PLATFORM", "offscreen:configfile=" SCREEN_FILE, true);
        unsetenv("QT_QPA_PLATFORMTHEME");
        application_.emplace(count_, arguments_);
        // The platform was chosen when the application was created. Without this line, programs
        // started by the tests would inherit the setting.
        unsetenv("QT_QPA_PLATFORM");
        // On Unix, QApplication adopts the locale of the user. The number format is reset after
        // that, because atof below needs a decimal point to read "1.5", which makes the font 15
        // points large.
        std::setlocale(LC_NUMERIC, "C");
        defaultHandler = qInstallMessageHandler(failOnCritical);
        QApplication::setQuitOnLastWindowClosed(false);
        applyTheme();
        installAccessibleViews();
        const char *const scale = getenv("VELLUMSONG_FONT_SCALE");
        QFont font("Noto Sans");
        font.setPointSizeF(10 * (scale ? atof(scale) : 1));
        QApplication::setFont(font);
        testing::UnitTest::GetInstance()->listeners().Append(new WindowCloser);
    }
    void TearDown() override
    {
        if (!pictureFolder().isEmpty() && !hasScaledFont())
            repeatTestsWithLargeFont();
        // Destroys the application here rather than with the static objects at the end of the
        // process.
        application_.reset();
    }

    // QApplication keeps references to the argument count and the array, so these members must
    // outlive it and are declared before it.
    char name_[5] = "test";
    char *arguments_[2] = {name_, nullptr};
    int count_ = 1;
    std::optional<QApplication> application_;
};

// Registers the environment before main() runs. GoogleTest owns the object and calls its SetUp
// within RUN_ALL_TESTS.
const auto *const application = testing::AddGlobalTestEnvironment(new Application);

// Recognizes the inner widgets of composite controls, such as the line edit of an editable combo
// box. They would otherwise be reported as controls without a name. The search ends at the window.
bool isPartOfControl(const QWidget *widget)
{
    for (const QWidget *parent = widget->parentWidget(); parent && !parent->isWindow();
         parent = parent->parentWidget())
        if (qobject_cast<const QComboBox *>(parent) || qobject_cast<const QAbstractSpinBox *>(parent) ||
            qobject_cast<const QAbstractItemView *>(parent) || qobject_cast<const QLineEdit *>(parent))
            return true;
    return false;
}

bool isControl(const QWidget *widget)
{
    return qobject_cast<const QAbstractButton *>(widget) || qobject_cast<const QComboBox *>(widget) ||
           qobject_cast<const QLineEdit *>(widget) || qobject_cast<const QAbstractSpinBox *>(widget) ||
           qobject_cast<const QAbstractItemView *>(widget) || widget->inherits("QSlider") ||
           widget->inherits("QPlainTextEdit");
}

QList<QWidget *> shownWidgets(const QWidget *window)
{
    QList<QWidget *> widgets = window->findChildren<QWidget *>();
    // findChildren also returns the contents of child dialogs, which belong to another window.
    widgets.removeIf([&](const QWidget *widget) {
        return !widget->isVisible() || widget->window() != window->window() || isPartOfControl(widget);
    });
    return widgets;
}

std::string describe(const QWidget *widget)
{
    return QString("%1 \"%2\" %3")
        .arg(widget->metaObject()->className(), widget->objectName(), widget->property("text").toString())
        .toStdString();
}

void checkControls(const QWidget *window, const QString &name)
{
    SCOPED_TRACE(name.toStdString());
    for (QWidget *widget : shownWidgets(window)) {
        // Without an explicit name, the one that Qt derives is enough, for example the text of a
        // button or of the label whose buddy the control is.
        if (isControl(widget) && widget->accessibleName().isEmpty()) {
            // For a combo box, Qt returns the current item, which is not a name.
            EXPECT_TRUE(!qobject_cast<QComboBox *>(widget) &&
                        !QAccessible::queryAccessibleInterface(widget)->text(QAccessible::Name).isEmpty())
                << describe(widget) << " has no accessible name";
        }
        const auto *const label = qobject_cast<QLabel *>(widget);
        // Labels that wrap and widgets with an ignored width may be narrower than their text, so
        // they are not checked.
        if ((qobject_cast<QAbstractButton *>(widget) || (label && !label->wordWrap())) &&
            widget->sizePolicy().horizontalPolicy() != QSizePolicy::Ignored &&
            !widget->property("text").toString().isEmpty()) {
            EXPECT_GE(widget->width(), widget->minimumSizeHint().width())
                << describe(widget) << " is cut off";
        }
    }
}

void savePicture(QWidget *window, const QString &path)
{
    processEvents();
    EXPECT_TRUE(window->grab().save(path + ".png"));
}

void saveDarkPicture(QWidget *window, const QString &path)
{
    QApplication::setPalette(standardPalette(true));
    savePicture(window, path);
    QApplication::setPalette(standardPalette(false));
    processEvents();
}

void saveSmallestPicture(QWidget *window, const QString &path)
{
    const QSize usual = window->size();
    // This is done twice, since the minimum height can depend on the width. Only sheets and hosts enforce
    // their minimum size.
    const bool isPlain = !qobject_cast<QDialog *>(window) && !qobject_cast<ZKTPanelHostBase *>(window);
    for (int turn = 0; turn < 2; ++turn) {
        window->resize(isPlain ? QLayout::closestAcceptableSize(window, {1, 1}) : QSize(1, 1));
        processEvents();
    }
    savePicture(window, path);
    window->resize(usual);
    processEvents();
}

// Compares pictures of the control without and with the focus. The focus must be cleared first, or
// a control that already has it would look the same twice. The control keeps the focus afterwards;
// saveTabOrder restores the former one.
bool showsFocus(QWidget *control)
{
    control->clearFocus();
    const QImage without = control->grab().toImage();
    control->setFocus(Qt::TabFocusReason);
    return control->grab().toImage() != without;
}

// If several controls have the same mnemonic, it only moves the focus between them. The menus of a host count
// too.
QStringList repeatedMnemonics(const QWidget *window)
{
    QStringList texts;
    for (const QWidget *widget : shownWidgets(window)) {
        const auto *const label = qobject_cast<const QLabel *>(widget);
        if (qobject_cast<const QAbstractButton *>(widget) || (label && label->buddy()))
            texts << widget->property("text").toString();
        if (widget->inherits("QMenuBar"))
            for (const QAction *menu : widget->actions())
                texts << menu->text();
    }
    // Each text also counts itself, so more than one match means a conflict: "&Save" and "&Start"
    // both give Alt+S, and both are listed. Texts without a mnemonic are excluded, since their
    // empty keys would all be equal.
    const auto isRepeated = [&](const QString &text) {
        const QKeySequence key = QKeySequence::mnemonic(text);
        return !key.isEmpty() && std::ranges::count(texts, key, QKeySequence::mnemonic) > 1;
    };
    QStringList repeated;
    std::ranges::copy_if(texts, std::back_inserter(repeated), isRepeated);
    return repeated;
}

// Lists the controls in tab order, and marks problems for users without a mouse.
void saveTabOrder(QWidget *window, const QString &path)
{
    std::ofstream list(path.toStdString());
    const QPointer<QWidget> focused = window->focusWidget();
    QApplication::setActiveWindow(window);
    // Styles can limit the focus frame to windows with this attribute, which Qt normally sets when
    // the user presses a key such as Tab.
    window->setAttribute(Qt::WA_KeyboardFocusChange);
    QList<QWidget *> left = shownWidgets(window);
    left.removeIf([](const QWidget *widget) { return !widget->isEnabled(); });
    // The focus chain is a ring that leads back to the window. Removing each widget from the list
    // filters out hidden, disabled and inner ones, and leaves those that Tab does not reach.
    for (QWidget *next = window->nextInFocusChain(); next != window; next = next->nextInFocusChain()) {
        if (!(next->focusPolicy() & Qt::TabFocus) || !left.removeOne(next))
            continue;
        const QPoint place = next->mapTo(window, QPoint());
        list << place.x() << ',' << place.y() << '\t' << describe(next)
             << (showsFocus(next) ? "" : "\t! shows no focus") << '\n';
    }
    // Tab stops at only one button of an exclusive group, and the arrow keys reach the others, so
    // these are not reported.
    for (const QWidget *widget : left)
        if (const auto *const button = qobject_cast<const QAbstractButton *>(widget);
            isControl(widget) && !(button && (button->group() || button->autoExclusive())))
            list << '\t' << describe(widget) << "\t! is not reached\n";
    for (const QString &text : repeatedMnemonics(window))
        list << '\t' << text.toStdString() << "\t! shares its mnemonic\n";
    window->setAttribute(Qt::WA_KeyboardFocusChange, false);
    if (focused)
        focused->setFocus();
}

}   // namespace

bool waitUntil(const std::function<bool()> &condition)
{
    return QTest::qWaitFor(condition, 60'000);
}

void processEvents()
{
    // Handling an event can post further ones, hence several turns. processEvents() alone does not
    // carry out deferred deletions, so they are sent explicitly.
    for (int turn = 0; turn < 3; ++turn) {
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
}

void closeAllWindows()
{
    // Iterates over a copy, which stays valid if closing a host changes the list of instances.
    for (ZKTPanelHostBase *host : QList(ZKTPanelHostBase::allInstances())) {
        host->suppressReturnToLauncher = true;
        host->closeWithoutAsking();
    }
    for (QWidget *window : QApplication::topLevelWidgets())
        if (auto *const dialog = qobject_cast<QDialog *>(window); dialog && dialog->isVisible())
            dialog->reject();
    processEvents();
    // Work that ends here can still post events to the main thread, so they are processed once
    // more afterwards.
    finishBackgroundWork();
    processEvents();
}

void click(QWidget *parent, const char *buttonName)
{
    auto *const button = find<QAbstractButton>(parent, buttonName);
    // Visibility is relative to the parent, so this also works before the parent is shown. A
    // failed assertion only leaves this function, and the test continues after the call.
    ASSERT_TRUE(button->isEnabled() && button->isVisibleTo(parent)) << buttonName;
    button->click();
}

QDialog *waitForSheet()
{
    // Any other modal widget gives a null pointer here, so the wait continues until a QDialog is
    // on top.
    const auto sheet = [] { return qobject_cast<QDialog *>(QApplication::activeModalWidget()); };
    if (!waitUntil(sheet))
        throw std::runtime_error("No sheet has opened");
    return sheet();
}

QString textsOf(QWidget *widget)
{
    QStringList texts;
    for (QWidget *child : widget->findChildren<QWidget *>())
        if (child->isVisibleTo(widget) &&
            (qobject_cast<QLabel *>(child) || qobject_cast<QAbstractButton *>(child)))
            texts << child->property("text").toString();
    texts.removeAll(QString());
    return texts.join('\n');
}

bool dropOn(QWidget *widget, const XStrList &locations)
{
    if (const auto *const host = qobject_cast<ZKTPanelHostBase *>(widget))
        widget = host->centralWidget();
    QList<QUrl> urls;
    for (const XStr &location : locations)
        urls << urlFromLocation(location);
    QMimeData data;
    data.setUrls(urls);
    const QPoint centre = widget->rect().center();
    QDragEnterEvent enter(centre, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(widget, &enter);
    QDropEvent drop(centre, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    // As in a real drag, the drop is only sent if the widget has accepted the enter event.
    return enter.isAccepted() && QApplication::sendEvent(widget, &drop) && drop.isAccepted();
}

void checkLooks(QWidget *window, const QString &name)
{
    window->show();
    processEvents();
    checkControls(window, name);
    window->grab();   // missing icons are detected while painting
    if (pictureFolder().isEmpty())
        return;
    const QString path = pictureFolder() + '/' + name + (hasScaledFont() ? "-large" : "");
    savePicture(window, path);
    if (!hasScaledFont())
        saveDarkPicture(window, path + "-dark");
    // Embedded widgets and popups have no size that a user could change and no tab order of their
    // own to list.
    if (!window->isWindow() || window->windowType() == Qt::Popup)
        return;
    saveSmallestPicture(window, path + "-smallest");
    if (!hasScaledFont())
        saveTabOrder(window, path + "-tab-order.txt");
}
