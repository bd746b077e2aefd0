/*
 * Checks files on disk and in memory: locking, moving data within a file, sizes, reading lines and
 * reporting errors. Most tests do the same operation on a plain byte vector or state the exact
 * result, and then compare the whole contents. The tests for failures provoke a real error of the
 * system, such as a size limit or a sealed file, and require that the data is as it was before.
 */
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/memory_file.h"
#include "support/child.h"
#include "support/print_text.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

#include <random>
#include <thread>

#include <fcntl.h>
#include <sys/mman.h>

using Access = XFile::Access;
using Disposition = XFile::Disposition;
using Locking = XFile::Locking;
using Where = XFile::Where;

namespace
{

XMem RandomBytes(size_t size)
{
    // The generator has its default seed and is kept between calls, so the bytes differ from call
    // to call but not from one test run to the next.
    static std::mt19937 generator;
    XMem bytes(size);
    std::ranges::generate(bytes, [] { return static_cast<uint8_t>(generator()); });
    return bytes;
}

}   // namespace

TEST(File, IsTruncatedOnlyUnderTheLock)
{
    const ScratchFolder folder;
    const XStr path = PathFromOS(folder / "file");
    ASSERT_TRUE(WriteBytes(path, {1, 2, 3}));
    XFile holder;
    // This lock excludes even readers, as the failing OpenRead below shows.
    ASSERT_TRUE(holder.Open(path, Access::Read, Disposition::OpenExisting, Locking::Try, false));

    XFile file;
    EXPECT_FALSE(file.OpenRead(path));
    EXPECT_FALSE(file.Create(path));
    EXPECT_FALSE(file.Open(path, Access::ReadWrite, Disposition::TruncateExisting));
    // Create and TruncateExisting were refused above. Had they emptied the file before asking for
    // the lock, the size would be 0.
    EXPECT_EQ(holder.GetSize(), 3);
    EXPECT_TRUE(file.Open(path, Access::Read, Disposition::OpenExisting, Locking::Optional));
    EXPECT_TRUE(file.OpenReadMedia(path));

    // The other thread releases the lock while this one waits.
    std::thread release([&] {
        usleep(150000);
        holder.Close();
    });
    // OpenUpdateMedia waits for the lock instead of failing at once, so it succeeds when the
    // thread closes holder after 0.15 s.
    EXPECT_TRUE(file.OpenUpdateMedia(path));
    release.join();
    EXPECT_FALSE(holder.OpenRead(path));
    EXPECT_TRUE(file.OpenRead(path) && holder.OpenRead(path));   // shared locks don't exclude each other
    EXPECT_TRUE(file.Create(path));
    // holder still has the same file open, so it sees that Create emptied that file instead of
    // putting a new one in its place.
    EXPECT_EQ(holder.GetSize(), 0);
}

TEST(File, ShiftsTrailingData)
{
    const ScratchFolder folder;
    const XStr path = PathFromOS(folder / "file");
    std::mt19937 generator;
    for (int round = 0; round < 200; ++round) {
        XMem bytes = RandomBytes(generator() % 300000);
        const int64_t size = bytes.size();
        const int64_t offset = generator() % (size + 1);
        // A negative delta removes the bytes before offset, so it may not reach beyond the start
        // of the file. With offset 10, delta is at least -10.
        const int64_t delta = static_cast<int64_t>(generator() % 200000) - std::min<int64_t>(offset, 100000);
        SCOPED_TRACE(testing::Message() << size << " bytes, " << offset << " by " << delta);
        ASSERT_TRUE(WriteBytes(path, bytes));
        XFile file;
        ASSERT_TRUE(file.OpenUpdateMedia(path) && file.ShiftData(offset, delta, true) && file.Close());
        // The expected result: a delta of 5 puts five zeros at offset, and -5 removes the five
        // bytes before it.
        if (delta > 0)
            bytes.insert(bytes.begin() + offset, delta, 0);
        else
            bytes.erase(bytes.begin() + offset + delta, bytes.begin() + offset);
        ASSERT_TRUE(ReadBytes(path) == bytes);
    }
}

// Writing fails in the middle of the file, when some data has already been moved.
TEST(File, RestoresTheDataWhenAShiftFails)
{
    const ScratchFolder folder;
    const XMem bytes = RandomBytes(400000);
    for (const int64_t delta : {5000, 60000}) {
        folder.Write("file", bytes);
        EXPECT_TRUE(RunInChild([&] {
            // The file has 400000 bytes, so moving the data to the front fails at 327000, when
            // most of it has been overwritten. The limit is set in a child, so that it doesn't
            // affect the other tests.
            LimitFileSize(327000);
            XFile file;
            return file.OpenUpdateMedia(PathFromOS(folder / "file")) &&
                   !file.ShiftData(delta, -delta, false) && errno == EFBIG;
        }));
        EXPECT_TRUE(folder.Read("file") == bytes) << delta;
    }
}

// Such a file can be written to, but not shortened.
TEST(File, RestoresTheDataWhenItCannotBeShortened)
{
    const int descriptor = memfd_create("sealed", MFD_ALLOW_SEALING);
    XFile file(descriptor);
    ASSERT_TRUE(file.Write("0123456789", 10));
    ASSERT_EQ(fcntl(descriptor, F_ADD_SEALS, F_SEAL_SHRINK), 0);
    // Would remove "34" and give "01256789". The data can be moved, but the seal forbids cutting
    // off the last two bytes, so the move has to be undone.
    EXPECT_FALSE(file.ShiftData(5, -2, false));
    char text[11] = "";
    EXPECT_TRUE(file.ReadAt(0, text, 10));
    EXPECT_STREQ(text, "0123456789");
    close(descriptor);
}

TEST(File, SetsItsSize)
{
    const ScratchFolder folder;
    XFile file;
    ASSERT_TRUE(file.Create(PathFromOS(folder / "file")) && file.Write("0123456789", 10));
    EXPECT_TRUE(file.SetSize(4));
    // The position was 10 after writing and must not stay behind the new end.
    EXPECT_EQ(file.Tell(), 4);
    // Reserving space must not change the size that readers see.
    EXPECT_TRUE(file.Reserve(1000000));
    EXPECT_EQ(file.GetSize(), 4);
    char text[5] = "";
    // Starts as true, so that the check below proves that Read clears it. Reaching the end of the
    // file is no error.
    bool error = true;
    EXPECT_EQ(file.Read(text, 4, Where::End, &error), 0u);
    EXPECT_FALSE(error);
    EXPECT_EQ(file.Read(text, 9, Where::Start, &error), 4u);
    EXPECT_STREQ(text, "0123");
    file.Close();
    (void)file.Read(text, 1, Where::Current, &error);
    EXPECT_TRUE(error);
}

TEST(File, ReadsLinesInAllEncodings)
{
    const std::string longLine(5000, 'x');
    // A last line without a line break counts, but a final line break adds no empty line. The byte
    // order mark is dropped only if the encoding is stated. The line of 4095 characters puts \r
    // and \n on either side of 4096 bytes, where a buffer may end, and they must still count as
    // one break. The UTF-16 text needs its length because it contains zeros.
    const struct {
        std::string Bytes;
        bool IsUTF16, IsUTF8;
        std::vector<std::wstring> Lines;
    } cases[] = {
        {"a\r\nb\rc\n\nd", false, false, {L"a", L"b", L"c", L"", L"d"}},
        {"\xEF\xBB\xBF"
         "A\xC3\xA4\n",
         false,
         true,
         {L"A\u00E4"}},
        {"\xEF\xBB\xBF"
         "A",
         false,
         false,
         {L"\u00EF\u00BB\u00BFA"}},
        {longLine + "\r\n" + longLine + "\r",
         false,
         false,
         {std::wstring(5000, L'x'), std::wstring(5000, L'x')}},
        {std::string(4095, 'x') + "\r\ny", false, true, {std::wstring(4095, L'x'), L"y"}},
        {std::string("\xFF\xFE"
                     "a\0\r\0\n\0=\xD8\0\xDE\n\0\n\0",
                     16),
         true,
         false,
         {L"a", L"\U0001F600", L""}},
        {"", false, false, {}},
    };
    const ScratchFolder folder;
    const XStr path = PathFromOS(folder / "lines");
    for (const auto &[bytes, isUTF16, isUTF8, expected] : cases) {
        ASSERT_TRUE(WriteBytes(path, XMem(bytes.begin(), bytes.end())));
        XFile file;
        ASSERT_TRUE(file.OpenRead(path));
        std::vector<std::wstring> lines;
        for (XStr line; file.ReadLine(line, isUTF16, isUTF8);)
            lines.push_back(line.Text());
        EXPECT_EQ(lines, expected) << bytes;

        // The file in memory must split the same bytes into the same lines.
        XMemFile memory(XMem(bytes.begin(), bytes.end()));
        lines.clear();
        for (XStr line; memory.ReadLine(line, isUTF16, isUTF8);)
            lines.push_back(line.Text());
        EXPECT_EQ(lines, expected) << bytes;
    }
}

TEST(File, LoadsMissingFilesAsEmpty)
{
    const ScratchFolder folder;
    XMem bytes = {1};
    // A missing file is no error, but the old contents of bytes must be cleared. A folder can't be
    // loaded.
    EXPECT_TRUE(XFile::LoadFile(PathFromOS(folder / "missing"), bytes));
    EXPECT_TRUE(bytes.empty());
    EXPECT_FALSE(XFile::LoadFile(PathFromOS(folder / ""), bytes));

    // The system states a larger size for this file, as if another program had truncated it meanwhile.
    const XStr shorter = L"/sys/kernel/uevent_seqnum";
    if (FileExists(shorter)) {
        // Fewer bytes than the stated size must be reported as an error, not returned as a
        // complete file.
        EXPECT_FALSE(XFile::LoadFile(shorter, bytes));
        EXPECT_EQ(errno, EIO);
    }
}

TEST(File, ReportsWhyItCouldNotBeOpened)
{
    EXPECT_FALSE(XFile().OpenRead(L"/no/'such'/file"));
    EXPECT_EQ(FormatOpenFileError(L"/no/'such'/file"),
              L"Error opening file '/no/'such'/file'. No such file or directory (errno:2)");
    EXPECT_EQ(FormatOpenFileError({}), L"No file specified!");
    const ScratchFolder folder;
    // Opening a pipe for reading normally waits for a writer, so the test would hang here if
    // OpenReadMedia did the same.
    folder.Run("mkfifo pipe.wav");
    // No process will ever write to it.
    EXPECT_FALSE(XFile().OpenReadMedia(PathFromOS(folder / "pipe.wav")));
}

TEST(MemoryFile, WritesLikeAFile)
{
    XMemFile file;
    EXPECT_TRUE(file.Write("abcd", 4) && file.Write("XY", 2, XMemFile::Where::Start));
    EXPECT_EQ(file.Tell(), 2);
    EXPECT_TRUE(file.Write("efg", 3, XMemFile::Where::End));
    // Seeking 2 bytes beyond the end extends the 7 bytes to 9 with zeros.
    EXPECT_TRUE(file.Seek(-100) && file.Seek(2, XMemFile::Where::End));
    EXPECT_EQ(file.Bytes(), XMem({'X', 'Y', 'c', 'd', 'e', 'f', 'g', 0, 0}));
    char text[5] = "";
    // Goes from 9 back to 5. The 4 remaining bytes are f, g and the two zeros, so the text ends
    // after "fg".
    EXPECT_TRUE(file.Seek(-4, XMemFile::Where::Current));
    EXPECT_EQ(file.Read(text, 9), 4u);
    EXPECT_STREQ(text, "fg");
}
