// The reports of tasks that only read files.

#include "core/process/executable.h"
#include "support/worker_folder.h"
#include "tasks/reports/calculate_crc.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <regex>
#include <set>

using testing::HasSubstr;
using testing::StartsWith;

namespace
{

class Reports : public testing::Test
{
protected:
    std::string ReadReport(const std::string &name, const std::string &encoding = "UTF-16LE") const
    {
        return folder_.Run("iconv -f " + encoding + " -t UTF-8 tmp/Qx7/" + name + " | tr -d '\\r'");
    }

    // Lets eight parallel workers describe forty files with the same audio. After the header, the report must
    // contain the same text for each file. Returns that text.
    std::string ReportFromParallelWorkers(const char *task, const char *options,
                                          const std::function<std::string()> &read, const std::string &header)
    {
        // All numbers from 10 to 49 have two digits, so the forty names have the same length and
        // differ in nothing but the number.
        folder_.Run("sox -n -r 44100 -b 16 -c 2 take.wav synth 1 pinknoise;"
                    "for i in $(seq 10 49); do cp take.wav take$i.wav; done");
        // xargs puts each number in place of the @ and keeps up to eight processes running, which
        // all write to the same report.
        EXPECT_EQ(folder_.Run("seq 10 49 | xargs -P 8 -I@ " + folder_.Command("take@.wav", task, options)),
                  "");
        const std::string report = read();
        const std::regex number("take[0-9]+");
        EXPECT_THAT(report, StartsWith(header));
        // A set counts different names, so a file that is reported twice can't make up for one
        // that is absent.
        std::set<std::string> takes;
        for (std::sregex_iterator take(report.begin(), report.end(), number), end; take != end; ++take)
            takes.insert(take->str());
        EXPECT_EQ(takes.size(), 40u);

        // The limit keeps substr() from throwing if the report is shorter than the header. The
        // numbers are removed because the texts of the files should not differ in anything else.
        const std::string all =
            std::regex_replace(report.substr(std::min(header.size(), report.size())), number, "take");
        // If all files have the same text, the first fortieth is the text of one file: 4000
        // characters would give 100. Repeating it must restore the whole, which fails if workers
        // mix their lines or one of them writes a second header.
        const std::string one = all.substr(0, all.size() / 40);
        std::string expected;
        for (int i = 0; i < 40; ++i)
            expected += one;
        EXPECT_TRUE(all == expected) << report;
        return one;
    }

    const WorkerFolder folder_;
};

}   // namespace

TEST_F(Reports, DescribeAudioAndTags)
{
    // A length of 61 seconds checks the minutes and the singular forms in one go.
    folder_.Run("sox -n -r 44100 -b 24 -c 2 in.wav synth 61 sine 440; flac -s --tag=title=Song in.wav");
    EXPECT_EQ(folder_.Convert("in.flac", "[Audio Info]", "-extensive"), "");
    const std::string report = ReadReport("AudioInfoShowResults.txt");
    EXPECT_THAT(report,
                StartsWith("\uFEFF\n\n========================================\nAudio Details for: /"));
    // The expected text stops before the bit rate, which depends on how well FLAC compresses the
    // audio.
    EXPECT_THAT(report, HasSubstr("/in.flac\n\nLength: 1 minute 1 second\nChannels: 2  'stereo'  (CD)\n"
                                  "Sample Rate: 44.1 kHz\nSample Size: 24 bit\nBit Rate: "));
    EXPECT_THAT(report, HasSubstr("\n\nAudio Properties:\n    Audio Quality: Perfect (Lossless)\n"));
    EXPECT_THAT(report, HasSubstr("\n\nID Tags:\n    title: Song\n"));
}

TEST_F(Reports, ListTheTracksOfADisc)
{
    folder_.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 1 sine 440; lame --quiet in.wav cd.mp3; cp cd.mp3 "
                "damaged.mp3");
    // Saves a tag with just the given table of contents to the file and adds the file to the
    // report. The bytes are a Python expression inside double quotes of the shell, so they must
    // not contain such quotes.
    const auto addTOC = [&](const char *file, const char *bytes) {
        folder_.Run(
            std::string("/usr/bin/python3 -c \"import mutagen.id3 as i; t = i.ID3(); t.add(i.MCDI(data=") +
            bytes + ")); t.save('" + file + "')\"");
        EXPECT_EQ(folder_.Convert(file, "[Audio Info]", "-extensive"), "");
    };
    addTOC("cd.mp3",
           "b'\\0\\x1a\\1\\2' + b'\\0\\x10\\1\\0\\0\\0\\0\\0' + b'\\0\\x14\\2\\0\\0\\0\\x0f\\x6a' + "
           "b'\\0\\x10\\xaa\\0\\0\\0\\x1f\\x6a'");
    // A CD has 75 sectors per second. The first track lasts 3946 / 75 = 52.613 seconds, and the
    // second one (8042 - 3946) / 75 = 54.613 seconds, up to the lead-out.
    EXPECT_THAT(ReadReport("AudioInfoShowResults.txt"),
                HasSubstr("CD Table of Contents: LBA FirstIndex: 1 last Index: 2\n"
                          "              Type: Audio Track 1  LBA Address: 0  Length: 00:00:52.613\n"
                          "              Type: Data Track 2  LBA Address: 3946  Length: 00:00:54.613\n"
                          "              Type: Lead Out  LBA Address: 8042\n"));
    addTOC("damaged.mp3", "b'\\3\\x22\\0\\xff' + b'\\xee' * 800");   // more tracks than a CD can have
    EXPECT_THAT(ReadReport("AudioInfoShowResults.txt"), HasSubstr("FirstIndex: 0 last Index: 99\n"));
}

TEST_F(Reports, ContainTheFilesOfAllParallelWorkers)
{
    // The header is nothing but the byte order mark, so the mark may appear only once, at the
    // start. The bit rate is 44100 * 16 * 2 = 1,411,200 bits per second.
    EXPECT_THAT(ReportFromParallelWorkers(
                    "[Audio Info]", "", [&] { return ReadReport("AudioInfoShowResults.txt"); }, "\uFEFF"),
                testing::EndsWith("\nSample Size: 16 bit\nBit Rate: 1,411 kbps  (CD)\n"));
}

TEST_F(Reports, ContainATableOnRequest)
{
    // The last row has no line break at its end. Adding one makes all rows equally long, as
    // ReportFromParallelWorkers needs to divide the table.
    const auto table = [&] { return ReadReport("AudioInfoShowResults.txt") + "\n"; };
    const std::string row = ReportFromParallelWorkers("[Audio Info]", "-tab -extensive", table, "");
    // One second has 44100 * 4 = 176,400 bytes of samples, and the WAV header adds 44.
    EXPECT_THAT(row, StartsWith("take\t00:00:01\t2\t44100Hz\t16 bit\t1411\t176,444\t176,444\t100.0\t"));
    const std::string titles = ReadReport("AudioTabTitles.txt");
    EXPECT_THAT(titles, StartsWith("File Name\nLength\nChannels\n"));
    // The titles are stored one per line, while the columns of a row are separated by tabs, so a
    // row has one tab less than there are titles.
    EXPECT_EQ(std::ranges::count(titles, '\n'), std::ranges::count(row, '\t') + 1);

    // Another file may add columns, but its tags must not replace the properties of the audio.
    folder_.Run("flac -s --tag=mood=\"$(printf 'two\\nlines')\" --tag=channels=99 take.wav");
    EXPECT_EQ(folder_.Convert("take.flac", "[Audio Info]", "-tab -extensive"), "");
    EXPECT_THAT(ReadReport("AudioTabTitles.txt"),
                testing::AllOf(StartsWith(titles), testing::EndsWith("\nmood\n")));
    const std::string rows = table();
    // The search from the end finds the row of take.flac, as the other names have a number before
    // the tab. It must still show 2 channels instead of the 99 from the tag, and the line break in
    // the mood must become a space, or it would split the row.
    EXPECT_THAT(rows.substr(rows.rfind("take\t")),
                testing::AllOf(HasSubstr("\t2\t44100Hz"), HasSubstr("\ttwo lines\n")));
}

TEST_F(Reports, ContainTheChecksumsOfAllFiles)
{
    // The returned text is not needed, because the helper already checks that the forty entries
    // are complete and alike.
    ReportFromParallelWorkers(
        "[Calculate Audio CRC]", "-crc -md5", [&] { return ReadReport("CalculateAudioCRC.txt", "UTF-8"); },
        "CRC32\t\tMD5\t\t\t\t\tFilename\n\n");
}

// The checksums are compared with those of md5sum and Python's zlib. The third one is calculated from its
// definition.
TEST_F(Reports, ContainTheSameChecksumsAsOtherPrograms)
{
    // Samples is the raw format to which ffmpeg decodes the source for comparison. It also tells
    // the script whether to calculate the third checksum.
    const struct {
        std::string Samples, Source, Options;
    } formats[] = {
        {"s16le", "16.flac", "-sample_fmt s16 -metadata track=1/2"},
        {"s24le", "24.wav", "-c:a pcm_s24le"},
        {"f32le", "float.wav", "-c:a pcm_f32le"},
        {"u8", "8.wav", "-c:a pcm_u8"},
    };
    folder_.Run("sox -n -r 44100 -b 32 -e float -c 2 noise.wav synth 1 whitenoise gain 6");
    for (const auto &[samples, source, options] : formats) {
        // The old report is deleted so that the result of an earlier round can't satisfy the
        // comparison.
        folder_.Run("rm -f tmp/Qx7/*; ffmpeg -v error -i noise.wav " + options + " " + source +
                    " && ffmpeg -v error -y -i " + source + " -f " + samples + " raw");
        EXPECT_EQ(folder_.Convert(source, "[Calculate Audio CRC]", "-crc -md5 -cv"), "");
        // For the third checksum, each stereo frame is read as one 32-bit number and multiplied by
        // its position, counted from 1. Frames before position 2940 are left out, and the sum is
        // kept to 32 bits.
        const std::string script = R"(
import struct, sys, zlib
audio = open('raw', 'rb').read()
print('%08X' % zlib.crc32(audio), end='\t')
print(sys.argv[1].upper(), end='\t')
if sys.argv[2] == 's16le':
    frames = struct.unpack('<%dI' % (len(audio) // 4), audio)
    print('%08X' % (sum(n * frame for n, frame in enumerate(frames, 1) if n >= 2940) % 2**32), end='\t\t')
else:
    print('-', end='\t\t')   # only CD tracks have this checksum
)";
        folder_.Write("sums.py", XMem(script.begin(), script.end()));
        // The expected text runs from the line break before the row to the slash that begins the
        // path, so all three columns must match completely.
        EXPECT_THAT(
            ReadReport("CalculateAudioCRC.txt", "UTF-8"),
            HasSubstr("\n" + folder_.Run("python3 sums.py $(md5sum <raw | cut -c1-32) " + samples) + "/"));
    }
}

TEST_F(Reports, MarkIncompleteFilesAndNameJoinedOnes)
{
    // The complete WAV file has 3 * 176,400 + 44 = 529,244 bytes, so the first 99,000 contain less
    // than a fifth of the audio that its header announces.
    folder_.Run("sox -n -r 44100 -b 16 -c 2 a.wav synth 3 sine 440; lame --quiet a.wav a.mp3;"
                "head -c 99000 a.wav > cut.wav; head -c 20000 a.mp3 > cut.mp3;"
                "printf '%s\\r\\n' $PWD/a.wav $PWD/a.mp3 > list.vellumsong-concat");
    for (const char *file : {"a.wav", "cut.wav", "cut.mp3", "list.vellumsong-concat"})
        EXPECT_EQ(folder_.Convert(file, "[Calculate Audio CRC]"), "");
    const std::string report = ReadReport("CalculateAudioCRC.txt", "UTF-8");
    const std::string mark = XStr(DecodeErrorMark).ToUTF8(), folder = folder_ / "";
    // The tab directly before the folder proves that the complete file has no mark.
    EXPECT_THAT(report, HasSubstr("\t" + folder + "a.wav\n"));
    EXPECT_THAT(report, HasSubstr("\t" + mark + folder + "cut.wav\n"));
    EXPECT_THAT(report, HasSubstr("\t" + mark + folder + "cut.mp3\n"));
    // A joined file is listed by its parts, with the folder named just once.
    EXPECT_THAT(report, HasSubstr("\t" + folder + "a.wav + a.mp3\n"));
}

TEST_F(Reports, AreWrittenOneAtATime)
{
    folder_.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 1 sine 440");
    // flock holds the lock on the report for a second, and the pause lets it get the lock before
    // the worker starts. The worker must wait for its turn and succeed without any output.
    EXPECT_EQ(folder_.Run("flock tmp/Qx7/AudioInfoShowResults.txt sleep 1 & sleep 0.3;" +
                          folder_.Command("in.wav", "[Audio Info]")),
              "");
    EXPECT_THAT(ReadReport("AudioInfoShowResults.txt"), HasSubstr("in.wav"));
    // Without the folder, the report can't be written. The worker must say so and also return an
    // error status, which is what makes the shell print "failed".
    EXPECT_THAT(
        folder_.Run("rm -r tmp/Qx7; " + folder_.Command("in.wav", "[Audio Info]") + " || echo failed"),
        testing::AllOf(HasSubstr("Error writing to file '"), HasSubstr("failed")));
}

// A command that was typed by hand has no batch that could show the report.
TEST_F(Reports, AppearInTheTerminalWithoutABatch)
{
    folder_.Run("sox -n -r 44100 -b 16 -c 2 take.wav synth 1 sine 440");
    const std::string command =
        PathToOS(GetExecutablePath()) + " -coreconverter -infile=take.wav -convert_to=";
    // The expected checksum is that of the bare samples, without the WAV header. It is put in
    // upper case like in the report, and cutting it to 32 characters removes the file name that
    // md5sum appends.
    EXPECT_THAT(folder_.Run(command + "'[Calculate Audio CRC]' --md5"),
                HasSubstr(folder_.Run("sox take.wav -t raw - | md5sum | tr a-f A-F | head -c 32")));
    EXPECT_THAT(folder_.Run(command + "'[Audio Info]'"), HasSubstr("Sample Rate: 44.1 kHz"));
}
