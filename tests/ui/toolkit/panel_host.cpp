/*
 * Drives real windows with synthetic keys, clicks and resizes to check how a window swaps its
 * panels, remembers its size and asks before it closes, and how sheets, a scroll area, a toolbar
 * and the options window react to input. The tests of the panel window share a fixture with a
 * settings folder, a new window and one log. Panels and the fixture both write to that log, so the
 * joined text shows the order of calls. Many effects arrive through the event loop, which is why
 * tests wait or process events before they check. The options window is filled with a form of
 * controls that saves a single value on commit.
 */
#include "ui/toolkit/panel_host.h"
#include "core/application.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/message_panels.h"
#include "ui/toolkit/options_window.h"
#include "ui/toolkit/theme.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QProgressBar>
#include <QRadioButton>
#include <QScreen>
#include <QScrollArea>
#include <QSpinBox>
#include <QToolButton>
#include <QWheelEvent>

namespace
{

// The name decides the behaviour: "root" makes a root panel, "work" one that starts out busy, and
// other names are ordinary panels. It is also the size class, so panels of different names do not
// share a size class. The log is held by reference and has to outlive the panel, which still
// writes to it while it closes.
struct Panel : ZKTPanel {
    explicit Panel(QStringList &log, const QString &name) : log(log), name(name) {}
    QString panelName() const override { return name; }
    QString panelSizeClass() const override { return name; }
    QSize panelPreferredSize() const override { return {400, 300}; }
    bool panelIsRoot() const override { return name == "root"; }
    bool panelIsWorking() const override { return isWorking; }
    // Only the root panel takes drops, so a refused drop shows that another panel is current.
    bool panelAcceptsDrop(const XStrList &) const override { return panelIsRoot(); }
    // Needs at least one location; further ones are ignored.
    void panelDrop(const XStrList &locations) override { dropped = locations[0]; }
    void panelWillClose() override { log << name + " closes"; }
    // Escape ends up here, and the host then goes back to its root panel.
    void panelCancel() override { host()->conversionAllDone(); }
    void panelBeforeBacktraceFrom(ZKTPanel *other) override { log << "back from " + other->panelName(); }

    QStringList &log;
    QString name;
    // Initialised from the name, so it has to be declared after it. Tests clear it later to end
    // the work, which sends no signal.
    bool isWorking = name == "work";
    XStr dropped;
};

// The fixture is the application delegate as well, so the return to the launcher lands in the same
// log as the calls to the panels, and their order can be compared.
class PanelHost : public testing::Test, public ApplicationDelegate
{
protected:
    // Runs after the members below are initialised, so the settings folder and the first window
    // exist by then.
    PanelHost() { SetAppFolder(L"Test", true); }
    // The body of a destructor runs before the members are destroyed. Panels that close here can
    // therefore still write to the log.
    ~PanelHost() override { closeAllWindows(); }
    void returnToLauncher() override { log << "launcher"; }
    std::shared_ptr<Panel> panel(const char *name) { return std::make_shared<Panel>(log, name); }

    // Declared first, so that the folder is in place before the window is created and is removed
    // after the other members are gone.
    SettingsFolder settings;
    QStringList log;
    // Not owned through this pointer. Tests that reopen the window close it and store the new one
    // here.
    ZKTPanelHostBase *host = ZKTPanelHostBase::newWindow();
};

// One control of each kind.
struct Controls : QXPanelCommit {
    // Gives every control a fixed state, because the form is compared by its looks. The wheel test
    // also relies on the slider value of 70.
    Controls()
    {
        auto *const group = new Group("Drive");
        group->setDetail("Halden DVD-RW HD-240");
        group->addButton(helpButton({}));
        QFormLayout *const form = formLayout();
        auto *const list = new QComboBox, *const editable = new QComboBox;
        list->addItem("(Maximum)");
        editable->setEditable(true);
        editable->addItem("Folk");
        auto *const slider = new QSlider(Qt::Horizontal);
        slider->setValue(70);
        slider->setTickPosition(QSlider::TicksBelow);
        QProgressBar *const bar = progressBar("bar", "Progress");
        bar->setValue(40);
        // The name field can be used here because its member initialiser runs before this body.
        const std::pair<const char *, QWidget *> rows[] = {{"&Speed", list},
                                                           {"&Genre", editable},
                                                           {"&Name", name},
                                                           {"&Passes", new QSpinBox},
                                                           {"&Quality", slider}};
        for (const auto &[label, control] : rows)
            addRow(form, label, control);
        group->body()->addLayout(form);
        QHBoxLayout *const row = rowLayout();
        for (QAbstractButton *button : std::initializer_list<QAbstractButton *>{
                 new QCheckBox("Verify"), new QRadioButton("Burst"), new QRadioButton("Secure"),
                 toolButton("wait", "Wait", "clock"), pushButton("rate", "Rate", "star"),
                 linkButton("link", "update to 1.1")}) {
            // Buttons that are not checkable ignore this. The radio buttons have no common parent
            // yet, so checking "Secure" does not uncheck "Burst".
            button->setChecked(true);
            row->addWidget(button);
        }
        group->body()->addLayout(row);
        group->body()->addWidget(bar);
        group->body()->addWidget(noteLabel("Reads each track once"));
        // The alignment keeps the group at its own height if the page is taller.
        columnLayout(this)->addWidget(group, 0, Qt::AlignTop);
    }
    // Writes the text without comparing it to the stored value, so the options window has to see
    // to it that an untouched page changes nothing. The value comes first, the key second.
    void panelCommit() override { XRegistry::SetString(name->text().toStdWString(), L"Name"); }

    QLineEdit *name = new QLineEdit("Salt Almanac");
};

}   // namespace

// Escape cancels the "log" panel, and the host goes back to the root panel. The log shows the
// order: the root panel closes when it is replaced, and is told about the return before the other
// panel closes.
TEST_F(PanelHost, RestoresTheRootPanelAndItsSizeAndDestroysOtherPanels)
{
    const auto root = panel("root");
    host->setCurrentPanel(root);
    host->resize(640, 480);
    host->setCurrentPanel(panel("log"));
    // Holds no reference of its own, so it turns null once the host has let go of the panel and it
    // is destroyed. That may take a turn of the event loop.
    const QPointer<ZKTPanel> other = host->currentPanel().get();
    // A panel shown for the first time gets its preferred width of 400 and does not inherit the
    // 640 of the root panel.
    EXPECT_EQ(host->width(), scaled(400));
    EXPECT_FALSE(dropOn(host, {L"/a"}));

    QTest::keyClick(other, Qt::Key_Escape);
    EXPECT_EQ(log.join(", "), "root closes, back from log, log closes");
    EXPECT_EQ(host->size(), QSize(640, 480));
    EXPECT_TRUE(waitUntil([&] { return !other; }));
    // U+DCE9 is a lone surrogate and no valid text by itself. Such a location has to reach the
    // panel unchanged, so it must not pass through a conversion that replaces invalid characters.
    EXPECT_TRUE(dropOn(host, {L"/caf\xDCE9"}));
    EXPECT_EQ(root->dropped, L"/caf\xDCE9");
}

TEST_F(PanelHost, ClosingAPanelReturnsToTheRootPanel)
{
    const auto root = panel("root");
    host->setCurrentPanel(root);
    host->setCurrentPanel(panel("log"));
    // The first close is refused, since it only leads back to the root panel. Closing the root
    // panel then closes the window.
    EXPECT_FALSE(host->close());
    EXPECT_EQ(host->currentPanel(), root);
    EXPECT_TRUE(host->isVisible());
    EXPECT_TRUE(host->close());
}

TEST_F(PanelHost, KeepsTheWindowFrameOnTheScreen)
{
    struct LargePanel : Panel {
        using Panel::Panel;
        QSize panelMinSize() const override { return {1400, 900}; }
    };
    QList<QScreen *> screens = QGuiApplication::screens();
    // The platform has to offer a screen of this name, since the result is dereferenced at once.
    QScreen *const small = *std::ranges::find(screens, "small", &QScreen::name);
    host->setScreen(small);
    host->setCurrentPanel(panel("root"));
    // Puts the top left corner in the middle of the screen, so a panel of at least 1400 by 900
    // would reach beyond the edges unless the host moves and shrinks the window.
    host->move(small->geometry().center());
    host->setCurrentPanel(std::make_shared<LargePanel>(log, "large"));
    EXPECT_TRUE(waitUntil([&] { return small->geometry().contains(host->frameGeometry()); }));
    // The minimum size of the panel must not push the content out of the reduced window either.
    EXPECT_TRUE(host->rect().contains(host->centralWidget()->geometry()));

    // The layout may request a new size before the window has its previous one.
    QWidget *const content = host->centralWidget();
    // Makes the content 200 higher than the window gave it and sends the layout request directly,
    // to get the unusual order every time. The host must not turn that height into a minimum that
    // exceeds the screen.
    content->resize(content->width(), content->height() + 200);
    QEvent request(QEvent::LayoutRequest);
    QCoreApplication::sendEvent(content, &request);
    EXPECT_LE(content->minimumHeight(), small->geometry().height());
}

// A size is remembered as the user chose it. 900 by 1000 shrinks to a height below 700 on the
// small screen, but comes back in full on the larger one. A resize on the small screen, here to
// 900 by 500, does replace it.
TEST_F(PanelHost, KeepsASizeThatOnlyASmallScreenReduces)
{
    // Closes the window, opens another on the named screen and returns its size. Events are
    // processed first because the size may still be adjusted after the panel is set.
    const auto reopenOn = [&](const char *name) {
        host->close();
        host = ZKTPanelHostBase::newWindow();
        QList<QScreen *> screens = QGuiApplication::screens();
        host->setScreen(*std::ranges::find(screens, name, &QScreen::name));
        host->setCurrentPanel(panel("root"));
        processEvents();
        return host->size();
    };
    reopenOn("test");
    host->resize(900, 1000);
    EXPECT_LT(reopenOn("small").height(), 700);
    EXPECT_EQ(reopenOn("test"), QSize(900, 1000));

    reopenOn("small");
    host->resize(900, 500);   // by the user
    EXPECT_EQ(reopenOn("test"), QSize(900, 500));
}

// The maximized state belongs to the size class, like the size. Closing the "log" window in its
// normal state must not clear what is stored for "root".
TEST_F(PanelHost, OpensMaximizedIfItWasClosedSo)
{
    const auto reopen = [&](const char *name) {
        host->close();
        host = ZKTPanelHostBase::newWindow();
        host->setCurrentPanel(panel(name));
        return host->isMaximized();
    };
    EXPECT_FALSE(reopen("root"));
    host->resize(640, 480);
    host->setWindowState(Qt::WindowMaximized);
    // A detour through another panel must not lose the state that the root panel had.
    host->setCurrentPanel(panel("log"));
    host->returnToRoot();
    EXPECT_TRUE(reopen("root"));
    EXPECT_FALSE(reopen("log"));
    EXPECT_TRUE(reopen("root"));
    // Leaving the maximized state is remembered too, so the next window opens normally.
    host->setWindowState(Qt::WindowNoState);
    EXPECT_FALSE(reopen("root"));
}

// Without a root panel to go back to, closing ends the window and calls the launcher. While the
// panel is working, this happens only after the question was accepted.
TEST_F(PanelHost, AsksBeforeClosingDuringWorkAndReturnsToTheLauncher)
{
    host->setCurrentPanel(panel("work"));
    host->close();
    checkLooks(waitForSheet(), "question");
    click(waitForSheet(), "cancel");
    processEvents();
    // The empty log shows that the panel is not told about closing before the user has agreed.
    EXPECT_TRUE(host->isVisible() && log.isEmpty());
    host->close();
    click(waitForSheet(), "accept");
    processEvents();
    EXPECT_EQ(log.join(", "), "work closes, launcher");
    EXPECT_TRUE(ZKTPanelHostBase::allInstances().isEmpty());
}

TEST_F(PanelHost, QuestionClosesWhenTheWorkHasEnded)
{
    const auto work = panel("work");
    host->setCurrentPanel(work);
    host->close();
    const QPointer<QDialog> question = waitForSheet();
    // Nothing announces this change, so the question has to notice by itself that it is out of
    // date. It goes away without closing the window.
    work->isWorking = false;
    EXPECT_TRUE(waitUntil([&] { return !question; }));
    EXPECT_TRUE(host->isVisible());
}

TEST_F(PanelHost, PleaseWaitPanelKeepsTheWindowSize)
{
    host->setCurrentPanel(panel("root"));
    const QSize before = host->size();
    host->setCurrentPanel(std::make_shared<QXPleaseWaitDialog>());
    checkLooks(host, "please-wait");
    EXPECT_EQ(host->size(), before);
    EXPECT_EQ(textsOf(host->currentPanel().get()), "One moment please...");
}

// The buttons "accept", "choice1" and "cancel" report 0, 1 and 2. The exact list also shows that
// no callback runs twice, for instance once for the click and again when the sheet closes.
TEST(Sheets, CallBackOnceWithoutAParent)
{
    QList<int> choices;
    for (const char *button : {"accept", "choice1", "cancel"}) {
        askChoice(nullptr, "Which?", {}, {"First", "Second", "None"}, [&](int choice) { choices << choice; });
        click(waitForSheet(), button);
        processEvents();
    }
    EXPECT_EQ(choices, (QList{0, 1, 2}));
}

// The focus starts on the first button, and each Tab moves it one further, so 0, 1 and 2 tabs give
// the choices 0, 1 and 2. Return must not go to the default button when another has the focus.
TEST(Sheets, ReturnPressesTheFocusedButton)
{
    QList<int> choices;
    for (const int tabs : {0, 1, 2}) {
        askChoice(nullptr, "Which?", {}, {"First", "Second", "None"}, [&](int choice) { choices << choice; });
        QDialog *const sheet = waitForSheet();
        // Sheets ignore keys until they are active, so the test would fail without this wait.
        ASSERT_TRUE(waitUntil([&] { return sheet->isActiveWindow(); }));
        for (int tab = 0; tab < tabs; ++tab)
            QTest::keyClick(sheet->focusWidget(), Qt::Key_Tab);
        QTest::keyClick(sheet->focusWidget(), Qt::Key_Return);
        processEvents();
    }
    EXPECT_EQ(choices, (QList{0, 1, 2}));
}

TEST_F(PanelHost, ReturnPressesTheButtonInTheFooterExceptInTextFields)
{
    const auto form = panel("form");
    auto *const footer = new Footer;
    footer->buttons()->addButton(primaryButton("ok", "OK"), QDialogButtonBox::AcceptRole);
    QObject::connect(footer->buttons(), &QDialogButtonBox::accepted, footer, [&] { log << "accepted"; });
    const std::initializer_list<QWidget *> controls = {new QLineEdit, new QSpinBox, new QComboBox};
    QVBoxLayout *const column = columnLayout(form.get());
    for (QWidget *control : controls)
        column->addWidget(control);
    column->addWidget(footer);
    host->setCurrentPanel(form);
    // The check comes before each key, so it covers the controls already tried. Return in the line
    // edit and the spin box must not accept; only the combo box, which is last, may let it through
    // to the footer.
    for (QWidget *control : controls) {
        control->setFocus();
        EXPECT_FALSE(log.contains("accepted"));
        QTest::keyClick(control, Qt::Key_Return);
    }
    EXPECT_TRUE(log.contains("accepted"));
}

TEST_F(PanelHost, GrowsToFitWrappedText)
{
    host->setCurrentPanel(std::make_shared<FWMessageView>(QString("Some words to wrap. ").repeated(4)));
    const QLabel *const message = find<QLabel>(host, "message");
    const int wide = message->width();
    // Asks for less than the window can take, so it ends up at its minimum size. The text then
    // wraps into more lines, and the label has to become high enough for all of them.
    host->resize(1, 1);
    EXPECT_TRUE(waitUntil([&] {
        return message->width() < wide && message->height() >= message->heightForWidth(message->width());
    }));
}

// Alt+D is pressed in a field outside the scroll area. The buddy label moves the focus to its
// field, which lies 1000 pixels down in a window 200 high, so the area has to scroll by itself.
TEST(ScrollArea, ShowsAControlWhoseLetterIsPressed)
{
    QWidget window;
    QVBoxLayout *const column = columnLayout(&window);
    auto *const first = new QLineEdit, *const last = new QLineEdit;
    auto *const content = new QWidget;
    QVBoxLayout *const inner = columnLayout(content);
    inner->addSpacing(1000);
    inner->addWidget(buddyLabel("&Disc", last));
    inner->addWidget(last);
    column->addWidget(first);
    column->addWidget(scrollArea(content));
    window.resize(200, 200);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window, 60'000));
    ASSERT_TRUE(last->visibleRegion().isEmpty());
    QTest::keyClick(first, Qt::Key_D, Qt::AltModifier);
    EXPECT_TRUE(last->hasFocus());
    EXPECT_EQ(last->visibleRegion().boundingRect(), last->rect());
    // The new label takes 60 pixels from the scroll area. The focused field has to stay fully
    // visible although the focus does not change.
    auto *const below = new QLabel("appears while the user is typing");
    below->setFixedHeight(60);
    column->addWidget(below);
    processEvents();
    EXPECT_EQ(last->visibleRegion().boundingRect(), last->rect());
}

TEST(Toolbar, HidesButtonTextsIfTooNarrow)
{
    QWidget window;
    Toolbar toolbar(&window);
    QToolButton *const first = toolButton("first", "&First of Them", "three-dots");
    QToolButton *const last = toolButton("last", "&Last of Them", "three-dots");
    toolbar.row()->addWidget(first);
    toolbar.row()->addWidget(last);
    window.show();
    const QSize wide = toolbar.sizeHint();
    // Returns whether the buttons fit: the last one starts after the end of the first and ends
    // within the width.
    const auto resize = [&](int width) {
        toolbar.resize(width, wide.height());
        processEvents();
        return last->x() >= first->x() + first->width() && last->x() + last->width() <= width;
    };
    EXPECT_TRUE(resize(wide.width()));
    EXPECT_EQ(first->toolTip(), "");
    // At the minimum width the texts are hidden and move to the tool tips, without the mnemonic
    // sign. With room for the texts the tool tips are empty, so nothing is shown twice.
    EXPECT_TRUE(resize(toolbar.minimumSizeHint().width()));
    EXPECT_EQ(first->toolTip(), "First of Them");
    EXPECT_TRUE(resize(wide.width()));
    EXPECT_EQ(first->toolTip(), "");
}

TEST(OptionsWindow, MouseWheelDoesNotChangeControls)
{
    OptionsWindow window("Options");
    window.addPage("Secure", "shield-check", [] { return new Controls; });
    window.show();
    auto *const slider = window.findChild<QSlider *>();
    // One notch downwards. It would normally change the slider and move a combo box from its first
    // entry to the second.
    QWheelEvent turn({}, {}, {}, {0, -120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QApplication::sendEvent(slider, &turn);
    EXPECT_EQ(slider->value(), 70);

    // Belongs to no options window, so the wheel has to be ignored for combo boxes elsewhere, too.
    QComboBox profiles;   // as in a toolbar, which does not scroll
    profiles.addItems({"(default)", "[Create Profile]"});
    QApplication::sendEvent(&profiles, &turn);
    EXPECT_EQ(profiles.currentIndex(), 0);
}

// Both pages write the same key. The final value therefore also shows that the second page, which
// holds "Salt Almanac", has not replaced the edit made on the first.
TEST(OptionsWindow, CommitsItsPagesOrStaysOpenWithAnError)
{
    const SettingsFolder settings;
    OptionsWindow window("Options");
    window.addPage("Ripping Method", "disc-fill", [] { return new Controls; });
    window.addPage("Secure", "shield-check", [] { return new Controls; });
    window.addCancelButton();
    window.addAcceptButton();
    checkLooks(&window, "controls");

    static_cast<Controls *>(window.page(0))->name->setText("Harbour Lights");
    // A directory in place of the settings file makes saving fail. Removing it below lets the
    // second attempt succeed with the text that is still in the field.
    settings.Run("rm -f XRegistry && mkdir XRegistry");
    click(&window, "accept");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("could not be saved"));
    click(waitForSheet(), "accept");
    EXPECT_TRUE(window.isVisible());

    settings.Run("rmdir XRegistry");
    window.accept();
    EXPECT_EQ(XRegistry::GetString(L"Name"), L"Harbour Lights");
}

// An untouched page must not write its old value over a newer one. The field says "Salt Almanac"
// at the first commit, yet "Tide Tables" stays; only the edit to "Harbour Lights" is written.
TEST(OptionsWindow, KeepsWhatAnotherWindowHasChangedMeanwhile)
{
    const SettingsFolder settings;   // without a value for the name
    OptionsWindow window("Options");
    window.addPage("Ripping Method", "disc-fill", [] { return new Controls; });
    // The page has to exist before the settings change, so that it shows the older value.
    window.showPage(0);
    XRegistry::SetString(L"Tide Tables", L"Name");
    XRegistry::SetString(L"kept", L"Other");
    EXPECT_TRUE(window.commit());
    EXPECT_EQ(XRegistry::GetString(L"Name"), L"Tide Tables");

    static_cast<Controls *>(window.page(0))->name->setText("Harbour Lights");
    EXPECT_TRUE(window.commit());
    EXPECT_EQ(XRegistry::GetString(L"Name"), L"Harbour Lights");
    EXPECT_EQ(XRegistry::GetString(L"Other"), L"kept");
}

// The user types a text with blanks while a button has the focus. The first one opens the question.
TEST(Sheets, IgnoreTheBlanksOfATextThatIsBeingTyped)
{
    QWidget window;
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    std::optional<bool> answer;
    QDialog *const question = ask(&window, "Move 9 files?", {}, "Move", [&](bool yes) { answer = yes; });
    ASSERT_TRUE(waitUntil([&] { return question->isActiveWindow(); }));
    // Sent to the window instead of a widget, so that the keys take the usual way to the focused
    // button. The blank after "album" would press it.
    for (const char letter : std::string("album title"))
        QTest::keyClick(question->windowHandle(), letter);
    EXPECT_EQ(answer, std::nullopt);
    QTest::keyClick(question->windowHandle(), Qt::Key_Tab);
    QTest::keyClick(question->windowHandle(), Qt::Key_Space);
    // Checks only that there is an answer, not which one.
    EXPECT_TRUE(answer) << "this blank is meant for the button";
}

// The user types in another window, and then presses Return there.
TEST(Sheets, IgnoreWhatIsTypedWhileTheyOpenInTheBackground)
{
    QWidget asking, typed;
    // The second window is shown last and is the active one when the question opens for the first.
    for (QWidget *const window : {&asking, &typed}) {
        window->show();
        ASSERT_TRUE(QTest::qWaitForWindowActive(window));
    }
    std::optional<bool> answer;
    QDialog *const question = ask(&asking, "Overwrite?", {}, "Overwrite", [&](bool yes) { answer = yes; });
    QTest::keyClick(question->windowHandle(), Qt::Key_Return);
    EXPECT_EQ(answer, std::nullopt);
    // The click hits no button, but it shows that the user has turned to the question. From then
    // on Return counts.
    QTest::mouseClick(question->windowHandle(), Qt::LeftButton, {}, {1, 1});
    QTest::keyClick(question->windowHandle(), Qt::Key_Return);
    EXPECT_EQ(answer, true);
}

// A message can be ready before the window manager has activated the new window.
TEST(Sheets, OpenInFrontOfAWindowThatWasJustOpened)
{
    QWidget earlier;
    earlier.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&earlier));
    ZKTPanelHostBase *const window = ZKTPanelHostBase::newWindow();
    window->bringToFront();
    // The test makes sense only while the new window is not active yet.
    ASSERT_FALSE(window->isActiveWindow());
    const QDialog *const message = openMessage(window, "These tags can be viewed, but not changed.");
    EXPECT_TRUE(waitUntil([&] { return message->isActiveWindow(); }));
    // Leaves time for a late activation of the new window, which must not take the front from the
    // message.
    QTest::qWait(50);
    EXPECT_TRUE(message->isActiveWindow());
    // No fixture closes the window here, so the test has to.
    window->closeWithoutAsking();
}
