/*
 * Takes the packets of files that ffmpeg encoded, passes them to the M4A writer as if an encoder
 * had just made them, and compares the result with the source. EncodedAudio loads the packets into
 * memory, starts a writer with matching parameters and feeds it. The order is StartWriter,
 * WriteAll, M4AWriterFinish, then closing the file. ffprobe and ffmpeg judge the written file, so
 * a mistake shared by the library's own reader and writer can't hide.
 */
#include "tags/mp4/m4a_writer.h"

#include "support/scratch_folder.h"
#include "tags/mp4/mp4file.h"

using namespace lib4pm;

namespace
{

// The packets of a file, for use as the output of an encoder.
struct EncodedAudio {
    mp4track Track;
    std::vector<XMem> Packets;
    uint32_t FramesPerPacket = 0;

    explicit EncodedAudio(const std::string &path)
    {
        XFile file;
        EXPECT_TRUE(file.OpenRead(PathFromOS(path)));
        xfile_reader reader(file);
        mp4file model;
        model.Open(reader);
        Track = model.Tracks.at(0);
        Packets.resize(Track.SampleCount);
        for (size_t packet = 0; packet < Packets.size(); ++packet)
            Track.ReadSample(packet, reader, Packets[packet]);
        // Taken from the first packet because the last may be shorter: 88200 frames in packets of
        // 4096 leave 2184 for the last.
        FramesPerPacket = Track.GetSampleInfo(0).Duration;
    }

    M4AWriter StartWriter(XFile &file) const
    {
        M4AWriter writer{file, Track.Channels, Track.BitsPerSample, Track.SampleRate, FramesPerPacket};
        EXPECT_TRUE(M4AWriterOpen(writer));
        // The cookie is Setup without its first 4 bytes. Setup must have at least 4, or the
        // unsigned length would wrap around.
        M4AWriterSetCookie(writer, Track.Setup.data() + 4, Track.Setup.size() - 4);
        return writer;
    }

    bool WriteAll(M4AWriter &writer) const
    {
        // Each packet passes its own duration, so a short last packet doesn't lengthen the file.
        for (size_t packet = 0; packet < Packets.size(); ++packet)
            if (!M4AWriterWritePacket(writer, Packets[packet].data(), Packets[packet].size(),
                                      Track.GetSampleInfo(packet).Duration))
                return false;
        return true;
    }
};

}   // namespace

TEST(M4AWriter, WritesFilesThatDecodeToTheSource)
{
    const ScratchFolder folder;
    const char *const cases[] = {
        "-ar 44100 -ac 2 -sample_fmt s16p -t 2",
        "-ar 8000 -ac 1 -sample_fmt s16p -t 0.1",   // a single packet
        "-ar 192000 -ac 2 -sample_fmt s32p -t 1",
        "-ar 96000 -ac 6 -sample_fmt s32p -t 1",
    };
    for (const std::string options : cases) {
        folder.Run("ffmpeg -v error -y -f lavfi -i anoisesrc=s=1:r=192000 -c:a alac " + options +
                   " source.m4a");
        const EncodedAudio audio(folder / "source.m4a");
        XFile file;
        ASSERT_TRUE(file.Create(PathFromOS(folder / "written.m4a")));
        M4AWriter writer = audio.StartWriter(file);
        EXPECT_TRUE(audio.WriteAll(writer) && M4AWriterFinish(writer) && file.Close());

        const std::string describe =
            "ffprobe -v error -show_entries stream=sample_rate,channels,duration_ts,nb_frames ";
        EXPECT_EQ(folder.Run(describe + "written.m4a"), folder.Run(describe + "source.m4a")) << options;
        EXPECT_EQ(folder.Run("ffmpeg -v error -xerror -i written.m4a -f hash -"),
                  folder.Run("ffmpeg -v error -i source.m4a -f hash -"))
            << options;
    }
}

TEST(M4AWriter, WritesMoreThanFourGigabytes)
{
    const ScratchFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i anoisesrc=s=1:r=48000:d=2 -c:a alac source.m4a");
    const EncodedAudio audio(folder / "source.m4a");
    XFile file;
    ASSERT_TRUE(file.Create(PathFromOS(folder / "large.m4a")));
    M4AWriter writer = audio.StartWriter(file);
    ASSERT_TRUE(audio.WriteAll(writer));
    // These packets are a hole in the file, so that they use no disk space.
    constexpr uint32_t holePacket = 1 << 28;
    for (int packet = 0; packet < 17; ++packet) {
        // Seeking replaces the writing of the data, so the size list, the byte total and the frame
        // count must be advanced by hand.
        ASSERT_TRUE(file.Seek(holePacket, XFile::Where::Current));
        writer.PacketSizes.push_back(holePacket);
        writer.DataSize += holePacket;
        writer.Frames += audio.FramesPerPacket;
    }
    // Aims at the middle of the first packet behind the hole, so that rounding can't select its
    // neighbor. With 24 packets before the hole, this is 41.5 * 4096 / 48000 = 3.54 seconds.
    const double behindHole =
        (static_cast<double>(writer.PacketSizes.size()) + 0.5) * audio.FramesPerPacket / 48000;
    ASSERT_TRUE(audio.WriteAll(writer) && M4AWriterFinish(writer) && file.Close());

    EXPECT_EQ(folder.Run("ffmpeg -v error -xerror -noaccurate_seek -ss " + std::to_string(behindHole) +
                         " -i large.m4a -f hash -"),
              folder.Run("ffmpeg -v error -i source.m4a -f hash -"));
}
