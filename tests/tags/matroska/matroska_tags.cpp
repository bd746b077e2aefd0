/*
 * Checks reading, writing and deleting of tags in Matroska audio files by letting ffmpeg and
 * mkvmerge judge the results. Each test builds a folder whose shell commands create a.mka, edits
 * that file through MatroskaTags, reads it back and compares what other programs see in it. The
 * parameterised tests repeat this for each entry of Muxers; the others prepare special tags,
 * mostly by rewriting tags.xml before mkvmerge runs. Later tests cover a full disk, damaged bytes
 * and huge declared sizes, where an edit or a read has to fail cleanly.
 */
#include "tags/matroska/matroska_tags.h"

#include "support/damage.h"
#include "support/print_text.h"
#include "support/small_disk.h"
#include "tags/matroska/element_ids.h"

#include <gmock/gmock.h>

#include <utility>

using testing::HasSubstr;
using testing::Not;

namespace
{

// Creates files with chapters, a font, a picture and tags.
constexpr char Sources[] =
    "ffmpeg -v error -f lavfi -i anoisesrc=d=1:r=8000:seed=1 in.flac; echo glyphs > font.ttf;"
    "ffmpeg -v error -f lavfi -i color=s=16x16 -frames 1 Cover.png -frames 1 other.jpg;"
    "printf ';FFMETADATA1\\nGENRE=Folk\\n[CHAPTER]\\nTIMEBASE=1/10\\nSTART=0\\nEND=5\\ntitle=One\\n' > meta;"
    "printf 'CHAPTER01=00:00:00.000\\nCHAPTER01NAME=One\\n' > chapters;"
    "echo '<Tags><Tag><Simple><Name>GENRE</Name><String>Folk</String></Simple></Tag></Tags>' > tags.xml;";
// Stops before the name of the output, so that callers can append further options and then the
// file. The audio is copied, while the tags and chapters come from the second input, meta. The
// font is attached before the picture, and Contents() relies on this order.
const std::string FFmpeg =
    "ffmpeg -v error -y -i in.flac -i meta -map_metadata 1 -c:a copy -cluster_time_limit 300 "
    "-attach font.ttf -metadata:s:t:0 mimetype=font/ttf "
    "-attach Cover.png -metadata:s:t:1 mimetype=image/png -f matroska ";
// Names its output already, so callers put commands that change tags.xml in front of it and append
// only options. The tags in tags.xml have no target level unless a test adds one.
const std::string MkvMerge = "LC_ALL=C mkvmerge -q -o a.mka --chapters chapters --global-tags tags.xml "
                             "--attach-file font.ttf --attach-file Cover.png in.flac";
// Covers different layouts: with and without checksums, and written to standard output, where
// ffmpeg cannot seek back to fill in sizes that it learns only at the end. Tests refer to these
// entries by index.
const std::string Muxers[] = {FFmpeg + "a.mka", FFmpeg + "-write_crc32 0 a.mka", FFmpeg + "- > a.mka",
                              MkvMerge};

// A scratch folder with one a.mka, and the edits and checks that the tests share. The file is made
// anew for each object, so tests do not see each other's edits.
class MatroskaFolder : public ScratchFolder
{
public:
    // Sources ends with a semicolon, so the muxer's commands continue the same shell line and can
    // use or replace the files made before them.
    explicit MatroskaFolder(const std::string &muxer) { Run(Sources + muxer); }

    // Initialised before the constructor's body runs, so it can only name the file, which does not
    // exist yet.
    const XStr Path = PathFromOS(*this / "a.mka");

    // A failed read is reported but does not end the test, and whatever was read until then is
    // returned. An ASSERT macro cannot be used in a function that returns a value.
    NTag ReadTags() const
    {
        NTag tags;
        EXPECT_TRUE(MatroskaTags::Read(Path, tags, {}));
        return tags;
    }
    // Passes just one field to Write. Many tests depend on the fields that are not passed staying
    // as they are.
    bool Set(const wchar_t *name, const XStr &value) const
    {
        NTag tags;
        tags.Add(name, value);
        return MatroskaTags::Write(Path, tags, {});
    }
    // Returns everything that tag edits must not change, and all warnings of the programs that read it.
    std::string Contents() const
    {
        // Hashes only the audio streams, as pictures may change. Attachment 1 is the font, since
        // it was attached first. The negated grep succeeds if it finds nothing; otherwise the
        // lines it finds become part of the result and differ from those of an untouched file.
        return Run(
            "ffmpeg -v error -i a.mka -map 0:a -f md5 - && export LC_ALL=C && mkvextract a.mka chapters &&"
            "mkvextract -q a.mka attachments 1:extracted && cat extracted && mkvinfo -a a.mka > outline &&"
            "! grep -iE 'warning|error|unknown element|resync' outline");
    }
    // Shows the tags of the whole file together with those of its streams, so a value left behind
    // at either place is found. Attachments are streams too, which is why tests can look for the
    // names of pictures here.
    std::string Probe() const
    {
        return Run("ffprobe -v error -show_entries format_tags:stream_tags -of flat a.mka");
    }
};

class MatroskaEdits : public testing::TestWithParam<int>
{
};

}   // namespace

TEST_P(MatroskaEdits, ChangeNothingButTagsAndPictures)
{
    const MatroskaFolder folder(Muxers[GetParam()]);
    const std::string contents = folder.Contents();
    const std::wstring lyrics(6000, L'x');
    NTag tags = folder.ReadTags();
    EXPECT_EQ(tags.GetValue(L"Genre"), L"Folk");
    ASSERT_TRUE(tags.FindAlbumArt(1));
    EXPECT_EQ(tags.FindAlbumArt(1)->Data, folder.Read("Cover.png"));

    // Writing back exactly what was read must leave every byte as it was.
    const XMem before = folder.Read("a.mka");
    ASSERT_TRUE(MatroskaTags::Write(folder.Path, tags, {}));
    EXPECT_TRUE(folder.Read("a.mka") == before);

    // The new set has no genre, so finding GENRE="Folk" below proves that a write keeps fields
    // that it was not given.
    tags = {};
    // The type of the list is deduced from its first element, so that one must stay an explicit
    // pair. The \r in the artist separates two values of one field.
    for (const auto &[name, value] : {std::pair(L"Title", L"Één"),
                                      {L"Album", L"All"},
                                      {L"Artist", L"A\rB"},
                                      {L"Album Artist", L"C"},
                                      {L"Track", L"3/12"},
                                      {L"Disc", L"2"},
                                      {L"Year", L"1999"},
                                      {L"Lyrics", lyrics.c_str()}})
        tags.Add(name, value);
    tags.AddAlbumArt(3, L"", folder.Read("other.jpg"));
    tags.AddAlbumArt(4, L"", folder.Read("Cover.png"));
    ASSERT_TRUE(MatroskaTags::Write(folder.Path, tags, {}));
    const NTag read = folder.ReadTags();
    // Compares the data as well as the text, which covers the two pictures.
    for (const STInternalTag &field : tags.Tags)
        EXPECT_TRUE(read.Contains(field.Name) && read.GetValue(field.Name) == field.Value &&
                    read.Find(field.Name)->Data == field.Data)
            << field.Name.ToUTF8();
    // The number here is a position and not a kind of picture as in AddAlbumArt: two pictures were
    // written in place of the old one, so there is no third.
    EXPECT_FALSE(read.FindAlbumArt(3));
    // The name under which the year is stored depends on the program that made the file. For
    // mkvmerge, the album is not checked here: an empty substring matches any text.
    const bool isFromFFmpeg = Muxers[GetParam()] != MkvMerge;
    EXPECT_THAT(folder.Probe(),
                testing::AllOf(HasSubstr("TITLE=\"Één\""), HasSubstr("GENRE=\"Folk\""),
                               HasSubstr(isFromFFmpeg ? "DATE=\"1999\"" : "DATE_RECORDED=\"1999\""),
                               HasSubstr(isFromFFmpeg ? "ALBUM=\"All\"" : ""), HasSubstr("back cover.png")));
    EXPECT_EQ(folder.Contents(), contents);

    // The lower-case name must match the field "Track", and deleting that has to remove the total
    // too. The picture is deleted by its field name, and the other one must survive.
    ASSERT_TRUE(MatroskaTags::Delete(folder.Path, {L"track", tags.FindAlbumArt(1)->Name.c_str()}, {}));
    EXPECT_THAT(folder.Probe(), testing::AllOf(Not(HasSubstr("TOTAL_PARTS")), Not(HasSubstr("cover.jpg")),
                                               HasSubstr("back cover.png")));
    // An empty list of names deletes all tags, but the chapters and the font must remain.
    ASSERT_TRUE(MatroskaTags::Delete(folder.Path, {}, {}));
    EXPECT_TRUE(folder.ReadTags().Tags.empty());
    EXPECT_EQ(folder.Contents(), contents);
}

// Tries sizes around that of the old element. If a single byte remains, there is no Void element for it.
TEST_P(MatroskaEdits, AreMadeInPlaceIfTheyFit)
{
    const MatroskaFolder folder(Muxers[GetParam()]);
    const std::string contents = folder.Contents();
    // Gives the element a known size, from which the lengths below are counted.
    ASSERT_TRUE(MatroskaTags::Delete(folder.Path, {L"Encoder"}, {}) &&
                folder.Set(L"Genre", std::wstring(300, L'x')));
    // The additional hard link keeps the inode in use. Without it, a file that replaced a.mka
    // could be given the same number again, and the comparison at the end would prove nothing.
    const std::string inode = folder.Run("stat -c %i a.mka; ln a.mka keeps-the-inode");
    // From 300, the steps are: one byte less, nine less, nine more, one more and two less. Two
    // bytes are the smallest Void element, one for its ID and one for its size.
    for (const size_t length : {299, 290, 299, 300, 298}) {
        ASSERT_TRUE(folder.Set(L"Genre", std::wstring(length, L'y')));
        EXPECT_EQ(folder.ReadTags().GetValue(L"Genre"), std::wstring(length, L'y'));
        EXPECT_EQ(folder.Contents(), contents) << length;
    }
    EXPECT_EQ(folder.Run("stat -c %i a.mka"), inode);
}

// A long title moves the segment information behind the audio.
TEST_P(MatroskaEdits, FindATitleBehindTheAudio)
{
    const MatroskaFolder folder(Muxers[GetParam()]);
    // Stores a title in the segment information, so that the writes below have an old one to
    // replace there.
    folder.Run("mkvpropedit -q a.mka --set title=Old");
    // The first length forces the move; the short title then has to be found and replaced at the
    // new place.
    for (const size_t length : {20000, 5}) {
        const XStr title = std::wstring(length, L'x');
        ASSERT_TRUE(folder.Set(L"Title", title));
        EXPECT_EQ(folder.ReadTags().GetValue(L"Title"), title);
        // The pattern allows nothing but x between the quotes, and grep counts matching lines, so
        // "1" means that mkvmerge sees the new title exactly once.
        EXPECT_EQ(folder.Run("mkvmerge -J a.mka | grep -c '\"title\": \"x*\"'"), "1\n");
    }
}

// The end of the range is excluded, so the four muxers give the indices 0 to 3.
INSTANTIATE_TEST_SUITE_P(OfEachMuxer, MatroskaEdits, testing::Range<int>(0, std::size(Muxers)));

// Copies of Ogg files have their tags in this place.
TEST(MatroskaTags, MayBelongToTheOnlyTrack)
{
    for (const std::string muxer :
         {"ffmpeg -v error -i in.ogg -c copy a.mka", "mkvmerge -q -o a.mka in.ogg"}) {
        SCOPED_TRACE(muxer);
        // Replaces the usual muxer by a chain that first makes in.ogg with its own tags and then
        // copies it to Matroska.
        const MatroskaFolder folder(
            "sox in.flac in.wav; oggenc -Q -t Song -a Artist -c 'ALBUM=Old' in.wav; " + muxer);
        const std::string audio = folder.Run("ffmpeg -v error -i a.mka -f md5 -");
        NTag tags = folder.ReadTags();
        EXPECT_EQ(tags.GetValue(L"Title"), L"Song");
        EXPECT_EQ(tags.GetValue(L"Artist"), L"Artist");
        // Muxers store such technical values as tags of the track, next to those of the song. They
        // must not show up as fields.
        EXPECT_FALSE(tags.Contains(L"BPS") || tags.Contains(L"Duration"));
        ASSERT_TRUE(folder.Set(L"Album", L"New") && folder.Set(L"Title", L"Other"));
        tags = folder.ReadTags();
        EXPECT_EQ(tags.GetValue(L"Title"), L"Other");
        EXPECT_EQ(tags.GetValue(L"Album"), L"New");
        // Looks for the old values as well: a write that added the new ones at another level would
        // leave "Song" or "Old" at the track.
        EXPECT_THAT(folder.Probe(), testing::AllOf(HasSubstr("Other"), HasSubstr("New"), HasSubstr("Artist"),
                                                   Not(HasSubstr("Song")), Not(HasSubstr("Old"))));
        ASSERT_TRUE(MatroskaTags::Delete(folder.Path, {}, {}));
        tags = folder.ReadTags();
        EXPECT_FALSE(tags.Contains(L"Title") || tags.Contains(L"Artist"));
        EXPECT_THAT(folder.Probe(), testing::AllOf(Not(HasSubstr("Other")), Not(HasSubstr("Artist"))));
        EXPECT_EQ(folder.Run("ffmpeg -v error -i a.mka -f md5 -"), audio);
        // With a count of zero, grep prints 0 but exits with 1; the final "|| :" keeps that from
        // making the command fail.
        EXPECT_EQ(folder.Run("LC_ALL=C mkvinfo -a a.mka | grep -ciE 'warning|error|unknown element' || :"),
                  "0\n");
    }
}

// FFmpeg binds the name of the encoder to the track, and nothing else if the song has only a title.
TEST(MatroskaTags, DoNotTakeADescriptionOfTheTrackForTheTitle)
{
    // Each row has the title of the track, further options and the title expected. "Stereo" is
    // dropped if the artist belongs to the file, but kept if the artist belongs to the track as
    // well. "Surround 5.1" is dropped even without other tags, while "Stereo Love" only begins
    // like a description and is kept. A title of the file wins over that of the track.
    const std::tuple<std::string, std::string, const wchar_t *> files[] = {
        {"Stereo", "-metadata artist=A", L""},
        {"Surround 5.1", "", L""},
        {"Stereo Love", "", L"Stereo Love"},
        {"Stereo", "-metadata:s artist=A", L"Stereo"},   // as in copies of Ogg files
        {"Stereo", "-metadata title=Song", L"Song"}};
    for (const auto &[name, options, title] : files) {
        // Encodes the audio instead of copying it, because ffmpeg names an encoder at the track
        // only if it has used one.
        const MatroskaFolder folder("ffmpeg -v error -i in.flac -c:a flac -metadata:s title='" + name + "' " +
                                    options + " a.mka");
        EXPECT_EQ(folder.ReadTags().GetValue(L"Title"), title) << name << options;
    }
}

TEST(MatroskaTags, KeepTheArtistIfAnAuthorIsWritten)
{
    const MatroskaFolder folder(MkvMerge);
    ASSERT_TRUE(folder.Set(L"Artist", L"A"));
    ASSERT_TRUE(folder.Set(L"Author", L"B"));
    EXPECT_EQ(folder.ReadTags().GetValue(L"Artist"), L"A");
}

// An NTag passes no language, so the element of a value that stays the same must be kept and not
// written anew. "Ana" is unchanged and keeps "spa", while "Bem" is replaced by "Ben".
TEST(MatroskaTags, KeepTheLanguagesOfOtherValues)
{
    const MatroskaFolder folder("echo '<Tags><Tag><Targets><TargetTypeValue>30</TargetTypeValue></Targets>"
                                "<Simple><Name>ARTIST</Name><String>Ana</String>"
                                "<TagLanguage>spa</TagLanguage></Simple><Simple><Name>ARTIST</Name>"
                                "<String>Bem</String></Simple></Tag></Tags>' > tags.xml;" +
                                MkvMerge);
    NTag tags;
    tags.Add(L"Artist", L"Ana");
    tags.Add(L"Artist", L"Ben");
    ASSERT_TRUE(MatroskaTags::Write(folder.Path, tags, {}));
    const std::string written = folder.Run("mkvextract a.mka tags -");
    EXPECT_THAT(written, HasSubstr("spa"));
    EXPECT_THAT(written, HasSubstr("Ben"));
    EXPECT_THAT(written, Not(HasSubstr("Bem")));
}

// Its number is that of the disc, and its title no further one of the song.
TEST(MatroskaTags, TakeAPartForADiscOfTheAlbum)
{
    // Levels 30, 40 and 50 are the song, the part and the album. The sed command removes elements
    // whose text is empty or consists of ones, so the song gets no total and the album no number,
    // while "12" stays. A total counts the parts one level below: track 7 is one of the 12 of the
    // part, and disc 2 one of the 3 of the album.
    const MatroskaFolder folder(
        "tag() { echo \"<Tag><Targets><TargetTypeValue>$1</TargetTypeValue></Targets>"
        "<Simple><Name>TITLE</Name><String>$2</String></Simple>"
        "<Simple><Name>PART_NUMBER</Name><String>$3</String></Simple>"
        "<Simple><Name>TOTAL_PARTS</Name><String>$4</String></Simple></Tag>\"; };"
        "echo \"<Tags>$(tag 40 Night 2 12; tag 30 Song 7; tag 50 Album 1 3)</Tags>\" | sed "
        "'s/<Simple><Name>[A-Z_]*<.Name><String>1*<.String><.Simple>//g' > tags.xml;" +
        MkvMerge);
    const NTag tags = folder.ReadTags();
    for (const auto &[field, value] : {std::pair(L"Title", L"Song"),
                                       {L"Album", L"Album"},
                                       {L"Set subtitle", L"Night"},
                                       {L"Track", L"7/12"},
                                       {L"Disc", L"2/3"}})
        EXPECT_EQ(tags.GetValue(field), value) << XStr(field).ToUTF8();
}

// If the file names no album, one of those titles is that of the album.
TEST(MatroskaTags, TellTheTitleOfABoxSetFromThatOfTheAlbum)
{
    // With 70, 60 and 50, the lowest level is the album and the others become collection and
    // edition. With 60 and 30, nothing is left for the box set, so only the space between the two
    // fields remains.
    for (const auto &[levels, album, box] :
         {std::tuple("70 60 50", L"T50", L"T60 T70"), {"60 30", L"T60", L" "}}) {
        // The loop prints one line per level, and sed puts the root element around them. The line
        // break in its script is needed, since the text to insert extends to the end of the line.
        // The $a stands in single quotes, so it means the last line to sed and is no variable of
        // the shell.
        const MatroskaFolder folder(
            "for i in " + std::string(levels) +
            "; do echo \"<Tag><Targets><TargetTypeValue>$i</TargetTypeValue></Targets>"
            "<Simple><Name>TITLE</Name><String>T$i</String></Simple></Tag>\"; done | "
            "sed '1i<Tags>\n$a</Tags>' > tags.xml;" +
            MkvMerge);
        const NTag tags = folder.ReadTags();
        EXPECT_EQ(tags.GetValue(L"Album"), album);
        EXPECT_EQ(tags.GetValue(L"Edition") + L" " + tags.GetValue(L"Collection"), box);
    }
}

// Sort names and the like are nested in the tags that they describe. Edits keep them, wherever they can.
TEST(MatroskaTags, MayBeNested)
{
    // Builds two artists with a sort name each, and an ORIGINAL element whose artist has a sort
    // name too, which is nested two levels deep.
    const MatroskaFolder folder(
        "nested() { echo \"<Simple><Name>$1</Name>$2</Simple>\"; };"
        "artist() { nested ARTIST \"<String>$1</String>$(nested SORT_WITH \"<String>$2</String>\")\"; };"
        "echo \"<Tags><Tag><Targets><TargetTypeValue>30</TargetTypeValue></Targets>$(artist 'The A' 'A, The')"
        "$(artist 'The B' 'B, The')$(nested ORIGINAL \"$(artist 'Joe C' 'C, Joe')\")</Tag></Tags>\" "
        ">tags.xml;" +
        MkvMerge);
    const auto expectSortNames = [&folder](const XStr &artists) {
        const NTag tags = folder.ReadTags();
        EXPECT_EQ(tags.GetValue(L"Artist Sort"), artists);
        EXPECT_EQ(tags.GetValue(L"Original Artist"), L"Joe C");
        EXPECT_EQ(tags.GetValue(L"ORIGINAL/ARTISTSORT"), L"C, Joe");
    };
    expectSortNames(L"A, The\rB, The");
    ASSERT_TRUE(folder.Set(L"Genre", L"New"));
    // Two artists and the original one make three sort names, and an edit of the genre must lose
    // none of them.
    EXPECT_THAT(folder.Run("mkvextract a.mka tags - | grep -c SORT_WITH"), "3\n");
    // Removes "The A", the parent of the first sort name. That name must still be read, in the
    // same order as before.
    ASSERT_TRUE(folder.Set(L"Artist", L"The B"));
    expectSortNames(L"A, The\rB, The");
    // Replaces both sort names by one, but leaves that of the original artist alone.
    ASSERT_TRUE(folder.Set(L"Artist Sort", L"B"));
    expectSortNames(L"B");
}

// An edit keeps that name, without which ffmpeg would take the title of the album for that of the song.
TEST(MatroskaTags, MayHaveOnlyTheNameOfTheirLevel)
{
    const MatroskaFolder folder("tag() { echo \"<Tag><Targets><TargetType>$1</TargetType></Targets>"
                                "<Simple><Name>TITLE</Name><String>$2</String></Simple></Tag>\"; };"
                                "echo \"<Tags>$(tag TRACK Song; tag ALBUM Album)</Tags>\" > tags.xml;" +
                                MkvMerge);
    ASSERT_TRUE(folder.Set(L"Comment", L"New"));
    EXPECT_EQ(folder.ReadTags().GetValue(L"Title") + folder.ReadTags().GetValue(L"Album"), L"SongAlbum");
    // ffmpeg puts the name of the level in front of the tag, so this prefix shows that the name is
    // still in the file.
    EXPECT_THAT(folder.Run("ffprobe -v error -show_entries format_tags a.mka"),
                HasSubstr("ALBUM/TITLE=Album"));
}

// Earlier versions of this program have written 0 to 10, other programs 0 to 5.
TEST(MatroskaTags, HaveRatingsUpToFive)
{
    // Values up to 5 are doubled, so 3.5 becomes 7. Larger ones can only be from the scale to ten
    // and are taken as they are. Writing always uses the scale to five: 3 is stored as 1.5.
    for (const auto &[stored, rating] : {std::pair("5", L"10"), {"3.5", L"7"}, {"8", L"8"}, {"10", L"10"}}) {
        const MatroskaFolder folder("sed -i 's/GENRE/RATING/; s/Folk/" + std::string(stored) +
                                    "/' tags.xml; " + MkvMerge);
        EXPECT_EQ(folder.ReadTags().GetValue(L"Rating"), rating) << stored;
        ASSERT_TRUE(folder.Set(L"Rating", L"3"));
        EXPECT_THAT(folder.Run("mkvextract a.mka tags -"), HasSubstr("<String>1.5<"));
        EXPECT_EQ(folder.ReadTags().GetValue(L"Rating"), L"3");
    }
}

// Many files have no other date than that of the release.
TEST(MatroskaTags, UseTheReleaseDateAsTheYear)
{
    const MatroskaFolder folder("sed -i 's/GENRE/DATE_RELEASED/; s/Folk/2003-04-05/' tags.xml; " + MkvMerge);
    const XMem source = folder.Read("a.mka");
    // Joins year and release date with a space, so a trailing space means no release date, and a
    // lone space neither of them.
    const auto dates = [&] {
        const NTag tags = folder.ReadTags();
        return tags.GetValue(L"Year") + L" " + tags.GetValue(L"Release date");
    };
    EXPECT_EQ(dates(), L"2003-04-05 2003-04-05");
    // One stored date serves both fields here. Writing the year must not change the release date,
    // and the other way round, the old date must survive as the year when the release date is
    // replaced.
    ASSERT_TRUE(folder.Set(L"Year", L"1999"));
    EXPECT_EQ(dates(), L"1999 2003-04-05");

    // Restores the file, so that the next edit again starts with a single date for both fields.
    folder.Write("a.mka", source);
    ASSERT_TRUE(folder.Set(L"Release date", L"2010"));
    EXPECT_EQ(dates(), L"2003-04-05 2010");

    folder.Write("a.mka", source);
    // Only the release date goes and the year keeps the value, which a second deletion can then
    // remove.
    ASSERT_TRUE(MatroskaTags::Delete(folder.Path, {L"Release date"}, {}));
    EXPECT_EQ(dates(), L"2003-04-05 ");
    ASSERT_TRUE(MatroskaTags::Delete(folder.Path, {L"Year"}, {}));
    EXPECT_EQ(dates(), L" ");

    folder.Write("a.mka", source);
    // Has to remove the release date as well, as it would otherwise be read as the year again.
    ASSERT_TRUE(MatroskaTags::Delete(folder.Path, {L"Year"}, {}));
    EXPECT_EQ(dates(), L" ");
}

TEST(MatroskaTags, KeepTheNumberIfOnlyATotalIsWritten)
{
    const MatroskaFolder folder(MkvMerge);
    ASSERT_TRUE(folder.Set(L"Track", L"5"));
    // Number and total are written separately but read as one field.
    ASSERT_TRUE(folder.Set(L"TRACKTOTAL", L"12"));
    EXPECT_EQ(folder.ReadTags().GetValue(L"Track"), L"5/12");
}

TEST(MatroskaTags, FillTheFollowingVoidElementCompletely)
{
    // The genre is the list from 1 to 200, which has 492 digits and 199 commas, so 691 characters.
    // The shorter values written first therefore leave room behind them.
    const MatroskaFolder folder(FFmpeg + "-metadata genre=$(seq -s , 200) a.mka");
    const std::string contents = folder.Contents();
    const size_t size = folder.Read("a.mka").size();
    XMem lastThatFit, beforeIt;
    // Lengthens the value by one character per round until the file grows. The state before each
    // edit is saved, so at the end lastThatFit is the last file of the old size and beforeIt the
    // one before that.
    for (size_t length = 500; folder.Read("a.mka").size() == size && length < 900; ++length) {
        beforeIt = std::exchange(lastThatFit, folder.Read("a.mka"));
        ASSERT_TRUE(folder.Set(L"Genre", std::wstring(length, L'y')));
        ASSERT_EQ(folder.ReadTags().GetValue(L"Genre"), std::wstring(length, L'y'));
    }
    // Makes sure that the loop ended because the file grew and not because it reached its limit of
    // 900.
    ASSERT_GT(folder.Read("a.mka").size(), size);
    // The list is filled before the first round, so the grown file is kept although the loop
    // overwrites a.mka.
    for (const XMem &file : {folder.Read("a.mka"), lastThatFit, beforeIt}) {
        folder.Write("a.mka", file);
        EXPECT_EQ(folder.Contents(), contents);
    }
}

TEST(MatroskaTags, WithoutATargetLevelBelongToTheTrackOnlyIfWrittenByFFmpeg)
{
    const MatroskaFolder folder("ffmpeg -v error -i in.flac -c:a copy -metadata title=T -metadata artist=A "
                                "-metadata album=B -metadata album_artist=C -metadata track=3/12 a.mka");
    for (const wchar_t *genre : {L"Folk", L"Jazz"}) {   // once as written by ffmpeg, and once after an edit
        const NTag tags = folder.ReadTags();
        for (const auto &[name, value] : {std::pair(L"Title", L"T"),
                                          {L"Artist", L"A"},
                                          {L"Album", L"B"},
                                          {L"Album Artist", L"C"},
                                          {L"Track", L"3/12"},
                                          {L"Disc", L""}})
            EXPECT_EQ(tags.GetValue(name), value);
        ASSERT_TRUE(folder.Set(L"Genre", genre));
    }
    // Later edits must keep to the way of ffmpeg, with number and total in the one value "4/12".
    ASSERT_TRUE(folder.Set(L"Album", L"B2") && folder.Set(L"Track", L"4/12") && folder.Set(L"Title", L"T2"));
    EXPECT_THAT(folder.Probe(), testing::AllOf(HasSubstr("ALBUM=\"B2\""), HasSubstr("track=\"4/12\""),
                                               HasSubstr("title=\"T2\"")));
    ASSERT_TRUE(MatroskaTags::Delete(folder.Path, {L"Title"}, {}));
    EXPECT_FALSE(folder.ReadTags().Contains(L"Title"));
    EXPECT_THAT(folder.Probe(), Not(HasSubstr("title=")));

    // The counterpart from mkvmerge: the same kind of tag without a level describes the album
    // there, so its ARTIST is read as the album artist.
    folder.Run("sed -i s/GENRE/ARTIST/ tags.xml;" + MkvMerge + " --title T");
    EXPECT_EQ(folder.ReadTags().GetValue(L"Album Artist"), L"Folk");
    ASSERT_TRUE(folder.Set(L"Album", L"B"));
    // The upper-case name tells a tag from the title that --title sets in the segment information,
    // which ffprobe prints as "title".
    EXPECT_THAT(folder.Probe(), HasSubstr("TITLE=\"T\""));
}

TEST(MatroskaTags, AreKeptOnAFullDisk)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "only the administrator can mount a volume";
    NTag tags;
    tags.Add(L"Lyrics", std::wstring(20000, L'x'));
    for (const std::string &muxer : {FFmpeg + "a.mka", MkvMerge}) {
        const MatroskaFolder folder(muxer);
        // Empties the volume after the previous round, copies the file to it and fills the rest.
        // Writing the filler ends with an error when no space is left, which the exclamation mark
        // turns into success.
        folder.Run("rm -f " + disk.Path() + "/*; cp a.mka " + disk.Path() + "; ! cat /dev/zero > " +
                   disk.Path() + "/filler");
        EXPECT_FALSE(MatroskaTags::Write(disk / "a.mka", tags, {}));
        // The copy in the folder was not edited, so it shows what the file on the full volume must
        // still contain.
        EXPECT_TRUE(ReadBytes(disk / "a.mka") == folder.Read("a.mka"));
    }
}

TEST(MatroskaTags, AreWrittenCompletelyOrNotAtAllToDamagedFiles)
{
    // The fixed seed makes the damage repeatable. All rounds draw from the same generator, so a
    // round that failed can be repeated only by running those before it too.
    std::mt19937 random(1);
    NTag tags, read;
    tags.Add(L"Lyrics", std::wstring(3000, L'x'));
    // The additional options keep the muxers from writing random or changing values, without which
    // the same seed would damage different files in each run.
    for (const std::string &muxer : {FFmpeg + "-t 0.1 -bitexact a.mka", MkvMerge + " --deterministic 1"}) {
        const MatroskaFolder folder(muxer);
        const XMem file = folder.Read("a.mka");
        for (int round = 0; round < 200; ++round) {
            const XMem damaged = Damaged(file, random);
            folder.Write("a.mka", damaged);
            (void)MatroskaTags::Read(folder.Path, read, {});
            // Either result is accepted, but it must be true: after a success the lyrics can be
            // read back, after a failure no byte has changed. The result of the read before it
            // does not matter.
            if (MatroskaTags::Write(folder.Path, tags, {}))
                EXPECT_EQ(folder.ReadTags().GetValue(L"Lyrics"), tags.Tags[0].Value) << round;
            else
                EXPECT_TRUE(folder.Read("a.mka") == damaged) << round;
        }
    }
}

TEST(MatroskaTags, AreNotLoadedIfTooLarge)
{
    using namespace Matroska;
    // The paths from the segment down to a string, one for tags and one for the names of attached
    // files.
    const std::vector<EBML::ID> nestings[] = {{Id::Tags, Id::Tag, Id::SimpleTag, Id::TagString},
                                              {Id::Attachments, Id::AttachedFile, Id::FileName}};
    // Needs no muxer, as the file is put together below.
    const MatroskaFolder folder("true");
    for (const std::vector<EBML::ID> &nesting : nestings) {
        constexpr uint64_t size = 1 << 30;
        XMem header, file;
        // The header with the document type comes first, so that the file is recognised as
        // Matroska and the read gets as far as the sizes.
        EBML::AppendString(header, Id::DocType, "matroska");
        EBML::AppendElement(file, Id::Header, header);
        EBML::AppendHeader(file, Id::Segment, size);
        // Writes only the ID and the size of each element, each claiming 1 GiB, so every element
        // seems to contain the next.
        for (const EBML::ID id : nesting)
            EBML::AppendHeader(file, id, size);
        folder.Write("a.mka", file);
        // Extends the file to the claimed size, so that the elements cannot be rejected merely for
        // reaching far beyond its end. The added part is a hole that takes hardly any space where
        // the file system supports this.
        folder.Run("truncate -s 1G a.mka");
        NTag tags;
        EXPECT_FALSE(MatroskaTags::Read(folder.Path, tags, {}));
    }
}
