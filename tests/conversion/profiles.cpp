/*
 * Checks that encoder settings survive being saved, loaded, copied and turned into text. Each test
 * starts with its own settings folder and works through ZKTConfig, which holds all profiles,
 * through a single ZKTProfile, or through the text of a multi-encoder. Changes are made in memory
 * and reach the settings with saveAll or saveProfile, so the tests save first and then check with
 * a newly loaded object. Stored gives the raw bytes of the settings to show that nothing else has
 * changed.
 */
#include "conversion/config.h"

#include "support/print_text.h"
#include "support/settings_folder.h"

#include <gmock/gmock.h>

namespace
{

class Profiles : public testing::Test
{
protected:
    // The member settings is constructed before this body runs, so the folder is ready when the
    // value is written. Without the value 1, no user profiles are loaded or created.
    Profiles() { XRegistry::SetDWORD(1, L"zKTAllowProfiles"); }

    std::string Stored() const
    {
        const XMem bytes = settings.Read("XRegistry");
        return {bytes.begin(), bytes.end()};
    }

    const SettingsFolder settings;
};

// Backslashes separate keys and quotes delimit values in the settings, so these names test both,
// also at the end of a name. The last character needs a wchar_t of 32 bits, as on Linux.
constexpr const wchar_t *Names[] = {L"AC\\DC", L"My \"best\" CDs", L"a/b\\", L"ends with \\", L"é \x1F3B5"};

}   // namespace

TEST_F(Profiles, AreUnchangedWhenSavedAgain)
{
    {
        // The block ends the life of the first config, so the one below can get its values from
        // the settings alone.
        ZKTConfig config;
        for (const wchar_t *name : Names) {
            ZKTProfile *const profile = config.newUserProfile(name, L"FLAC");
            ASSERT_TRUE(profile) << XStr(name).ToUTF8();
            ZKTMultiEncEntry &output = profile->output;
            output.encoderArgsV2.strArgs = L"-a=\"x \\\"y\\\" z\\\\\"";
            output.encoderArgsV2.customFormatExt = L"fla";
            output.encoderArgsV2.frontendData = {{L"page\\1", L"\"2\"\\"}, {L"b", L""}};
            output.dspEffects = {{L"Fade", L"-in=\"1\""}, {L"Run External", L"-cli=\"a \\\"b\\\" c:\\\\\""}};
            output.fileNaming = ZKTFileNaming::namingPreservePath(L"/srv/\"a\"\\");
            // Copies values such as the encoder arguments into the naming, which has its own
            // fields for them.
            output.updateNamingVariables();
        }
        ASSERT_TRUE(config.saveAll());
    }
    const std::string first = Stored();
    const ZKTConfig again;
    ASSERT_EQ(again.userProfiles().size(), std::size(Names));
    // Names are changed where the settings could not hold them: a backslash becomes a slash, and a
    // double quote becomes two single ones. Keys and values of the frontend data come back
    // unchanged instead.
    EXPECT_EQ(again.userProfiles()[0]->userProfileName(), L"AC/DC");
    EXPECT_EQ(again.userProfiles()[1]->userProfileName(), L"My ''best'' CDs");
    EXPECT_EQ(again.userProfiles()[1]->output.encoder, L"FLAC");
    EXPECT_EQ(again.userProfiles()[0]->output.encoderArgsV2.frontendData.at(L"page\\1"), L"\"2\"\\");
    ASSERT_TRUE(again.saveAll());
    // Equal bytes mean that loading and saving add no further level of escaping.
    EXPECT_EQ(Stored(), first);
}

// The key of an encoder exists before its first settings if those of a batch profile were saved.
TEST_F(Profiles, KeepTheFirstFolderThatIsChosen)
{
    // Creates the keys of the encoders without settings outside the batch profile "Car". An
    // existing key must therefore not be taken as a sign that a folder was chosen before.
    ASSERT_TRUE(ZKTConfig(L"Car").saveAll());
    const ZKTFileNaming phone =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(L"/srv/phone"));
    ZKTProfile flac = ZKTProfile::fetchFromRegistry(L"FLAC", {});
    flac.output.fileNaming = phone;
    ASSERT_TRUE(flac.saveProfile());
    EXPECT_TRUE(ZKTProfile::fetchFromRegistry(L"FLAC", {}).output.fileNaming == phone);
}

TEST_F(Profiles, KeepTheLocationsOfEarlierVersions)
{
    // Loads the profile again at each call, so the checks see what is stored.
    const auto read = [] { return ZKTProfile::fetchFromRegistry(L"FLAC", {}); };
    ASSERT_TRUE(read().saveProfile());
    EXPECT_FALSE(read().hasOwnLocation);
    // Without this value, the stored settings look like those of an earlier version, and their
    // location counts as the profile's own.
    ASSERT_TRUE(XRegistry::DeleteValue(L"ZKTUserFolderTakenOver", SettingsHive,
                                       BuildSettingsKeyPath(L"\\zKTCodec\\FLAC").c_str()));
    EXPECT_TRUE(read().hasOwnLocation);
}

TEST_F(Profiles, HaveUniqueNames)
{
    ZKTConfig config;
    ASSERT_TRUE(config.newUserProfile(L"Bob", L"FLAC"));
    EXPECT_FALSE(config.newUserProfile(L"bob", L"FLAC"));   // the settings ignore case
    EXPECT_TRUE(config.newUserProfile(L"bob", L"Wave"));
    EXPECT_TRUE(config.saveAll());
    // A user profile is found by its name and its encoder in quotes, which tells it from "bob" for
    // Wave.
    ZKTProfile *const bob = config.profileNamed(L"Bob \"FLAC\"");
    ASSERT_TRUE(bob);
    EXPECT_TRUE(config.deleteProfile(*bob));
    // The deletion has reached the settings without another saveAll, and the profile for Wave is
    // left.
    EXPECT_EQ(ZKTConfig().userProfiles().size(), 1u);

    // The remaining profile is no longer loaded, and a new one is refused with null.
    XRegistry::SetDWORD(0, L"zKTAllowProfiles");
    ZKTConfig plain;
    EXPECT_TRUE(plain.userProfiles().empty());
    EXPECT_FALSE(plain.newUserProfile(L"x", L"FLAC"));
}

TEST_F(Profiles, StartWithTheSettingsOfTheActiveOne)
{
    ZKTConfig config;
    config.setActiveProfileName(L"FLAC");
    config.activeProfile()->output.encoderArgsV2.strArgs = L"-compression-level-8";
    config.activeProfile()->output.dspEffects = {{L"Fade", L""}};
    // The settings are copied from the active profile because the encoder is the same. They come
    // from memory, as nothing has been saved.
    const ZKTMultiEncEntry &output = config.newUserProfile(L"Best", L"FLAC")->output;
    EXPECT_EQ(output.encoderArgsV2.strArgs, L"-compression-level-8");
    EXPECT_EQ(output.dspEffects.size(), 1u);
    // The same name is free for another encoder. Effects of the active FLAC profile are not taken
    // over here.
    EXPECT_TRUE(config.newUserProfile(L"Best", L"Wave")->output.dspEffects.empty());
}

TEST_F(Profiles, AreStoredSeparatelyForEachBatchProfile)
{
    ZKTConfig night(L"Night\\1");
    EXPECT_EQ(night.activeProfileName(), L"AIFF");
    EXPECT_TRUE(night.setActiveProfileName(L"FLAC"));
    night.activeProfile()->output.encoderArgsV2.strArgs = L"-night";
    ASSERT_TRUE(night.saveAll());
    // The copy is made from stored settings, so saveAll has to come first.
    EXPECT_TRUE(ZKTConfig::cloneBatchConverterData(L"Night\\1", L"Day"));
    EXPECT_EQ(ZKTConfig(L"Day").activeProfile()->output.encoderArgsV2.strArgs, L"-night");
    // The settings without a batch profile keep their empty arguments and their own active
    // profile.
    EXPECT_EQ(ZKTConfig().profileNamed(L"FLAC")->output.encoderArgsV2.strArgs, L"");
    EXPECT_EQ(ZKTConfig().activeProfileName(), L"AIFF");
}

TEST_F(Profiles, RestoreMultiEncodersFromText)
{
    ZKTMultiEncConfig config;
    ZKTMultiEncEntry entry;
    entry.encoder = L"FLAC";
    entry.encoderArgsV2 = {L"-x=\"a \\\"b\\\" \\\\\"", L"fla", {{L"k", L"\"v\""}}};
    // Nested texts write {mqt} for a quote. An argument that contains just the start of this mark
    // must come back as it was.
    entry.dspEffects = {{L"Fade", L"-in=\"1\" -x=\"{mqt\""}};
    entry.fileNaming = ZKTFileNaming::namingPreservePath(L"/srv/\"a\"\\");
    entry.updateNamingVariables();
    config.entries = {entry, entry};
    // The second entry differs in encoder and naming type, so a mix-up of the numbered options
    // would show.
    config.entries[1].encoder = L"Wave";
    config.entries[1].fileNaming.fileNamingType = ZKTFileNaming::Parent;
    const XStr text = config.toString();

    const ZKTMultiEncConfig again = ZKTMultiEncConfig::fromString(text);
    ASSERT_EQ(again.entries.size(), 2u);
    EXPECT_EQ(again.entries[0].encoderArgsV2, entry.encoderArgsV2);
    EXPECT_EQ(again.entries[0].dspEffects, entry.dspEffects);
    EXPECT_EQ(again.entries[0].fileNaming, entry.fileNaming);
    // The naming is filled again from the arguments while the text is read, as
    // updateNamingVariables does above.
    EXPECT_EQ(again.entries[0].fileNaming.encoderExtra, entry.encoderArgsV2.strArgs);
    EXPECT_EQ(again.entries[1].fileNaming.fileNamingType, ZKTFileNaming::Parent);
    EXPECT_EQ(again.toString(), text);

    // A hidden encoder is still used. Entries of unknown ones are kept, because these may become available
    // again.
    QXEncoderDesc::setHiddenEncoderNames({L"Wave"});
    // The unknown encoder is left out of the entries, which stay at two, but its option appears
    // again in the new text.
    const ZKTMultiEncConfig other = ZKTMultiEncConfig::fromString(text + L" -enc3=\"Tomorrow's=-q\"");
    EXPECT_EQ(other.entries.size(), 2u);
    EXPECT_TRUE(other.toString().Contains(L"Tomorrow's=-q"));
}

TEST_F(Profiles, MoveSharedEffectsIntoMultiEncoders)
{
    ZKTConfig config;
    ZKTMultiEncEntry &multi = config.profileNamed(QXEncoderDesc::strMultiEncoder)->output;
    // Here the effects and the folder belong to the multi-encoder as a whole, and the entry for
    // FLAC has an effect of its own. With -parentnaming it uses the shared folder.
    multi.encoderArgsV2.strArgs =
        L"-enc1=\"FLAC=-5\" -encMopt1=\"-parentnaming\" -encDSP1=\" -dspeffect1={mqt}Fade={mqt}\"";
    multi.dspEffects = {{L"Resample", L"-f"}};
    multi.fileNaming = ZKTFileNaming::namingPreservePath(L"/srv");
    ASSERT_TRUE(config.saveAll());

    // The outputs are held by value, since the config is a temporary that is gone after this
    // statement.
    const std::vector<ZKTMultiEncEntry> outputs =
        ZKTConfig().profileNamed(QXEncoderDesc::strMultiEncoder)->multiEncoders();
    ASSERT_EQ(outputs.size(), 1u);
    // The shared effect comes first and the entry's own effect follows.
    EXPECT_EQ(outputs[0].dspEffects, (DSPChain{{L"Resample", L"-f"}, {L"Fade", L""}}));
    EXPECT_EQ(outputs[0].fileNaming, multi.fileNaming);
    const std::string once = Stored();
    // Loading once more must not change the stored text, or Resample could be added again each
    // time.
    const ZKTConfig twice;
    EXPECT_EQ(Stored(), once);
}

TEST_F(Profiles, ListAvailableEncoders)
{
    EXPECT_TRUE(QXEncoderDesc::findEncoder(L"FLAC")->outputsFiles);
    EXPECT_EQ(QXEncoderDesc::findEncoder(L"FLAC")->formatExtension, L".flac");
    EXPECT_FALSE(QXEncoderDesc::findEncoder(L"Test Conversion")->outputsFiles);
    EXPECT_TRUE(QXEncoderDesc::findEncoder(L"Test Conversion")->disableConvertToFolder);
    // Encoder names are compared with case, unlike the names of user profiles.
    EXPECT_FALSE(QXEncoderDesc::findEncoder(L"flac"));
    const auto groups = QXEncoderDesc::groupEncoders(QXEncoderDesc::listEncoders());
    // The groups are the multi-encoder, the encoders and the tools in brackets. The check must
    // stop the test if it fails, because the next lines index the groups.
    ASSERT_EQ(groups.size(), 3u);
    EXPECT_TRUE(groups[0][0]->isMultiEncoder());
    EXPECT_EQ(groups[1][0]->name, L"AIFF");
    EXPECT_EQ(groups[2][0]->name, L"[Arrange Audio]");
    QXEncoderDesc::setHiddenEncoderNames({L"FLAC", L"Wave"});
    // The two hidden names are missing in the plain list, but findEncoder still returns a hidden
    // encoder, so profiles that use it keep working.
    EXPECT_EQ(QXEncoderDesc::listEncoders().size() + 2, QXEncoderDesc::listEncoders_includeHidden().size());
    EXPECT_TRUE(QXEncoderDesc::findEncoder(L"FLAC"));
}

TEST_F(Profiles, KeepWhatAnotherWindowHasChanged)
{
    // Only a batch profile has settings of this format yet.
    ASSERT_TRUE(ZKTProfile::withDefaults(L"mp3 (Lame)", L"Phone").saveProfile());
    const auto read = [] { return ZKTProfile::fetchFromRegistry(L"mp3 (Lame)", {}); };
    const ZKTFileNaming naming = read().output.fileNaming;
    // Two copies with the same state stand for two open windows.
    ZKTProfile first = read(), second = read();
    second.output.encoderArgsV2.strArgs = L"-V 4";
    second.output.dspEffects = {{L"Delete Source File", {}}};
    ASSERT_TRUE(second.saveProfile());
    // Saving writes what differs from the loaded state. If it wrote everything, the old arguments
    // would replace "-V 4".
    ASSERT_TRUE(first.saveProfile());   // nothing was changed in it
    EXPECT_EQ(read().output.encoderArgsV2.strArgs, L"-V 4");
    EXPECT_TRUE(read().output.fileNaming == naming);
    second.output.dspEffects.clear();
    ASSERT_TRUE(second.saveProfile());
    first.output.encoderArgsV2.strArgs = L"-V 2";
    // Both windows have now changed the arguments, and the later save wins. The effects stay as
    // the second window left them.
    ASSERT_TRUE(first.saveProfile());
    EXPECT_EQ(read().output.encoderArgsV2.strArgs, L"-V 2");
    EXPECT_TRUE(read().output.dspEffects.empty());

    ZKTConfig config;
    // A new profile must be stored even if all its values are defaults and there is no change to
    // write.
    ASSERT_TRUE(config.newUserProfile(L"Defaults", L"FLAC")->saveProfile());
    EXPECT_EQ(ZKTConfig().userProfiles().size(), 1u);
}
