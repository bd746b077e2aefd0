/*
 * Compares the sample tables that mp4file builds with the packets that ffprobe lists, for plain
 * and fragmented files. ProbePackets and ListPackets bring both sides into the same form, so that
 * whole lists can be compared. Further tests check language, picture size and key frames, and that
 * absurd sample counts end in an exception.
 */
#include "core/files/file.h"
#include "support/scratch_folder.h"
#include "tags/mp4/mp4file.h"

#include <algorithm>
#include <sstream>

using namespace lib4pm;

namespace
{

struct Packet {
    uint64_t Position;
    uint64_t Size;
    uint64_t Time;

    // This also provides the == that EXPECT_EQ needs to compare vectors of packets.
    auto operator<=>(const Packet &) const = default;
};

// GoogleTest finds this operator through the namespace of Packet and uses it to print lists that
// differ.
std::ostream &operator<<(std::ostream &out, const Packet &packet)
{
    return out << packet.Position << "+" << packet.Size << " at " << packet.Time;
}

// Returns the packets of a stream as listed by ffprobe.
std::vector<Packet> ProbePackets(const ScratchFolder &folder, const std::string &file, size_t stream)
{
    // Without -ignore_editlist, ffprobe would shift the times by the edit list, while the sample
    // tables hold the unshifted ones.
    std::istringstream lines(folder.Run("ffprobe -v error -ignore_editlist 1 -select_streams " +
                                        std::to_string(stream) +
                                        " -show_entries packet=pts,size,pos -of csv=p=0 " + file));
    std::vector<Packet> packets;
    char comma;
    // A line "1024,341,44" gives time 1024, size 341 and position 44. Reading ends at the first
    // line that isn't made of three numbers.
    for (Packet packet; lines >> packet.Time >> comma >> packet.Size >> comma >> packet.Position;)
        packets.push_back(packet);
    return packets;
}

std::vector<Packet> ListPackets(const mp4track &track)
{
    std::vector<Packet> packets;
    for (uint64_t sample = 0; sample < track.SampleCount; ++sample) {
        const SampleInfo info = track.GetSampleInfo(sample);
        packets.push_back({info.Offset, info.Size, info.Time});
    }
    return packets;
}

mp4file OpenFile(const std::string &path)
{
    XFile file;
    EXPECT_TRUE(file.OpenRead(PathFromOS(path)));
    xfile_reader reader(file);
    mp4file model;
    model.Open(reader);
    return model;
}

}   // namespace

TEST(MP4Samples, HaveTheOffsetsThatFFprobeReports)
{
    const ScratchFolder folder;
    // Stream 0 is AAC, 1 is ALAC and 2 is video with B-frames, whose presentation times don't rise
    // in storage order. It is encoded only once; the cases copy the packets into different
    // layouts.
    folder.Run("ffmpeg -v error -f lavfi -i sine=440:d=3 -f lavfi -i anoisesrc=s=1:d=3:r=48000 "
               "-f lavfi -i testsrc=d=3:s=64x64 -map 0 -map 1 -map 2 -c:v mpeg4 -bf 2 -c:a:0 aac -c:a:1 alac "
               "all.mov");
    // The cases vary where the tables are and what the offsets of fragments count from. The last
    // one gives the track the ID 7, so that fragments can't be matched to tracks by counting.
    const char *const cases[] = {
        "-map 0:0",
        "-map 0:1 -movflags faststart",
        "-map 0:0 -map 0:1",
        "-map 0:2 -map 0:0",
        "-map 0:0 -frag_duration 1000000 -movflags empty_moov",
        "-map 0:1 -frag_duration 700000 -movflags empty_moov+default_base_moof",
        "-map 0:0 -map 0:1 -frag_duration 1000000 -movflags empty_moov",
        "-map 0:0 -map 0:1 -frag_duration 1000000 -movflags empty_moov+separate_moof+default_base_moof",
        "-map 0:0 -map 0:1 -frag_duration 1000000",   // the first samples are in the tables of "moov"
        "-map 0:0 -frag_duration 1000000 -movflags empty_moov -use_stream_ids_as_track_ids 1 -streamid 0:7",
    };
    for (const std::string options : cases) {
        folder.Run("ffmpeg -v error -y -i all.mov -c copy " + options + " case.mp4");
        const mp4file file = OpenFile(folder / "case.mp4");
        ASSERT_FALSE(file.Tracks.empty()) << options;
        for (size_t stream = 0; stream < file.Tracks.size(); ++stream) {
            const std::vector<Packet> expected = ProbePackets(folder, "case.mp4", stream);
            // Two empty lists would be equal too. The shortest stream is ALAC: 144000 frames in
            // packets of 4096 are 36 packets.
            EXPECT_GT(expected.size(), 30u) << options;
            EXPECT_EQ(ListPackets(file.Tracks[stream]), expected) << options << ", stream " << stream;
        }
    }
}

TEST(MP4Samples, HaveLanguageSizeAndKeyFrames)
{
    const ScratchFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 -f lavfi -i testsrc=d=1:s=64x48 -c:v mpeg4 -g 10 "
               "-metadata:s:a:0 language=deu -map 0 -map 1 file.mp4");
    const mp4file file = OpenFile(folder / "file.mp4");
    ASSERT_EQ(file.Tracks.size(), 2u);
    const mp4track &audio = file.Tracks[0], &video = file.Tracks[1];
    // Only the audio was given a language, so nothing follows the comma.
    EXPECT_EQ(audio.Language + "," + video.Language, "deu,");
    EXPECT_EQ(std::pair(video.Width, video.Height), (std::pair<uint16_t, uint16_t>(64, 48)));
    // Every audio packet can be decoded by itself, so the sample asked for is returned. The video
    // has a key frame every 10 pictures: 13 leads back to 10, and 9 to 0.
    EXPECT_EQ(audio.SyncSampleBefore(13), 13u);
    EXPECT_EQ(video.SyncSampleBefore(13), 10u);
    EXPECT_EQ(video.SyncSampleBefore(9), 0u);
}

// Twelve bytes claim 4 billion samples of one byte each, followed by fragments.
TEST(MP4Samples, AllocateNothingForImpossibleCounts)
{
    const ScratchFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=3 -c:a alac -frag_duration 1000000 file.mp4");
    XMem bytes = folder.Read("file.mp4");
    for (const std::string_view table : {"stsz", "stts"}) {
        const auto name = std::search(bytes.begin(), bytes.end(), table.begin(), table.end());
        ASSERT_NE(name, bytes.end());
        // The same distance suits both tables. Behind the name, "stsz" has version, sample size
        // and count; "stts" has version, number of entries and the sample count of its first
        // entry.
        std::fill_n(name + 12, 4, 0xFF);   // number of samples
        // With a common size, no list of sizes follows, so the length of the box doesn't reveal
        // that the count is impossible.
        if (table == "stsz")
            std::ranges::copy(XMem{0, 0, 0, 1}, name + 8);   // size of each sample
    }
    folder.Write("file.mp4", bytes);
    EXPECT_THROW(OpenFile(folder / "file.mp4"), lib4pm::exception);
}
