// Shell commands replace the encoder programs, to test their input and the handling of their exit.

#include "core/threads/threads.h"
#include "described_encoder.h"
#include "support/lossy_audio.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

#include <csignal>

#include <sys/stat.h>

using testing::HasSubstr;

namespace
{

// The constructor publishes the folder through the static pointer, because DescribedEncoder is
// made from the module tables and gets no argument. The pointer must be set before a conversion
// creates the encoder, whose constructor dereferences it.
class CLIEncoders : public testing::Test
{
protected:
    CLIEncoders() { DescribedEncoder::Folder = &folder_; }

    // Writes a shell script and a description that names it as the program. The directives are
    // placed directly before "[clistring]", so they must be empty or end with a line break, as
    // "[qxnotag]\n" does.
    void Describe(const std::string &script, const std::string &commandLine,
                  const std::string &directives = "", const std::string &extension = ".out")
    {
        WriteText("program", "#!/bin/sh\n" + script + "\n");
        // The system only starts the script as a program if it is executable.
        chmod((folder_ / "program").c_str(), 0755);
        WriteText("encoder.txt", "[codec]\n" + extension + "\n" + (folder_ / "program") + "\n" + directives +
                                     "[clistring]\n" + commandLine + "\n");
    }
    void WriteText(const std::string &name, const std::string &text) const
    {
        folder_.Write(name, XMem(text.begin(), text.end()));
    }
    std::string ReadText(const std::string &name) const
    {
        const XMem bytes = folder_.Read(name);
        return {bytes.begin(), bytes.end()};
    }
    // Makes one second of a tone. The options stand before the output name, so ffmpeg applies them
    // to the file it writes, and -y lets it replace an earlier one.
    void MakeSource(const std::string &options = "")
    {
        folder_.Run("ffmpeg -v error -y -f lavfi -i sine=d=1 " + options + " in.wav");
    }

    ModuleFolder folder_;
};

}   // namespace

TEST_F(CLIEncoders, GetTheirArgumentsWithAnyTags)
{
    // The title holds quotes, shell commands, a backslash and a placeholder. All must reach the
    // program as plain text, and "[artist]" inside the title must not be replaced in turn.
    const std::string title = "a 'b' $(touch x) `touch x` \\ [artist], \\";
    const std::string output = "o \"[title],  $(touch x)\\\r.out";
    // The script writes each argument between angle brackets, so that empty and split arguments
    // can be seen. Then it copies its standard input to the third argument, the output file.
    Describe("for word; do printf '<%s>' \"$word\"; done >" + (folder_ / "arguments") + "; cat >\"$3\"",
             "-t \"[title] / [artist]\" \"[outfile]\" [genre] \"[genre]\" [IFVALUE]genre,-g,-n [title][] -",
             "[qxnotag]\n");
    MakeSource();
    NTag tags;
    tags.Add(L"Title", XStr::FromUTF8(title));
    tags.Add(L"Artist", L"say \"x\"");
    ASSERT_TRUE(folder_.WriteTags("in.wav", tags));
    EXPECT_TRUE(folder_.Convert("in.wav", output, L"Described")) << folder_.TakeErrors();
    // The genre is empty: without quotes its argument disappears, with quotes it stays as <>, and
    // IFVALUE takes its second choice, -n. The double quotes in the artist become single ones, so
    // they cannot end the quoted argument.
    EXPECT_EQ(ReadText("arguments"),
              "<-t><" + title + " / say 'x'><" + (folder_ / output) + "><><-n><" + title + "><->");
    // This file would exist if a shell had run the "touch x" of the title or of the output name.
    EXPECT_FALSE(std::filesystem::exists(folder_ / "x"));
    // The program must receive all of the audio, with a header for an unknown length.
    EXPECT_EQ(ReadText(output).substr(0, 8), "RIFF\xff\xff\xff\xff");
    // After 44 bytes of header comes one second of 44100 mono samples with 2 bytes each, 88244
    // bytes in total.
    EXPECT_EQ(folder_.Read(output).size(), 44 + 2 * 44100u);
}

TEST_F(CLIEncoders, CanRequireAFileAndAnotherExtension)
{
    // The script reports the paths it received and writes a line to its error output, which must
    // appear as information because the program succeeds.
    Describe("cp \"$1\" \"$2\"; echo \"$1 $2\" >" + (folder_ / "files") + "; echo done >&2",
             "[infile] [outfile]", "[forceextension]\n");
    MakeSource("-ar 48000 -ac 5 -c:a pcm_f32le");
    EXPECT_TRUE(folder_.Convert("in.wav", "song.wav", L"Described")) << folder_.TakeErrors();
    EXPECT_EQ(folder_.Hash("song.wav"), folder_.Hash("in.wav"));
    std::istringstream files(ReadText("files"));
    std::string in, out;
    files >> in >> out;
    // The program gets a temporary name with the extension from the description, and the result is
    // then found as "song.wav". Its input is a temporary file as well, and neither may remain.
    EXPECT_EQ(out, folder_ / "song.temp.out");
    EXPECT_FALSE(std::filesystem::exists(in) || std::filesystem::exists(out));
    EXPECT_EQ(folder_.TakeInformation(), "[encoder] done\r\n");
}

// A conversion fails if the program reports a status or dies from a signal, even when an output
// file exists: the script with cp writes a whole file before it exits with 1. Success without any
// output is also a failure. Text from the error output is appended to the status.
TEST_F(CLIEncoders, FailTheConversionIfTheyFail)
{
    MakeSource();
    const struct {
        const char *Script, *CommandLine, *Error;
    } cases[] = {
        {"cat >\"$1\"; echo no space >&2; exit 3", "[outfile]", "ended with status 3; no space"},
        {"head -c 1000 >\"$1\"; kill -9 $$", "[outfile]", "was ended by signal 9"},
        {"cat >/dev/null", "[outfile]", "No file was created by the encoder"},
        {"cat >/dev/null; rm \"$1\"", "[outfile]", "No file was created by the encoder"},
        {"cp \"$2\" \"$1\"; exit 1", "[outfile] [infile]", "ended with status 1"},
        {"exit 0", "no file", "Error [outfile] not specified on command line."},
    };
    for (const auto &[script, commandLine, error] : cases) {
        Describe(script, commandLine);
        EXPECT_FALSE(folder_.Convert("in.wav", "song.out", L"Described")) << script;
        EXPECT_THAT(folder_.TakeErrors(), HasSubstr(error)) << script;
    }
    // The last two failures happen before any program runs: first the description is missing, then
    // the program that it names.
    folder_.Run("rm encoder.txt");
    EXPECT_FALSE(folder_.Convert("in.wav", "song.out", L"Described"));
    EXPECT_THAT(folder_.TakeErrors(), testing::ContainsRegex("Unable to open '.*/encoder.txt'"));
    WriteText("encoder.txt", "[codec]\n.out\nno-such-program\n[clistring]\n[outfile]\n");
    EXPECT_FALSE(folder_.Convert("in.wav", "song.out", L"Described"));
    EXPECT_THAT(folder_.TakeErrors(), HasSubstr("Encoder binary not found:\r\nno-such-program"));
}

// When the user cancels, the encoder must not wait for its program, and must end it.
TEST_F(CLIEncoders, AreStoppedIfTheUserCancels)
{
    MakeSource();
    // The first command line sends the audio through standard input, which sleep never reads, so
    // writing can block. The second passes a file, so the encoder only waits for the program to
    // end.
    for (const char *commandLine : {"[outfile]", "[outfile] [infile]"}) {
        // exec replaces the shell by sleep in the same process, so the written number is that of
        // the process which must be ended.
        Describe("echo $$ >" + (folder_ / "pid") + "; exec sleep 1000", commandLine);
        KL::thread run("run", KL::thread::Abortable);
        run.start([this] { EXPECT_FALSE(folder_.Convert("in.wav", "song.out", L"Described")); });
        // The shell creates the file before echo fills it, so its existence alone does not mean
        // that the number can be read.
        while (!std::filesystem::exists(folder_ / "pid") || ReadText("pid").empty())
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        run.abortAndJoin();
        // Signal 0 is not delivered and only tests whether the process exists. The call fails once
        // the process is gone.
        EXPECT_NE(kill(std::stoi(ReadText("pid")), 0), 0);
        // Otherwise the next round would find the old number and cancel before its own program has
        // started.
        folder_.Run("rm pid");
    }
}

TEST_F(CLIEncoders, FailWhenTheDiskIsFull)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a small disk.";
    // At 128 kbit/s, 20 seconds need about 320 kB, which must be more than the disk can hold.
    folder_.Run("sox -R -n -r 44100 -c 2 in.wav synth 20 pinknoise");
    for (const wchar_t *encoder : {L"m4a FDK (AAC)", L"Apple AAC"})
        EXPECT_FALSE(folder_.Convert("in.wav", disk.Path() + "song.m4a", encoder));
}

// The programs assume the usual speakers.
TEST_F(CLIEncoders, KeepTheSpeakers)
{
    constexpr wchar_t aac[] = L"m4a FDK (AAC)";
    EXPECT_EQ(FindAcceptedLayouts(folder_, aac, "out.m4a"), "quad(side) 5.0(side) 6.1 7.1 ");
    MakeTones(folder_, 7, "in.wav");
    // The filter keeps the order of the channels and only names their speakers. In 6.1, the rear
    // centre is the fifth channel, before the two side channels.
    folder_.Run("ffmpeg -v error -i in.wav -af 'channelmap=0|1|2|3|4|5|6:6.1' named.wav");
    ASSERT_TRUE(folder_.Convert("named.wav", "out.m4a", aac)) << folder_.TakeErrors();
    EXPECT_EQ(FindTones(folder_.Decode("out.m4a"), 7, 48000),
              (std::vector{300, 400, 500, 60, 800, 900, 700}));   // the rear centre is the last channel
}

// Above 48 kHz, the encoders would need more bits for the same sound, and many players fail.
TEST_F(CLIEncoders, ResampleToARateThatAACPlayersSupport)
{
    const struct {
        const char *Rate;
        const wchar_t *Encoder;
        const char *Expected;
    } cases[] = {
        {"6000", L"m4a FDK (AAC)", "8000\n"},
        {"37800", L"m4a FDK (AAC)", "44100\n"},
        {"96000", L"m4a FDK (AAC)", "48000\n"},
        {"88200", L"Apple AAC", "48000\n"},
    };
    // The nearest higher rate is taken up to 48 kHz, so 37800 becomes 44100. Rates above that end
    // at 48000, even 88200, which is twice 44100.
    for (const auto &[rate, encoder, expected] : cases) {
        folder_.Run(std::string("sox -R -n -r ") + rate + " -c 2 in.wav synth 0.5 sine 440 gain -6");
        EXPECT_TRUE(folder_.Convert("in.wav", "song.m4a", encoder)) << folder_.TakeErrors();
        EXPECT_EQ(folder_.Run("ffprobe -v error -of csv=p=0 song.m4a -show_entries stream=sample_rate"),
                  expected);
    }
}

TEST_F(CLIEncoders, MakeAACFilesFromStoredSettings)
{
    // These are 144000 whole samples, or 140.625 AAC frames of 1024, so the encoder must fill up
    // its last frame.
    folder_.Run("sox -R -n -r 48000 -c 2 -b 24 in.wav synth 3.00001 pinknoise");
    // Empty options must give the default of 128 kbit/s. In the stored ones, {qt} stands for a
    // quotation mark, because the whole command is already inside quotes. One command reads
    // standard input and the other a file.
    const struct {
        const wchar_t *Encoder, *Options;
        int BitRate;
    } cases[] = {
        {L"m4a FDK (AAC)", L"", 128000},
        {L"m4a FDK (AAC)", L"-cli_cmd=\"-b 96000 -p 2 --ignorelength -S -o {qt}[outfile]{qt} -\"", 96000},
        {L"Apple AAC", L"", 128000},
        {L"Apple AAC", L"-cli_cmd=\"-f m4af -d aac -b 256000 -q 0 {qt}[infile]{qt} {qt}[outfile]{qt}\"",
         256000},
    };
    for (const auto &[encoder, options, bitRate] : cases) {
        EXPECT_TRUE(folder_.Convert("in.wav", "song.m4b", encoder, options)) << folder_.TakeErrors();
        const std::string probe = "ffprobe -v error -of csv=p=0 song.m4b -show_entries stream=bit_rate";
        EXPECT_NEAR(std::stoi(folder_.Run(probe)), bitRate, 0.1 * bitRate);
        // Three seconds of 48000 stereo samples with 2 bytes per channel are 576000 bytes. The
        // size only matches if the samples that AAC adds at the start and the end are removed
        // again.
        EXPECT_EQ(folder_.Decode("song.m4b").size(), 3 * 48000 * 4);
    }
}
