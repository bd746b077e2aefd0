// Tests the test modes of both programs on the command line.

#include "engine/module_lookup.h"
#include "support/folders.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

#include <cstring>

using testing::EndsWith;
using testing::HasSubstr;

namespace
{

// Runs every test once per program. GoogleTest builds a new fixture for each test, so each one
// starts with a fresh folder that holds an empty songs folder, two pictures and six seconds of
// stereo noise in in.wav. That length returns in the tests as lengthms=6000.
class TestModes : public testing::TestWithParam<const char *>
{
protected:
    TestModes()
    {
        folder_.Run("mkdir songs images; convert rose: images/JPEG.jpeg; convert rose: images/PNG.png;"
                    "sox -n -r 44100 -b 16 -c 2 in.wav synth 6 pinknoise gain -3");
        // The programs inherit this variable from the test process. The destructor removes it,
        // because it would otherwise outlive the folder that it points to.
        setenv("QX_TEST_VECTORS", (folder_ / "").c_str(), 1);
    }
    ~TestModes() override { unsetenv("QX_TEST_VECTORS"); }

    // Returns the output of the program, followed by its exit status.
    std::string Run(const std::string &arguments) const
    {
        // The printf adds no line break and follows the output directly, so an answer of exactly
        // "status 0" also proves that the program printed nothing.
        return folder_.Run(std::string(PROGRAM_FOLDER "/") + GetParam() + " " + arguments +
                           "; printf 'status %d' $?");
    }

    const WorkerFolder folder_;
};

// Returns the command that makes a file with this extension. The table has the formats that ffmpeg does not
// choose by the extension.
std::string CommandToMake(const std::string &extension)
{
    // Each command must end where the name of the output file can follow, because the caller
    // appends a space and the path. For .m4b this gives "ffmpeg -v error -i in.wav -f ipod
    // songs/song.m4b".
    constexpr struct {
        std::string_view Extensions, Command;
    } formats[] = {
        {".mp1 .mp2 .m2a .mpa .mpga .mpx .mpg .mpeg", "ffmpeg -v error -i in.wav -f mp3"},
        {".fla", "ffmpeg -v error -i in.wav -f flac"},
        {".bwf", "ffmpeg -v error -i in.wav -f wav"},
        {".aifc", "ffmpeg -v error -i in.wav -f aiff"},
        {".m4b .3gp", "ffmpeg -v error -i in.wav -f ipod"},
        {".mpc .mp+ .mpp", "mpcenc --silent in.wav"},
        {".ape", PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -infile=in.wav "
                                "\"-convert_to=Monkey's Audio\" -outfile"},
        {".dsf", PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -infile=in.wav "
                                "-convert_to=DSD -outfile"},
    };
    // The space added to both sides makes only whole extensions match: ".mp " is not found in
    // ".mp1 .mp2", but the last entry of a row, such as .mpeg, still is.
    for (const auto &[extensions, command] : formats)
        if ((std::string(extensions) + " ").find(extension + " ") != std::string::npos)
            return std::string(command);
    return "ffmpeg -v error -i in.wav";
}

}   // namespace

TEST_P(TestModes, TestTaggingInEveryFormat)
{
    // The list comes from the engine, so a newly supported format is tested without a change here,
    // provided that CommandToMake can make such a file.
    XStrList extensions = ListDecodableTypes(false).Extensions;
    constexpr wchar_t withoutTags[] =
        L".dff .shn .ac3 .eac3 .vqf .mlp .ts .ra .rm .voc .au .snd .amr .awb .wma";
    // Their tags are written by the same code as those of .tta and .mka.
    constexpr wchar_t redundant[] = L" .tak .dts .dtshd .weba";
    // The second list begins with a space, which keeps .wma and .tak apart when the two are
    // joined.
    for (const XStr &extension : XStrList(XStr(withoutTags) + redundant, L" "))
        extensions.RemoveAll(extension);
    for (const XStr &extension : extensions)
        folder_.Run(CommandToMake(extension.ToUTF8()) + " songs/song" + extension.ToUTF8());
    EXPECT_THAT(Run("-test-tagging songs"), EndsWith("\nAll OK\nstatus 0"));
}

TEST_P(TestModes, WriteTheTagsOfAFileAsTextAndCompareThem)
{
    // The two artists become one line with the values joined by "|". The third tag is split at its
    // first equals sign, so its name is "a" and its value "b=c".
    folder_.Run("flac -s --tag='Artist=A' --tag='Artist=B' --tag='a=b=c' --picture=images/PNG.png in.wav");
    EXPECT_EQ(Run("-read-tags in.flac text"), "status 0");
    EXPECT_EQ(Run("-test-tags in.flac text"), "status 0");
    // The program writes UTF-16. The cases below replace the file with plain ASCII text, which
    // -test-tags must read as well.
    const std::string text = folder_.Run("iconv -f UTF-16 -t UTF-8 text");
    EXPECT_THAT(text, testing::StartsWith(
                          "[tags]\r\nartist=A|B\r\na=b=c\r\n_albumart_1_front album cover={binary: "));
    EXPECT_THAT(text, HasSubstr("\r\n[props]\r\naudio quality=Perfect (Lossless)\r\n"));
    EXPECT_THAT(text, EndsWith("\r\n[info]\r\nlengthms=6000\r\n"));

    // The first case passes although artist=C matches nothing, because a second line offers the
    // right value for the same name. It also leaves out the tag "a" and ends a line with a lone
    // \r. The second case fails since "A" is not the whole value "A|B", and the third because its
    // line precedes any section.
    const struct {
        const char *Text, *Answer;
    } cases[] = {
        {"# a comment\n\n[tags]\nartist=C\nartist=A|B\n[info]\rlengthms=6000", "status 0"},
        {"[tags]\nartist=A\n",
         "No match for:\nartist=A\n candidate: artist=A|B\n=== INFO ===\nlengthms=6000\n"
         "=== TAGS ===\nartist=A|B\na=b=c\n"},
        {"artist=A|B\n", "Unexpected input:\nartist=A|B\n=== INFO ===\n"},
    };
    for (const auto &[expected, answer] : cases) {
        folder_.Write("text", XMem(expected, expected + strlen(expected)));
        // Only the start is compared, as the failing answers go on after the quoted part.
        EXPECT_THAT(Run("-test-tags in.flac text"), testing::StartsWith(answer));
    }
    EXPECT_EQ(Run("-test-tags in.flac missing"), "Couldn't open text file for reading\nstatus 255");
    EXPECT_EQ(Run("-read-tags in.txt text"), "No matching decoder found\nstatus 255");
    EXPECT_THAT(Run("-read-tags"), EndsWith("status 255"));
}

TEST_P(TestModes, IgnoreTheSettings)
{
    folder_.Run("flac -s --tag=Organization=Firm in.wav");
    EXPECT_EQ(Run("-read-tags in.flac text"), "status 0");
    folder_.Run("mkdir settings settings/Vellumsong settings/Qxripper");   // none of them existed
    // Both programs get the same settings, so the test works for either parameter. The text was
    // written before they existed, so a setting that changed how tags are read would make the
    // comparison below fail.
    folder_.Run(
        R"(echo '{"HKCU": {"Software": {"Merrowfield": {"Vellumsong": {"Tagging":)"
        R"({"FLACVCMap_Label1": 1}}}}}}' | tee settings/Vellumsong/XRegistry settings/Qxripper/XRegistry)");
    EXPECT_EQ(Run("-test-tags in.flac text"), "status 0");
}

TEST_P(TestModes, FailWithoutFiles)
{
    // The constructor leaves songs empty. A run that finds nothing to test must not count as a
    // success.
    const std::string output = Run("-test-tagging songs");
    EXPECT_THAT(output, testing::StartsWith("No content found in specified folder:\n"));
    EXPECT_THAT(output, EndsWith("status 255"));
}

INSTANTIATE_TEST_SUITE_P(Programs, TestModes, testing::Values("vellumsong-converter", "vellumsong-ripper"));
