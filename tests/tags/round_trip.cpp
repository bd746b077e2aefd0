/*
 * Writes one rich tag in each format and lets a separate Python program say what is in the file,
 * then goes the other way and reads tags which that program wrote. TagFormat hides the differences
 * between the formats, so both tests loop over AllTagFormats. Each round works on a fresh copy of
 * an encoded song, because several formats share song.mp3. The audio must have the same hash
 * before and after our write.
 */
#include "tag_files.h"

#include <algorithm>
#include <map>

static NTag MakeTag(const TagFiles &files)
{
    // The values are chosen for their difficulties: several scripts, a slash within an artist, two
    // values in a field, a name with umlauts and a text of 10000 lines.
    NTag tag;
    tag.Add(L"Title", L"Песня");
    tag.Add(L"Artist", L"AC/DC\r東京");
    tag.Add(L"Album Artist", L"Ärzte");
    tag.Add(L"Year", L"2004");
    tag.Add(L"Track", L"3/12");
    tag.Add(L"Genre", L"Rock\rTrip-Hop");
    tag.Add(L"Rating", L"7");
    tag.Add(L"Comment", L"Grüße");
    tag.Add(L"Lyrics", TagFiles::Lyrics());
    tag.Add(L"Mood", L"静か");
    tag.Add(L"Größe", L"10");
    tag.Add(L"replaygain_track_gain", L"-1.5 dB");
    const XMem cover = files.Read("cover.png");
    tag.AddAlbumArt(3, {}, cover);
    // The reversed bytes are a second picture that cannot be confused with the first. They have no
    // PNG header, so the Ogg formats list it without a type and with a size of 0x0.
    tag.AddAlbumArt(4, L"Rückseite 裏", XMem(cover.rbegin(), cover.rend()));
    return tag;
}

TEST(TagRoundTrip, OtherProgramsReadOurTags)
{
    // The keys are the names from AllTagFormats, and at() below throws if one is missing. ID3v2.3
    // joins artists with a slash and genres with a semicolon, where the other formats keep
    // separate values. The rating 7 is stored as 160 in ID3v2 and as 3.5, its half, elsewhere.
    // Opus counts gain in 1/256 dB from a reference 5 dB lower, so -1.5 dB becomes (-1.5 - 5) *
    // 256 = -1664.
    const std::map<std::string, std::string> expected = {
        {"ID3v2.3", R"(version = 2.3
APIC = 3 image/png '' cover
APIC = 4 image/jpeg 'Rückseite 裏' cover, backwards
COMM::eng = Grüße
POPM = Windows Media Player 9 Series 160
TCON = Rock;Trip-Hop
TIT2 = Песня
TMOO = 静か
TPE1 = AC/DC/東京
TPE2 = Ärzte
TRCK = 3/12
TXXX:Größe = 10
TXXX:replaygain_track_gain = -1.5 dB
TYER = 2004
USLT = 248889 bytes, 92c74d07
)"},
        {"ID3v2.4", R"(version = 2.4
APIC = 3 image/png '' cover
APIC = 4 image/jpeg 'Rückseite 裏' cover, backwards
COMM::eng = Grüße
POPM = Windows Media Player 9 Series 160
TCON = Rock | Trip-Hop
TDRC = 2004
TIT2 = Песня
TMOO = 静か
TPE1 = AC/DC | 東京
TPE2 = Ärzte
TRCK = 3/12
TXXX:Größe = 10
TXXX:replaygain_track_gain = -1.5 dB
USLT = 248889 bytes, 92c74d07
)"},
        {"APEv2", R"(Album Artist = Ärzte
Artist = AC/DC | 東京
Comment = Grüße
Cover Art (back) = C:\Pretend.jpg cover, backwards
Cover Art (front) = C:\Pretend.png cover
Genre = Rock | Trip-Hop
Gr%C3%B6%C3%9Fe = 10
Lyrics = 248889 bytes, 92c74d07
Mood = 静か
Rating = 3.5
Title = Песня
Track = 3/12
Year = 2004
replaygain_track_gain = -1.5 dB
)"},
        {"Ogg Vorbis", R"(ALBUMARTIST = Ärzte
Artist = AC/DC | 東京
Comment = Grüße
Date = 2004
Genre = Rock | Trip-Hop
Gr%C3%B6%C3%9Fe = 10
Lyrics = 248889 bytes, 92c74d07
picture = 3 image/png '' 70x46 cover
picture = 4  'Rückseite 裏' 0x0 cover, backwards
Mood = 静か
Rating = 3.5
TRACKNUMBER = 3
TRACKTOTAL = 12
Title = Песня
replaygain_track_gain = -1.5 dB
)"},
        {"Opus", R"(ALBUMARTIST = Ärzte
Artist = AC/DC | 東京
Comment = Grüße
Date = 2004
Genre = Rock | Trip-Hop
Gr%C3%B6%C3%9Fe = 10
Lyrics = 248889 bytes, 92c74d07
picture = 3 image/png '' 70x46 cover
picture = 4  'Rückseite 裏' 0x0 cover, backwards
Mood = 静か
R128_TRACK_GAIN = -1664
Rating = 3.5
TRACKNUMBER = 3
TRACKTOTAL = 12
Title = Песня
)"},
    };
    const TagFiles files;
    const NTag tag = MakeTag(files);
    for (const TagFormat &format : AllTagFormats()) {
        const std::string file = "tagged-" + format.File;
        files.Run("cp " + format.File + " " + file);
        // Taken before the tag is written, for comparison with the hash afterwards.
        const std::string audio = files.AudioHash(file);
        EXPECT_TRUE(format.Merge(files.Path(file), tag)) << format.Name;
        EXPECT_EQ(files.Witness("read " + file + " " + format.WitnessKind), expected.at(format.Name))
            << format.Name;
        EXPECT_EQ(files.AudioHash(file), audio) << format.Name;
        // The command true prints nothing, so the check passes for files that are not Ogg.
        EXPECT_EQ(files.Run(format.WitnessKind == "ogg" ? "oggz-validate " + file : "true"), "")
            << format.Name;

        NTag again;
        EXPECT_TRUE(format.Read(files.Path(file), again)) << format.Name;
        // Each text has to survive the way there and back, even where the stored form differs:
        // AC/DC/東京 in ID3v2.3 must become two artists again, and 3.5 the rating 7. Pictures have
        // data and are skipped here.
        for (const STInternalTag &element : tag.Tags) {
            if (element.Data.empty()) {
                EXPECT_EQ(again.GetValue(element.Name), element.Value) << format.Name;
            }
        }
    }
}

TEST(TagRoundTrip, TagsOfOtherProgramsAreRead)
{
    const TagFiles files;
    const XMem cover = files.Read("cover.png");
    for (const TagFormat &format : AllTagFormats()) {
        const std::string file = "tagged-" + format.File;
        files.Run("cp " + format.File + " " + file);
        // The other program writes this tag, so mistakes that our writer and reader have in common
        // cannot cancel out.
        files.Witness("write " + file + " " + format.WitnessKind);
        NTag tag;
        EXPECT_TRUE(format.Read(files.Path(file), tag)) << format.Name;
        // The expected rating is 8 for the two ID3v2 formats and 7 for the others.
        for (const auto &[name, value] :
             {std::pair(L"Title", L"Песня"),
              {L"Artist", L"Ärzte\r東京"},
              {L"Track", L"3/12"},
              {L"Rating", format.File == "song.mp3" && format.WitnessKind != "ape" ? L"8" : L"7"}})
            EXPECT_EQ(tag.GetValue(name), value) << format.Name;
        EXPECT_EQ(tag.GetValue(L"Lyrics"), TagFiles::Lyrics()) << format.Name;

        // APE tags store no descriptions, and are sorted by size.
        std::map<XStr, XMem> pictures;
        XStr type, description;
        // Pictures are numbered from 1 without gaps, so the first number that is not found ends
        // the loop.
        for (int number = 1; const auto *picture = tag.FindAlbumArt(number, &type, &description); number++)
            pictures[description.IsEmpty() ? type : type + L": " + description] = picture->Data;
        const XStr back =
            format.WitnessKind == "ape" ? L"Back Album Cover" : L"Back Album Cover: Rückseite 裏";
        EXPECT_EQ(pictures, (std::map<XStr, XMem>{{L"Front Album Cover", cover},
                                                  {back, XMem(cover.rbegin(), cover.rend())}}))
            << format.Name;
    }
}
