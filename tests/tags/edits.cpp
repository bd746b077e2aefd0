/*
 * Edits the tags of real audio files in each format and checks that the rest of the file survives,
 * that little data is moved and that a failed edit leaves the old bytes. The sample files come
 * from TagFiles, and a separate witness program reads and writes their tags for comparison. To
 * simulate a full disk, edits run in child processes with a limit on the file size.
 */
#include "support/network_folder.h"
#include "tag_files.h"
#include "tags/pending_edit.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <random>

#include <sys/resource.h>
#include <sys/wait.h>

static NTag OneField(const wchar_t *name, const XStr &value)
{
    NTag tag;
    tag.Add(name, value);
    return tag;
}

// Stops at the first missing number, so a gap in the numbering would hide the pictures behind it.
static XStrList PictureTypes(const NTag &tag)
{
    XStrList types;
    XStr type;
    for (int number = 1; tag.FindAlbumArt(number, &type); number++)
        types.Add(type);
    return types;
}

TEST(TagEdits, ChangeOnlyTheirFields)
{
    const TagFiles files;
    for (const TagFormat &format : AllTagFormats()) {
        const std::string file = "edited-" + format.File;
        const XStr path = files.Path(file);
        files.Run("cp " + format.File + " " + file);
        files.Witness("write " + file + " " + format.WitnessKind);
        const std::string audio = files.AudioHash(file);
        const auto others = [&] {   // all fields except the edited one
            // The edited field is filtered out under both names, Mood and the ID3v2 frame TMOO, so
            // that the remaining output must stay equal.
            return files.Witness("read " + file + " " + format.WitnessKind + " | grep -aiv 'mood =\\|^TMOO'");
        };
        const std::string before = others();
        // These texts enlarge and shrink the tag.
        for (const int length : {100000, 10, 0}) {
            // The letter takes two bytes in UTF-8, so the longest text needs about 200 KB. Length
            // 0 stands for removing the field, after which GetValue must return an empty text.
            const XStr mood(std::wstring(length, L'ж'));
            EXPECT_TRUE(length ? format.Merge(path, OneField(L"Mood", mood))
                               : format.RemoveFields(path, {L"mood"}));
            NTag tag;
            EXPECT_TRUE(format.Read(path, tag));
            EXPECT_EQ(tag.GetValue(L"Mood"), mood) << format.Name;
            EXPECT_EQ(others(), before) << format.Name << " " << length;
        }

        EXPECT_TRUE(format.RemoveFields(path, {L"_albumart_2_Back Album Cover"})) << format.Name;
        NTag tag;
        EXPECT_TRUE(format.Read(path, tag)) << format.Name;
        EXPECT_EQ(PictureTypes(tag), XStrList{L"Front Album Cover"}) << format.Name;
        EXPECT_TRUE(format.Remove(path)) << format.Name;
        EXPECT_TRUE(format.Read(path, tag)) << format.Name;
        EXPECT_TRUE(tag.Tags.empty()) << format.Name;
        EXPECT_EQ(files.AudioHash(file), audio) << format.Name;
    }
}

// Returns the number of bytes that this process has read and written.
static int64_t BytesMoved()
{
    // The first two entries are rchar and wchar, the bytes passed to read and write calls, whether
    // or not a disk was involved.
    std::ifstream counters("/proc/self/io");
    std::string name;
    int64_t read = 0, written = 0;
    counters >> name >> read >> name >> written;
    return read + written;
}

TEST(TagEdits, RewriteLittleOfALargeFile)
{
    const TagFiles files;
    for (const TagFormat &format : AllTagFormats()) {
        if (format.File == "song.ogg")   // its encoder writes no padding after the comments
            continue;
        const XStr path = files.Path("large");
        files.Run("cp " + format.File + " large");
        // This first edit may rewrite the file. Only the second one is measured, as it finds a tag
        // that is already there.
        EXPECT_TRUE(format.Merge(path, OneField(L"Title", L"A song")));
        // The added gigabyte is a hole that takes no disk space. An APE tag is excluded because it
        // is found at the end of the file, which this would move away from it.
        if (format.WitnessKind != "ape")
            files.Run("truncate -s 1G large");
        const int64_t before = BytesMoved();
        NTag tag;
        EXPECT_TRUE(format.Merge(path, OneField(L"Title", L"Another song")));
        EXPECT_TRUE(format.Read(path, tag));
        EXPECT_LT(BytesMoved() - before, format.Open ? 64 << 10 : 1 << 20) << format.Name;
        EXPECT_EQ(tag.GetValue(L"Title"), L"Another song");
    }
}

TEST(TagEdits, ReplaceFilesThatCannotBeWrittenInPlace)
{
    const TagFiles files;
    const NetworkFolder network;
    if (!network.IsMounted())
        GTEST_SKIP() << "It can't be mounted.";
    for (const TagFormat &format : AllTagFormats()) {
        const XStr path = network / format.Name.c_str();
        files.Run("cat " + format.File + " > '" + PathToOS(path) + "'");
        // The first edit enlarges the file, the second replaces a field of the same size, and the
        // third shrinks it.
        for (const int length : {100000, 100000, 10}) {
            const XStr mood(std::wstring(length, L'ж'));
            EXPECT_TRUE(format.Merge(path, OneField(L"Mood", mood))) << format.Name;
            NTag tag;
            EXPECT_TRUE(format.Read(path, tag));
            EXPECT_EQ(tag.GetValue(L"Mood"), mood) << format.Name;
        }
    }
}

// Runs an edit in a child process that can't write beyond a file size.
static bool SucceedsWithLimit(rlim_t size, const std::function<bool()> &edit)
{
    const pid_t child = fork();
    if (child == 0) {
        // Writing beyond the limit would kill the child by default. With the signal ignored, the
        // write fails with an error, as it does on a full disk.
        std::signal(SIGXFSZ, SIG_IGN);
        const rlimit limit{size, size};
        setrlimit(RLIMIT_FSIZE, &limit);
        // _exit skips the exit handlers and buffers inherited from the test process. The result
        // true becomes status 1, so here 1 means success.
        _exit(edit());
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFEXITED(status));
    return WEXITSTATUS(status);
}

TEST(TagEdits, KeepTheOldFileWhenTheDiskIsFull)
{
    const TagFiles files;
    files.Run("mkdir folder");
    // The song has a folder of its own, so that the listing at the end shows temporary files left
    // behind.
    const XStr path = files.Path("folder/song");
    for (const TagFormat &format : AllTagFormats()) {
        files.Run("cp " + format.File + " tagged");
        EXPECT_TRUE(format.Merge(files.Path("tagged"), OneField(L"Title", L"Song")));
        if (format.File == "song.mp3") {
            EXPECT_TRUE(TagID3v1(files.Path("tagged"), true).Merge(OneField(L"Title", L"Song")));
        }
        const XMem old = files.Read("tagged");
        // The three edits keep the size of the text, enlarge the tag and remove it, as each may be
        // written in a different way.
        const std::function<bool()> edits[] = {
            [&] { return format.Merge(path, OneField(L"Title", L"Sing")); },
            [&] { return format.Merge(path, OneField(L"Mood", std::wstring(50000, L'ж'))); },
            [&] { return format.Remove(path); },
        };
        for (const auto &edit : edits) {
            files.Write("folder/song", old);
            // An edit without a limit gives the bytes that any successful run below must
            // reproduce.
            EXPECT_TRUE(edit()) << format.Name;
            const XMem edited = files.Read("folder/song");
            const size_t most = std::max(old.size(), edited.size()) + 5000;
            int failures = 0;
            // The first limits are 0, 39, 78 and so on up to 234, to stop within the first small
            // writes. After that, steps of 17011 reach beyond the larger of the two files.
            for (size_t limit = 0; limit < most; limit += limit < 200 ? 39 : 17011) {
                files.Write("folder/song", old);
                const bool succeeded = SucceedsWithLimit(limit, edit);
                failures += !succeeded;
                EXPECT_TRUE(files.Read("folder/song") == (succeeded ? edited : old))
                    << format.Name << " " << limit;
            }
            // If no limit caused a failure, the comparisons above would prove nothing.
            EXPECT_GT(failures, 0) << format.Name;
        }
    }
    EXPECT_EQ(files.Run("ls -A folder"), "song\n");
}

TEST(TagEdits, ChangeSeveralTagsOrNone)
{
    const TagFiles files(0.5);
    const XStr path = files.Path("song.mp3");
    // All three tags go through one PendingEdit, and Commit gets true only if each merge
    // succeeded. A failure in the last one must therefore undo the first two as well.
    const auto merge = [&path](const XStr &title) {
        XFile file;
        if (!file.OpenUpdateMedia(path))
            return false;
        PendingEdit edit(file);
        const NTag tag = OneField(L"Title", title);
        return Try([&] {
            edit.Commit(TagAPEv2(edit).Merge(tag) && TagID3v2(edit).Merge(tag) && TagID3v1(edit).Merge(tag));
        });
    };
    EXPECT_TRUE(merge(XStr(std::wstring(300, L'x'))));
    const XMem old = files.Read("song.mp3");
    for (const size_t length : {10, 1000}) {
        const std::function<bool()> edit = [&] { return merge(XStr(std::wstring(length, L'y'))); };
        EXPECT_TRUE(edit());
        const XMem edited = files.Read("song.mp3");
        // The limits lie around the old size, where writing can fail after some of the tags are
        // already done.
        for (size_t limit = old.size() - 2000; limit < old.size() + 3000; limit += 97) {
            files.Write("song.mp3", old);
            const bool succeeded = SucceedsWithLimit(limit, edit);
            EXPECT_TRUE(files.Read("song.mp3") == (succeeded ? edited : old)) << limit - old.size();
        }
        // The next length must start from the same file, as a successful run has changed it.
        files.Write("song.mp3", old);
    }
}

// The same random replacements are made in a vector and in the pending edit, which must agree
// after each step and again in the file after Commit. The fixed seed makes a failure repeatable.
TEST(TagEdits, PendingReplacementsMatchAnEditInMemory)
{
    const TagFiles files(0.1);
    std::mt19937 random(1);
    for (int round = 0; round < 200; round++) {
        // Every tenth round uses 100000 bytes. The others use 60, so that the five replacements
        // often touch or overlap.
        XMem expected(round % 10 ? 60 : 100000);
        std::ranges::generate(expected, std::ref(random));
        files.Write("bytes", expected);
        XFile file;
        ASSERT_TRUE(file.OpenUpdateMedia(files.Path("bytes")));
        PendingEdit edit(file);
        for (int step = 0; step < 5; step++) {
            // The + 1 allows an offset at the very end, where the length becomes 0 and the
            // replacement appends.
            const size_t offset = random() % (expected.size() + 1);
            const size_t length = std::min<size_t>(random() % 8, expected.size() - offset);
            // About half of the replacements keep the length; the others insert 0 to 7 bytes, so
            // that the data behind them may move.
            const XMem bytes(random() % 2 ? length : random() % 8, static_cast<uint8_t>(step));
            ASSERT_TRUE(edit.Replace(offset, length, bytes));
            const auto at = expected.begin() + offset;
            // erase returns the position after the removed bytes, which is where the new ones
            // belong.
            expected.insert(expected.erase(at, at + length), bytes.begin(), bytes.end());
            XMem seen(edit.GetSize());
            ASSERT_TRUE(edit.ReadAt(0, seen.data(), seen.size()) && seen == expected) << round;
        }
        edit.Commit();
        ASSERT_TRUE(files.Read("bytes") == expected) << round;
    }
}
