// For each source format, a conversion must write all fields under the names that other programs read, and
// fields must be editable in the source itself. Other programs create the sources and read the results.

#include "support/folders.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

#include <regex>

using testing::HasSubstr;

namespace
{

// Vorbis comments and APE tags have a label in addition to the publisher, and ffmpeg writes a comment to
// Vorbis comments as a description.
const std::string WithLabel = "-metadata publisher= -metadata label=Firm";
// These options come after the common ones in MakeWithFFmpeg, where a later value of a key
// replaces the earlier one and an empty value drops the key. So publisher=Firm becomes label=Firm,
// and comment=Remark disappears.
const std::string InVorbisComments = WithLabel + " -metadata comment=";

// ffmpeg writes them only to formats that allow any name.
const std::string Named = "initial key|lyricist|mood|movement.*|original date|remixer";

// One row of the table at the end. NotWritten and NotRead hold alternatives of a regular
// expression that RemoveFields takes out of the expected text. The default "-" matches no field,
// so nothing is removed.
struct Source {
    std::string File;
    std::string Options = "";       // for ffmpeg, which creates the file
    std::string NotWritten = "-";   // fields that ffmpeg does not write to this format
    std::string NotRead = "-";      // fields that ffmpeg does not read from this format
    // If false, the test ends after the conversions and doesn't edit the source.
    bool IsTaggable = true;
    std::string Command = "";   // creates the file if ffmpeg can't; the tags are in tags.wv and tags.mp3
};

// GoogleTest finds this function through the namespace of Source, so it must stay beside the type.
// Failure messages then show the file name instead of the bytes of the structure.
void PrintTo(const Source &source, std::ostream *out)
{
    *out << source.File;
}

// The constructor creates the source file before the test body runs, so the test can rely on
// GetParam().File being in folder_.
class TagFields : public testing::TestWithParam<Source>
{
protected:
    TagFields()
    {
        // Must come first, because both ffmpeg and the commands of the table read in.wav.
        folder_.Run("sox -n -r 48000 -b 16 -c 1 in.wav synth 0.3 sine 440");
        if (GetParam().Command.empty()) {
            MakeWithFFmpeg(GetParam().Options, GetParam().File);
        } else {
            // Both files must exist before the command runs, since it copies its tags from one of
            // them. The WavPack file gets a label instead of a publisher because its tags go to
            // formats with APE tags.
            MakeWithFFmpeg(WithLabel, "tags.wv");
            MakeWithFFmpeg("", "tags.mp3");
            folder_.Run(GetParam().Command);
        }
    }
    // The common fields come first, then the options, which can therefore override them, then the
    // file, whose extension selects the format unless an option like "-f webm" does.
    void MakeWithFFmpeg(const std::string &options, const std::string &file) const
    {
        folder_.Run(
            "ffmpeg -v error -i in.wav -metadata title=Song -metadata artist=Singer -metadata "
            "album=Album -metadata album_artist=Band -metadata track=3/12 -metadata disc=1/2 -metadata "
            "date=1999 -metadata genre=Folk -metadata composer=Writer -metadata comment=Remark "
            "-metadata copyright=Owner -metadata publisher=Firm -metadata grouping=Group "
            "-metadata lyricist=Poet -metadata initialkey=Am -metadata language=eng -metadata mood=Calm "
            "-metadata originaldate=1985 -metadata remixer=Mixer -metadata movementname=Largo "
            "-metadata movement=2 -metadata movementtotal=4 " +
            options + " " + file);
    }
    // Removes the lines of missing fields.
    static std::string RemoveFields(const std::string &names, const std::string &fields)
    {
        // The match begins with the line break before a name and ends before the next one, so a
        // whole line disappears: without "comment", "\nartist=Singer\ncomment=Remark\ntitle=Song"
        // becomes "\nartist=Singer\ntitle=Song". The texts must therefore start with a line break,
        // or their first field could not be removed. A dot stands for any one character, so
        // "album.artist" fits both "album artist" and "album_artist", the two spellings in the
        // expected texts.
        return std::regex_replace(fields, std::regex("\n(" + names + ")=[^\n]*"), "");
    }
    std::string PrintFields(const std::string &file) const
    {
        // The line break in front makes the output comparable with the expected text, which starts
        // with one for RemoveFields. The filter drops the lines that name the encoder, which are
        // not among the fields under test.
        return "\n" +
               folder_.Run("/usr/bin/python3 '" SOURCE_FOLDER "/tests/tasks/print_fields.py' " + file +
                           " | grep -vi '^encod\\|^TSSE\\|^TENC\\|^©enc\\|iTunes:encod\\|^TXXX:encod'");
    }

    const WorkerFolder folder_;
};

}   // namespace

// The conversions must precede the editing, because the latter changes the source file itself.
TEST_P(TagFields, AreConvertedAndEdited)
{
    const std::string file = GetParam().File;
    // The fields are sorted by name, and a number and its total share one value: movement=2 and
    // movementtotal=4 are expected as 2/4. Publisher or label, whichever the source has, is
    // expected as the label.
    const std::string fields =
        "\nalbum=Album\nalbum artist=Band\nartist=Singer\ncomment=Remark\ncomposer=Writer\n"
        "copyright=Owner\ndisc=1/2\ngenre=Folk\ngrouping=Group\ninitial key=Am\nlabel=Firm\n"
        "language=eng\nlyricist=Poet\nmood=Calm\nmovement=2/4\nmovement name=Largo\noriginal date=1985\n"
        "remixer=Mixer\ntitle=Song\ntrack=3/12\nyear=1999\n";
    // The first pair names its type; the pairs in braces take theirs from it.
    for (const auto &[target, encoder] : {std::pair<std::string, std::string>("out.mp3", "mp3 (Lame)"),
                                          {"out.m4a", "Apple Lossless"},
                                          {"out.flac", "FLAC"}}) {
        EXPECT_EQ(folder_.Convert(file, encoder, "", target), "");
        EXPECT_EQ(PrintFields(target), RemoveFields(GetParam().NotWritten, fields)) << target;
    }
    if (!GetParam().IsTaggable)
        return;

    // Each new value differs from the one that ffmpeg wrote, so a field that was left as it was
    // shows up in the comparison below.
    EXPECT_EQ(
        folder_.Convert(file, "[ID Tag Update]",
                        "'-add0=title=Tune' '-add1=artist=Choir' '-add2=album=Record' '-add3=album "
                        "artist=Group' -add4=track=4/13 -add5=disc=2/3 -add6=year=2001 -add7=genre=Jazz "
                        "-add8=composer=Poet -add9=comment=Note"),
        "");
    // Some formats keep their tags in the stream instead of the file, so both are queried. Then
    // sed removes the prefix, turns the names into lower case and cuts totals, so that
    // "TAG:TRACK=4/13" becomes "track=4". Sorting in the C locale puts "album=" before
    // "album_artist=" on any system, and grep keeps just the ten edited fields.
    EXPECT_EQ("\n" + folder_.Run("ffprobe -v error -show_entries format_tags:stream_tags -of default=nw=1 " +
                                 file +
                                 " | sed 's/^TAG://; s/^[^=]*=/\\L&/; s,/.*,,' | LC_ALL=C sort | grep "
                                 "'^\\(album\\(\\|_artist\\)\\|artist\\|comment\\|composer\\|date\\|disc"
                                 "\\|genre\\|title\\|track\\)='"),
              RemoveFields(
                  GetParam().NotRead,
                  "\nalbum=Record\nalbum_artist=Group\nartist=Choir\ncomment=Note\ncomposer=Poet\ndate=2001\n"
                  "disc=2\ngenre=Jazz\ntitle=Tune\ntrack=4\n"));
}

// The files form a chain: each result is the source of the next conversion, so the tempo must be
// read from MP4, MP3, FLAC and WavPack as well as written to them.
TEST(Tempo, IsWrittenToTheFieldOfEachFormat)
{
    const WorkerFolder folder;
    folder.Run("sox -n in.wav synth 0.3 sine 440");
    EXPECT_EQ(folder.Convert("in.wav", "Apple Lossless", "", "a.m4a"), "");
    EXPECT_EQ(folder.Convert("a.m4a", "[ID Tag Update]", "-add0=tempo=120"), "");
    std::string source = "a.m4a";
    for (const auto &[target, encoder] : {std::pair<std::string, std::string>("b.mp3", "mp3 (Lame)"),
                                          {"b.flac", "FLAC"},
                                          {"b.wv", "WavPack"},
                                          {"b.m4a", "Apple Lossless"}}) {
        EXPECT_EQ(folder.Convert(source, encoder, "", target), "");
        // The tempo is already 120 after the conversion. Without the detour to 121, an edit that
        // did nothing would pass, too.
        EXPECT_EQ(folder.Convert(target, "[ID Tag Update]", "-add0=tempo=121"), "") << target;
        EXPECT_EQ(folder.Convert(target, "[ID Tag Update]", "-add0=tempo=120"), "") << target;
        // The filter accepts both names, so a second field that was left behind under the other
        // one would add a line and fail the comparison.
        EXPECT_THAT(folder.Run("/usr/bin/python3 '" SOURCE_FOLDER "/tests/tasks/print_fields.py' " + target +
                               " | grep -i 'tempo\\|bpm'"),
                    "tempo=120\n")
            << target;
        source = target;
    }
}

// The number and the word are separate fields in the first file. Editing the number must leave the
// word alone in each format of the chain.
TEST(Tempo, HasWordsBesideTheNumber)
{
    const WorkerFolder folder;
    folder.Run("sox -n in.wav synth 0.3 sine 440; flac -s in.wav -T BPM=120 -T TEMPO=Allegro -o a.flac");
    std::string source = "a.flac";
    for (const auto &[target, encoder] : {std::pair<std::string, std::string>("b.mp3", "mp3 (Lame)"),
                                          {"b.wv", "WavPack"},
                                          {"b.m4a", "Apple Lossless"},
                                          {"b.flac", "FLAC"}}) {
        EXPECT_EQ(folder.Convert(source, encoder, "", target), "");
        EXPECT_EQ(folder.Convert(target, "[ID Tag Update]", "-add0=BPM=121"), "") << target;
        // Since metaflac reads FLAC files, the fields of each target are inspected through another
        // conversion. The copy is deleted afterwards so that the next round can't read an old one.
        EXPECT_EQ(folder.Convert(target, "FLAC", "", "read.flac"), "");
        EXPECT_EQ(
            folder.Run("metaflac --export-tags-to=- read.flac | grep 'BPM\\|TEMPO' | sort; rm read.flac"),
            "BPM=121\nTEMPO=Allegro\n")
            << target;
        source = target;
    }
}

// The names are those of the mapping tables that taggers publish.
TEST(TagFields, HaveTheNamesThatTaggersRead)
{
    const WorkerFolder folder;
    // The script runs in two modes: "write" puts the fields into a source, and "check" is expected
    // to print nothing if a target has them.
    const std::string witness = "/usr/bin/python3 '" SOURCE_FOLDER "/tests/tasks/tagger_fields.py' ";
    const std::pair<std::string, std::string> formats[] = {
        {"mp3", "mp3 (Lame)"}, {"m4a", "Apple Lossless"}, {"flac", "FLAC"}, {"wv", "WavPack"}};
    folder.Run("sox -n in.wav synth 0.3 sine 440");
    // Each of the four formats is converted to all four, including itself, which makes 16
    // conversions. The source needs no encoder name because ffmpeg goes by the extension.
    for (const auto &[source, unused] : formats) {
        const std::string file = "in." + source;
        folder.Run("ffmpeg -v error -i in.wav " + file + " && " + witness + "write " + file);
        for (const auto &[target, encoder] : formats) {
            EXPECT_EQ(folder.Convert(file, encoder, "", "out." + target), "");
            EXPECT_EQ(folder.Run(witness + "check out." + target), "") << source << " to " << target;
        }
    }
}

// FFmpeg writes some fields of MP3 files to other formats like this.
TEST(TagFields, MayHaveTheNamesOfTheirFrames)
{
    const WorkerFolder folder;
    folder.Run("sox -n in.wav synth 0.3 sine 440; flac -s in.wav -T TSRC=DEA120000001 -T TCMP=1 -T TBPM=120 "
               "-T TSOC=Bach -T lyrics-eng=La");
    EXPECT_EQ(folder.Convert("in.flac", "mp3 (Lame)", "", "out.mp3"), "");
    // If a frame is missing, getall() returns an empty list and the index raises an exception, so
    // the expected line is not printed.
    EXPECT_EQ(folder.Run("/usr/bin/python3 -c 'from mutagen import id3; tags = id3.ID3(\"out.mp3\");"
                         "print(*(tags.getall(name)[0] for name in (\"TSRC\", \"TCMP\", \"TBPM\", \"TSOC\", "
                         "\"USLT\")))'"),
              "DEA120000001 1 120 Bach La\n");
}

// The first picture is of the type "Other", which is not a cover if there is another one.
TEST(Pictures, KeepTheirTypes)
{
    const WorkerFolder folder;
    // The number before the bars is the picture type: 0 is "Other" and 3 is the front cover.
    folder.Run("sox -n in.wav synth 0.3 sine 440; convert -size 9x9 xc:red a.png; convert -size 9x9 xc:blue "
               "b.png; flac -s in.wav --picture='0||||a.png' --picture='3||||b.png' -o in.flac");
    // FLAC files list their pictures in an attribute, while ID3 frames with a type are found among
    // the tag values. APE tags have no type numbers, so the names of their cover fields are
    // returned instead. Sorting makes the result independent of the order in the file.
    const auto types = [&](const std::string &file) {
        return folder.Run("/usr/bin/python3 -c '\n"
                          "from mutagen import File\n"
                          "file = File(\"" +
                          file +
                          "\")\n"
                          "pictures = getattr(file, \"pictures\", None) or file.tags.values()\n"
                          "types = [int(p.type) for p in pictures if hasattr(p, \"type\")]\n"
                          "print(sorted(types or [key for key in file.tags.keys() if \"Cover\" in key]))'");
    };
    for (const auto &[target, encoder, expected] :
         {std::tuple("out.mp3", "mp3 (Lame)", "[0, 3]\n"),
          {"out.flac", "FLAC", "[0, 3]\n"},
          {"out.wv", "WavPack", "['Cover Art (front)', 'Cover Art (other)']\n"}}) {
        EXPECT_EQ(folder.Convert("in.flac", encoder, "", target), "");
        EXPECT_EQ(types(target), expected) << target;
    }
}

TEST(Pictures, AreRemovedOneByOneFromMatroska)
{
    const WorkerFolder folder;
    folder.Run("sox -n in.wav synth 0.3 sine 440; convert -size 9x9 xc:red a.png; convert -size 9x9 xc:blue "
               "b.png");
    folder.Run("ffmpeg -v error -i in.wav -attach a.png -metadata:s:t:0 mimetype=image/png -metadata:s:t:0 "
               "filename=cover.png -attach b.png -metadata:s:t:1 mimetype=image/png -metadata:s:t:1 "
               "filename=back.png in.mka");
    // The option names one picture by its type. The attachment cover.png must go, and back.png
    // must remain.
    EXPECT_EQ(folder.Convert("in.mka", "[ID Tag Update]", "'-delsingle0=_albumart_1_Front Album Cover'"), "");
    EXPECT_EQ(folder.Run("ffprobe -v error -show_entries stream_tags=filename -of default=nw=1:nk=1 in.mka"),
              "back.png\n");
}

TEST(TagFields, AreRemovedByEmptyValues)
{
    const WorkerFolder folder;
    folder.Run("sox -n in.wav synth 0.3 sine 440");
    for (const std::string file : {"a.flac", "a.ogg", "a.opus", "a.mp3", "a.wv", "a.m4a", "a.mka"}) {
        folder.Run("ffmpeg -v error -i in.wav -metadata title=Song -metadata genre=Old " + file);
        EXPECT_EQ(folder.Convert(file, "[ID Tag Update]", "-add0=genre="), "");
        // Counts the lines with the title or the old genre. One line means that the genre is gone
        // and the title is still there; 2 would mean that nothing was removed, and 0 that the
        // title was lost as well.
        EXPECT_EQ(folder.Run("ffprobe -v error -show_entries format_tags:stream_tags " + file +
                             " | grep -ic 'song\\|=old'"),
                  "1\n")
            << file;
    }
}

// The result starts with a semicolon so that it can be appended to another command. The script is
// put in single quotes for the shell and must therefore use double quotes itself.
static std::string RunMutagen(const std::string &script)
{
    return "; /usr/bin/python3 -c 'from mutagen import File; " + script + "'";
}
// Saves the APE tags of tags.wv to another file, which must exist already. The rows for Musepack
// and Monkey's Audio use this after their encoders.
static std::string CopyTagsFromWavPack(const std::string &file)
{
    return RunMutagen("File(\"tags.wv\").tags.save(\"" + file + "\")");
}
// The last argument names each test after the extension, as "a.wma" becomes "wma". File names must
// therefore start with "a." and have different extensions, since GoogleTest requires unique names.
// The quotes and backslashes in the name of Monkey's Audio end a quoted shell string, add an
// apostrophe and open the string again.
INSTANTIATE_TEST_SUITE_P(
    EachFormat, TagFields,
    testing::Values(
        Source{"a.wma", "", "-", "-", false}, Source{"a.mka"}, Source{"a.weba", "-c:a libopus -f webm"},
        Source{"a.caf"}, Source{"a.spx", "-ar 8000 " + InVorbisComments, "comment"},
        Source{"a.tta", WithLabel}, Source{"a.wv", WithLabel}, Source{"a.mp3"},
        Source{"a.aiff", "-write_id3v2 1"}, Source{"a.m4a", "", "label|language|" + Named},
        Source{"a.flac", InVorbisComments, "comment"}, Source{"a.ogg", InVorbisComments, "comment"},
        Source{"a.opus", InVorbisComments, "comment"},
        Source{"a.oga", "-c:a flac " + InVorbisComments, "comment", "-", false},
        Source{"a.mpc", "", "-", "-", true, "mpcenc --silent in.wav a.mpc" + CopyTagsFromWavPack("a.mpc")},
        Source{"a.ape", "", "-", "-", true,
               WorkerFolder::Command("in.wav", "Monkey'\\''s Audio", "", "a.ape") +
                   CopyTagsFromWavPack("a.ape")},
        Source{"a.dsf", "", "-", "-", true,
               WorkerFolder::Command("in.wav", "DSD", "", "a.dsf") +
                   RunMutagen("file = File(\"a.dsf\"); file.tags or file.add_tags();"
                              "file.tags.update(File(\"tags.mp3\").tags); file.save()")},
        Source{"a.wav", "", "album.artist|disc|composer|label|grouping|" + Named,
               "album.artist|disc|composer"},
        Source{"a.au", "",
               "album.artist|disc|composer|label|comment|copyright|year|grouping|language|" + Named, "-",
               false}),
    [](const auto &info) { return info.param.File.substr(2); });
