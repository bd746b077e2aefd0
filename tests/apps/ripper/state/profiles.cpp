/*
 * Changes stored profiles through ProfileSettings and checks what is read back by a second
 * settings object, by the rip or by the shown disc. Settings are kept in a registry shared by all
 * such objects, so a second ProfileSettings acts as another window, and the first takes over its
 * changes in checkProfile or reload. Changed naming, custom tags and cover options must show in
 * the file names, tags and estimated sizes of the disc. Tests that need a real volume are skipped
 * where none can be mounted.
 */
#include "apps/ripper/state/options/storage.h"
#include "apps/ripper/state/options/tables.h"
#include "cdrip/rip_settings.h"
#include "fixture.h"
#include "support/loop_disk.h"

using Profiles = ShownDiscTest;

TEST_F(Profiles, UseFLACAndTheMusicFolderByDefault)
{
    EXPECT_EQ(CDRipperProfile::profiles(), XStrList{L"(default)"});
    EXPECT_EQ(settings.profile().encoderName(), L"FLAC");
    EXPECT_EQ(settings.targetPathString(), L"Music");
    EXPECT_EQ(settings.namingSelectedOption(), ProfileSettings::shortDefaultNaming);
}

TEST_F(Profiles, NeedNoSettingsFile)
{
    // Nothing can be created below /proc, so storing fails, as the SetDWORD check confirms. The
    // object is made only afterwards and has to manage with defaults.
    XRegistry::SetFileLocation(L"/proc/missing/XRegistry", true);
    ProfileSettings unstored;
    EXPECT_FALSE(XRegistry::SetDWORD(1, L"InstalledDefault"));
    EXPECT_TRUE(unstored.checkProfile());
    const std::vector<ZKTMultiEncEntry> outputs = unstored.profile().outputs();
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].encoder, L"FLAC");
    EXPECT_EQ(outputs[0].fileNaming.dynamicFormat, CDRipperProfile::defaultNaming);
    EXPECT_EQ(outputs[0].fileNaming.destination, ZKTLocationDescriptor::withDefaultFolder());
    EXPECT_EQ(LoadAlbumArtName(unstored.profile().registryKey()), L"Folder.jpg");
}

TEST_F(Profiles, RejectInvalidAndDuplicateNames)
{
    settings.setEncoderName(L"Wave");
    // The new profile starts with the encoder of the current one and becomes current itself, so
    // the effects set next belong to Jazz.
    settings.createProfile(L"Jazz", true);
    settings.setDspArgs(L"-dspeffect1=Fade=");
    // "jazz" is a duplicate because case does not count. The checks below make sure that the
    // refused attempts neither changed Jazz nor switched away from it.
    for (const wchar_t *name : {L"", L"  ", L"jazz", L"a\\b"})
        EXPECT_FALSE(CDRipperProfile::create(name, L"(default)")) << name;
    EXPECT_EQ(CDRipperProfile::profiles().Count(), 2u);
    EXPECT_EQ(CDRipperProfile::currentProfile().encoderName(), L"Wave");
    EXPECT_EQ(CDRipperProfile::currentProfile().dspArgs(), L"-dspeffect1=Fade=");

    settings.deleteProfile();
    // The first call removes Jazz. The second meets the default profile, which cannot be deleted
    // and keeps its encoder.
    settings.deleteProfile();
    EXPECT_EQ(CDRipperProfile::profiles(), XStrList{L"(default)"});
    EXPECT_EQ(settings.profile().encoderName(), L"Wave");
}

TEST_F(Profiles, AreReplacedWhenAnotherWindowHasDeletedThem)
{
    settings.createProfile(L"Opus", true);
    QString deleted;
    QObject::connect(&settings, &ProfileSettings::profileWasDeleted, &settings,
                     [&](const QString &name) { deleted = name; });
    EXPECT_TRUE(settings.checkProfile());
    ProfileSettings other;
    EXPECT_TRUE(settings.wereShown());
    int refreshes = 0;
    QObject::connect(&settings, &ProfileSettings::encoderChanged, &settings, [&] { ++refreshes; });
    other.setEncoderName(L"Wave");
    EXPECT_TRUE(settings.checkProfile());
    EXPECT_EQ(refreshes, 1);
    // The change from the other window was taken over just now, so the current settings no longer
    // count as shown to the user.
    EXPECT_FALSE(settings.wereShown());
    other.deleteProfile();
    // The result is false because the profile is gone. The settings have then already fallen back
    // to the default profile, whose encoder was never changed.
    EXPECT_FALSE(settings.checkProfile());
    EXPECT_EQ(deleted, "Opus");
    EXPECT_EQ(settings.profile().profileName(), CDRipperProfile::defaultName);
    EXPECT_EQ(settings.profile().encoderName(), L"FLAC");
}

TEST_F(Profiles, MoveTheirEffectsIntoTheMultiEncoderOnlyOnce)
{
    ZKTMultiEncConfig config;
    config.entries = {{L"FLAC", {}, ZKTFileNaming::namingSameFolder(), {{L"Reverse", {}}}}};
    settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
    settings.setEncoderArgs({config.toString(), {}, {}});
    // Set after the multi encoder was chosen, so this chain belongs to it and has to move into its
    // entries. In the next test the order is the reverse.
    settings.setDspArgs(WriteDSPChain({{L"Fade", {}}}));
    // The first pass reads the outputs before any listing of the profiles, the others after one
    // and two. Moving the chain again would add a second Fade.
    for (int listing = 0; listing < 3; ++listing, CDRipperProfile::profiles()) {
        const ZKTMultiEncEntry output = settings.profile().outputs().at(0);
        // The profile's own effect comes before those of the entry.
        EXPECT_EQ(output.dspEffects, (DSPChain{{L"Fade", {}}, {L"Reverse", {}}}));
        EXPECT_EQ(output.fileNaming.dynamicFormat, CDRipperProfile::defaultNaming);
    }
    EXPECT_EQ(settings.profile().dspArgs(), L"");
}

TEST_F(Profiles, KeepEffectsOfOtherEncodersOutOfTheMultiEncoder)
{
    const XStr effects = WriteDSPChain({{L"Fade", {}}});
    // Set while FLAC is the encoder. The chain stays with FLAC, is absent from the multi encoder
    // and is back once FLAC is chosen again.
    settings.setDspArgs(effects);
    settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
    ZKTMultiEncConfig config;
    config.entries = {{L"FLAC", {}, ZKTFileNaming::namingSameFolder(), {}}};
    settings.setEncoderArgs({config.toString(), {}, {}});
    CDRipperProfile::profiles();
    EXPECT_TRUE(settings.profile().outputs().at(0).dspEffects.empty());
    settings.setEncoderName(L"FLAC");
    EXPECT_EQ(settings.profile().dspArgs(), effects);
}

TEST_F(Profiles, ShowFoldersRelativeToHomeAndOfferTheLastTen)
{
    // Home is left out of the shown path, surrounding spaces and a final slash are dropped, and an
    // empty entry keeps the previous folder.
    for (const auto &[typed, shown] : {std::pair{L"Music/CD", L"Music/CD"},
                                       {L"~", L"~"},
                                       {L"~/a", L"a"},
                                       {L" /srv/b/ ", L"/srv/b"},
                                       {L"", L"/srv/b"}}) {
        settings.setTargetPathString(typed);
        EXPECT_EQ(settings.targetPathString(), shown);
    }
    // The list holds ten folders, the latest first. Adding 11 pushes out 1, and using 5 again
    // moves it to the front instead of listing it twice.
    for (const int number : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 5}) {
        settings.setTargetPathString(XStr::FromInt64(number));
        settings.rememberTargetPath();
    }
    EXPECT_TRUE(settings.targetPathOptions().Join(L" ").EndsWith(L" 5 11 10 9 8 7 6 4 3 2"));
}

TEST_F(Profiles, KnowTheDisksOfRecentFolders)
{
    const LoopDisk disk, other;
    folder.Run("mkdir -p home/disk");
    if (!disk.Mount(folder / "home/disk"))
        GTEST_SKIP() << "no volume can be mounted here";
    // Remembered while the disk is mounted, which ties disk/Music to this volume. The folder named
    // other lies outside it.
    for (const wchar_t *typed : {L"disk/Music", L"other"}) {
        settings.setTargetPathString(typed);
        settings.rememberTargetPath();
    }
    folder.Run("umount home/disk");
    // With the disk gone, its mount point is a plain folder in home. Preparing the target must
    // fail for each spelling, or the rip would land on the wrong disk; the empty listing below
    // proves that nothing was created.
    for (const wchar_t *typed : {L"disk/Music", L"~/disk/Music/", L""}) {
        settings.setTargetPathString(typed);
        EXPECT_EQ(settings.targetPathString(), L"disk/Music");
        EXPECT_FALSE(settings.profile().makeFileNaming().prepareFolder()) << typed;
    }
    EXPECT_EQ(folder.Run("ls home/disk"), "");
    ASSERT_TRUE(other.Mount(folder / "home/disk"));
    // Another volume at the same place is not the remembered one, so it is refused until the user
    // chooses the folder again.
    EXPECT_FALSE(settings.profile().makeFileNaming().prepareFolder());
    settings.setTargetPathString(L"disk/Music");   // chosen again
    EXPECT_TRUE(settings.profile().makeFileNaming().prepareFolder());
    folder.Run("umount home/disk");
    settings.setTargetPathString(L"other");
    EXPECT_TRUE(settings.profile().makeFileNaming().prepareFolder());
}

TEST_F(Profiles, OfferADiskThatWasConnectedSinceTheWindowOpened)
{
    const EnvironmentChange runtime("XDG_RUNTIME_DIR", (folder / "run").c_str());
    const LoopDisk disk;
    folder.Run("mkdir -p run/gvfs/stick");
    const XStr stick = PathFromOS(folder / "run/gvfs/stick");
    // The folder exists, but nothing is mounted on it yet, so it is not offered.
    EXPECT_FALSE(settings.targetPathOptions().Find(stick));
    if (!disk.Mount(folder / "run/gvfs/stick"))
        GTEST_SKIP() << "no volume can be mounted here";
    settings.refreshVolumes();
    // The volumes are read in the background, so the new one appears some time after the refresh.
    EXPECT_TRUE(waitUntil([&] { return settings.targetPathOptions().Find(stick); }));
    folder.Run("umount run/gvfs/stick");
}

TEST_F(Profiles, UseTheDefaultNamingIfTheirPatternWasRemoved)
{
    settings.setNaming(L"[unique]-[year]");
    // Raising the stored 11 gives this disc the number 12. The name of the third track starts with
    // it and the three-digit track number: 12003.
    XRegistry::SetDWORD(11, L"LastDiscUniqueID");
    disc.bumpDiscUnique();
    setValues(L"Year", L"||2004");
    EXPECT_EQ(disc.tracks()[2].fileName, L"12003-2004");
    // The pattern is still in the stored list of namings, so this call changes nothing. Only after
    // the list is emptied does the default return.
    settings.resetRemovedNaming();
    EXPECT_EQ(settings.profile().fileNaming(), L"[unique]-[year]");
    XRegistry::SetStringList({}, L"CDRipper_Namings");
    settings.resetRemovedNaming();
    EXPECT_EQ(settings.profile().fileNaming(), CDRipperProfile::defaultNaming);
}

TEST_F(Profiles, StoreOptionsAsTheRipReadsThem)
{
    const OptionsTarget target = {settings.profile(), disc.trackList()->drive()};
    const auto change = [&](const PageTable &table, std::map<XStr, Value> changes) {
        // Starts from the stored values, so a page keeps the options that are not named in the
        // change.
        Values values = loadOptions(table, target);
        for (const auto &[id, value] : changes)
            values.set(id, value);
        EXPECT_TRUE(commitOptions(table, target, values));
    };
    // The two options that start with No are stored the other way round: false on the page becomes
    // 1 in the registry.
    change(methodOptions(), {{L"RippingMethod", 1},
                             {L"RipSpeed", 16},
                             {L"SpinUpTime", 3},
                             {L"NoCVDiffPressing", false},
                             {L"NoDeemphasis", false}});
    // Some entries change on the way to the rip: a minimum of 8 passes is limited to the maximum
    // of 5, "(none)" becomes 0 and "25 minutes" becomes 25.
    change(secureOptions(), {{L"UltraMinPasses", 8},
                             {L"UltraMaxPasses", 5},
                             {L"DriveCacheKB", L"(none)"},
                             {L"AbortAfterTime", L"25 minutes"},
                             {L"UseC2", true},
                             {L"LogContents", 1}});
    // "abc" is no size, so the page shows 1000 x 1000 again, while "1 MB" is understood and shown
    // as 1024 KB.
    change(albumArtOptions(),
           {{L"AlbumArtStr", L"Cover.jpg"}, {L"AlbumArtResize", L"abc"}, {L"AlbumArtResizeKB", L"1 MB"}});
    EXPECT_EQ(loadOptions(albumArtOptions(), target)[L"AlbumArtResizeKB"].text(), L"1024 KB");
    // Choosing no elements is stored as a single carriage return and not as an empty string.
    change(tagElementOptions(), {{L"WriteTagElements", joinTagElements({})}});

    const RipSettings rip = RipSettings::Load(target.profile.registryKey(), *target.drive);
    EXPECT_EQ(rip.Method, RippingMethod::Secure);
    EXPECT_THAT(
        (std::vector{rip.RipSpeed, rip.SpinUpMs, rip.UltraMinPasses, rip.DriveCacheKB, rip.AbortAfterTime}),
        testing::ElementsAre(16, 500, 5, 0, 25));
    EXPECT_TRUE(rip.NoCVDiffPressing && rip.UseC2 && !rip.LogBadFrames);
    EXPECT_EQ(rip.AlbumArtName, L"Cover.jpg");
    EXPECT_EQ(rip.WriteTagElements, L"\r");
    EXPECT_EQ(XRegistry::GetDWORD(L"NoDeemphasis"), 1);
    EXPECT_EQ(loadOptions(secureOptions(), target)[L"DriveCacheKB"].text(), L"(none)");
    EXPECT_EQ(loadOptions(albumArtOptions(), target)[L"AlbumArtResize"].text(), L"1000 x 1000");

    // The page has one speed for all readings. Only Secure's own settings can set others.
    const auto setSpeed = [&](int speed) {
        change(methodOptions(), {{L"RipSpeed", speed}});
        const RipSettings changed = RipSettings::Load(target.profile.registryKey(), *target.drive);
        return std::vector{changed.RipSpeed, changed.RipSpeedSecurePass2, changed.RipSpeedSecureBad};
    };
    EXPECT_THAT(setSpeed(8), testing::ElementsAre(8, 8, 8));
    // Written past the page into the key of the drive. When the page then goes from 8 to 0, this 4
    // stays, while the speed of the second pass follows.
    XRegistry::SetDWORD(4, L"RipSpeedSecureBad", SettingsHive, target.drive->registryPath().c_str());
    EXPECT_THAT(setSpeed(0), testing::ElementsAre(0, 0, 4));
}

TEST_F(Profiles, AddCustomTagsToTheShownDisc)
{
    // Only one of the three pairs survives: an equals sign in a name becomes an underscore but is
    // kept in a value, and the placeholder name and the empty name are dropped.
    const XStr stored = joinCustomTags({{L"My=Tag", L"a=b"}, {NewCustomTagName, L"x"}, {L"", L"y"}});
    EXPECT_EQ(parseCustomTags(stored + L"\rnonsense"), (TextPairs{{L"My_Tag", L"a=b"}}));
    XRegistry::SetString(stored, L"CustomTags", SettingsHive, settings.profile().registryKey().c_str());
    settings.reload();
    setValues(L"My_Tag", L"edited");
    // The second reload must fill in the default without overwriting the edit on the first track.
    settings.reload();
    EXPECT_EQ(values(L"My_Tag"), L"edited|a=b|a=b|a=b|a=b|a=b");
}

TEST_F(Profiles, TakeOverTheCustomTagsOfAnotherWindow)
{
    const auto chooseElsewhere = [this](const TextPairs &tags) {
        XRegistry::SetString(joinCustomTags(tags), L"CustomTags", SettingsHive,
                             settings.profile().registryKey().c_str());
        EXPECT_TRUE(settings.checkProfile());
        return values(L"Owner") + L" " + values(L"Shelf");
    };
    EXPECT_EQ(chooseElsewhere({{L"Owner", L"A"}, {L"Shelf", L"7"}}), L"A|A|A|A|A|A 7|7|7|7|7|7");
    // Unedited values follow the other window: A turns into B, and the shelf disappears with its
    // tag.
    EXPECT_EQ(chooseElsewhere({{L"Owner", L"B"}}), L"B|B|B|B|B|B |||||");
    // Unlike a changed encoder, changed custom tags leave the settings counted as shown.
    EXPECT_TRUE(settings.wereShown()) << "the next rip would be refused";
}

TEST_F(Profiles, DecideHowCoversCountInEstimatedSizes)
{
    const auto estimateWith = [this](const wchar_t *setting, uint32_t value) {
        XRegistry::SetDWORD(value, setting, SettingsHive, settings.profile().registryKey().c_str());
        settings.reload();
        return disc.tracks()[5].estimatedSize;
    };
    const XMem cover = MakePicture(500, 500);
    // Measured before there is a picture, so the later sizes can be compared with the audio alone.
    const int64_t audio = disc.tracks()[5].estimatedSize;
    EXPECT_GT(audio, 0);
    disc.setPictures({{FrontCoverType, {}, cover}});
    EXPECT_EQ(disc.tracks()[5].estimatedSize, audio + std::ssize(cover));
    // The picture is larger than the limit of 1 KB, so it counts with 1024 bytes.
    EXPECT_EQ(estimateWith(L"AlbumArtResizeKB", 1), audio + 1024);
    // Without tags no cover is written into the file, so only the audio counts, even though the
    // limit is still set.
    EXPECT_EQ(estimateWith(L"DisableTagWriting", 1), audio);
}
