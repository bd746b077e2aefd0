#include "support/windows.h"

#include "ui/models/main_thread.h"
#include "ui/models/urls.h"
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
#include <QLineEdit>
#include <QMimeData>
#include <QScrollBar>

#include <clocale>

namespace
{

QtMessageHandler usualHandler;

void failOnCritical(QtMsgType type, const QMessageLogContext &context, const QString &message)
{
    if (type == QtCriticalMsg)
        ADD_FAILURE() << message.toStdString();
    else if (!message.startsWith("This plugin does not support"))
        usualHandler(type, context, message);
}

class WindowCloser : public testing::EmptyTestEventListener
{
    void OnTestEnd(const testing::TestInfo &) override { closeAllWindows(); }
};

class Application : public testing::Environment
{
    void SetUp() override
    {
        // The off-screen platform's own screen is smaller than our windows.
        setenv("QT_QPA_PLATFORM", "offscreen:configfile=" SCREEN_FILE, true);
        unsetenv("QT_QPA_PLATFORMTHEME");
        application_.emplace(count_, arguments_);
        unsetenv("QT_QPA_PLATFORM");
        std::setlocale(LC_NUMERIC, "C");
        usualHandler = qInstallMessageHandler(failOnCritical);
        QApplication::setQuitOnLastWindowClosed(false);
        applyTheme();
        const char *const scale = getenv("VELLUMSONG_FONT_SCALE");
        QFont font("Noto Sans");
        font.setPointSizeF(10 * (scale ? atof(scale) : 1));
        QApplication::setFont(font);
        testing::UnitTest::GetInstance()->listeners().Append(new WindowCloser);
    }
    void TearDown() override { application_.reset(); }

    char name_[5] = "test";
    char *arguments_[2] = {name_, nullptr};
    int count_ = 1;
    std::optional<QApplication> application_;
};

const auto *const application = testing::AddGlobalTestEnvironment(new Application);

bool isPartOfControl(const QWidget *widget)
{
    for (const QWidget *parent = widget->parentWidget(); parent && !parent->isWindow();
         parent = parent->parentWidget())
        if (qobject_cast<const QComboBox *>(parent) || qobject_cast<const QAbstractSpinBox *>(parent) ||
            qobject_cast<const QAbstractItemView *>(parent) || qobject_cast<const QLineEdit *>(parent))
            return true;
    return false;
}

void checkControl(QWidget *widget, const QString &window)
{
    const auto *const button = qobject_cast<QAbstractButton *>(widget);
    const auto *const label = qobject_cast<QLabel *>(widget);
    const std::string what = QString("%1: %2 \"%3\" %4")
                                 .arg(window, widget->metaObject()->className(), widget->objectName(),
                                      widget->property("text").toString())
                                 .toStdString();
    const bool isControl = button || qobject_cast<QComboBox *>(widget) || qobject_cast<QLineEdit *>(widget) ||
                           qobject_cast<QAbstractSpinBox *>(widget) ||
                           qobject_cast<QAbstractItemView *>(widget) || widget->inherits("QSlider") ||
                           widget->inherits("QPlainTextEdit");
    if (isControl && widget->accessibleName().isEmpty()) {
        // What Qt gives for a combo box is its current item.
        EXPECT_TRUE(!qobject_cast<QComboBox *>(widget) &&
                    !QAccessible::queryAccessibleInterface(widget)->text(QAccessible::Name).isEmpty())
            << what << " has no accessible name";
    }
    if ((button || (label && !label->wordWrap())) &&
        widget->sizePolicy().horizontalPolicy() != QSizePolicy::Ignored &&
        !widget->property("text").toString().isEmpty()) {
        EXPECT_GE(widget->width(), widget->minimumSizeHint().width()) << what << " is cut off";
    }
}

}   // namespace

bool waitUntil(const std::function<bool()> &condition)
{
    return QTest::qWaitFor(condition, 60'000);
}

void processEvents()
{
    for (int turn = 0; turn < 3; ++turn) {
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
}

void closeAllWindows()
{
    for (ZKTPanelHostBase *host : QList(ZKTPanelHostBase::allInstances())) {
        host->suppressReturnToLauncher = true;
        host->closeWithoutAsking();
    }
    for (QWidget *window : QApplication::topLevelWidgets())
        if (auto *const dialog = qobject_cast<QDialog *>(window); dialog && dialog->isVisible())
            dialog->reject();
    processEvents();
    finishBackgroundWork();
    processEvents();
}

void click(QWidget *parent, const char *buttonName)
{
    auto *const button = find<QAbstractButton>(parent, buttonName);
    ASSERT_TRUE(button->isEnabled() && button->isVisibleTo(parent)) << buttonName;
    button->click();
}

QDialog *waitForSheet()
{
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
    return enter.isAccepted() && QApplication::sendEvent(widget, &drop) && drop.isAccepted();
}

void checkLooks(QWidget *window, const QString &name)
{
    window->show();
    processEvents();
    for (QWidget *widget : window->findChildren<QWidget *>())
        if (widget->isVisible() && widget->window() == window->window() && !isPartOfControl(widget))
            checkControl(widget, name);
    const QPixmap light = window->grab();   // painting is what finds missing icons
    const QString folder = qEnvironmentVariable("VELLUMSONG_PICTURES");
    if (folder.isEmpty())
        return;
    EXPECT_TRUE(light.save(folder + '/' + name + ".png"));
    QApplication::setPalette(standardPalette(true));
    processEvents();
    EXPECT_TRUE(window->grab().save(folder + '/' + name + "-dark.png"));
    QApplication::setPalette(standardPalette(false));
    processEvents();
}
