/*
 * Checks that choices made in the options window reach the stored settings and the windows that
 * show them. Each test opens that window or prepares the settings, acts through widget names and
 * page numbers, then reads the settings or the text of the host. What a window shows when it opens
 * has to be stored before the button is pressed.
 */
#include "apps/converter/state/batch/options.h"
#include "apps/converter/windows/options/config_window.h"
#include "converter_test.h"
#include "ui/models/units.h"

#include <QAction>
#include <QCheckBox>

using ConverterSettings = ConverterTest;

TEST_F(ConverterSettings, AreSavedWhenTheirWindowCloses)
{
    // Stored before the window opens, because the first check expects the combo box to show this
    // command line, as "Maximum Bandwidth, Minimum Phase".
    XRegistry::SetString(LR"(--srcquality="max bandwidth, min phase")", L"GlobalResampler");
    press("configure");
    auto *const window = dynamic_cast<ZKTConfigPanel *>(waitForSheet());
    for (int page = 0; page < 7; ++page) {
        window->showPage(page);
        checkLooks(window, QString("converter-options-%1").arg(page));
    }
    EXPECT_EQ(find<QComboBox>(window, "quality")->currentText(), "Maximum Bandwidth, Minimum Phase");
    window->showPage(3);
    chooseItem(window, "resampler", "Kaiser");
    EXPECT_EQ(find<QComboBox>(window, "kaiserQuality")->currentText(), "Default");
    chooseItem(window, "kaiserQuality", "High");
    chooseItem(window, "Ref\\UnitsFileSize", "Bytes");
    // Each click flips a box, so the values of 1 expected below rest on the state in which the
    // boxes start.
    for (QCheckBox *box : window->page(3)->findChildren<QCheckBox *>())
        box->click();
    window->showPage(5);
    click(window, "showHidden");
    // Escape closes the window, and the settings are read only after that.
    QTest::keyClick(window, Qt::Key_Escape);

    EXPECT_EQ(XRegistry::GetString(L"GlobalResampler"), LR"(--srcmethod="kaiser" --srcquality="high")");
    EXPECT_EQ(QXStringTools::formatFileSize(999), "999 bytes");
    for (const wchar_t *setting : {L"zKTAllowProfiles", L"zKTNoPreCache", L"DSPProcessTail",
                                   L"zKTNoDropRPGainTags", L"zKTNoTagDropSpaces", L"zKTNoUpdateEncoderTags"})
        EXPECT_EQ(XRegistry::GetDWORD(setting), 1) << XStr(setting).ToUTF8();
    EXPECT_EQ(
        XRegistry::GetDWORD(L"zKTNoCDDvdDatHelper", SettingsHive, BuildSettingsKeyPath(L"\\Ref").c_str()), 1);
    EXPECT_TRUE(BatchConverterOptions::load().showHidden);
}

TEST_F(ConverterSettings, HideEncodersFromTheList)
{
    ASSERT_TRUE(QXEncoderDesc::setHiddenEncoderNames({L"Wave"}));
    press("configure");
    auto *const window = dynamic_cast<ZKTConfigPanel *>(waitForSheet());
    window->showPage(3);
    click(window, "hiddenEncoders");
    checkLooks(waitForSheet(), "converter-hidden-encoders");
    auto *const table = find<QAbstractItemView>(waitForSheet(), "encoders");
    // Both rows are selected so that one press of Space flips them together: "Wave", hidden at the
    // start, is shown again and "Opus" gets hidden, which is what the two checks at the end look
    // for.
    for (const char *name : {"Wave", "Opus"})
        table->selectionModel()->select(
            table->model()
                ->match(table->model()->index(0, 0), Qt::DisplayRole, name, 1, Qt::MatchExactly)
                .first(),
            QItemSelectionModel::Select);
    QTest::keyClick(table, Qt::Key_Space);
    answer("OK");
    answer("Close");

    ASSERT_TRUE(dropOn(host, {makeSong("in/1.flac").c_str()}));
    ASSERT_TRUE(waitForText("1 file"));
    EXPECT_LT(find<QComboBox>(host, "encoder")->findText("Opus"), 0);
    EXPECT_GE(find<QComboBox>(host, "encoder")->findText("Wave"), 0);
}

TEST_F(ConverterSettings, SetTheStartupFolderOfTheBatchConverter)
{
    makeSong(".apart/1.flac");
    ASSERT_TRUE((BatchConverterOptions{.favouriteFolders = {}, .startupFolder = at(".apart")}.save()));
    press("batchConverter");
    EXPECT_TRUE(waitForText("1 Audio Files Shown"));
}

TEST_F(ConverterSettings, ApplyToOpenWindowsImmediately)
{
    const auto configure = [&](int page, const char *checkBox) {
        host->findChild<QAction *>("preferences")->trigger();
        dynamic_cast<ZKTConfigPanel *>(waitForSheet())->showPage(page);
        click(waitForSheet(), checkBox);
        answer("Close");
    };
    ASSERT_TRUE(dropOn(host, {makeSong("in/1.flac").c_str()}));
    ASSERT_TRUE(waitForText("1 file"));
    // Chosen before the options change, so that the check of the current text can tell whether the
    // list loses the choice when it gets its new entry.
    chooseItem(host, "encoder", "Opus");
    configure(3, "zKTAllowProfiles");
    EXPECT_GE(find<QComboBox>(host, "encoder")->findText("[Create New Profile]"), 0);
    EXPECT_EQ(find<QComboBox>(host, "encoder")->currentText(), "Opus");

    press("cancel");
    // The leading dot makes this a hidden file, so the count is 1 until showHidden raises it to 2
    // in the window that is already open.
    makeSong("in/.2.flac");
    ASSERT_TRUE(dropOn(host, {at("in").c_str()}));
    ASSERT_TRUE(waitForText("1 Audio Files Shown"));
    configure(5, "showHidden");
    EXPECT_TRUE(waitForText("2 Audio Files Shown"));
}
