/*
 * Edits the tags of small files from ffmpeg and checks that the audio stays intact, that other
 * programs can read the new tags and that a refused or failed edit leaves every byte as it was.
 * The fixture encodes source.m4a; MakeFile copies its packets into file.m4a in the wanted layout,
 * and the other helpers work on that file. Tests may change its bytes before they call Write.
 * AudioPackets, taken before and after an edit, reveals offsets that no longer lead to the audio.
 */
#include "tags/mp4/tag_writer.h"

#include "core/files/file.h"
#include "support/child.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "tags/mp4/structure.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace lib4pm;

namespace
{

class MP4TagWriter : public testing::Test
{
protected:
    // Runs anew for each test, in a new folder. The artist is there to show that an edit keeps the
    // tags it wasn't asked to change.
    MP4TagWriter()
    {
        folder.Run(
            "ffmpeg -v error -f lavfi -i sine=440:d=3 -c:a aac -metadata title=Old -metadata artist=Someone "
            "source.m4a");
    }

    void MakeFile(const std::string &options)
    {
        folder.Run("ffmpeg -v error -y -i source.m4a -c copy " + options + " file.m4a");
    }

    // Returns what a player decodes, from the start and after seeking with the fragment index.
    std::string AudioPackets()
    {
        // With -c copy, the packets are hashed without being decoded, so reading from a wrong
        // offset changes the output.
        return folder.Run(
            "for start in 0 2; do "
            "ffmpeg -v error -use_mfra_for dts -ss $start -i file.m4a -map 0:a -c copy -f streamhash -; "
            "done");
    }

    // Reads the tags with Mutagen, an independent program.
    std::string Mutagen(const std::string &expression)
    {
        return folder.Run(
            "/usr/bin/python3 -c \"import mutagen.mp4; t = mutagen.mp4.MP4('file.m4a').tags; print(" +
            expression + ")\"");
    }

    std::vector<Box> ListBoxes()
    {
        const XMem bytes = folder.Read("file.m4a");
        memory_reader reader(bytes);
        return CheckStructure(reader);
    }

    bool Write(const XStr &name, const XStr &value, const MP4TagOptions &options = {})
    {
        NTag tags;
        tags.Add(name, value);
        return MergeFileTags(path, tags, options, {});
    }

    // Must be declared before the path, whose initializer uses it.
    ScratchFolder folder;
    XStr path = PathFromOS(folder / "file.m4a");
};

// Sets the size of the last box to 0, which in MP4 means that it extends to the end of the file.
void OpenLastBox(XMem &bytes)
{
    memory_reader reader(bytes);
    const Box last = CheckStructure(reader).back();
    std::fill_n(bytes.begin() + static_cast<std::ptrdiff_t>(last.Start), 4, uint8_t{0});
}

// An ID3v1 tag has 128 bytes, the first three of which are "TAG". It isn't a box, but must not
// prevent an edit.
void AppendID3v1(XMem &bytes)
{
    bytes.insert(bytes.end(), {'T', 'A', 'G'});
    bytes.resize(bytes.size() + 125, 'x');
}

void AppendZeros(XMem &bytes)
{
    bytes.resize(bytes.size() + 1000);
}

// Changes the offsets of fragments, so that they count from the start of the file instead of the fragment.
void CountFromTheStart(XMem &bytes)
{
    memory_reader reader(bytes);
    // Reads a big-endian number: the bytes 0, 0, 1, 44 give 300.
    const auto number = [&](uint64_t at) {
        uint64_t value = 0;
        for (const uint8_t byte : reader.Load(at, 4))
            value = value << 8 | byte;
        return value;
    };
    for (const Box &moof : CheckStructure(reader))
        if (moof.Type == "moof"_box)
            parse_with(reader, moof, [&](const Box &traf) {
                if (traf.Type != "traf"_box)
                    return;
                parse_with(reader, traf, [&](const Box &child) {
                    // In "tfhd", version, flags and track ID take 8 bytes and the base offset
                    // another 8; 12 leads to its lower half. In "trun", the data offset follows
                    // version, flags and sample count.
                    const uint64_t offset = child.PayloadStart() + (child.Type == "tfhd"_box ? 12 : 8);
                    if (child.Type != "tfhd"_box && child.Type != "trun"_box)
                        return;
                    // The base offset becomes 0 and the start of the fragment moves into the data
                    // offset. For a fragment at 5000, an offset of 300 becomes 5300, which is the
                    // same place in the file.
                    const uint64_t value = child.Type == "trun"_box ? number(offset) + moof.Start : 0;
                    for (int byte = 0; byte < 4; ++byte)
                        bytes[offset + byte] = static_cast<uint8_t>(value >> (24 - 8 * byte));
                });
            });
}

}   // namespace

TEST_F(MP4TagWriter, ChangesTagsAndNotAudio)
{
    const struct {
        std::string Options;
        void (*Change)(XMem &) = nullptr;
    } cases[] = {
        {""},
        {"-movflags faststart"},
        {"-movflags faststart", OpenLastBox},
        {"-movflags faststart", AppendID3v1},
        {"", AppendZeros},
        {"-movflags empty_moov -frag_duration 1000000"},
        {"-movflags empty_moov -frag_duration 1000000", CountFromTheStart},
        {"-movflags empty_moov+default_base_moof+global_sidx -frag_duration 1000000"},
    };
    for (const auto &[options, change] : cases)
        for (const uint32_t fileOrder : {0, 1}) {
            MakeFile(options);
            if (change) {
                XMem bytes = folder.Read("file.m4a");
                change(bytes);
                folder.Write("file.m4a", bytes);
            }
            // Taken after the change to the bytes, so that only the effect of the edits is
            // compared.
            const std::string packets = AudioPackets();
            // The first edit needs space that the file doesn't have; the second uses the space that the first
            // created.
            for (const wchar_t *const title : {L"A title", L"A longer title, ünicode"})
                ASSERT_TRUE(Write(L"Title", title, {.FileOrder = fileOrder})) << options;
            EXPECT_EQ(AudioPackets(), packets) << options;
            // The artist comes from the source file and must survive both edits.
            EXPECT_EQ(Mutagen("t['\\xa9nam'], t['\\xa9ART']"), "['A longer title, ünicode'] ['Someone']\n");
            EXPECT_THAT(folder.Run("AtomicParsley file.m4a -t"),
                        testing::HasSubstr("A longer title, ünicode"));
        }
}

TEST_F(MP4TagWriter, UsesTheFreeSpaceBeforeTheAudio)
{
    constexpr uint64_t length = 100;
    MakeFile("");
    const std::string packets = AudioPackets();
    ASSERT_TRUE(Write(L"Lyrics", std::wstring(length, L'x')));
    const XMem before = folder.Read("file.m4a");
    const std::vector<Box> boxes = ListBoxes();   // ftyp, moov, free, mdat
    ASSERT_EQ(boxes.size(), 4u);
    ASSERT_EQ(boxes[2].Type, "free"_box);

    // The number of bytes that the longer lyrics leave of the free box. At -1 they need one byte
    // too many, at 0 they use it up, and at 8 only an empty box remains. 1 to 7 bytes can't form a
    // box, so the audio has to move.
    for (int left = -1; left <= 9; ++left) {
        folder.Write("file.m4a", before);
        ASSERT_TRUE(Write(L"Lyrics", std::wstring(length + boxes[2].Size - left, L'y')));
        // A free box needs at least 8 bytes.
        const bool fits = left == 0 || left >= 8;
        // "mdat" is the last box, so its start shows whether the audio kept its place.
        EXPECT_EQ(ListBoxes().back().Start == boxes.back().Start, fits) << left;
        EXPECT_EQ(AudioPackets(), packets) << left;
    }
}

// Pictures and other items are located by a separate table.
TEST_F(MP4TagWriter, UpdatesItemLocations)
{
    for (const std::string options : {"", "-movflags faststart"})
        for (const uint32_t fileOrder : {0, 1}) {
            MakeFile(options);
            const std::vector<Box> boxes = ListBoxes();
            // A position in the whole file, 1000 bytes into the audio. The table is appended at
            // the end, so it doesn't invalidate this number.
            const uint64_t place = std::ranges::find(boxes, "mdat"_box, &Box::Type)->PayloadStart() + 1000;
            membuffer meta;
            meta.WriteBox("meta"_box, [&] {
                meta.WriteU32BE(0);
                meta.WriteBox("iloc"_box, [&] {
                    meta.WriteU32BE(0);
                    // 0x4400 gives offsets and lengths 4 bytes each and leaves out the base
                    // offset. Then come the number of items, the item's ID, its data reference and
                    // the number of parts.
                    for (const uint16_t field : {0x4400, 1, 1, 0, 1})   // one item in one part
                        meta.WriteU16BE(field);
                    meta.WriteU32BE(static_cast<uint32_t>(place));
                    meta.WriteU32BE(500);
                });
            });
            XMem bytes = folder.Read("file.m4a");
            bytes.insert(bytes.end(), meta.Bytes.begin(), meta.Bytes.end());
            folder.Write("file.m4a", bytes);
            ASSERT_TRUE(Write(L"Title", std::wstring(200, L'x'), {.FileOrder = fileOrder}));
            // The 500 bytes that the table refers to must still be found at this position,
            // wherever the longer title was put.
            EXPECT_TRUE(std::ranges::equal(ByteView(folder.Read("file.m4a")).subspan(place, 500),
                                           ByteView(bytes).subspan(place, 500)));
        }
}

TEST_F(MP4TagWriter, RefusesUnknownStructures)
{
    MakeFile("-movflags faststart");
    const XMem good = folder.Read("file.m4a");
    const std::vector<Box> boxes = ListBoxes();
    // Overwrites bytes of the good file, or extends it if they reach past its end; a position of
    // good.size() therefore appends.
    const auto withBytes = [&](size_t at, const XMem &bytes) {
        XMem changed = good;
        changed.resize(std::max(changed.size(), at + bytes.size()));
        std::ranges::copy(bytes, changed.begin() + static_cast<std::ptrdiff_t>(at));
        return changed;
    };
    // With faststart, "moov" comes second and "mdat" last. In "moov", the header of 8 bytes and
    // "mvhd" with 108 come before the first track, so moov + 116 is the size of that track and
    // moov + 120 its type. Writing 0x7F into the highest byte of a size claims more than 2 billion
    // bytes.
    const size_t moov = boxes[1].Start, mdat = boxes.back().Start;
    const struct {
        const char *Name;
        XMem Bytes;
    } cases[] = {
        {"cut off", XMem(good.begin(), good.end() - 1)},
        {"more audio claimed than there is", withBytes(mdat, {0x7F})},
        {"garbage behind", withBytes(good.size(), {0, 0, 0, 0, 0, 0, 0, 0, 1})},
        {"a few bytes behind", withBytes(good.size(), {1, 2, 3})},
        {"a second moov", withBytes(good.size(), {0, 0, 0, 8, 'm', 'o', 'o', 'v'})},
        {"a track larger than moov", withBytes(moov + 8 + 108, {0x7F})},
        {"a box smaller than its header", withBytes(moov + 8 + 108, {0, 0, 0, 7})},
        {"compressed tracks", withBytes(moov + 8 + 108 + 4, {'c', 'm', 'o', 'v'})},
        {"nothing", {}},
    };
    for (const auto &[name, bytes] : cases)
        for (const uint32_t fileOrder : {0, 1}) {
            folder.Write("file.m4a", bytes);
            EXPECT_FALSE(Write(L"Title", L"New", {.FileOrder = fileOrder})) << name;
            EXPECT_FALSE(DeleteATag(path, {}, {.FileOrder = fileOrder}, {})) << name;
            // Returning false isn't enough: the file must not have been touched either.
            EXPECT_EQ(folder.Read("file.m4a"), bytes) << name;
        }
}

// Limits the disk space in steps. At each limit, the edit must either succeed or change nothing.
TEST_F(MP4TagWriter, KeepsTheFileWhenTheDiskIsFull)
{
    const struct {
        const char *Options;
        uint32_t FileOrder;
    } cases[] = {{"", 0}, {"", 1}, {"-movflags faststart", 0}, {"-movflags faststart", 1}};
    const XStr title(std::wstring(200, L'x'));
    for (const auto &[options, fileOrder] : cases) {
        MakeFile(options);
        ASSERT_TRUE(Write(L"Comment", L"makes room", {.FileOrder = fileOrder}));
        const XMem before = folder.Read("file.m4a");
        int failures = 0;
        // Starts where nothing can be written and ends well above the size of the file, so that
        // the limit strikes at different stages of the edit.
        for (size_t limit = 0; limit < before.size() + 4000; limit += 500) {
            folder.Write("file.m4a", before);
            // The limit applies to the child process only; the parent must still be able to
            // restore the file for the next step.
            const bool written = RunInChild([&, order = fileOrder] {
                LimitFileSize(limit);
                return Write(L"Title", title, {.FileOrder = order});
            });
            failures += !written;
            const XMem after = folder.Read("file.m4a");
            memory_reader reader(after);
            if (written)
                ASSERT_EQ(ReadTags(reader, {}).GetValue(L"Title"), title);
            else
                ASSERT_TRUE(after == before) << options << " " << limit;
        }
        // Without a single failure, the test would have shown nothing about full disks.
        EXPECT_GT(failures, 0);
        // Neither failed nor successful edits may leave temporary files behind.
        EXPECT_EQ(folder.Run("ls"), "file.m4a\nsource.m4a\n");
    }
}
