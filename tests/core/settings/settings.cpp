/*
 * Exercises the settings store, which keeps hives, keys and values as JSON in one file. The
 * fixture points the process-wide XRegistry at a file in a scratch folder, and Stored and Store
 * reach that file's raw bytes without going through the store. The middle tests cover what
 * transactions and snapshots show to their own thread and to others, then damaged files, a blocked
 * lock and failed writes. The last two start child processes that run Writes and count under their
 * process IDs, so the parent can follow their progress through the same store.
 */
#include "core/settings/settings.h"
#include "core/files/files.h"
#include "core/process/child_process.h"
#include "core/settings/global_options.h"
#include "core/threads/threads.h"

#include "support/child_command.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

#include <csignal>

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

class Settings : public testing::Test
{
protected:
    Settings()
    {
        // The folder member is already constructed when this body runs, although it is declared
        // last. The location is static state, so it has to be set again for each test.
        XRegistry::SetFileLocation(PathFromOS(folder / "XRegistry"), true);
        // Calls that pass nullptr or leave out the hive and key use this root.
        XRegistry::SetDefaultRoot(SettingsHive, BuildSettingsKeyPath());
    }

    std::string Stored() const
    {
        const XMem bytes = folder.Read("XRegistry");
        return {bytes.begin(), bytes.end()};
    }
    void Store(const std::string &text) const { folder.Write("XRegistry", XMem(text.begin(), text.end())); }

    ScratchFolder folder;
};

TEST_F(Settings, ReadBackAsWritten)
{
    bool missing = false;
    // A missing value reads as 0, so only the flag tells it from a stored 0.
    EXPECT_EQ(XRegistry::GetDWORD(L"Number", nullptr, nullptr, &missing), 0);
    EXPECT_TRUE(missing);

    // The quote, backslash and line break need escaping in JSON; the lone surrogate and the
    // character above U+FFFF test the encoding.
    const XStr text = L"\"\\\n\xDCFF \x1F3B5 é";
    EXPECT_TRUE(XRegistry::SetDWORD(4294967295u, L"Number"));
    EXPECT_TRUE(XRegistry::SetString(text, L"Text"));
    // Hive, key and value names ignore case, and surplus backslashes in a path are dropped. This
    // value lies in another key, so it must not replace Text.
    EXPECT_TRUE(XRegistry::SetString(L"second", L"TEXT", L"hkcu", L"\\Other\\\\Key\\\\"));
    EXPECT_TRUE(XRegistry::SetStringList({L"a", L"", L"b"}, L"List"));
    // The result is signed, so 4294967295 comes back as -1. The flag must also be reset to false,
    // as it is still true from the first read.
    EXPECT_EQ(XRegistry::GetDWORD(L"number", nullptr, nullptr, &missing), -1);
    EXPECT_FALSE(missing);
    EXPECT_EQ(XRegistry::GetString(L"Text"), text);
    EXPECT_EQ(XRegistry::GetString(L"text", L"HKCU", L"other\\\\key"), L"second");
    XStrList list;
    EXPECT_TRUE(XRegistry::GetStringList(list, L"List"));
    EXPECT_EQ(list, XStrList({L"a", L"", L"b"}));
    EXPECT_FALSE(XRegistry::GetStringList(list, L"Text"));
    EXPECT_TRUE(XRegistry::EnumerateValues(nullptr, nullptr, list));
    // Values are listed in the order of creation, with their first spelling.
    EXPECT_EQ(list, XStrList({L"Number", L"Text", L"List"}));
    EXPECT_TRUE(XRegistry::EnumerateSubkeys(SettingsHive, L"", list));
    EXPECT_EQ(list, XStrList({L"Software", L"Other"}));

    EXPECT_TRUE(XRegistry::DeleteValue(L"TEXT"));
    EXPECT_FALSE(XRegistry::ValueExists(L"Text"));
    // Number lies several levels below Software, so deleting a key must delete everything under
    // it.
    EXPECT_TRUE(XRegistry::DeleteKey(nullptr, L"", L"software"));
    EXPECT_FALSE(XRegistry::ValueExists(L"Number"));
}

TEST_F(Settings, AreAnIndentedFileThatOnlyTheUserReads)
{
    EXPECT_TRUE(InstallFirstRunDefaults());
    const std::string defaults = R"text({
    "HKCU":{
        "Software":{
            "Merrowfield":{
                "Vellumsong":{
                    "InstalledDefault":1,
                    "CDRipper":{
                        "Profiles":{
                            "(default)":{
                                "AlbumArtFolderJPG":1
                            }
                        }
                    },
                    "Tagging":{
                        "Mp3TagDefault":3,
                        "Mp3ID3v2UnicodeEncode":1
                    }
                }
            }
        }
    }
})text";
    EXPECT_EQ(Stored(), defaults);
    const XStr tagging = BuildSettingsKeyPath(L"\\Tagging");
    // The default is 3. The second installation must leave this 1 alone and still report success.
    EXPECT_TRUE(XRegistry::SetDWORD(1, L"Mp3TagDefault", nullptr, tagging.c_str()));
    EXPECT_TRUE(InstallFirstRunDefaults());
    EXPECT_EQ(XRegistry::GetDWORD(L"Mp3TagDefault", nullptr, tagging.c_str()), 1);
    for (const char *name : {"XRegistry", "XRegistry.lock"}) {
        struct stat status;
        ASSERT_EQ(stat((folder / name).c_str(), &status), 0);
        // The mask keeps the permission bits; 0600 lets the owner read and write and gives others
        // nothing.
        EXPECT_EQ(status.st_mode & 0777, 0600u) << name;
    }
}

TEST_F(Settings, TransactionIsVisibleOnlyToItsThreadUntilCommitted)
{
    XRegistry::SetString(L"old", L"Name");
    // Reads in a new thread, which has no part in the transaction of the calling thread. Joining
    // before the return makes the captured value complete.
    const auto asOthersSeeIt = [] {
        XStr value;
        std::thread([&] { value = XRegistry::GetString(L"Name"); }).join();
        return value;
    };
    {
        // Ends without Commit, so its change is discarded at the closing brace.
        XRegistryTransaction dropped;
        XRegistry::SetString(L"new", L"Name");
        EXPECT_EQ(XRegistry::GetString(L"Name"), L"new");
        EXPECT_EQ(asOthersSeeIt(), L"old");
    }
    EXPECT_EQ(XRegistry::GetString(L"Name"), L"old");
    {
        XRegistryTransaction outer;
        XRegistryTransactionWeak joined;
        XRegistry::SetString(L"new", L"Name");
        // The joined transaction reports success but publishes nothing; the change stays private
        // until the outer one commits.
        EXPECT_TRUE(joined.Commit());
        EXPECT_EQ(asOthersSeeIt(), L"old");
        const uint8_t bytes[] = {0, 255, 7};
        outer.SetBinary(L"Bytes", bytes, sizeof bytes);
        // The copy sees uncommitted changes: Bytes was set just before in the same transaction and
        // is read from the copy at the end.
        outer.CopyKey(nullptr, BuildSettingsKeyPath(), L"Copy\\Of");
        outer.CopyKey(nullptr, L"Missing", L"Copy\\Of");   // changes nothing
        EXPECT_TRUE(outer.Commit());
        EXPECT_EQ(asOthersSeeIt(), L"new");
    }
    XMem bytes;
    EXPECT_TRUE(XRegistry::GetBinary(L"Bytes", bytes, nullptr, L"Copy\\Of"));
    EXPECT_EQ(bytes, XMem({0, 255, 7}));
}

TEST_F(Settings, SnapshotIsUpdatedOnlyByItsOwnThread)
{
    EXPECT_TRUE(XRegistry::SetDWORD(1, L"Number"));
    {
        const XRegistrySnapshot snapshot;
        KL::thread other;
        other.start([] { EXPECT_TRUE(XRegistry::SetDWORD(2, L"Number")); });
        other.join();
        EXPECT_EQ(XRegistry::GetDWORD(L"Number"), 1);
        // This write must not bring back the old state of the snapshot: Number has to be 2
        // afterwards, not 1.
        EXPECT_TRUE(XRegistry::SetDWORD(3, L"Other"));
        EXPECT_EQ(XRegistry::GetDWORD(L"Other"), 3);
    }
    EXPECT_EQ(XRegistry::GetDWORD(L"Number"), 2);
}

TEST_F(Settings, KeepACopyOfADamagedFile)
{
    // The outer closing brace is missing, so the file can't be parsed and Precious reads as
    // missing. The next write starts a new file, after the old bytes have been kept under another
    // name.
    Store("{\"HKCU\":{\"Precious\":1}");
    EXPECT_EQ(XRegistry::GetDWORD(L"Precious", nullptr, L""), 0);
    EXPECT_TRUE(XRegistry::SetDWORD(2, L"New", nullptr, L""));
    EXPECT_EQ(XRegistry::GetDWORD(L"New", nullptr, L""), 2);
    const XMem aside = folder.Read("XRegistry.damaged");
    EXPECT_EQ(std::string(aside.begin(), aside.end()), "{\"HKCU\":{\"Precious\":1}");
    EXPECT_TRUE(DescribeSettingsProblem().Contains(L"XRegistry.damaged"));
}

TEST_F(Settings, MayStartWithAByteOrderMark)
{
    Store("\xEF\xBB\xBF{\"HKCU\":{\"Number\":7}}");
    EXPECT_EQ(XRegistry::GetDWORD(L"Number", nullptr, L""), 7);
}

TEST_F(Settings, AreReadOnlyWithoutALock)
{
    Store("{\"HKCU\":{\"Number\":7.9}}");
    // A folder in the place of the lock file keeps it from being opened as a file. Reading still
    // works, with 7.9 cut to 7, but writing has to fail.
    std::filesystem::create_directory(folder / "XRegistry.lock");
    EXPECT_EQ(XRegistry::GetDWORD(L"Number", nullptr, L""), 7);
    EXPECT_FALSE(XRegistry::SetDWORD(1, L"Number", nullptr, L""));
    EXPECT_EQ(XRegistry::GetDWORD(L"Number", nullptr, L""), 7);
}

TEST_F(Settings, SurviveAFullDisk)
{
    ASSERT_TRUE(XRegistry::SetString(XStr(std::wstring(5000, L'x')), L"Long"));
    const std::string before = Stored();
    // Exceeding the file size limit raises SIGXFSZ, which ends the process by default. When it is
    // ignored, the write fails with an error instead.
    signal(SIGXFSZ, SIG_IGN);
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // The stored text alone has 5000 characters, so a rewritten file can't fit in 1000 bytes.
    const rlimit full = {1000, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    XRegistryTransaction transaction;
    transaction.SetDWORD(1, L"Number");
    const bool committed = transaction.Commit();
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_FALSE(committed);
    EXPECT_EQ(Stored(), before);
    EXPECT_TRUE(transaction.Commit());   // the transaction has kept its changes
    EXPECT_EQ(XRegistry::GetDWORD(L"Number"), 1);
}

constexpr int32_t Rounds = 250;

// Returns 0 until the counter is first written. Counts is passed as the hive, with an empty key
// path.
int32_t GetCount(const XStr &name)
{
    return XRegistry::GetDWORD(name, L"Counts", L"");
}

// Each transaction changes two values: a counter of this process and one that all processes share.
CHILD_PROCESS(Writes)
{
    // The parent knows the same number as m_Process and looks the counter up by it.
    const XStr own = XStr::FromInt64(getpid());
    for (int32_t i = 1; i <= Rounds; ++i) {
        ASSERT_TRUE(XRegistry::SetDWORD(i, own, L"Counts", L""));
        // Has to read and write as one step across processes; otherwise two children could read
        // the same number and one count would be lost.
        ASSERT_TRUE(XRegistry::Increment(L"All", L"Counts", L""));
    }
}

TEST_F(Settings, KeepTheChangesOfAllProcesses)
{
    const ScratchFolder memory("/dev/shm");   // syncing a disk that often would take minutes
    XRegistry::SetFileLocation(PathFromOS(memory / "XRegistry"), true);
    std::vector<XWorkerProcess> writers(8);
    std::vector<XStr> names;
    for (XWorkerProcess &writer : writers) {
        ASSERT_TRUE(writer.Start(ChildProcessCommand(L"Writes"), 0));
        names.push_back(XStr::FromInt64(writer.m_Process));
    }
    std::vector<int32_t> counts(writers.size());
    // Counts the ended writers anew in each pass, so the loop stops after a pass that found all of
    // them ended.
    for (size_t ended = 0; ended < writers.size();) {
        ended = 0;
        for (size_t i = 0; i < writers.size(); ++i) {
            // Must be asked before the count is read. In the other order, a writer could finish in
            // between, and its older count would be wrongly compared with Rounds.
            const bool complete = writers[i].HasExited();
            const int32_t now = GetCount(names[i]);
            EXPECT_GE(now, complete ? Rounds : counts[i]);
            counts[i] = now;
            ended += complete;
        }
        usleep(1000);
    }
    EXPECT_EQ(GetCount(L"All"), Rounds * static_cast<int32_t>(writers.size()));
}

TEST_F(Settings, StayReadableWhenAWriterIsKilled)
{
    for (useconds_t i = 0; i < 20; ++i) {
        XWorkerProcess writer;
        ASSERT_TRUE(writer.Start(ChildProcessCommand(L"Writes"), 0));
        const XStr name = XStr::FromInt64(writer.m_Process);
        // Makes sure that the writer is at work before it is killed; the second condition prevents
        // an endless wait if it ends early.
        while (GetCount(name) < 3 && !writer.HasExited())
            usleep(100);
        // Moves the kill through the write cycle, from 0 to 9.5 milliseconds in steps of 0.5.
        usleep(i * 500);
        const int32_t before = GetCount(name);
        kill(writer.m_Process, SIGKILL);
        writer.Wait(WaitForever);
        // What was readable before the kill must still be there; the writer may have added more in
        // the meantime.
        EXPECT_GE(GetCount(name), std::max(before, 3));
        // Would fail or hang if the killed process left the store locked.
        EXPECT_TRUE(XRegistry::SetDWORD(1, L"StillWritable"));
        EXPECT_FALSE(FileExists(XRegistry::GetStoreFilePath() + L".damaged"));
    }
}

}   // namespace
