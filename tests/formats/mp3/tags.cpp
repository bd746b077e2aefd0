/*
 * Tests reading, merging, changing and deleting the tags of MP3 files, which may be ID3v1, ID3v2,
 * APEv2 or Lyrics3 and may occur together. The files are made with lame, mutagen or raw bytes in a
 * temporary folder, go through ReadTags, WriteTags and DeleteTags, and are then examined with the
 * same functions and with independent programs. Comparing a file with its untagged original after
 * a deletion shows that the audio was kept to the byte. Where the kind of a new tag matters, the
 * option Mp3TagDefault is set before writing. Messages are collected by the folder and fetched
 * with TakeErrors or TakeInformation.
 */
#include "support/id3_footer.h"
#include "support/module_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

// Builds the argument for WriteTags, which changes the given fields and keeps the others in the
// file. Tests therefore list just what they want to change.
NTag MakeTag(std::initializer_list<std::pair<const wchar_t *, const wchar_t *>> fields)
{
    NTag tag;
    for (const auto &[name, value] : fields)
        tag.Add(name, value);
    return tag;
}

// Returns the kinds of tags in a file, joined as in "APEv2 & ID3v1.0". They are reported among the
// properties rather than the tags, and the text is empty if the file has none.
std::string Kinds(const ModuleFolder &folder, const char *file)
{
    NTag properties;
    folder.ReadTags(file, &properties);
    return properties.GetValue(L"ID Tag").ToUTF8();
}

}   // namespace

TEST(MP3Tags, AreWrittenToTheExistingKinds)
{
    // Existing tags take precedence over the setting, which decides for files without tags and for
    // values that the existing tag cannot hold. ID3v1 has no composer, no total number of tracks
    // and room for 30 characters, so "3/12" or a text of 33 characters adds a tag while "3" does
    // not. A gain does not fit either, which is why setting 2 leads to ID3v2.3 there.
    const struct {
        const char *Make;
        // The kinds for new tags: 0 is APEv2 with ID3v1, 1 APEv2, 2 ID3v1, 3 ID3v2 and 4 ID3v2
        // with ID3v1.
        uint32_t Setting;
        const wchar_t *Field;
        const wchar_t *Value;
        const char *Kinds;
    } cases[] = {
        {"", 0, L"Artist", L"A", "APEv2 & ID3v1.0"},
        {"", 1, L"Artist", L"A", "APEv2"},
        {"", 2, L"Artist", L"A", "ID3v1.0"},
        {"", 2, L"replaygain_track_gain", L"-6.00 dB", "ID3v2.3"},
        {"", 3, L"Artist", L"A", "ID3v2.3"},
        {"", 4, L"Artist", L"A", "ID3v2.3 & ID3v1.0"},
        {"--id3v1-only --tt Title", 0, L"Genre", L"Rock", "ID3v1.0"},
        {"--id3v1-only --tt Title", 0, L"Composer", L"C", "APEv2 & ID3v1.0"},
        {"--id3v1-only --tt Title", 4, L"Track", L"3", "ID3v1.1"},
        {"--id3v1-only --tt Title", 4, L"Track", L"3/12", "ID3v2.3 & ID3v1.1"},
        {"--id3v1-only --tt Title", 4, L"Artist", L"longer than thirty characters are", "ID3v2.3 & ID3v1.0"},
        {"--id3v2-only --tt Title", 0, L"Artist", L"A", "ID3v2.3"},
        {"--add-id3v2 --tt Title", 1, L"Composer", L"C", "ID3v2.3 & ID3v1.0"},
    };
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise");
    for (const auto &[make, setting, field, value, kinds] : cases) {
        SCOPED_TRACE(std::string(make) + " " + std::to_string(setting));
        // The decoded sound is saved before the tag is written, as the reference for afterwards.
        folder.Run(std::string("lame --quiet ") + make + " in.wav out.mp3; mpg123 -q -s out.mp3 > sound");
        folder.SetModuleOption(L"Tagging\\Mp3TagDefault", setting);
        ASSERT_TRUE(folder.WriteTags("out.mp3", MakeTag({{field, value}})));
        EXPECT_EQ(Kinds(folder, "out.mp3"), kinds);
        // If ID3v1 holds a shortened copy, the complete value from the other tag has to win.
        EXPECT_EQ(folder.ReadTags("out.mp3").GetValue(field).ToUTF8(), XStr(value).ToUTF8());
        folder.Run("mpg123 -q -s out.mp3 | cmp - sound");
    }
    EXPECT_EQ(folder.TakeErrors(), "");
}

TEST(MP3Tags, AreMergedFromAllKinds)
{
    ModuleFolder folder;
    // The file gets artist B in ID3v1 and ID3v2 but A in APEv2, and an album in the first two
    // alone. The front cover is in both APEv2 and ID3v2, the back cover just in APEv2. A picture
    // in an APE tag is a binary value that starts with a file name and a null byte.
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet --add-id3v2 --ta B --tl Album "
        "in.wav out.mp3;"
        "/usr/bin/python3 -c \"import mutagen.apev2 as a, mutagen.id3 as i; t = a.APEv2(); t['Artist'] = "
        "'A'\n"
        "for side in 'front', 'back': t['Cover Art (%s)' % side] = a.APEValue(b'x.jpg\\0' + side.encode(), "
        "1)\n"
        "t.save('out.mp3'); t = i.ID3('out.mp3')\n"
        "t.add(i.APIC(mime='image/jpeg', type=3, desc='Cover', data=b'front')); t.save()\"");
    const NTag tags = folder.ReadTags("out.mp3");
    // APEv2 wins over the other kinds, while fields that it lacks are taken from them.
    EXPECT_EQ(tags.GetValue(L"Artist"), L"A");
    EXPECT_EQ(tags.GetValue(L"Album"), L"Album");
    // Three pictures are stored, but the front cover that occurs twice counts once.
    EXPECT_EQ(std::ranges::count_if(tags.Tags, IsAlbumArtName, &STInternalTag::Name), 2) << "front and back";

    // The field has to go from all three tags; otherwise artist B would appear in place of A.
    ASSERT_TRUE(folder.DeleteTags("out.mp3", {L"Artist"}));
    EXPECT_FALSE(folder.ReadTags("out.mp3").Contains(L"Artist"));
    EXPECT_EQ(folder.ReadTags("out.mp3").GetValue(L"Album"), L"Album");
    // Without names, whole tags are removed rather than fields.
    ASSERT_TRUE(folder.DeleteTags("out.mp3"));
    EXPECT_EQ(Kinds(folder, "out.mp3"), "");
}

// MP3Gain adds an APE tag for its own values, which programs that edit the ID3v2 tag ignore.
TEST(MP3Tags, AreNotAddedToTheGainsOfOtherPrograms)
{
    ModuleFolder folder;
    folder.SetModuleOption(L"Tagging\\Mp3TagDefault", 3);
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; convert rose: cover.png");
    // The APE tag of MP3Gain is tested beside an ID3v2 tag and as the only tag, where a new ID3v2
    // tag has to be made for the title.
    for (const char *make : {"--id3v2-only --tt Title", ""}) {
        folder.Run(std::string("lame --quiet ") + make + " in.wav out.mp3; mp3gain -q -s a out.mp3");
        // The gain belongs to the fields that are already in the APE tag, so it is changed there.
        // Title and artist are not, and go to ID3v2.
        NTag tags = MakeTag({{L"Title", L"New"}, {L"Artist", L"A"}, {L"replaygain_track_gain", L"-6.00 dB"}});
        tags.AddAlbumArt(3, L"", folder.Read("cover.png"));
        ASSERT_TRUE(folder.WriteTags("out.mp3", tags));
        // Three keys, cut to seven characters, show that no title or artist got into the APE tag.
        // The script then changes the title in ID3v2 as another program would.
        EXPECT_EQ(folder.Run("/usr/bin/python3 -c \"from mutagen import apev2, id3\n"
                             "tag = apev2.APEv2('out.mp3'); print(*sorted(key[:7] for key in tag))\n"
                             "print(tag['replaygain_track_gain']); tag = id3.ID3('out.mp3')\n"
                             "print(tag['TIT2'], tag['TPE1'], len(tag.getall('APIC')))\n"
                             "tag.add(id3.TIT2(text='Corrected')); tag.save()\""),
                  "MP3GAIN REPLAYG REPLAYG\n-6.00 dB\nNew A 1\n");
        // A copy of the title in the APE tag would hide this correction, because APEv2 is
        // preferred when reading.
        EXPECT_EQ(folder.ReadTags("out.mp3").GetValue(L"Title"), L"Corrected");
    }
    EXPECT_EQ(folder.TakeErrors(), "");
}

// Common players look for pictures only in ID3v2 tags, and FFmpeg takes those in APE tags for audio.
TEST(MP3Tags, HavePicturesInID3v2)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; convert rose: cover.png");
    // With setting 3, the pictures create an ID3v2 tag, which also receives the title and the
    // artist, since players that read it may ignore the APE tag. With setting 1, the pictures stay
    // in the APE tag. The script then prints an empty second line for the missing ID3v2 tag.
    for (const auto &[setting, kinds, fields] :
         {std::tuple(3, "APEv2 & ID3v2.3", "Artist MP3GAIN_MINMAX Title\nAPIC APIC TIT2 TPE1\n"),
          {1, "APEv2", "Artist Cover Art (back) Cover Art (front) MP3GAIN_MINMAX Title\n\n"}}) {
        folder.SetModuleOption(L"Tagging\\Mp3TagDefault", setting);
        folder.Run("lame --quiet in.wav out.mp3; /usr/bin/python3 -c \"import mutagen.apev2 as a; "
                   "t = a.APEv2(); t['Title'] = 'T'; t['MP3GAIN_MINMAX'] = '089,179'; t.save('out.mp3')\"");
        NTag tags = MakeTag({{L"Artist", L"A"}});
        ASSERT_TRUE(folder.WriteTags("out.mp3", tags));
        // This APE tag has a title besides the value of MP3Gain, so it counts as an ordinary tag
        // and text alone adds no second one.
        EXPECT_EQ(Kinds(folder, "out.mp3"), "APEv2");
        // Types 3 and 4 are the front and back covers. The second write contains the first picture
        // again, which must not be stored twice.
        for (const int type : {3, 4}) {
            tags.AddAlbumArt(type, L"", folder.Read("cover.png"));
            ASSERT_TRUE(folder.WriteTags("out.mp3", tags)) << folder.TakeErrors();
            EXPECT_EQ(Kinds(folder, "out.mp3"), kinds);
        }
        EXPECT_EQ(folder.Run("/usr/bin/python3 -c \"from mutagen import apev2, id3\n"
                             "print(*sorted(apev2.APEv2('out.mp3')))\n"
                             "try: print(*sorted(key[:4] for key in id3.ID3('out.mp3')))\n"
                             "except id3.ID3NoHeaderError: print()\""),
                  fields);
    }
}

// Old programs write Lyrics3 tags before the ID3v1 tag, which truncates titles. Others add an APE tag.
TEST(MP3Tags, MayBeLyrics3)
{
    // An ID3v1 tag has 128 bytes: "TAG", 30 characters of title, 94 bytes for artist, album, year
    // and comment, and the genre.
    const std::string id3v1 = "TAGA title that ID3v1 truncates a" + std::string(94, '\0') + '\x11';
    // Lyrics3 separates lines with CR LF and has no Unicode, so the last letter is a single
    // Latin-1 byte.
    const std::string lyrics = "[00:01]One\r\n[00:02]Tw\xF6";
    // Pads with zeros on the left: number(3, 5) is "00003". The value must not have more digits
    // than requested, as the subtraction would wrap around.
    const auto number = [](size_t value, size_t digits) {
        const std::string text = std::to_string(value);
        return std::string(digits - text.size(), '0') + text;
    };
    std::string fields = "LYRICSBEGIN";
    // A field consists of three letters, a length of five digits and the text, so "AUTJoe" becomes
    // "AUT00003Joe". ETT holds the long title and AUT the lyricist.
    for (const std::string field : {"IND11", "LYR", "AUTJoe", "ETTA title that ID3v1 truncates at last"}) {
        const std::string text = field == "LYR" ? lyrics : field.substr(3);
        fields += field.substr(0, 3) + number(text.size(), 5) + text;
    }
    // The size in six digits includes LYRICSBEGIN, but neither itself nor the final signature. A
    // reader starts from the end and uses it to find the beginning.
    const std::string version2 = fields + number(fields.size(), 6) + "LYRICS200";
    // The first version has no size and no fields besides the lyrics, so its beginning must be
    // searched for. Its title can come from ID3v1 alone and remains truncated.
    const std::string version1 = "LYRICSBEGIN" + lyrics + "LYRICSEND";
    ModuleFolder folder;
    // Saving to an empty file produces the bytes of an APE tag alone, which can then be put before
    // or after the Lyrics3 tag.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet in.wav audio.mp3;"
               "mpg123 -q -s audio.mp3 > sound; touch ape; /usr/bin/python3 -c \"import mutagen.apev2 as a;"
               "t = a.APEv2(); t['Artist'] = 'A'; t.save('ape')\"");
    const auto read = [&folder](const char *name) {
        const XMem bytes = folder.Read(name);
        return std::string(bytes.begin(), bytes.end());
    };
    const std::string audio = read("audio.mp3"), ape = read("ape");
    const struct {
        std::string Tags;
        const wchar_t *Title, *Artist, *Lyricist;
    } cases[] = {
        {version2 + id3v1, L"A title that ID3v1 truncates at last", L"", L"Joe"},
        {version2, L"A title that ID3v1 truncates at last", L"", L"Joe"},
        {version1 + id3v1, L"A title that ID3v1 truncates a", L"", L""},
        {ape + version2 + id3v1, L"A title that ID3v1 truncates at last", L"A", L"Joe"},
        {version2 + ape + id3v1, L"A title that ID3v1 truncates at last", L"A", L"Joe"},
    };
    // Repeated tags have to be removed until the audio is reached. Stopping after one of a kind
    // would leave the others behind.
    for (const std::string &several : {version2 + version2, ape + version2 + ape, version1 + id3v1 + id3v1}) {
        const std::string file = audio + several;
        folder.Write("a.mp3", XMem(file.begin(), file.end()));
        ASSERT_TRUE(folder.DeleteTags("a.mp3"));
        EXPECT_EQ(read("a.mp3"), audio);
    }
    for (const auto &[bytes, title, artist, lyricist] : cases) {
        const std::string file = audio + bytes;
        folder.Write("a.mp3", XMem(file.begin(), file.end()));
        const NTag tags = folder.ReadTags("a.mp3");
        EXPECT_EQ(tags.GetValue(L"Lyrics"), L"[00:01]One\n[00:02]Twö");
        EXPECT_EQ(tags.GetValue(L"Title"), title);
        EXPECT_EQ(tags.GetValue(L"Artist"), artist);
        EXPECT_EQ(tags.GetValue(L"Lyricist"), lyricist);

        // Changing the lyrics must keep the title, including the long form that is stored in the
        // Lyrics3 tag.
        ASSERT_TRUE(folder.WriteTags("a.mp3", MakeTag({{L"Lyrics", L"New"}})));
        EXPECT_EQ(folder.ReadTags("a.mp3").GetValue(L"Lyrics"), L"New");
        EXPECT_EQ(folder.ReadTags("a.mp3").GetValue(L"Title"), title);
        // The title may be in both Lyrics3 and ID3v1. If one copy were overlooked, it would be
        // read again below.
        ASSERT_TRUE(folder.DeleteTags("a.mp3", {L"Lyrics", L"Title"}));
        EXPECT_EQ(folder.ReadTags("a.mp3").GetValue(L"Lyrics"), L"");
        EXPECT_EQ(folder.ReadTags("a.mp3").GetValue(L"Title"), L"");
        folder.Run("mpg123 -q -s a.mp3 | cmp - sound");
        ASSERT_TRUE(folder.DeleteTags("a.mp3"));
        EXPECT_EQ(read("a.mp3"), audio);
    }
    EXPECT_EQ(folder.TakeErrors(), "");
}

TEST(MP3Tags, AreUnicodeID3v2UnlessTheUserHasChosenOthers)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet in.wav out.mp3");
    // No option is set here, so the default applies. The Cyrillic letter is outside Latin-1 and
    // would be lost if the frame were written in that encoding.
    ASSERT_TRUE(folder.WriteTags("out.mp3", MakeTag({{L"Artist", L"\u0416"}})));
    EXPECT_EQ(Kinds(folder, "out.mp3"), "ID3v2.3");
    EXPECT_EQ(folder.ReadTags("out.mp3").GetValue(L"Artist"), L"\u0416");
}

// Players that let the user choose an encoding apply it to Latin-1 texts.
TEST(MP3Tags, KeepUnknownEncodingsInNewTags)
{
    ModuleFolder folder;
    // Appends an ID3v1 tag by hand whose title is in Windows-1252, the artist in Shift-JIS and the
    // album in UTF-8. Three texts of 30 bytes, 34 zeros, the genre and "TAG" make 128 bytes.
    folder.Run(R"(sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet in.wav out.mp3
/usr/bin/python3 -c '
texts = ["Don\u2019t".encode("cp1252"), "初恋".encode("shift-jis"), "Čtení".encode()]
open("out.mp3", "ab").write(b"TAG" + b"".join(text.ljust(30, b"\0") for text in texts) + bytes(34) + b"\xFF")')");
    const auto composer = MakeTag({{L"Composer", L"C"}});
    for (const uint32_t setting : {3, 1}) {
        folder.SetModuleOption(L"Tagging\\Mp3TagDefault", setting);
        folder.Run("cp out.mp3 edited.mp3");
        // ID3v1 has no field for a composer, so a second tag is created and the old texts are
        // copied to it.
        ASSERT_TRUE(folder.WriteTags("edited.mp3", composer)) << folder.TakeErrors();
        // In ID3v2, the artist keeps its original bytes in a Latin-1 frame, which encode("latin1")
        // recovers. An APE tag is always UTF-8 and cannot hold such bytes, so the artist is absent
        // there, whereas the recognized title and album are converted.
        EXPECT_EQ(folder.Run(
                      "/usr/bin/python3 -c '"
                      "from mutagen import apev2, id3\n"
                      "if " +
                      std::to_string(setting) +
                      " == 1: print(apev2.APEv2(\"edited.mp3\").pprint())\n"
                      "else:\n"
                      " tag = id3.ID3(\"edited.mp3\")\n"
                      " artist, title = [tag[id].text[0].encode(\"latin1\") for id in (\"TPE1\", \"TIT2\")]\n"
                      " print(artist.decode(\"shift-jis\"), title.decode(\"cp1252\"), tag[\"TALB\"])'"),
                  setting == 1 ? "Album=Čtení\nComposer=C\nTitle=Don’t\n" : "初恋 Don’t Čtení\n");
    }
}

// Many texts in other code pages look like Windows-1252, but others of the same tag don't.
TEST(MP3Tags, HaveOneEncodingForAllTextsOfAnOldTag)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet in.wav out.mp3");
    folder.SetModuleOption(L"Tagging\\Mp3TagDefault", 3);
    // The last column is the encoding that turns the bytes of a Latin-1 frame back into the text.
    // It is "latin1" for the Western case, whose text must already be right. "Są" shows why the
    // texts have to be judged together: its bytes in Windows-1250 also read as "S¹" in
    // Windows-1252.
    for (const auto &[texts, encoding, read] :
         {std::tuple("Jeśli zechcesz|Łódzki Chór|Są", "cp1250", "cp1250"),
          {"Čtení|„Ať žijí“|Příběh", "cp1250", "cp1250"},
          {"初恋|山田|東京", "cp932", "cp932"},
          {"さくら|田村|東京", "cp932", "cp932"},
          {"Артист|Жду…|Да", "cp1251", "cp1251"},
          {"CŒUR|L’œil|“Señor” – ¿Qué?", "cp1252", "latin1"}}) {
        folder.Run("cp out.mp3 edited.mp3; /usr/bin/python3 -c 'texts = \"" + std::string(texts) +
                   "\".split(\"|\")\n"
                   "open(\"edited.mp3\", \"ab\").write(b\"TAG\" + b\"\".join(text.encode(\"" +
                   encoding + "\").ljust(30, b\"\\0\") for text in texts) + bytes(34) + b\"\\xFF\")'");
        // A gain does not fit into ID3v1 either, so this write creates the ID3v2 tag with the
        // copied texts.
        ASSERT_TRUE(folder.WriteTags("edited.mp3", MakeTag({{L"replaygain_track_gain", L"-1 dB"}})));
        // Frames with encoding 0 are Latin-1 and get decoded from their bytes; the others are
        // Unicode and are printed as they are.
        EXPECT_EQ(folder.Run("/usr/bin/python3 -c 'from mutagen.id3 import ID3\n"
                             "frames = [ID3(\"edited.mp3\")[id] for id in (\"TIT2\", \"TPE1\", \"TALB\")]\n"
                             "print(*[f.text[0].encode(\"latin1\").decode(\"" +
                             std::string(read) +
                             "\") if f.encoding == 0 else f.text[0] for f in frames], sep=\"|\")'"),
                  std::string(texts) + "\n");
    }
}

TEST(MP3Tags, UseTheFramesThatPlayersRead)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet -t in.wav in.mp3");
    folder.SetModuleOption(L"Tagging\\Mp3TagDefault", 3);
    folder.SetModuleOption(L"Tagging\\Mp3ID3v2Version", 3);
    // A carriage return separates several values of one field, and they have to arrive as separate
    // values in one frame.
    NTag tags = MakeTag({{L"PUBLISHER", L"EMI"}, {L"ISRC", L"A\rB"}, {L"MOOD", L"calm\rdark"}});
    ASSERT_TRUE(folder.WriteTags("in.mp3", tags)) << folder.TakeErrors();
    // The count of 3 excludes additional user-defined frames with the same contents.
    EXPECT_EQ(folder.Run("/usr/bin/python3 -c 'from mutagen.id3 import ID3\n"
                         "tag = ID3(\"in.mp3\")\n"
                         "print(tag[\"TPUB\"].text, tag[\"TSRC\"].text, tag[\"TMOO\"].text, len(tag))'"),
              "['EMI'] ['A', 'B'] ['calm', 'dark'] 3\n");
}

// Some programs write a new ID3v2 tag before the old one instead of changing it.
TEST(MP3Tags, MayFollowEachOther)
{
    ModuleFolder folder;
    // Joins the tags of two files and puts them before untagged audio. Both have a title; the
    // artist is just in the first, the album and the composer just in the second.
    folder.Run(R"(sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet in.wav plain.mp3
lame --quiet --id3v2-only --tt New --ta A in.wav first.mp3
lame --quiet --id3v2-only --tt Old --tl Album --tv TCOM=Bach in.wav second.mp3
/usr/bin/python3 -c '
from mutagen.id3 import ID3
tags = b"".join(open(name, "rb").read(ID3(name).size) for name in ("first.mp3", "second.mp3"))
open("out.mp3", "wb").write(tags + open("plain.mp3", "rb").read())')");
    const NTag tags = folder.ReadTags("out.mp3");
    // The first tag wins, and the second fills in what is missing.
    EXPECT_EQ(tags.GetValue(L"Title"), L"New");
    EXPECT_EQ(tags.GetValue(L"Album"), L"Album");
    ASSERT_TRUE(folder.WriteTags("out.mp3", MakeTag({{L"Title", L"Newer"}}))) << folder.TakeErrors();
    // ffmpeg shows the fields of the last tag.
    EXPECT_EQ(folder.Run("ffprobe -v error -show_entries format_tags=title,album -of csv=p=0 out.mp3"),
              "Newer,Album\n");
    // The composer comes from the second tag, so the deletion has to cover fields from there too.
    ASSERT_TRUE(folder.DeleteTags("out.mp3", {L"Title", L"Composer"})) << folder.TakeErrors();
    EXPECT_FALSE(folder.ReadTags("out.mp3").Contains(L"Title"));
    EXPECT_FALSE(folder.ReadTags("out.mp3").Contains(L"Composer"));
    ASSERT_TRUE(folder.DeleteTags("out.mp3")) << folder.TakeErrors();
    EXPECT_EQ(folder.Run("cmp plain.mp3 out.mp3"), "");
}

// ID3v2.4 allows a tag at the end, where a footer marks it. An edit moves it to the start.
TEST(MP3Tags, MayBeAtTheEnd)
{
    ModuleFolder folder;
    // The size 5 of each frame is the encoding byte, 3 for UTF-8, and four letters. The two frames
    // have 30 bytes together, which fits into the last byte of the tag size. Flag 16 announces the
    // footer, which repeats the header with "3DI". The tag goes before the 128 bytes of ID3v1 if
    // there are any, and both.mp3 has the same frames at the start as well.
    folder.Run(R"(sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet in.wav plain.mp3
lame --quiet --id3v1-only --tt Old in.wav id3v1.mp3
python3 -c '
frames = b"".join(name + bytes((0, 0, 0, 5, 0, 0, 3)) + text for name, text in ((b"TIT2", b"Song"), (b"TCOM", b"Bach")))
fields = bytes((4, 0, 16, 0, 0, 0, len(frames)))
tag = b"ID3" + fields + frames + b"3DI" + fields
for name, following in ("plain.mp3", 0), ("id3v1.mp3", 128):
    file = open(name, "rb").read()
    end = len(file) - following
    open("tagged-" + name, "wb").write(file[:end] + tag + file[end:])
start = b"ID3" + bytes((4, 0, 0, 0, 0, 0, len(frames))) + frames
open("both.mp3", "wb").write(start + open("plain.mp3", "rb").read() + tag)')");
    for (const std::string name : {"plain.mp3", "id3v1.mp3"}) {
        const std::string tagged = "tagged-" + name;
        // The bytes of the tag must not be taken for audio, wherever the file ends.
        EXPECT_EQ(folder.Decode(tagged), folder.Decode("plain.mp3"));
        EXPECT_EQ(folder.ReadTags(tagged).GetValue(L"Title"), L"Song");
        ASSERT_TRUE(folder.WriteTags(tagged, MakeTag({{L"Title", L"New"}}))) << folder.TakeErrors();
        // mid3v2 prints a heading first, which tail skips. The composer has to be kept when the
        // tag is moved.
        EXPECT_EQ(folder.Run("mid3v2 -l " + tagged + " | tail -n +2 | sort"), "TCOM=Bach\nTIT2=New\n");
        ASSERT_TRUE(folder.DeleteTags(tagged));
        EXPECT_EQ(folder.Run("cmp plain.mp3 " + tagged), "");
    }
    // Removed fields must not reappear from a second tag.
    for (const XStrList &names : {XStrList(), XStrList(L"Title,Composer", L",")}) {
        folder.Run("cp both.mp3 edited.mp3");
        ASSERT_TRUE(folder.DeleteTags("edited.mp3", names)) << folder.TakeErrors();
        EXPECT_EQ(folder.Run("cmp plain.mp3 edited.mp3"), "");
    }
    EXPECT_EQ(folder.TakeInformation(), "");
}

TEST(MP3Tags, MayBeAtBothEnds)
{
    const ModuleFolder folder;
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet --id3v2-only --tt Song in.wav "
        "out.mp3");
    XMem file = folder.Read("out.mp3");
    // The title is at the start and the other two fields are at the end, so a complete result
    // requires both tags.
    const std::string end = MakeID3WithFooter({{"TALB", "Album"}, {"TPE1", "Artist"}});
    file.insert(file.end(), end.begin(), end.end());
    folder.Write("out.mp3", file);
    // Joins the three values so that a missing one stays visible: without an album, the result is
    // "Song||Other".
    const auto fields = [&] {
        const NTag tags = folder.ReadTags("out.mp3");
        return (tags.GetValue(L"Title") + L"|" + tags.GetValue(L"Album") + L"|" + tags.GetValue(L"Artist"))
            .ToUTF8();
    };
    EXPECT_EQ(fields(), "Song|Album|Artist");
    // The artist comes from the tag at the end. Its old value must not win over the new one
    // afterwards.
    EXPECT_TRUE(folder.WriteTags("out.mp3", MakeTag({{L"Artist", L"Other"}})));
    EXPECT_EQ(fields(), "Song|Album|Other");
    EXPECT_TRUE(folder.DeleteTags("out.mp3", {L"Album"}));
    EXPECT_EQ(fields(), "Song||Other");
    EXPECT_TRUE(folder.DeleteTags("out.mp3"));
    EXPECT_EQ(fields(), "||");
}

TEST(MP3Tags, AreReportedIfTheFileEndsWithinThem)
{
    ModuleFolder folder;
    // Cutting 40 of the 128 bytes leaves "TAG" and the title, so the tag can be recognized but not
    // read to its end.
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; lame --quiet --id3v1-only --tt Song in.wav "
        "whole.mp3; head -c -40 whole.mp3 > cut.mp3");
    // The complete file shows that the message below comes from the missing bytes.
    folder.ReadTags("whole.mp3");
    EXPECT_EQ(folder.TakeInformation(), "");
    folder.ReadTags("cut.mp3");
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("Error reading ID3v1 tag."));
}

TEST(MP3Tags, AreMissedIfTheirSignatureIsDamaged)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -r 44100 -b 16 in.wav synth 1 pinknoise; lame --quiet --id3v2-only --tt Song in.wav in.mp3");
    XMem file = folder.Read("in.mp3");
    // Turns the "3" of "ID3" into "7", as 0x33 ^ 4 is 0x37. The rest of the tag stays intact.
    file[2] ^= 4;
    folder.Write("bit.mp3", file);
    // The sound has to be found behind the unrecognized tag, which must not add any noise.
    EXPECT_TRUE(folder.Decode("bit.mp3") == folder.Decode("in.mp3"));
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("Error reading ID3v2 tag."));
}

TEST(MP3Tags, AreLeftAsTheyWereIfTheirEndIsDamaged)
{
    ModuleFolder folder;
    // The long value puts the intact header about 200000 bytes before the damaged footer.
    folder.Run("sox -n -r 44100 -b 16 in.wav synth 1 pinknoise; lame --quiet in.wav in.mp3;"
               "/usr/bin/python3 -c \"import mutagen.apev2 as a; t = a.APEv2(); t['Title'] = 'Old';"
               "t['Long'] = 'x' * 200000; t.save('in.mp3')\"");
    XMem file = folder.Read("in.mp3");
    // The footer of an APE tag takes the last 32 bytes and starts with the eight letters
    // "APETAGEX", so this is the position of the "X".
    constexpr ptrdiff_t signatureEnd = 25;   // before the end of the file
    file.end()[-signatureEnd] ^= 1;
    folder.Write("bit.mp3", file);
    // Without a valid footer the extent of the tag is uncertain, so writing, deleting a field and
    // deleting everything are all refused.
    EXPECT_FALSE(folder.WriteTags("bit.mp3", MakeTag({{L"Title", L"New"}})));
    EXPECT_FALSE(folder.DeleteTags("bit.mp3", {L"Title"}));
    EXPECT_FALSE(folder.DeleteTags("bit.mp3"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("The APE tag is damaged."));
    // Even a refused change could have altered the file before it failed; the comparison excludes
    // that.
    EXPECT_TRUE(folder.Read("bit.mp3") == file);
}

TEST(MP3Tags, TakePrecedenceOverGainsInTheInfoFrame)
{
    ModuleFolder folder;
    // This option makes LAME store the gain in its info frame, so the file has a gain without
    // having a tag.
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise vol 0.1; lame --quiet --replaygain-accurate "
        "in.wav out.mp3");
    const XStr gain = folder.ReadTags("out.mp3").GetValue(L"replaygain_track_gain");
    // The info frame stores tenths of a decibel, so the second decimal is zero.
    EXPECT_THAT(gain.ToUTF8(), testing::MatchesRegex("[-+][0-9]+\\.[0-9]0 dB"));
    // LAME prints one decimal. Removing the last four characters, "0 dB", turns "+12.30 dB" into
    // "+12.3", which must occur in its output.
    EXPECT_THAT(folder.Run("lame --replaygain-accurate in.wav x.mp3"),
                HasSubstr(gain.Left(gain.Length() - 4).ToUTF8()));
    ASSERT_TRUE(folder.WriteTags("out.mp3", MakeTag({{L"replaygain_track_gain", L"+1.00 dB"}})));
    EXPECT_EQ(folder.ReadTags("out.mp3").GetValue(L"replaygain_track_gain"), L"+1.00 dB");
}

TEST(MP3Tags, ReportFailedWrites)
{
    ModuleFolder folder;
    // A directory exists under this name but cannot be opened as a file, unlike the second case,
    // where nothing exists.
    folder.Run("mkdir file.mp3");
    EXPECT_FALSE(folder.WriteTags("file.mp3", MakeTag({{L"Artist", L"A"}})));
    EXPECT_FALSE(folder.DeleteTags("missing.mp3"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("Error opening file"));
}

// Some MP3 files are really Wave files.
TEST(MP3Tags, MayBeInChunks)
{
    ModuleFolder folder;
    // Both files are Wave files around MP3 audio. ffmpeg stores the title in a LIST chunk, and
    // mutagen adds an ID3 chunk with the album to the copy.
    folder.Run("sox -R -n -r 44100 a.wav synth 1 pinknoise; lame --quiet a.wav a.mp3;"
               "ffmpeg -v error -i a.mp3 -c copy -metadata title=Song -f wav list.mp3; cp list.mp3 id3.wav;"
               "/usr/bin/python3 -c 'from mutagen.wave import WAVE; from mutagen.id3 import TALB;"
               "file = WAVE(\"id3.wav\"); file.add_tags(); file.tags.add(TALB(text=\"Album\")); file.save()';"
               "mv id3.wav id3.mp3");
    for (const char *name : {"list.mp3", "id3.mp3"}) {
        EXPECT_EQ(folder.ReadTags(name).GetValue(L"Title"), L"Song");
        // The additional chunk must not be decoded as audio, so both files have the same length.
        EXPECT_EQ(folder.Decode(name).size(), folder.Decode("list.mp3").size());
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << name;
    }
    EXPECT_EQ(folder.ReadTags("id3.mp3").GetValue(L"Album"), L"Album");
}

TEST(MP3Tags, AreNotWrittenToOtherFormats)
{
    ModuleFolder folder;
    // An MP4 file, an empty file and a web page saved under the wrong name. A tag would damage the
    // first and make the others look like MP3 files.
    for (const char *const others : {"ffmpeg -v error -f lavfi -i sine=d=1 -y -f ipod song.mp3",
                                     ": > song.mp3", "echo '<html>Not found</html>' > song.mp3"}) {
        folder.Run(std::string(others) + "; cp song.mp3 before");
        EXPECT_FALSE(folder.WriteTags("song.mp3", MakeTag({{L"Title", L"Song"}}))) << others;
        folder.Run("cmp song.mp3 before");
    }
}

TEST(MP3Tags, FollowTheSettingsForFrames)
{
    ModuleFolder folder;
    // ffmpeg writes the album artist to the frame TPE2, for which the setting selects the field
    // name.
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=0.2 -metadata album_artist=Band a.mp3");
    EXPECT_EQ(folder.ReadTags("a.mp3").GetValue(L"Album Artist"), L"Band");
    folder.SetModuleOption(L"Tagging\\Mp3ID3v2TPE2Orchestra", 1);
    // The file is unchanged, so the option has to take effect when reading.
    EXPECT_EQ(folder.ReadTags("a.mp3").GetValue(L"Orchestra"), L"Band");
}
