/*
 * Converts tags to Vorbis comments and back under different settings, and checks pictures,
 * ratings, Opus gains and CD tables of contents. The fixture's Write and Read wrap the two
 * directions, so a test can state comments as plain strings. Set changes the settings that both
 * directions consult, and tests that use it put the value back to 0.
 */
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "tags/cd_toc.h"
#include "tags/vorbis/mapping.h"
#include "tags/vorbis/opus_gain.h"
#include "tags/vorbis/picture_block.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

class Comments : public testing::Test
{
protected:
    static void Set(const wchar_t *name, uint32_t value)
    {
        EXPECT_TRUE(
            XRegistry::SetDWORD(value, name, SettingsHive, BuildSettingsKeyPath(L"\\Tagging").c_str()));
    }

    // The list in before plays the comments already in a file, so a test can see which of them are
    // replaced and which survive.
    static std::vector<std::string> Write(const NTag &tag, const CommentFormat &format,
                                          std::vector<std::string> before = {})
    {
        VorbisComments comments{"", std::move(before)};
        TagToVorbisComments(tag, format, comments);
        return comments.List;
    }

    static NTag Read(std::vector<std::string> list, const CommentFormat &format)
    {
        NTag tag;
        VorbisCommentsToTag({"", std::move(list)}, format, tag);
        return tag;
    }

private:
    SettingsFolder settings_;
};

// The choice selects a name from the list of one field, and the formats differ: choice 1 for the
// track gives Track in Opus but leaves TRACKNUMBER in Ogg Vorbis. Each comment must also be read
// back to the same value under the same setting. Rows without a setting use the defaults.
TEST_F(Comments, UseTheNamesFromTheSettings)
{
    const struct {
        const CommentFormat &Format;
        const wchar_t *Setting;
        uint32_t Choice;
        const wchar_t *Field;
        const wchar_t *Value;
        std::string Comment;
    } cases[] = {
        {OpusComments, L"OGGVCMap_Track", 0, L"track", L"3", "TRACKNUMBER=3"},
        {OpusComments, L"OGGVCMap_Track", 1, L"Track", L"3", "Track=3"},
        {OggVorbisComments, L"OGGVCMap_Track", 1, L"Track", L"3", "TRACKNUMBER=3"},
        {OpusComments, L"OGGVCMap_Year", 1, L"Year", L"2004", "Year=2004"},
        {OpusComments, L"OGGVCMap_Label1", 1, L"Label", L"x", "Organization=x"},
        {OpusComments, L"OggTagForceUppercase", 1, L"a=b", L"x", "A_B=x"},
        {OpusComments, L"OGGVCMap_Catalog", 2, L"Catalog #", L"x", "CATALOGNUMBER=x"},
        {OggVorbisComments, L"OGGVCMap_Catalog", 2, L"Catalog #", L"x", "LABELNO=x"},
        {FlacComments, L"FLACVCMap_Catalog", 1, L"Catalog #", L"x", "Catalog #=x"},
        {FlacComments, L"FLACVCMap_AlbumArtist", 2, L"Album Artist", L"x", "Ensemble=x"},
        {FlacComments, L"FLACRating", 0, L"Rating", L"7", "Rating=3.5"},
        {FlacComments, L"FLACRating", 1, L"Rating", L"7", "Rating=7"},
        {FlacComments, L"FLACRating", 1, L"Rating", L"4", "Rating=4.0"},
        {FlacComments, L"FLACRating", 2, L"Rating", L"7", "Rating=70"},
        {FlacComments, L"FLACRating", 0, L"Rating", L"★★★★", "Rating=★★★★"},
        {FlacComments, nullptr, 0, L"_crc", L"1234", "CRC=1234"},
        {FlacComments, nullptr, 0, L"Title Sort", L"x", "TITLESORT=x"},
        {OpusComments, nullptr, 0, L"Album Artist Sort", L"x", "ALBUMARTISTSORT=x"},
    };
    for (const auto &expected : cases) {
        if (expected.Setting)
            Set(expected.Setting, expected.Choice);
        NTag tag;
        tag.Add(expected.Field, expected.Value);
        EXPECT_THAT(Write(tag, expected.Format), ElementsAre(expected.Comment));
        // An equals sign ends the name in a Vorbis comment, so a=b is written as A_B and can't be
        // restored when it is read.
        const XStr name = XStr(expected.Field) == L"a=b" ? L"A_B" : expected.Field;
        EXPECT_EQ(Read({expected.Comment}, expected.Format).GetValue(name), expected.Value)
            << expected.Comment;
        // The next row may test another choice or rely on the default.
        if (expected.Setting)
            Set(expected.Setting, 0);
    }
}

// Writing a field removes its comments under other names too: Year replaces both YEAR and date.
// Track 0/9 is split into TRACKNUMBER=0 and TRACKTOTAL=9, but Disc 0/2 leaves only DISCTOTAL=2.
// Two genres become two comments, whereas the title stays one with its line break.
TEST_F(Comments, ReplaceOtherNamesOfTheirField)
{
    NTag tag;
    tag.Add(L"Year", L"2005");
    tag.Add(L"Track", L"0/9");
    tag.Add(L"Disc", L"0/2");
    tag.Add(L"Genre", L"a\rb");
    tag.Add(L"Title", L"c\rd");
    EXPECT_THAT(
        Write(tag, OpusComments, {"YEAR=1", "date=2", "TOTALTRACKS=3", "genre=4", "Mood=5", "no comment"}),
        ElementsAre("Mood=5", "no comment", "Date=2005", "TRACKNUMBER=0", "Genre=a", "Genre=b", "Title=c\rd",
                    "TRACKTOTAL=9", "DISCTOTAL=2"));

    VorbisComments comments{
        "vendor", {"GENRE=a", "Genre=b", "ALBUM ARTIST=c", "albumartist=d", "R128_TRACK_GAIN=1", "Mood=x"}};
    // Removing the ReplayGain field must also remove its Opus counterpart, R128_TRACK_GAIN.
    RemoveVorbisComments(comments, OpusComments, {L"genre", L"Album Artist", L"replaygain_track_gain"});
    EXPECT_THAT(comments.List, ElementsAre("Mood=x"));
    // An empty list of names means all comments; the vendor text stays.
    RemoveVorbisComments(comments, OpusComments, {});
    EXPECT_EQ(comments, (VorbisComments{"vendor", {}}));
}

// The first name determines the spelling and the place, so the genres join under genre. Only the
// first rating counts, as 3.5 of 5 stars or 7 of 10. Bytes that aren't UTF-8 are read as Latin-1.
// The unusable picture and the empty comment disappear, and a total without a number becomes /2 at
// the end.
TEST_F(Comments, AreJoinedIntoOneElementForEachField)
{
    const NTag tag = Read({"TRACKNUMBER=3", "GENRE=a", "TrackTotal=12", "genre=b", "rating=3.5", "Rating=1",
                           "DiscTotal=2", "AlbumArtist=X", "Ensemble=Y", "album artist=x", "latin=\xFC",
                           "METADATA_BLOCK_PICTURE=AAAA", "empty="},
                          FlacComments);
    XStrList fields;
    for (const STInternalTag &element : tag.Tags)
        fields.Add(element.Name + L"=" + element.Value);
    EXPECT_EQ(fields.Join(L","), L"Track=3/12,genre=a\rb,rating=7,Album Artist=X,Ensemble=Y,latin=ü,Disc=/2");
    // Ensemble is read as the album artist only if no comment with a better name exists, as one
    // did above.
    EXPECT_EQ(Read({"Ensemble=Y"}, FlacComments).GetValue(L"Album Artist"), L"Y");
    // Of several dates for the year, the most detailed one is kept.
    EXPECT_EQ(Read({"YEAR=1999", "DATE=1999-05-01", "year=1999"}, FlacComments).GetValue(L"Year"),
              L"1999-05-01");
}

TEST_F(Comments, MayContainCoversInTheOldForm)
{
    const std::string png = "COVERART=iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJ";
    NTag tag = Read({"TITLE=a", "COVERARTMIME=image/png", png}, OggVorbisComments);
    ASSERT_EQ(tag.Tags.size(), 2u);
    ASSERT_TRUE(tag.FindAlbumArt(1));
    EXPECT_EQ(tag.FindAlbumArt(1)->Data.size(), 33u);
    const std::string newPicture = Write(tag, OggVorbisComments).back();
    // The old and the new form hold equal pictures, which must become one: the title and a single
    // cover make 2 elements.
    EXPECT_EQ(Read({png, "TITLE=a", newPicture}, OggVorbisComments).Tags.size(), 2u)
        << "the same cover twice";
    EXPECT_THAT(Write(tag, OggVorbisComments, {"COVERARTMIME=image/png", png}),
                ElementsAre("TITLE=a", testing::StartsWith("METADATA_BLOCK_PICTURE=")));
}

// Some programs store no whole picture block, or more than that.
TEST_F(Comments, MayHoldPicturesInOtherForms)
{
    // The length of 14 is needed because the bytes contain zeros, at which a plain C string would
    // end.
    const std::string gif = std::string("GIF89a\3\0\2\0\0\0\0;", 14);
    STInternalTag art{MakeAlbumArtName(1, L"Front Album Cover", L""), {}, XMem(gif.begin(), gif.end())};
    const XMem block = PictureBlock(art).ToBytes();
    // This is the header of a FLAC metadata block: type 6 for a picture and a length of three
    // bytes. The block is shorter than 256 bytes, so only the last of them is used.
    XMem withHeader = {6, 0, 0, static_cast<uint8_t>(block.size())};
    withHeader.insert(withHeader.end(), block.begin(), block.end());
    for (const XMem &bytes : {block, withHeader, art.Data}) {
        const NTag tag =
            Read({"METADATA_BLOCK_PICTURE=" + Base64Encode(bytes.data(), bytes.size())}, OggVorbisComments);
        ASSERT_TRUE(tag.FindAlbumArt(1)) << bytes.size();
        EXPECT_EQ(tag.FindAlbumArt(1)->Data, art.Data);
    }
}

// Equal values under several names give one value, and the fuller 1/2 wins over 1. Numbers are
// compared by value, so 120.0 adds nothing to 120. Different ones are both kept and written under
// the same name.
TEST_F(Comments, MayHaveSeveralNamesForOneValue)
{
    const NTag tag = Read({"DISC=1/2", "DISCNUMBER=1", "ALBUMARTIST=X", "ALBUM ARTIST=X", "LYRICIST=Y",
                           "Lyricist/Text writer=Y", "BPM=120", "TEMPO=120"},
                          FlacComments);
    EXPECT_EQ(tag.GetValue(L"Disc"), L"1/2");
    EXPECT_EQ(tag.GetValue(L"Album Artist"), L"X");
    EXPECT_EQ(tag.GetValue(L"Lyricist"), L"Y");
    EXPECT_EQ(tag.GetValue(L"Tempo"), L"120");
    EXPECT_EQ(tag.Tags.size(), 4u);
    EXPECT_EQ(Read({"BPM=120", "TEMPO=120.0"}, FlacComments).GetValue(L"Tempo"), L"120");
    EXPECT_THAT(Write(Read({"BPM=120", "TEMPO=121"}, FlacComments), FlacComments),
                ElementsAre("BPM=120", "BPM=121"));
}

// Files may contain ratings from before the setting was changed, and those of other programs.
TEST_F(Comments, ContainRatingsInSeveralRanges)
{
    // A whole number up to 5 counts as stars in all three ranges, so 3 gives 6. That is why range
    // 1 marks its own values with a decimal: 4.0 means 4 there, but 4 stars, or 8, in the others.
    // 10 is the top of range 1 and otherwise 10 percent, which gives 1.
    for (const uint32_t range : {0, 1, 2}) {
        Set(L"FLACRating", range);
        for (const auto &[comment, rating] : {std::pair("3", L"6"),
                                              {"5", L"10"},
                                              {"3.5", L"7"},
                                              {"60", L"6"},
                                              {"8", L"8"},
                                              {"10", range == 1 ? L"10" : L"1"},
                                              {"4.0", range == 1 ? L"4" : L"8"},
                                              {"100", L"10"}})
            EXPECT_EQ(Read({"RATING=" + std::string(comment)}, FlacComments).GetValue(L"Rating"), rating)
                << comment << " in range " << range;
    }
    Set(L"FLACRating", 0);
}

TEST_F(Comments, StaySeparateInFieldsWithTexts)
{
    const std::vector<std::string> comments = {"LABEL=One",    "LABEL=Two", "Lyrics=a\rb",
                                               "Comment=x\ny", "Comment=z", "Notes=a\r\nb"};
    NTag tag;
    // The raw form must preserve the difference between two values and one value with a line
    // break; otherwise Lyrics=a\rb would be written as two comments.
    tag.FromRaw(Read(comments, FlacComments).ToRaw());
    EXPECT_EQ(tag.GetValue(L"Label"), L"One\rTwo");
    EXPECT_EQ(Write(tag, FlacComments), comments);
}

// R128 gains count 1/256 dB from a reference 5 dB lower than ReplayGain's: -1536 / 256 + 5 = -1.
// The highest value gives 127.996 + 5, rounded to 133. The way back yields 128 * 256 = 32768,
// which must be limited to 32767 to fit into 16 bits.
TEST(OpusGain, IsConvertedFromReplayGain)
{
    for (const auto &[r128, gain] :
         {std::pair(L"-1536", L"-1 dB"), {L"0", L"+5 dB"}, {L"32767", L"+133 dB"}}) {
        NTag tag;
        tag.Add(L"R128_TRACK_GAIN", r128);
        R128ToReplayGain(tag);
        EXPECT_EQ(tag.GetValue(L"replaygain_track_gain"), gain);
        ReplayGainToR128(tag);
        EXPECT_EQ(tag.GetValue(L"R128_TRACK_GAIN"), r128);
        // Each conversion replaces its source field, so the two never stand side by side.
        EXPECT_EQ(tag.Tags.size(), 1u);
    }
}

// The first number counts the audio tracks, and then come the starts and the end of the disc. With
// X, the disc begins with a data track whose start is moved to the end of the text, so LastTrack
// is 3 for a count of 2. One start more than the count means a data track after the audio.
TEST(CDTOC, IsStoredAsText)
{
    for (const wchar_t *text : {L"2+96+1096+2096", L"2+3096+4096+5096+X96", L"2+96+1096+6096+9096"}) {
        const TOC toc = ParseCDTOCString(text);
        EXPECT_EQ(MakeCDTOCString(toc), text);
        const auto *bytes = reinterpret_cast<const uint8_t *>(&toc);
        EXPECT_EQ(MakeCDTOCString(TOCFromBytes({bytes, bytes + sizeof toc})), text);
    }
    // Windows Media Player stores the text in ID3 tags.
    const std::u16string text = u"2+96+1096+2096";
    const auto *bytes = reinterpret_cast<const uint8_t *>(text.data());
    EXPECT_EQ(MakeCDTOCString(TOCFromBytes({bytes, bytes + 2 * text.size()})), L"2+96+1096+2096");
    // Two bytes are too short for a table and must give an empty text.
    EXPECT_EQ(MakeCDTOCString(TOCFromBytes({1, 2})), L"");
    EXPECT_EQ(ParseCDTOCString(L"2+3096+4096+5096+X96").LastTrack, 3);
    EXPECT_TRUE(ParseCDTOCString(L"2+96+1096+6096+9096").Tracks[2].IsData());
}
