/*
 * Changes settings in the option windows as a user would, then checks what was stored or how the
 * next rip turns out. The metadata options open on top of the general ones, so they have to be
 * accepted first. Most tests insert a disc, pass their values to choose, rip again and look at the
 * audio, the tags, the log or the list of files. Settings stay in force from one choose to the
 * next within a test, so later expectations build on earlier values.
 */
#include "cdrip/encoding/tag_elements.h"
#include "cdrip/verification/drive_offsets.h"
#include "fixture.h"
#include "ui/pages/form.h"
#include "ui/toolkit/options_window.h"

#include <QCheckBox>
#include <QComboBox>
#include <QPushButton>
#include <QRadioButton>

using testing::HasSubstr;
using testing::Not;

class Options : public RipperTest
{
protected:
    OptionsWindow *openOptions()
    {
        click(view, "options");
        // The result is null if the topmost sheet is something else, such as a message about an
        // invalid value.
        return dynamic_cast<OptionsWindow *>(waitForSheet());
    }
    static OptionsWindow *openMetadataOptions(QDialog *options)
    {
        click(options, "metadataOptions");
        return dynamic_cast<OptionsWindow *>(waitForSheet());
    }
    // Changes the fields on the pages of both option windows, as the user does.
    void choose(const std::vector<std::pair<const wchar_t *, Value>> &values)
    {
        // Offers every value to each page, and only a form that knows the name takes it. A name
        // that no visited page has is skipped silently. Each visited page needs a form, because
        // the pointer is used unchecked.
        const auto changeIn = [&](OptionsWindow *options, int pages) {
            for (int page = 0; page < pages; ++page) {
                options->setPageEnabled(page, true);
                options->showPage(page);
                for (const auto &[id, value] : values)
                    if (Form *const form = options->page(page)->findChild<Form *>(); form->table().find(id))
                        form->change(id, value);
            }
            options->accept();
            processEvents();
        };
        OptionsWindow *const options = openOptions();
        // Both windows are open at this point, and the inner one is finished before the general
        // options are changed.
        changeIn(openMetadataOptions(options), 5);
        changeIn(options, 3);
    }
    void ripAgain()
    {
        // Removes the earlier files, so that whatever is found afterwards comes from this rip.
        folder.Run("rm -rf home/Music");
        view->onBeginRip();
        ASSERT_TRUE(waitForRip());
    }
    std::string firstTrack() const { return album + "01 Lantern Ferries - Song 1.flac"; }
    std::string tagsOfFirstTrack() const
    {
        // Prints one NAME=value line for each tag, which is why the tests search for parts such as
        // "=2004" with a line break.
        return folder.Run("metaflac --export-tags-to=- 'home/" + firstTrack() + "'");
    }
    std::string settingsOf(const XStr &key) const
    {
        XStrList names;
        XRegistry::EnumerateValues(SettingsHive, key.c_str(), names);
        XStr text;
        // Reads each value both as a number and as a string, so that a change of either kind shows
        // up in the comparison.
        for (const XStr &name : names)
            text += XStr::Printf(L"%s=%d %s\n", name, XRegistry::GetDWORD(name, SettingsHive, key.c_str()),
                                 XRegistry::GetString(name, SettingsHive, key.c_str()));
        return text.ToUTF8();
    }
};

TEST_F(Options, KeepTheirValuesWhenEveryPageIsOpened)
{
    openWithDisc();
    for (const auto &[name, value] : {std::pair{L"RippingMethod", 1},
                                      {L"AbortAfterTime", 1},
                                      {L"MaxReReads", 20000},
                                      {L"LogContents", 7}})
        setInProfile(name, value);
    // Settings of the profile and of the drive are under different keys, and the windows edit
    // both.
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
    // Accepting writes the fields back, so a page that misreads or rounds a value would show up
    // here.
    EXPECT_EQ(stored(), before);
}

TEST_F(Options, CreateNoProfileWhenAKeyPassesTheLastOne)
{
    openWindow();
    session().settings.createProfile(L"Opus", true);
    auto *const profiles = find<QComboBox>(view, "profile");
    // There are two profiles, so at least two of the three presses go past the last one.
    for (int press = 0; press < 3; ++press)
        QTest::keyClick(profiles, Qt::Key_Down);
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
    EXPECT_EQ(profiles->currentIndex(), 1);
}

TEST_F(Options, AreSavedByEscapeAndApplyToTheNextRip)
{
    drives.Attach(0, "offset=667");
    openWithDisc();
    OptionsWindow *const options = openOptions();
    click(options, "setOffset");
    QDialog *const offset = waitForSheet();
    checkLooks(offset, "offset");
    auto *const samples = find<QLineEdit>(offset, "sampleOffset");
    samples->setText("66.7");
    offset->accept();
    // "66.7" is no whole number of samples, so a message has to cover the dialog instead of the
    // dialog closing.
    ASSERT_NE(waitForSheet(), offset);
    waitForSheet()->accept();
    samples->setText("667 samples");
    offset->accept();
    EXPECT_TRUE(
        waitUntil([&] { return find<QLineEdit>(options->page(0), "sampleOffset")->text() == "+667"; }));
    EXPECT_TRUE(textsOf(options->page(0)).contains("The read offset is set for:"));   // there is no server

    OptionsWindow *const metadata = openMetadataOptions(options);
    metadata->showPage(0);
    // The name is typed with keys, as the user would do it, and "[album]" becomes "Salt Almanac"
    // in the list of files below.
    typeInto(find(metadata, "AlbumArtStr"), "[album].jpg");
    metadata->showPage(2);
    find<QCheckBox>(metadata, "Genre")->click();
    metadata->accept();
    options->findChildren<QRadioButton *>().at(1)->click();
    click(options, "methodSettings");
    click(options, "LogWriteToFile");
    // Escape saves valid options here, it doesn't cancel them.
    QTest::keyClick(options, Qt::Key_Escape);
    processEvents();

    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // The drive shifts its samples by 667, so the audio matches only if the offset entered above
    // is corrected.
    EXPECT_TRUE(audioOf(firstTrack()) == disc.TrackAudio(1));
    EXPECT_THAT(folder.Run("ffprobe 'home/" + firstTrack() + "'"), Not(HasSubstr("Folk")));
    // The C locale sorts the digits of the track files before the letters, so the cover and the
    // log come last.
    EXPECT_THAT(files(),
                testing::EndsWith(album + "Salt Almanac.jpg\n" + album + "Secure Ripping Log.txt\n"));
}

TEST_F(Options, AreDiscardedByTheSecondEscapeIfTheyAreInvalid)
{
    openWindow();
    // The window may be deleted when it closes; the guarded pointer then becomes null and the last
    // wait can test it.
    const QPointer<OptionsWindow> options = openOptions();
    options->showPage(3);
    click(options, "connectThroughProxy");
    find<QLineEdit>(options, "CD-CDDBProxyServer")->setText("a b");
    options->showPage(0);
    click(options, "metadataOptions");   // edits the same values
    // The invalid proxy brings up a message, and the metadata options must not open over values
    // that can't be saved.
    ASSERT_EQ(dynamic_cast<OptionsWindow *>(waitForSheet()), nullptr);
    waitForSheet()->accept();
    // A new text counts as a new mistake, so the first Escape after each change only warns.
    for (const char *const invalid : {"a b", "c d"}) {
        find<QLineEdit>(options, "CD-CDDBProxyServer")->setText(invalid);
        QTest::keyClick(options, Qt::Key_Escape);
        ASSERT_NE(waitForSheet(), options);
        waitForSheet()->accept();
        EXPECT_TRUE(options->isVisible());
    }
    // The text is still "c d", about which the user was just warned, so this Escape discards the
    // changes once the message is closed.
    QTest::keyClick(options, Qt::Key_Escape);
    waitForSheet()->accept();
    EXPECT_TRUE(waitUntil([&] { return !options || !options->isVisible(); }));
    // The box for the proxy was ticked too, so the whole window was discarded, not just the
    // invalid field.
    EXPECT_EQ(XRegistry::GetDWORD(L"CD-Proxy"), 0);
}

TEST_F(Options, ApplyToADriveWhoseDiscIsInsertedMeanwhile)
{
    openWindow();
    OptionsWindow *const options = openOptions();
    // This option belongs to a drive, and without a disc there is none to apply it to.
    EXPECT_FALSE(find(options, "OverRead")->isEnabled());
    click(options, "PreventHTOA");
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([&] { return find(options, "OverRead")->isEnabled(); }));
    click(options, "OverRead");
    // The drive is known already, but the disc isn't read while the options are open, so that it
    // will be read with the new settings.
    EXPECT_FALSE(session().disc.trackList());
    options->accept();
    ASSERT_TRUE(waitUntil([this] { return session().drive().has_value(); }));
    EXPECT_EQ(XRegistry::GetDWORD(L"PreventHTOA"), 1);
    // The hidden track setting is stored for all drives, while this one is under the key of the
    // drive.
    EXPECT_EQ(XRegistry::GetDWORD(L"OverRead", SettingsHive, session().drive()->registryPath().c_str()), 1);
}

TEST_F(Options, EnableDetectedC2Pointers)
{
    // The unreadable sectors give the drive errors to report, without which the detection would
    // have nothing to find.
    drives.Attach(0, "c2=reports hopeless=200-205");
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    OptionsWindow *const options = openOptions();
    click(options, "methodSettings");
    click(options, "detectC2");
    waitForSheet()->findChild<QPushButton *>("accept")->click();
    EXPECT_TRUE(waitUntil([&] { return find<QCheckBox>(options, "UseC2")->isChecked(); }));
}

TEST_F(Options, SayWhatEjectingADiscDependsOn)
{
    openWithDisc();
    OptionsWindow *const options = openOptions();
    for (const int choice : {0, 1, 2, 3}) {
        options->page(0)->findChild<Form *>()->change(L"EjectAfterRip", choice);
        // The first two choices have no condition, while the last two name what they need.
        EXPECT_EQ(textsOf(options).contains("Needs"), choice >= 2) << choice;
    }
}

TEST_F(Options, SayThatTracksMarkedAsErrorsAreNotSaved)
{
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    OptionsWindow *const options = openOptions();
    click(options, "methodSettings");
    for (const auto &[choice, note] : {std::pair{1, "not saved"}, {2, "only verified tracks are saved"}}) {
        // The note of the next choice must be absent before that choice is made, so a text that is
        // always shown would fail.
        EXPECT_FALSE(textsOf(options).contains(note)) << choice;
        find<QComboBox>(options, "SecureMarkErrorIfInsecure")->setCurrentIndex(choice);
        EXPECT_TRUE(textsOf(options).contains(note)) << choice;
    }
}

TEST_F(Options, SetThePassesAndTheLogOfSecureRips)
{
    // A single track keeps the repeated passes short.
    disc.Tracks = {{}};
    openWithDisc();
    drives.Attach(0, "hopeless=50-51");
    // The log contains null bytes; without them it is plain text that can be searched.
    const auto log = [this] { return folder.Run("cat 'home/" + album + "rip.log' | tr -d '\\0'"); };
    choose({{L"RippingMethod", 1},
            {L"DriveCacheKB", L"(none)"},
            {L"MaxReReads", 2},
            {L"UltraEnabled", true},
            {L"UltraMinPasses", 4},
            {L"LogWriteToFile", true},
            {L"LogFileName", L"[rippedtopath]/rip.log"}});
    ripAgain();
    // Four passes read the bad frame four times, and two further reads are allowed, which makes 4
    // + 2 = 6.
    EXPECT_THAT(log(), testing::AllOf(HasSubstr("Passes: 4"), HasSubstr("Unrecoverable after 6 reads")));
    EXPECT_FALSE(session().disc.trackList()->statusInfos.empty());

    // For settings named after what they turn off, the form takes the state of the box, which
    // means the opposite. False for NoLogAddToInfo therefore keeps the messages out of the track
    // list.
    choose({{L"UltraMinPasses", 1},
            {L"UltraFinishAfterCleanPasses", 3},
            {L"LogContents", 1},
            {L"NoLogAddToInfo", false}});
    ripAgain();
    EXPECT_THAT(log(), testing::AllOf(HasSubstr("Passes: 5"), Not(HasSubstr("Frame 50"))));
    EXPECT_TRUE(session().disc.trackList()->statusInfos.empty());

    choose({{L"UltraMaxPasses", 3}});
    ripAgain();
    // The three clean passes are still demanded, which took five passes above, so the new maximum
    // has to cut the rip short.
    EXPECT_THAT(log(), HasSubstr("Passes: 3"));
}

TEST_F(Options, SelectTheTagsToWrite)
{
    disc.Tracks = {{}};
    openWithDisc();
    XStrList everything;
    for (const RipTagElement &element : RipTagElements)
        everything.Add(element.Name);
    for (const RipTagOption &option : RipTagOptions)
        everything.Add(option.Name);
    // One tag with two values and one full date, whose treatment depends on the options chosen
    // below.
    session().disc.editTags([](TrackTags &tags) {
        tags[0].SetValue(L"Style", L"One\rTwo");
        tags[0].SetValue(L"Year", L"2004 03 23");
    });
    // The selected names are stored as one text, separated by carriage returns.
    choose({{L"WriteTagElements", everything.Join(L"\r")}, {L"CustomTags", L"Shelf=7"}});
    ripAgain();
    const std::string all = tagsOfFirstTrack();
    // With every option on, the track number has two digits, the date shrinks to its year and only
    // the first of the two styles is written.
    for (const char *line :
         {"=01\n", "=2004\n", "=One\n", "Shelf=7\n", "MBID=", "Profile=", "CDTOC=", "CRC=", "Length=2000"})
        EXPECT_THAT(all, HasSubstr(line));
    EXPECT_THAT(all, Not(HasSubstr("Two")));

    // A lone separator selects no name at all. The date is then written as it was typed.
    choose({{L"WriteTagElements", L"\r"}});
    ripAgain();
    EXPECT_THAT(tagsOfFirstTrack(), testing::AllOf(HasSubstr("=2004 03 23\n"),
                                                   Not(testing::ContainsRegex("Folk|MBID|Encode|CRC"))));

    // False clears the box for writing tags. Without a cover as well, the audio file is all that
    // is left.
    choose({{L"DisableTagWriting", false}, {L"AlbumArtStr", L"(none)"}});
    ripAgain();
    EXPECT_EQ(tagsOfFirstTrack(), "");
    EXPECT_EQ(files(), firstTrack() + "\n");
}

TEST_F(Options, TakeTheValueOfACustomTagAfterItsName)
{
    openWithDisc();
    OptionsWindow *const metadata = openMetadataOptions(openOptions());
    constexpr int page = 3;
    metadata->showPage(page);
    click(metadata->page(page), "add");
    for (const char *text : {"Source", "My CD"}) {
        // Return moves from the name to the value, so the focused widget has to be asked for again
        // each time.
        QTest::keyClicks(metadata->focusWidget(), text);
        QTest::keyClick(metadata->focusWidget(), Qt::Key_Return);
    }
    EXPECT_EQ(metadata->page(page)->findChild<Form *>()->values()[L"CustomTags"].text(), L"Source=My CD");
}

TEST_F(Options, ForReadingTheDiscApplyWhenItIsInserted)
{
    // The gap before track 1 is long enough to appear as a track of its own in row 0, so track 2
    // is in row 2.
    disc.Tracks = {{.Gap = 300, .Preemphasis = true}, {.Gap = 80, .Indexes = {76}}};
    openWithDisc();
    EXPECT_EQ(cell(0, TrackColumn::Check), "0");
    // At 75 frames per second, 80 frames are 1 second and 5 frames, and the index at 76 is 1
    // second and 1 frame.
    EXPECT_EQ(cell(2, TrackColumn::Gap), "0/01/05");
    EXPECT_EQ(cell(2, TrackColumn::Indexes), "1: 0/00/00, 2: 0/01/01");
    ripAgain();
    // The track has pre-emphasis, which the rip removes by default, so its samples differ from
    // those on the disc.
    EXPECT_FALSE(audioOf(firstTrack()) == disc.TrackAudio(1));

    choose({{L"PreventHTOA", true}, {L"NoTrackTechnical", false}, {L"NoDeemphasis", false}});
    // These settings act while a disc is read, so the one already in the drive has to be read
    // again.
    reinsertDisc();
    EXPECT_EQ(cell(0, TrackColumn::Check), "1");
    // The hidden track is gone, so track 2 has moved up to row 1, and its gap is no longer looked
    // for.
    EXPECT_EQ(cell(1, TrackColumn::Gap), "");
    ripAgain();
    EXPECT_TRUE(audioOf(firstTrack()) == disc.TrackAudio(1));
}

TEST_F(Options, ShrinkCoversForOneRipOnly)
{
    openWithDisc();
    const auto ripCovers = [this](const wchar_t *limit) {
        choose({{L"AlbumArtResize", limit}});
        ripAgain();
        // Prints the size and format of the embedded cover first, then those of the separate file.
        return folder.Run("cd 'home/" + album +
                          "'; metaflac --export-picture-to=- 01*.flac | "
                          "identify -format '%wx%h %m ' - Folder.jpg");
    };
    EXPECT_EQ(ripCovers(L"120"), "120x120 JPEG 120x120 JPEG ");
    // The edit marks the cached entry of the disc, so that the last check can tell it from a fresh
    // lookup.
    session().disc.editTags([](TrackTags &tags) { tags[0].SetValue(L"Comment", L"typed"); });
    reinsertDisc();
    // The original is 300 pixels wide. If the first rip had kept its copy of 120 pixels, 200 could
    // not be reached now.
    EXPECT_EQ(ripCovers(L"200"), "200x200 JPEG 200x200 JPEG ");
    EXPECT_THAT(tagsOfFirstTrack(), HasSubstr("typed")) << "the disc was not read from the cache";
}

TEST_F(Options, ShowTheOffsetOfAnEmptyDrive)
{
    StoreDriveOffset(SimulatedDrives::Name(0), 6);
    // Closes the options again, so that each call opens a window that reads the stored offset
    // anew.
    const auto showsOffset = [this](const char *offset) {
        OptionsWindow *const options = openOptions();
        const bool isShown =
            waitUntil([&] { return find<QLineEdit>(options->page(0), "sampleOffset")->text() == offset; });
        options->accept();
        return isShown;
    };
    openWindow();
    EXPECT_TRUE(showsOffset("+6"));
    // Another model has another name, under which a different offset can be stored.
    drives.Attach(1, "model=Other");
    drives.Insert(1, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    StoreDriveOffset(session().drive()->name(), 30);
    drives.Remove(1);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    // Both drives are empty now, and the offset shown is that of the drive used last, not of the
    // first one.
    EXPECT_TRUE(showsOffset("+30"));
}

static std::string offsetList()
{
    // The entry begins with the offset, low byte first: 0x9B + 2 * 256 = 155 + 512 = 667. The name
    // of the simulated drive follows.
    std::string list = "\x9B\x02SIMULATE - CD-ROM";
    // Zeros fill the entry up to its fixed length of 69 bytes.
    list.resize(69);
    return list;
}

TEST_F(Options, LookUpTheOffsetOfAKnownDriveAutomatically)
{
    XRegistry::SetString(XStr::FromUTF8(server.URL("")), L"CorrivexServer");
    server.SetReply("/corrivex/DriveOffsets.bin", offsetList());
    drives.Attach(0, "offset=667");
    openWithDisc();
    // Nobody opened this sheet; it appears by itself once the list of offsets was found for the
    // inserted disc's drive.
    ASSERT_TRUE(waitUntil([] { return textsOf(waitForSheet()).contains("+667"); }));
    checkLooks(waitForSheet(), "offset-configured");
    waitForSheet()->accept();
    processEvents();
    ripAgain();
    EXPECT_TRUE(audioOf(firstTrack()) == disc.TrackAudio(1));
    EXPECT_EQ(status(0), "Not in Corrivex. The drive reported no error, but read it only once.");

    // As with the other negative names, false turns the comparison off, and the status must no
    // longer mention it.
    choose({{L"NoCorrivex", false}});
    ripAgain();
    EXPECT_EQ(status(0), "Complete: the drive reported no error, but nothing was compared.");
}

TEST_F(Options, LookUpTheOffsetBeforeTheRipIfTheNetworkWasMissing)
{
    XRegistry::SetString(XStr::FromUTF8(server.URL("")), L"CorrivexServer");   // it has no list yet
    drives.Attach(0, "offset=667");
    openWithDisc();
    // The first lookup has failed by now. The list appears only before the rip, which has to ask
    // again, or the samples would stay shifted by 667.
    server.SetReply("/corrivex/DriveOffsets.bin", offsetList());
    ripAgain();
    EXPECT_TRUE(audioOf(firstTrack()) == disc.TrackAudio(1));
}
