#include "cdrip/verification/drive_offsets.h"
#include "fixture.h"
#include "ui/toolkit/options_window.h"

#include <QCheckBox>
#include <QComboBox>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>

class Options : public RipperTest
{
protected:
    OptionsWindow *openOptions()
    {
        click(view, "options");
        return dynamic_cast<OptionsWindow *>(waitForSheet());
    }
    static OptionsWindow *openMetadataOptions(QDialog *options)
    {
        click(options, "metadataOptions");
        return dynamic_cast<OptionsWindow *>(waitForSheet());
    }
    std::string settingsOf(const XStr &key) const
    {
        XStrList names;
        XRegistry::EnumerateValues(SettingsHive, key.c_str(), names);
        XStr text;
        for (const XStr &name : names)
            text += XStr::Printf(L"%s=%d %s\n", name, XRegistry::GetDWORD(name, SettingsHive, key.c_str()),
                                 XRegistry::GetString(name, SettingsHive, key.c_str()));
        return text.ToUTF8();
    }
};

TEST_F(Options, LookingAtEveryPageChangesNoValue)
{
    openWithDisc();
    for (const auto &[name, value] : {std::pair{L"RippingMethod", 1},
                                      {L"AbortAfterTime", 1},
                                      {L"MaxReReads", 20000},
                                      {L"LogContents", 7}})
        setInProfile(name, value);
    const auto stored = [this] {
        return settingsOf(session().settings.profile().registryKey()) +
               settingsOf(session().drive()->registryPath());
    };
    const std::string before = stored();
    OptionsWindow *const options = openOptions();
    OptionsWindow *const metadata = openMetadataOptions(options);
    for (int page = 0; page < 6; ++page) {
        metadata->showPage(page);
        checkLooks(metadata, QString("metadata-options-%1").arg(page));
    }
    metadata->accept();
    for (int page = 0; page < 7; ++page) {
        options->setPageEnabled(page, true);
        options->showPage(page);
        checkLooks(options, QString("options-%1").arg(page));
    }
    options->accept();
    EXPECT_EQ(stored(), before);
}

TEST_F(Options, EscapeSavesAndTheNextRipObeys)
{
    drives.Attach(0, "offset=667");
    openWithDisc();
    OptionsWindow *const options = openOptions();
    click(options, "setOffset");
    QDialog *const offset = waitForSheet();
    checkLooks(offset, "offset");
    find<QSpinBox>(offset, "sampleOffset")->setValue(667);
    offset->accept();
    EXPECT_TRUE(
        waitUntil([&] { return find<QLineEdit>(options->page(0), "sampleOffset")->text() == "+667"; }));

    OptionsWindow *const metadata = openMetadataOptions(options);
    metadata->showPage(0);
    typeInto(find(metadata, "AlbumArtStr"), "[album].jpg");
    metadata->showPage(2);
    find<QCheckBox>(metadata, "Genre")->click();
    metadata->accept();
    options->findChildren<QRadioButton *>().at(1)->click();
    click(options, "methodSettings");
    click(options, "LogWriteToFile");
    QTest::keyClick(options, Qt::Key_Escape);
    processEvents();

    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    const std::string first = album + "01 Lantern Ferries - Song 1.flac";
    EXPECT_TRUE(audioOf(first) == disc.TrackAudio(1));
    EXPECT_THAT(folder.Run("ffprobe 'home/" + first + "'"), testing::Not(testing::HasSubstr("Folk")));
    EXPECT_THAT(files(),
                testing::EndsWith(album + "Salt Almanac.jpg\n" + album + "Secure Ripping Log.txt\n"));
}

TEST_F(Options, ADiscThatArrivesMeanwhileWaitsButItsDriveIsTaken)
{
    openWindow();
    OptionsWindow *const options = openOptions();
    EXPECT_FALSE(find(options, "OverRead")->isEnabled());
    click(options, "PreventHTOA");
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([&] { return find(options, "OverRead")->isEnabled(); }));
    click(options, "OverRead");
    EXPECT_FALSE(session().disc.trackList());
    options->accept();
    ASSERT_TRUE(waitUntil([this] { return session().drive().has_value(); }));
    EXPECT_EQ(XRegistry::GetDWORD(L"PreventHTOA"), 1);
    EXPECT_EQ(XRegistry::GetDWORD(L"OverRead", SettingsHive, session().drive()->registryPath().c_str()), 1);
}

TEST_F(Options, DetectedC2PointersAreUsed)
{
    drives.Attach(0, "c2=reports hopeless=200-205");
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    OptionsWindow *const options = openOptions();
    click(options, "methodSettings");
    click(options, "detectC2");
    waitForSheet()->findChild<QPushButton *>("accept")->click();
    EXPECT_TRUE(waitUntil([&] { return find<QCheckBox>(options, "UseC2")->isChecked(); }));
}
