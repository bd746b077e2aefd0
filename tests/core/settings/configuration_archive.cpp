/*
 * Exports the settings folder to an archive, imports it again and checks which files and values
 * come back. Each test works in its own scratch folder, which the environment variable makes the
 * application data folder. The import checks the archive when the ConfigurationImport is made and
 * replaces the folder in Install. A refused or failed import must leave the old files and values
 * as they were and no temporary files beside them.
 */
#include "core/settings/configuration_archive.h"

#include "core/application.h"
#include "core/settings/settings.h"
#include "support/environment.h"
#include "support/folder_view.h"
#include "support/print_text.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

namespace
{

// The members are initialised in the order of their declaration and before the constructor's body,
// so the folder exists for the override and the override is set before SetAppFolder is called.
class ConfigurationArchive : public testing::Test
{
protected:
    ConfigurationArchive()
    {
        SetAppFolder(L"Vellumsong", true);
        XRegistry::SetFileLocation(GetAppFolderPath(L"XRegistry"), true);
        XRegistry::SetDefaultRoot(L"HKCU", L"Test");
        EXPECT_TRUE(XRegistry::SetString(L"old", L"Value"));
    }
    // Install returns a failure only if something went wrong, so an empty text means success.
    XStr Import(const XStr &path)
    {
        return ConfigurationImport(path).Install().value_or(ConfigurationFailure{}).Message;
    }

    const ScratchFolder files;
    const EnvironmentChange data{"_APPDATA_OVERRIDE", (files / "data").c_str()};
    // The name holds characters that a shell would interpret, and a colon, which tar can take for
    // the end of a host name.
    const XStr archive = PathFromOS(files / "a \"b\" $c: \\n.vlmMacExport");
};

}   // namespace

TEST_F(ConfigurationArchive, RestoresAllButLocalFilesAndPassword)
{
    XRegistry::SetString(L"secret", L"CD-CDDBProxyPass");
    // The file name starts with a dash and contains a backslash, which commands could take for an
    // option or an escape.
    files.Run("cd data/Vellumsong && mkdir Updates lists && touch Updates/x CDRipperCache.bin && echo Pop > "
              "'lists/-é \\n.txt'");
    ASSERT_FALSE(ExportConfiguration(archive));
    EXPECT_EQ(files.Run("grep -c secret *.vlmMacExport; true"), "0\n");

    // Both changes are made after the export, so the import must undo them: the value becomes
    // "old" again and the file "later" disappears.
    XRegistry::SetString(L"new", L"Value");
    files.Run("touch data/Vellumsong/later");
    FolderView view(files / "data");
    EXPECT_EQ(Import(archive), L"");
    // The parent folder is watched, so a temporary folder left beside the settings would be seen.
    EXPECT_THAT(view.Names(), testing::ElementsAre("Vellumsong"));
    EXPECT_EQ(XRegistry::GetString(L"Value"), L"old");
    EXPECT_EQ(files.Run("cd data && find . -type f | sort"),
              "./Vellumsong/CDRipperCache.bin\n./Vellumsong/XRegistry\n./Vellumsong/lists/-é \\n.txt\n");

    // The next start would obey the lists of unfinished rips and conversions, which could be a stranger's.
    files.Run("mkdir -p in/Vellumsong/UnfinishedRips data/Vellumsong/UnfinishedRips; touch "
              "in/Vellumsong/UnfinishedRips/theirs data/Vellumsong/UnfinishedRips/own; cp "
              "data/Vellumsong/XRegistry in/Vellumsong; touch in/Vellumsong/UnreadLogSources.jsonl; "
              "echo theirs > in/Vellumsong/UnreadLog.json; echo own > data/Vellumsong/UnreadLog.json; "
              "tar cf x.tar -C in Vellumsong");
    // The import succeeds but must skip these files of the archive, while the user's own ones
    // stay.
    EXPECT_EQ(Import(PathFromOS(files / "x.tar")), L"");
    EXPECT_EQ(files.Run("cd data/Vellumsong; ls UnfinishedRips; ls Unread*; cat Unread*"),
              "own\nUnreadLog.json\nown\n");
}

TEST_F(ConfigurationArchive, MovesPathsToTheHomeOfTheImportingUser)
{
    // Covers the home itself, a path inside it, a longer name that merely begins like it, the same
    // text in the middle of a path, and paths within quoted command lines.
    const XStrList paths = {L"/home/anna", L"/home/anna/Music", L"/home/annabel", L"/mnt/home/anna",
                            L"-enc1=\"-tofolder={mqt}/home/anna/A{mqt}\" -enc2=\"-log=\\\"/home/anna\\\"\""};
    const std::string location = "-path=\"/home/anna/Music\" -volume=\"1\" -folder=\"anna/Music\"";
    XRegistryTransaction transaction;
    transaction.SetStringList(paths, L"Paths");
    transaction.SetBinary(L"FolderData", location.data(), location.size());
    ASSERT_TRUE(transaction.Commit());
    files.Run(
        "cd data/Vellumsong && mkdir BatchProfiles && echo '{\"/home/anna/Music\": 1}' >BatchProfiles/x.txt");
    const auto storedPaths = [] {
        XStrList stored;
        XRegistry::GetStringList(stored, L"Paths");
        return stored.Join(L"\n");
    };

    const EnvironmentChange anna("HOME", "/home/anna");
    ASSERT_FALSE(ExportConfiguration(archive));
    // With the same home nothing may change, not even the binary value.
    EXPECT_EQ(Import(archive), L"");
    EXPECT_EQ(storedPaths(), paths.Join(L"\n"));
    EXPECT_TRUE(XRegistry::ValueExists(L"FolderData"));

    // From here on the home differs from the one at export, so the stored paths are rewritten.
    const EnvironmentChange bob("HOME", "/home/bob");
    EXPECT_EQ(Import(archive), L"");
    // Only whole path components at the start of a path match, so "/home/annabel" and
    // "/mnt/home/anna" stay.
    EXPECT_EQ(storedPaths(), L"/home/bob\n/home/bob/Music\n/home/annabel\n/mnt/home/anna\n"
                             L"-enc1=\"-tofolder={mqt}/home/bob/A{mqt}\" -enc2=\"-log=\\\"/home/bob\\\"\"");
    EXPECT_FALSE(XRegistry::ValueExists(L"FolderData")) << "it would lead to the old home";
    // Paths in text files of the settings folder are moved as well.
    EXPECT_EQ(files.Run("grep -o /home/bob/Music data/Vellumsong/BatchProfiles/x.txt"), "/home/bob/Music\n");
}

TEST_F(ConfigurationArchive, RefusesFilesOutsideTheSupportFolder)
{
    // Each command makes an archive with one thing that must be refused: a different top folder, a
    // path with "..", an absolute path, a symbolic link, a hard link, a pipe or unreadable
    // settings. The option P stops tar from altering such paths.
    for (const std::string prepare : {
             "mv Vellumsong Qxripper && tar cf ../x.tar Qxripper",
             "tar cPf ../x.tar Vellumsong Vellumsong/../Vellumsong/a",
             "tar cPf ../x.tar Vellumsong \"$PWD/Vellumsong/a\"",
             "ln -s /etc/passwd Vellumsong/b && tar cf ../x.tar Vellumsong",
             "ln Vellumsong/a Vellumsong/b && tar cf ../x.tar Vellumsong",
             "mkfifo Vellumsong/b && tar cf ../x.tar Vellumsong",
             "echo '{' > Vellumsong/XRegistry && tar cf ../x.tar Vellumsong",
         }) {
        // The folder is built anew each time, so that no earlier fault causes the refusal.
        files.Run("rm -rf in && mkdir -p in/Vellumsong && cd in && touch Vellumsong/a && " + prepare);
        EXPECT_EQ(Import(PathFromOS(files / "x.tar")), L"Archive did not contain valid configuration data.")
            << prepare;
    }
    // tar skips a volume label, but not the link after it.
    files.Run("cd in && ln -sf /etc/passwd Vellumsong/b && python3 -c '\n"
              "import tarfile\n"
              "archive = tarfile.open(\"../x.tar\", \"w\", format=tarfile.GNU_FORMAT)\n"
              "label = tarfile.TarInfo(\"x\" * 200000)\n"
              "label.type = b\"V\"\n"
              "archive.addfile(label)\n"
              "archive.add(\"Vellumsong\")\n"
              "archive.close()'");
    EXPECT_EQ(Import(PathFromOS(files / "x.tar")), L"Could not extract configuration archive.");
    // A thousand lines of "y" are no archive at all.
    files.Run("yes | head -c 2000 > x.tar");
    EXPECT_EQ(Import(PathFromOS(files / "x.tar")), L"Could not extract configuration archive.");
    // After all these attempts, the old value and the only folder must still be there.
    EXPECT_EQ(XRegistry::GetString(L"Value"), L"old");
    EXPECT_EQ(files.Run("ls data"), "Vellumsong\n");
}

TEST_F(ConfigurationArchive, RefusesAbsurdSizesBeforeExtracting)
{
    // The file consists of one hole, so the archive is tiny although it would unpack to 2 GiB. The
    // check has to go by the sizes it declares.
    files.Run("mkdir Vellumsong && truncate -s 2G Vellumsong/a && tar -cSzf x.tar Vellumsong");
    const ConfigurationImport import(PathFromOS(files / "x.tar"));
    // The failure is known without calling Install, hence before anything is written to the data
    // folder.
    ASSERT_TRUE(import.Failure());
    EXPECT_EQ(import.Failure()->Reason, L"It contains more than 1 GB or 100,000 files.");
    EXPECT_EQ(files.Run("ls data"), "Vellumsong\n");
}

TEST_F(ConfigurationArchive, KeepsTheOldFilesOnAFullDisk)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a small disk.";
    // The zeros compress well, but once unpacked they exceed the small disk.
    files.Run("head -c 500000 /dev/zero > data/Vellumsong/large");
    ASSERT_FALSE(ExportConfiguration(archive));
    ASSERT_TRUE(WriteBytes(disk / "older", {1}));
    // A returned failure converts to true. The file that already has this name must survive the
    // failed export.
    EXPECT_TRUE(ExportConfiguration(disk / "older"));
    EXPECT_EQ(ReadBytes(disk / "older"), XMem{1});

    const EnvironmentChange small("_APPDATA_OVERRIDE", disk.Path().c_str());
    // Called again so that the settings folder is now on the small disk.
    SetAppFolder(L"Vellumsong", true);
    ASSERT_TRUE(WriteBytes(disk / "Vellumsong/genres.txt", {2}));
    EXPECT_EQ(Import(archive), L"Could not extract configuration archive.");
    // Neither the new files nor a part of them may remain, only what was there before.
    EXPECT_EQ(files.Run("cd " + disk.Path() + " && find . -type f | sort"),
              "./Vellumsong/genres.txt\n./older\n");
}
