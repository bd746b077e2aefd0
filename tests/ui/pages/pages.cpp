/*
 * Drives the settings pages as a user would, with clicks, keys and typed text on real widgets, and
 * checks the option strings that they write. A page in a window gives its result through its host
 * or pane, while the settings of an effect open as a sheet and come back through a callback. An
 * open sheet does not block the test, which goes on at once, fetches it with waitForSheet, edits
 * it and closes it with finishSheet or answer. The fixture holds the settings folder and a single
 * window, so a second call of show destroys the widgets of the first.
 */
#include "conversion/output_settings.h"
#include "engine/queries/effect_descriptor.h"
#include "naming/chosen_folder.h"
#include "support/loop_disk.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "ui/models/text.h"
#include "ui/pages/codec_options.h"
#include "ui/pages/effect_list_pane.h"
#include "ui/pages/encoder_page_host.h"
#include "ui/pages/encoder_picker.h"
#include "ui/pages/page_sheet.h"
#include "ui/pages/tables/chain_file.h"
#include "ui/pages/tables/index.h"
#include "ui/pages/tables/option_strings.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QApplication>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QScreen>
#include <QScrollArea>
#include <QSlider>
#include <QTabWidget>

namespace
{

// The aliases after the class give this one fixture several suite names. TEST_F takes the suite
// name from the alias and the class from what it stands for, so results are grouped by page
// without further fixtures.
class SettingsPages : public testing::Test
{
protected:
    // The body of a destructor runs before the members are destroyed, so windows close while the
    // settings folder still exists.
    ~SettingsPages() override { closeAllWindows(); }

    // Shows the widget in a new window, which the fixture owns.
    template <class Widget>
    Widget *show(Widget *widget, int width = 720, int height = 420)
    {
        // Assigning deletes the previous window with its children. Pointers from an earlier call
        // of show are dangling from here on.
        window = std::make_unique<QWidget>();
        QVBoxLayout *const column = columnLayout(window.get(), 16);
        // Adding the widget to the layout makes the window its parent, so callers pass a plain new
        // and never delete it.
        column->addWidget(widget);
        // The stretch takes the spare height, so that the widget stays at the top instead of being
        // pulled apart.
        column->addStretch();
        // The 32 are the two margins of 16 beside the widget: a width of 720 asks for a window of
        // 752 before scaling, which leaves 720 for the page.
        window->resize(scaled(width + 32), scaled(height));
        window->show();
        processEvents();
        return widget;
    }

    // Takes the object name of the button, such as "accept", and not its label. The events are
    // processed afterwards so that the callbacks of the closing sheet have run when the caller
    // looks at the result.
    static void finishSheet(const char *button)
    {
        click(waitForSheet(), button);
        processEvents();
    }

    // Finds the button by its visible label, for message boxes whose buttons have no names of
    // their own here. The label is compared without the mnemonic mark, so "&Yes" matches "Yes". If
    // no label matches, nothing is clicked and the box stays open.
    static void answer(const QString &text)
    {
        for (QAbstractButton *button : waitForSheet()->findChildren<QAbstractButton *>())
            if (button->text().remove(u'&') == text)
                button->click();
        processEvents();
    }

    // Picks an entry by keyboard from the menu that is open at the moment. ASSERT and FAIL return
    // from this helper only, so the calling test continues after a failure.
    static void chooseFromMenu(const QString &text)
    {
        auto *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        for (QAction *action : menu->actions())
            if (action->text().remove(u'&') == text) {
                // Return triggers the highlighted action, so the entry has to be made active
                // first.
                menu->setActiveAction(action);
                // Returning the void result of the key press leaves the function before the FAIL
                // below the loop.
                return QTest::keyClick(menu, Qt::Key_Return);
            }
        FAIL() << "not in the menu: " << text.toStdString();
    }

    // Replaces the content of a field key by key. Unlike setText, this passes through validators
    // and leaves the field in the state of an unfinished edit, with the focus still in it.
    static void type(QWidget *field, const QString &text)
    {
        field->setFocus();
        // Selects the old text, so that the first typed character replaces it.
        QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
        QTest::keyClicks(field, text);
    }

    // Keeps ASCII letters and digits only, so "mp3 (Lame)" becomes "mp3Lame".
    static QString fileName(const XStr &page) { return toQ(page).remove(QRegularExpression("[^A-Za-z0-9]")); }

    // Declared before the window, so it is constructed first and destroyed last.
    const SettingsFolder files;
    // Null until the first call of show. Tests that open a sheet without a page call show with an
    // empty widget, to have a parent to pass.
    std::unique_ptr<QWidget> window;
};
using CodecOptions = SettingsPages;
using EffectList = SettingsPages;
using EncoderPicker = SettingsPages;
using MultiEncoderPage = SettingsPages;
using TagRulesPage = SettingsPages;

}   // namespace

TEST_F(SettingsPages, OfEncodersFitIntoWideAndNarrowWindows)
{
    // The second width stands for a narrow window, in which a page has to rearrange its controls
    // instead of growing beyond the given width.
    for (const int width : {720, 290})
        for (const QXEncoderDesc *encoder : QXEncoderDesc::listEncoders()) {
            SCOPED_TRACE(encoder->name.ToUTF8());
            auto *const host = new EncoderPageHost;
            host->setEncoder(encoder->name, {});
            // With a height of 0 the layout decides how small the window gets. The proper height
            // is set further down, once the width is known.
            show(host, width, 0);
            // One pixel of tolerance covers the rounding of scaled sizes.
            EXPECT_NEAR(host->width(), scaled(width), 1);
            // The page was given no options, so what it returns must be the complete defaults of
            // the encoder.
            EXPECT_EQ(host->options(), completeEncoderOptions(encoder->name));
            // Wrapped content gets taller as the window gets narrower, so the height is asked for
            // at the actual width before the looks are checked.
            window->resize(window->width(), window->heightForWidth(window->width()));
            checkLooks(window.get(), QString("encoder-%1-").arg(width) + fileName(encoder->name));
        }
}

TEST_F(SettingsPages, OfEffectsAcceptTheirDefaultsAndKeepStoredOptions)
{
    show(new QWidget);
    for (const QXDSPDesc &effect : QXDSPDesc::listDSPs()) {
        // Skips hidden effects and those with a shorter name, so their sheets are not covered by
        // this loop.
        if (effect.hidden() || !effect.shorterName.IsEmpty())
            continue;
        SCOPED_TRACE(effect.name.ToUTF8());
        // Run External gets a command because its sheet can't be accepted without one. The other
        // effects start from empty options.
        std::optional<XStr> options = effect.name == L"Run External" ? L"-cli=x" : L"";
        const auto confirm = [&](const XStr &stored) {
            // The callback runs when the sheet is accepted, which happens after this call has
            // returned. Its result therefore lands in the variable outside the lambda.
            editEffectSettings({effect.path, stored}, {}, window.get(),
                               [&](auto edited) { options = edited; });
            if (options.reset(); !stored.Contains(L"-foreign"))
                checkLooks(waitForSheet(), "effect-" + fileName(effect.name));
            finishSheet("accept");
            // Leaves the lambda only. If the sheet was not accepted, the value() further down
            // throws and ends the test.
            ASSERT_TRUE(options);
        };
        confirm(*options);
        // Puts a large threshold, a fractional length and an option called foreign in front of the
        // confirmed defaults. Accepting the sheet without an edit must return this string
        // unchanged, so a sheet may not round, reorder or drop what the user did not touch.
        const XStr stored = L"-threshold=99999 -lengthms=1.5 -foreign " + options.value();
        confirm(stored);
        EXPECT_EQ(options, stored);
    }
}

TEST_F(SettingsPages, ReportEveryChange)
{
    auto *const host = show(new EncoderPageHost);
    XStr reported;
    QObject::connect(host, &EncoderPageHost::optionsChanged,
                     [&](const XStr &options) { reported = options; });
    // Loading stored options is not a change by the user, so the signal must stay silent, as the
    // next check shows.
    host->setEncoder(L"mp3 (Lame)", L"-V=2.5 -q=12");
    EXPECT_EQ(reported, L"");
    QTest::keyClick(find<QSlider>(host, "V"), Qt::Key_Right);
    // One key press moves V from 2.5 to 2. The q that was stored as 12 is written back as it was,
    // now in quotes like the other values.
    EXPECT_EQ(reported, L"-V=\"2\" -q=\"12\"");
    EXPECT_TRUE(textsOf(host).contains("-V 2  [estimated bit rate: 190kbps]  \"standard\""));

    // Cancels first and accepts second. The check at the start of the second pass proves that the
    // cancelled text was not reported.
    for (const char *button : {"cancel", "accept"}) {
        EXPECT_FALSE(reported.Contains(L"extracli"));
        click(host, "advanced");
        type(find(waitForSheet(), "extracli"), "--tt \"a\"");
        // The preview in the sheet follows the typing before anything is accepted, and shows the
        // extra arguments between -V and -q.
        EXPECT_TRUE(textsOf(waitForSheet()).contains("lame -V 2 --tt \"a\" -q 12"));
        checkLooks(waitForSheet(), "mp3-advanced");
        finishSheet(button);
    }
    find<QAbstractButton>(host, "mode=1")->click();
    // The other mode writes its own options and drops -V, while -q and the extra arguments stay.
    // The quotes around the a are stored as {_lameqt_}, since plain ones would end the quoted
    // value.
    EXPECT_EQ(reported, L"-abr -b=\"160\" -extracli=\"--tt {_lameqt_}a{_lameqt_}\" -q=\"12\"");
}

TEST_F(SettingsPages, EditTheOptionsOfANestedEncoder)
{
    auto *const host = show(new EncoderPageHost);
    // This encoder only splits the sound and hands the parts to a second encoder, whose settings
    // open in a sheet of their own.
    host->setEncoder(L"[Length Split]", {});
    find<QComboBox>(host, "encoder")->setCurrentText("FLAC");
    click(host, "encoderSettings");
    find<QAbstractButton>(waitForSheet(), "verify")->click();
    finishSheet("accept");
    // The options of the inner encoder are one value inside the outer options. Parsing the outer
    // string first undoes its quoting, so the inner string can be compared as it is.
    EXPECT_EQ(XListElementValue(host->options()).Value(L"enc_settings"), L"-compression-level-5 -verify");
}

TEST_F(SettingsPages, ValidateTextThatIsStillBeingEdited)
{
    auto *const pane = show(new ZKTDSPListPane);
    // Adding an effect opens its sheet at once, which is why the next line can wait for it.
    pane->addEffect(*QXDSPDesc::findDSP(L"Resample"));
    QDialog *const sheet = waitForSheet();
    find<QAbstractButton>(sheet, "range=1")->click();
    type(find(sheet, "fmax"), "7999");
    // The field still has the focus, so the sheet has to read the unfinished text by itself. The
    // lower end of the range is 8000, which makes 7999 as the upper end invalid.
    click(sheet, "accept");
    // The newest sheet is now the message. The pointer to the settings sheet stays valid because a
    // refused accept leaves that sheet open below.
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Invalid sample rate range specified."));
    answer("OK");
    type(find(sheet, "fmax"), "48000");
    finishSheet("accept");
    EXPECT_EQ(DSPSummary(pane->dspEffects().at(0)), L"8000 Hz - 48000 Hz");
}

TEST_F(SettingsPages, AcceptBothDecimalSeparatorsInEveryLocale)
{
    // The typed text uses the separator that is foreign to the locale. In Spanish a point would
    // group digits, so 3.5 could be misread as 35, yet the ratio becomes 3. A comma before exactly
    // three digits groups them, so 1,500 is 1500 in English, and 48,000 stays 48000 even in
    // Spanish. For a frequency, 44.1 becomes 44100.
    const struct {
        QLocale::Language language;
        const wchar_t *effect, *stored;
        const char *field, *typed;
        const wchar_t *written;
    } cases[] = {
        {QLocale::Spanish, L"Volume Normalize", L"-mode=fixed", "fixed", "-3.5", L"-fixed=\"-3.5\""},
        {QLocale::Persian, L"Volume Normalize", L"-mode=fixed", "fixed", "-3.5", L"-fixed=\"-3.5\""},
        {QLocale::English, L"Volume Normalize", L"-mode=fixed", "fixed", "-3,5", L"-fixed=\"-3.5\""},
        {QLocale::Spanish, L"Dynamic Range Compression", L"", "ratio", "3.5", L"-ratio=\"3\""},
        {QLocale::English, L"Dynamic Range Compression", L"", "release", "1,500", L"-release=\"1500\""},
        {QLocale::English, L"Resample", L"", "frequency", "44.1", L"-frequency=\"44100\""},
        {QLocale::Spanish, L"Resample", L"", "frequency", "48,000", L"-frequency=\"48000\""},
    };
    // The default locale belongs to the whole process, so it is put back however the test ends.
    // Otherwise later tests would run in the last language of the table.
    const auto restore = qScopeGuard([before = QLocale()] { QLocale::setDefault(before); });
    show(new QWidget);
    for (const auto &[language, effect, stored, field, typed, written] : cases) {
        // Has to come before the sheet is created, since a new window takes over the default
        // locale of that moment.
        QLocale::setDefault(language);
        XStr options;
        editEffectSettings({effect, stored}, {}, window.get(),
                           [&](auto edited) { options = edited.value(); });
        type(find(waitForSheet(), field), typed);
        finishSheet("accept");
        EXPECT_TRUE(options.Contains(written)) << typed << ": " << options.ToUTF8();
    }
}

TEST_F(SettingsPages, ReadDurationsInTheUnitThatWasTyped)
{
    // A bare number is in milliseconds, and a colon separates minutes from seconds: 1:23.5 is
    // 60000 + 23500 = 83500. Units add up, so "1 h 2.5 min" is 3600000 + 150000 = 3750000. Words
    // that are no unit are ignored, as in "ten 20000". A comma is a decimal separator in "1:30,5"
    // but groups digits in "1,500 ms". The 0.1 s would be 100 and is raised to the minimum of
    // 1000.
    const std::pair<const char *, const wchar_t *> cases[] = {
        {"10 min", L"600000"},      {"10:00", L"600000"},        {"90 s", L"90000"},
        {"1.5 h", L"5400000"},      {"5000", L"5000"},           {"0.1 s", L"1000"},   // the shortest
        {"ten 20000", L"20000"},    {"1:23.5", L"83500"},        {"1:30,5", L"90500"},
        {"1:23.450", L"83450"},     {"1:.5 ", L"60500"},         {".5 min", L"30000"},
        {"2 min 3.5 s", L"123500"}, {"1 h 2.5 min", L"3750000"}, {"1 h .5 min", L"3630000"},
        {"3.500 s", L"3500"},       {"1,500 ms", L"1500"},       {"1,800,000 ms", L"1800000"}};
    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[Length Split]", {});
    auto *const field = find<QDoubleSpinBox>(host, "lengthms");
    for (const auto &[typed, milliseconds] : cases) {
        type(field, typed);
        // Leaving the field ends the edit, upon which the spin box replaces the typed text with
        // its own form.
        field->clearFocus();
        EXPECT_EQ(XListElementValue(host->options()).Value(L"lengthms"), milliseconds) << typed;
        // Whatever unit was typed, the field shows milliseconds afterwards, so "10 min" turns into
        // "600000 ms".
        EXPECT_EQ(toX(field->text()), XStr(milliseconds) + L" ms") << typed;
    }
}

TEST_F(SettingsPages, ScrollInSheetsThatAreTallerThanTheScreen)
{
    // The font applies to the whole application and would change the layout in later tests.
    const auto restore = qScopeGuard([before = QApplication::font()] { QApplication::setFont(before); });
    QFont large = QApplication::font();
    // Letters of this size make the sheets taller than the screen, so that they can't show their
    // last field without scrolling.
    large.setPointSize(36);
    QApplication::setFont(large);
    auto *const host = show(new EncoderPageHost);
    // Walks through the open sheet with the Tab key until the given field has the focus, then
    // cancels the sheet. The caller has to open the sheet first.
    const auto expectReachableByTab = [](const char *lastField) {
        QDialog *const sheet = waitForSheet();
        processEvents();
        auto *const field = find(sheet, lastField);
        // The limit of 20 steps ends the walk if the field can't be reached, and the check after
        // the loop then reports it.
        for (int i = 0; i < 20 && sheet->focusWidget() != field; ++i)
            QTest::keyClick(sheet->focusWidget(), Qt::Key_Tab);
        EXPECT_EQ(sheet->focusWidget(), field);
        // The visible part equals the whole field only if the sheet has scrolled to the focus
        // completely.
        EXPECT_EQ(field->visibleRegion().boundingRect(), field->rect()) << lastField;
        finishSheet("cancel");
    };
    host->setEncoder(L"[Multi Encoder]", {});
    click(host, "add");
    find<QComboBox>(waitForSheet(), "encoder")->setCurrentText("Ogg Vorbis");
    expectReachableByTab("resample");
    // The sheet is cancelled, so its callback has nothing to do.
    editEffectSettings({L"ReplayGain", {}}, {}, window.get(), [](auto) {});
    expectReachableByTab("disableclipprev");
    host->setEncoder(L"mp3 (Lame)", {});
    click(host, "advanced");
    expectReachableByTab("extracli");
}

TEST_F(EffectList, IsEditedByMenuAndKeyboard)
{
    auto *const pane = show(new ZKTDSPListPane);
    auto *const table = find<ZKTTableView>(pane, "effects");
    checkLooks(window.get(), "chain-empty");
    // No effect named Gone exists. The pane must keep such an entry with its options rather than
    // drop it from the chain.
    const DSPChain stored = {{L"Gone", L"-a=\"b\""}, {L"ID Tag Processing", {}}};
    pane->setDspEffects(stored);
    int changes = 0;
    // Connected after the stored chain was set, so loading it is not counted.
    QObject::connect(pane, &ZKTDSPListPane::changed, [&] { ++changes; });
    for (const char *button : {"cancel", "accept"}) {
        // In the second pass this proves that cancelling the sheet of a new effect takes the
        // effect out again.
        EXPECT_EQ(pane->dspEffects(), stored);
        click(pane, "add");
        chooseFromMenu("Resample");
        finishSheet(button);
    }
    // The sum of both passes, the cancelled one included.
    EXPECT_EQ(changes, 4);
    EXPECT_EQ(table->model()->index(0, 0).data(DetailRole).toString(), "(not installed)");

    // Row 2 is the Resample that was just accepted, after the two stored effects. Ctrl+Up moves it
    // to row 1.
    table->selectRows({2});
    QTest::keyClick(table, Qt::Key_Up, Qt::ControlModifier);
    EXPECT_EQ(pane->dspEffects().at(1).Path, L"Resample");
    checkLooks(window.get(), "chain");
    QTest::keyClick(table, Qt::Key_Return);
    // Cancelling the sheet of an effect that was already in the list must not remove it, unlike
    // the sheet of a new one.
    finishSheet("cancel");
    // The selection has moved along with the row, so this deletes Resample and leaves the stored
    // chain. A single row goes without a question, while several rows ask first.
    QTest::keyClick(table, Qt::Key_Delete);
    EXPECT_EQ(pane->dspEffects(), stored);

    table->selectAll();
    click(pane, "remove");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Remove 2 DSPs?"));
    answer("Yes");
    EXPECT_TRUE(pane->dspEffects().empty());
}

TEST_F(EffectList, RemovesTheRowWithTheFocusRing)
{
    auto *const pane = show(new ZKTDSPListPane);
    auto *const table = find<ZKTTableView>(pane, "effects");
    auto *const remove = find<QAbstractButton>(pane, "remove");
    pane->setDspEffects({{L"Reverse", {}}, {L"Loop", {}}, {L"Fade", {}}});
    // No row is current yet, so there is nothing that the button could remove.
    EXPECT_FALSE(remove->isEnabled());
    // Reaches the table by Tab because this gives it a focus ring without a click on a row. Five
    // steps are the limit if the table never gets the focus.
    for (int i = 0; i < 5 && !table->hasFocus(); ++i)
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    EXPECT_TRUE(waitUntil([&] { return remove->isEnabled(); }));
    // Clicks into the empty space below the three rows, which hits no row.
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->viewport()->rect().bottomLeft());
    EXPECT_TRUE(remove->isEnabled()) << "the ring stays";
    remove->click();
    // The ring was on the first row, so Reverse is gone.
    EXPECT_EQ(pane->dspEffects(), (DSPChain{{L"Loop", {}}, {L"Fade", {}}}));
    QTest::keyClick(table, Qt::Key_Down);
    // Removes twice without a key in between. After the first removal the ring has to move to the
    // row that is left, or the second click would do nothing.
    remove->click();
    remove->click();
    EXPECT_TRUE(pane->dspEffects().empty());
    EXPECT_FALSE(remove->isEnabled());
}

TEST_F(EffectList, HasAMenuThatScrollsAndCanBeSearched)
{
    auto *const pane = show(new ZKTDSPListPane);
    click(pane, "add");
    QWidget *const menu = QApplication::activePopupWidget();
    // The menu may cover two thirds of the screen at most, for example 720 of 1080 pixels, and
    // scrolls beyond that.
    EXPECT_LE(menu->height(), menu->screen()->size().height() * 2 / 3);
    // Typing into the open menu narrows it down, and Return takes the match.
    QTest::keyClicks(menu, "resam");
    QTest::keyClick(menu, Qt::Key_Return);
    finishSheet("accept");
    EXPECT_EQ(pane->dspEffects().at(0).Path, L"Resample");
}

TEST_F(EffectList, AsksBeforeLoadingEffectsThatRunPrograms)
{
    auto *const pane = show(ZKTDSPListPane::newLite({}), 290);
    QWidget *const list = find<ZKTTableView>(pane, "effects")->viewport();
    const DSPChain plain = {{L"Resample", L"-frequency=\"8000\""}};
    const XStr saved = PathFromOS(files / "a.DSPEffect"), foreign = PathFromOS(files / "b.dspeffect");
    pane->setDspEffects(plain);
    pane->saveChain(saved);
    // Writes a file with the right extension that holds no chain. Loading it has to end in a
    // message and leave the effects alone.
    files.Run("echo text > b.dspeffect");
    pane->loadChain(foreign);
    answer("OK");
    EXPECT_EQ(pane->dspEffects(), plain);
    // A drop is taken or refused as a whole: one song among the files is enough to refuse it.
    EXPECT_FALSE(dropOn(list, {saved.c_str(), L"/song.flac"}));
    EXPECT_TRUE(dropOn(list, {saved.c_str()}));
    // The drop is accepted before the file is loaded, hence the wait. The dropped effect is added
    // to the one already there, which makes two.
    EXPECT_TRUE(waitUntil([&] { return pane->dspEffects().size() == 2; }));

    // Overwrites the invalid file with a real chain whose effect runs a command. The command is
    // only shown and stored here, never run.
    ASSERT_TRUE(writeChainFile(foreign, {{L"Run External", L"-cli=\"rm -r music\""}}));
    for (const char *button : {"Cancel", "Add Effects"}) {
        // Holds in both passes: the second one proves that Cancel added nothing.
        EXPECT_EQ(pane->dspEffects().size(), 2u);
        pane->loadChain(foreign);
        EXPECT_TRUE(find<QPlainTextEdit>(waitForSheet(), "list")->toPlainText().contains("rm -r music"));
        answer(button);
    }
    EXPECT_EQ(pane->dspEffects().at(0).Path, L"Run External");

    // With this encoder the pane is disabled, and a file that was accepted before is refused now.
    pane->onHostEncoder(QXEncoderDesc::findEncoder(L"[Multi Encoder]"));
    EXPECT_FALSE(dropOn(list, {saved.c_str()}));
    checkLooks(window.get(), "chain-disabled");
    pane->onHostEncoder(QXEncoderDesc::findEncoder(L"[ID Tag Update]"));
    // The list is the viewport, so its parent is the table, which tells screen readers why it is
    // disabled.
    EXPECT_EQ(list->parentWidget()->accessibleDescription(), "[ID Tag Update] runs no effects");

    pane->setDspEffects({{L"Resample", {}}, {L"Verify Output Integrity", {}}});
    auto *const unused = find<QLabel>(pane, "unusedEffects");
    // The hint depends on the encoder as well as on the effects, and the current encoder gives no
    // reason for it yet.
    EXPECT_FALSE(unused->isVisible());
    pane->onHostEncoder(QXEncoderDesc::findEncoder(L"[CUE Single File Image]"));
    EXPECT_TRUE(unused->isVisible());
    EXPECT_EQ(unused->text(), "Without effect on a CUE image: Verify Output Integrity");
    checkLooks(window.get(), "chain-image");
    pane->setDspEffects({{L"Resample", {}}, {L"Playlist Writer", {}}});
    // These two tasks write no songs, so a playlist would have nothing to list. Resample is not
    // named in the hint.
    for (const wchar_t *const task : {L"[ReplayGain]", L"Test Conversion"}) {
        pane->onHostEncoder(QXEncoderDesc::findEncoder(task));
        EXPECT_EQ(unused->text(), "Without effect, since no new songs are made: Playlist Writer");
        EXPECT_TRUE(unused->isVisible());
    }
    checkLooks(window.get(), "chain-task");
    // With an ordinary encoder both effects work, so the hint has to go away again.
    pane->onHostEncoder(QXEncoderDesc::findEncoder(L"FLAC"));
    EXPECT_FALSE(unused->isVisible());
}

TEST_F(MultiEncoderPage, AddsAndDuplicatesOutputs)
{
    auto *const host = show(new EncoderPageHost({.allowSameFolder = false}));
    host->setEncoder(L"[Multi Encoder]", {});
    // A multi encoder without outputs is invalid. The call returns false while its message is
    // still open, so the message is closed afterwards.
    EXPECT_FALSE(host->validate());
    answer("OK");
    for (const char *button : {"cancel", "accept"}) {
        // In the second pass this shows that a cancelled output was not stored.
        EXPECT_EQ(host->options(), L"");
        click(host, "add");
        find<QComboBox>(waitForSheet(), "encoder")->setCurrentText("Ogg Vorbis");
        checkLooks(waitForSheet(), "multi-encoder-output");
        finishSheet(button);
    }
    // Ctrl+D duplicates the output and selects the copy, so the Return that follows opens the
    // copy. Changing it to Opus must leave the first output alone, which the entries below
    // confirm.
    QTest::keyClick(find(host, "outputs"), Qt::Key_D, Qt::ControlModifier);
    QTest::keyClick(find(host, "outputs"), Qt::Key_Return);
    find<QComboBox>(waitForSheet(), "encoder")->setCurrentText("Opus");
    finishSheet("accept");
    checkLooks(window.get(), "multi-encoder");

    // Parses the written options again, so the checks also cover the way back from the string.
    const std::vector<ZKTMultiEncEntry> entries = ZKTMultiEncConfig::fromString(host->options()).entries;
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].encoderArgsV2.strArgs, L"-q=\"0.500\"");
    EXPECT_EQ(entries[1].encoderArgsV2.strArgs, L"-bitrate=\"128\"");
    // The host was told not to allow the folder of the source, so a new output must start with
    // another one.
    EXPECT_FALSE(entries[1].fileNaming.isSameFolder());
    EXPECT_TRUE(host->validate());
}

// Otherwise, one click would put the songs of all discs into one folder.
TEST_F(MultiEncoderPage, OffersTheNamingOfTheRipperForASingleFolder)
{
    ZKTFileNaming naming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(L"/srv/rips"));
    naming.dynamicFormat = L"[album]/[track]";
    auto *const host = show(new EncoderPageHost(PageContext::forRipper(naming)));
    host->setEncoder(L"[Multi Encoder]", {});
    click(host, "add");
    auto *const picker = find<QComboBox>(waitForSheet(), "outputLocation");
    // An index of -1 means that no entry contains this text, so names built from the original file
    // are not on offer here.
    EXPECT_EQ(picker->findText("[origfilename]", Qt::MatchContains), -1);
    // QComboBox sends this signal only when a user picks an entry, not when code sets the index,
    // so the test sends it itself.
    Q_EMIT picker->activated(picker->findText("Music/", Qt::MatchContains));
    finishSheet("accept");
    const std::vector<ZKTMultiEncEntry> entries = ZKTMultiEncConfig::fromString(host->options()).entries;
    ASSERT_EQ(entries.size(), 1u);
    // Picking another folder changes the destination but keeps the subfolders and names of the
    // ripper.
    EXPECT_EQ(entries[0].fileNaming.dynamicFormat, L"[album]/[track]");
    EXPECT_EQ(entries[0].fileNaming.destination, ZKTLocationDescriptor::withDefaultFolder());
}

TEST_F(SettingsPages, OfCueImagesAddTheirLocationToTheRecentOnesWhenTheyClose)
{
    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[CUE Single File Image]", L"-path=/srv/images -filename=[album]");
    // A location that is merely shown is not a recent one yet.
    EXPECT_TRUE(ZKTFileNaming::loadRecentList().empty());
    // Switching to another encoder closes the page, which is the moment at which its location is
    // stored. The events are processed next so that the closing can finish.
    host->setEncoder(L"FLAC", {});
    processEvents();
    const std::vector<ZKTFileNaming> recent = ZKTFileNaming::loadRecentList();
    ASSERT_EQ(recent.size(), 1u);
    EXPECT_EQ(recent[0].descriptionRaw(), L"/srv/images/[album]");
}

TEST_F(SettingsPages, OfCueImagesKnowTheDiskOfARecentLocation)
{
    const ScratchFolder folder;
    const LoopDisk disk;
    folder.Run("mkdir disk");
    if (!disk.Mount(folder / "disk"))
        GTEST_SKIP() << "no volume can be mounted here";
    // Saved while the disk is mounted, so that the entry can record the disk along with the path.
    // The disk is then unmounted before the page offers the entry.
    ASSERT_TRUE(ZKTFileNaming::saveRecentList(
        {ZKTFileNaming::namingPreservePath(PathFromOS(folder / "disk/Music"))}));
    folder.Run("umount disk");

    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[CUE Single File Image]", L"-path=/srv/images -filename=[album]");
    auto *const picker = find<QComboBox>(host, "outputLocation");
    Q_EMIT picker->activated(picker->findText("disk/Music", Qt::MatchContains));
    const XListElementValue options(host->options());
    XMem bookmark;
    ASSERT_TRUE(options.BinaryValue(L"pathbookmark", bookmark));
    // The path alone would name a directory below the empty mount point. The bookmark that the
    // page wrote still knows the disk, so it does not resolve while the disk is away.
    EXPECT_FALSE(ZKTLocationDescriptor::withBookmark(bookmark, {}, options.Value(L"path")).resolve());
    host->setEncoder(L"FLAC", {});
    processEvents();
    // Closing the page puts the location at the head of the recent list. It must still refuse to
    // create its folder while the disk is missing.
    EXPECT_FALSE(ZKTFileNaming::loadRecentList().at(0).prepareFolder());
}

// A memory card was formatted again, or replaced by one of the same name.
TEST_F(SettingsPages, TakeTheDiskThatIsThereWhenTheSameFolderIsChosenAgain)
{
    const LoopDisk old, card;
    files.Run("mkdir card");
    if (!old.Mount(files / "card"))
        GTEST_SKIP() << "no volume can be mounted here";
    const XStr folder = PathFromOS(files / "card");
    // Both bookmarks are made while the old disk is mounted, so they name that disk although the
    // paths stay the same for the new one.
    const XMem bookmark = ZKTLocationDescriptor::withURL(folder).bookmark(),
               listsBookmark = ZKTLocationDescriptor::withURL(folder + L"/Lists").bookmark();
    files.Run("umount card");
    ASSERT_TRUE(card.Mount(files / "card"));

    XListElementValue stored;
    stored.Add(L"root", folder);
    stored.AddBinary(L"rootbookmark", bookmark);
    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[Arrange Audio]", stored.ToCommandLine());
    // Reads the options of the host anew on each call, so the same check works before and after
    // the folder is chosen. An empty result means that the stored folder is not on the disk it was
    // chosen on.
    const auto find = [&] {
        const XListElementValue options(host->options());
        return FindChosenFolder(options.Value(L"root"), options, L"rootbookmark");
    };
    EXPECT_EQ(find(), L"");
    click(host, "rootButton");
    // Accepts the dialog with the folder that it proposes, so the path stays equal and the
    // bookmark alone has to change.
    waitForSheet()->accept();
    EXPECT_TRUE(waitUntil([&] { return find() == folder; }));

    // Below the card, a folder dialog can't choose the folder again while it doesn't exist there.
    stored = XListElementValue(L"-writeto");
    stored.Add(L"writepath", folder + L"/Lists");
    stored.AddBinary(L"writepathbookmark", listsBookmark);
    const std::vector<PageTable> pages = effectTables();
    // Refers to an element of the vector above, which therefore has to stay alive in a variable of
    // its own.
    const PageTable &page = *std::ranges::find(pages, L"Playlist Writer", &PageTable::name);
    // Reads and writes the options without an edit, which stands for accepting the page. This
    // alone must replace the old bookmark, while the stored options still fail to find the folder.
    const XListElementValue confirmed(writeOptions(page, readOptions(page, stored.ToCommandLine())));
    EXPECT_EQ(FindChosenFolder(stored.Value(L"writepath"), stored, L"writepathbookmark"), L"");
    EXPECT_EQ(FindChosenFolder(stored.Value(L"writepath"), confirmed, L"writepathbookmark"),
              folder + L"/Lists");
    files.Run("umount card");
    // The bookmark written by the dialog names the new disk, so removing that disk makes the
    // folder unavailable again.
    EXPECT_EQ(find(), L"") << "the new disk is known now";
}

TEST_F(TagRulesPage, ShowsWhatNewRulesLackAndDoesNotStoreIt)
{
    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[ID Tag Update]", {});
    const XStr before = host->options();
    auto *const tabs = find<QTabWidget>(host, "sections");
    tabs->setCurrentIndex(2);
    click(tabs->currentWidget(), "add");
    auto *const table = find<ZKTTableView>(host, "mappings");
    const auto text = [&](int column) { return table->model()->index(0, column).data().toString(); };
    // A new row has no content, and its cells show hints for what belongs there.
    EXPECT_EQ(text(0) + text(1), "[name mapping from][name mapping to]");
    type(table->indexWidget(table->model()->index(0, 0)), "Band");
    // Validating also ends the open edit, so the typed name counts although the editor was never
    // closed.
    ASSERT_TRUE(host->validate());
    EXPECT_EQ(text(0) + text(1), "Band[name mapping to]");
    // A mapping with one empty side is incomplete, so the options stay as they were before the row
    // was added.
    EXPECT_EQ(host->options(), before);
}

TEST_F(TagRulesPage, TakesATypedPictureSize)
{
    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[ID Tag Update]", {});
    auto *const size = find<QComboBox>(host, "maxart");
    QTest::mouseClick(size->lineEdit(), Qt::LeftButton, {}, size->lineEdit()->rect().center());
    // Typed without selecting first. The result of 300 alone shows that the hint in the field is
    // no real text that would mix with the digits.
    QTest::keyClicks(size, "300");
    EXPECT_TRUE(host->options().Contains(L"-maxart=\"300\""));
    EXPECT_TRUE(host->validate());
    size->lineEdit()->clear();
    // An empty field is valid and is written as "(any)".
    EXPECT_TRUE(host->options().Contains(L"-maxart=\"(any)\""));
    EXPECT_TRUE(host->validate());
    size->setCurrentIndex(1);
    // Going to another entry and back must give an empty field again, and not the word of the hint
    // as typed text.
    size->setCurrentIndex(0);
    EXPECT_EQ(size->currentText(), "") << "the hint says \"(any)\"";
    EXPECT_TRUE(host->options().Contains(L"-maxart=\"(any)\""));
    type(size, "large");
    EXPECT_FALSE(host->validate());
}

TEST_F(TagRulesPage, StoresACellThatIsStillBeingEdited)
{
    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[ID Tag Update]", L"-delsingle0=Comment -delall0 -charreplacement=a{_RET_}b "
                                         L"-rulemap=\"IF a=b{_RET_}SET c=d\"");
    click(host, "words");
    checkLooks(waitForSheet(), "tag-words");
    finishSheet("accept");
    auto *const tabs = find<QTabWidget>(host, "sections");
    // The words were accepted without a change. The counts in the tab and on the buttons must show
    // the rules from the stored options.
    checkLooks(window.get(), "tag-rules");
    // Otherwise, old rules stay unnoticed.
    EXPECT_EQ(tabs->tabText(3), "Delete (2)");
    EXPECT_EQ(find<QAbstractButton>(host, "words")->text(), "&Word Replacement (1)...");
    EXPECT_EQ(find<QAbstractButton>(host, "rules")->text(), "&Rule-Based Mapping (1)...");
    tabs->setCurrentIndex(3);
    checkLooks(window.get(), "tag-deletions");
    tabs->setCurrentIndex(1);
    click(tabs->currentWidget(), "add");
    auto *const table = find<ZKTTableView>(host, "additions");
    // Ends the edit of the new row while its value is empty. Such a row is not written, as the
    // next check shows.
    table->commitEdit();
    EXPECT_FALSE(host->options().Contains(L"-add0"));
    table->beginEdit(0, 1);
    type(table->indexWidget(table->model()->index(0, 1)), "A=\"B\"");
    // The editor of the cell is still open here, and validating has to take over its text.
    ASSERT_TRUE(host->validate());
    // Artist comes with the new row and was not typed. The quotes in the value are written as
    // {qtD}, and the rules get a fixed order, with -delall0 before -delsingle0 although they were
    // stored the other way round.
    EXPECT_TRUE(
        host->options().StartsWith(L"-add0=\"Artist=A={qtD}B{qtD}\" -delall0 -delsingle0=\"Comment\""));
    EXPECT_TRUE(host->options().Contains(L"-charreplacement=\"a{_RET_}b\""));
}

TEST_F(TagRulesPage, AsksBeforeRulesWriteMisspeltVariables)
{
    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[ID Tag Update]", {});
    // Opens the rules, enters one rule with two lines and accepts. A suspicious variable then
    // leaves a question open, which the caller has to answer.
    const auto typeRules = [&](const QString &pattern) {
        click(host, "rules");
        find<QPlainTextEdit>(waitForSheet(), "rules")
            ->setPlainText("IF artist=[anyvalue]\nSET title=" + pattern);
        finishSheet("accept");
    };
    typeRules("[titel]");
    checkLooks(waitForSheet(), "tag-rules-misspelt");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Did you mean [title]?"));
    answer("Cancel");
    // Cancelling the question leads back to the rules, so their editor has to be found in the open
    // sheet again.
    find<QPlainTextEdit>(waitForSheet(), "rules");
    finishSheet("accept");
    // The user may insist on an unknown variable, which is then stored exactly as typed.
    answer("Keep");
    EXPECT_TRUE(host->options().Contains(L"SET title=[titel]"));
    // The right name raises no question, so the options change at once.
    typeRules("[title]");
    EXPECT_TRUE(host->options().Contains(L"SET title=[title]"));
}

TEST_F(SettingsPages, StoreOnlyFullPathsOfFolders)
{
    auto *const host = show(new EncoderPageHost);
    host->setEncoder(L"[Arrange Audio]", {});
    auto *const root = find<QLineEdit>(host, "root");
    root->setText("Sorted");
    // A relative name is refused because it would depend on the folder in which the program was
    // started.
    EXPECT_FALSE(host->validate());
    answer("OK");
    root->setText("~/Sorted");
    QTest::keyClick(root, Qt::Key_Return);
    EXPECT_TRUE(host->validate());
    // The home folder differs between systems, so this only checks that the tilde was replaced by
    // a path from the root.
    EXPECT_TRUE(host->options().Contains(L" -root=\"/"));
}

TEST_F(SettingsPages, WriteTheChannelMapAndTheEqualizerBands)
{
    show(new QWidget);
    XStr options;
    // Opens the sheet of an effect with empty options and returns it. The result arrives when the
    // sheet is accepted.
    const auto open = [&](const wchar_t *effect) {
        editEffectSettings({effect, {}}, {}, window.get(), [&](auto edited) { options = edited.value(); });
        return waitForSheet();
    };
    QDialog *sheet = open(L"Channel Mapper");
    find<ZKTTableView>(sheet, "channelList")->selectRow(1);
    type(find(sheet, "percent"), "150");
    find<QAbstractButton>(sheet, "invert")->click();
    click(sheet, "addSource");
    find<ZKTTableView>(sheet, "sourceList")->selectRow(0);
    click(sheet, "removeSource");
    finishSheet("accept");
    // 150 percent are 20 * log10(1.5) = 3.52 dB, and the minus before the source marks it as
    // inverted. Channel 1 was not selected and keeps its source at 0.00 dB.
    EXPECT_EQ(options, L"-channels=\"2\" -ch1=\"1,0.00\" -ch2=\"-1,3.52\"");

    // Nothing was stored, so the numbers after the first one are the defaults of the effect.
    find<QSlider>(open(L"Graphic Equalizer"), "band1")->setValue(90);
    finishSheet("accept");
    EXPECT_TRUE(options.StartsWith(L"-EQ=\"90, 30, 10, 0, "));
}

TEST_F(CodecOptions, WithTheSamePathShareTheirValue)
{
    auto *const options = new ZKTCodecOptions;
    show(scrollArea(options), 640, 700)->setMinimumHeight(scaled(640));
    checkLooks(window.get(), "codec-options");
    // The name of a control is the path of its setting, so two popups for one setting have the
    // same name and are both found here.
    const auto popups = options->findChildren<QComboBox *>("CodecOptions\\WaveEncNoExtensible");
    ASSERT_EQ(popups.size(), 2);
    popups[0]->setCurrentIndex(1);
    EXPECT_EQ(popups[1]->currentIndex(), 1);
    // The popups follow each other at once, but the setting is read back only after the commit.
    ASSERT_TRUE(options->panelCommit());
    EXPECT_EQ(
        XRegistry::GetDWORD(L"WaveEncNoExtensible", nullptr, BuildSettingsKeyPath(L"\\CodecOptions").c_str()),
        1);
}

TEST_F(EncoderPicker, GroupsEncodersAndShowsTheirLogos)
{
    QXEncoderPicker picker;
    // Entries without text separate the groups and have no logo, while entries with text must have
    // one.
    for (int i = 0; i < picker.count(); ++i)
        EXPECT_EQ(picker.itemIcon(i).isNull(), picker.itemText(i).isEmpty())
            << picker.itemText(i).toStdString();
    picker.setEncoder(L"FLAC");
    picker.allowOnly({L"FLAC", L"[Multi Encoder]"});
    // Two encoders and the separator between them. The picker keeps its own order, so the multi
    // encoder comes first although it was passed second.
    EXPECT_EQ(picker.count(), 3);
    EXPECT_EQ(picker.itemText(0), "[Multi Encoder]");
    // An encoder that is not on offer is refused, and the selection stays.
    EXPECT_FALSE(picker.setEncoder(L"Opus"));
    EXPECT_EQ(picker.encoder()->name, L"FLAC");

    QXEncoderDesc forSheets;
    forSheets.name = L"[For Sheets]";
    forSheets.isSpecialPurpose = true;
    forSheets.restrictInputExtensions = {L"cue"};
    // The list holds just this one encoder, so a count of 1 means that it is offered for files
    // with these extensions.
    const auto isOffered = [&](const XStrList &extensions) {
        picker.setEncoders({&forSheets}, extensions);
        return picker.count() == 1;
    };
    // The extensions are compared without regard to case, and an empty list of files rules nothing
    // out.
    EXPECT_TRUE(isOffered({}) && isOffered({L"cue", L"CUE"}));
    // One file of another type is enough, since the encoder would have to take them all.
    EXPECT_FALSE(isOffered({L"cue", L"wav"}));
}
