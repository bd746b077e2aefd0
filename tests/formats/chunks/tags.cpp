// Tags and other chunks of Wave, Wave64 and AIFF files.

#include "raw_file.h"
#include "support/child.h"
#include "support/id3_footer.h"
#include "support/module_folder.h"
#include "support/worker_folder.h"

#include <algorithm>
#include <map>

namespace
{

// Checks how tags are read, written and deleted in Wave, Wave64 and AIFF files, whether they sit
// in chunks or follow them, and that the audio stays intact. The fixture builds one Wave file from
// noise and converts it to the other two formats, so that tests can compare decoded audio with
// known bytes. Tests usually edit a file through the folder object, read it back and compare
// fields with a helper that returns an empty string when nothing is lacking. Command line tools
// and Python's mutagen create foreign input and show what other programs see. Module options must
// be set before the edit that they shall affect.
NTag MakeTags()
{
    NTag tags;
    tags.Add(L"Title", L"Töne");
    // The carriage return separates two values of one field, here two artists.
    tags.Add(L"Artist", L"Björk\r東京");
    tags.Add(L"Album", L"Album");
    tags.Add(L"Track", L"3/12");
    tags.Add(L"Year", L"2004");
    tags.Add(L"Genre", L"Rock");
    tags.Add(L"Comment", L"odd");
    tags.Add(L"Mood", L"calm");
    return tags;
}

// Returns the fields of the first container that the second one lacks or has with other values.
std::string Missing(const NTag &wanted, const NTag &found)
{
    // Extra fields in the second container are ignored. The text shows the value found, not the
    // wanted one, so a lost mood appears as "Mood=".
    XStrList missing;
    for (const STInternalTag &tag : wanted.Tags)
        if (found.GetValue(tag.Name) != tag.Value)
            missing.Add(tag.Name + L"=" + found.GetValue(tag.Name));
    return missing.Join(L", ").ToUTF8();
}

// GoogleTest constructs this anew for each test, so the three songs start out unedited every time.
class WaveAndAIFFTags : public testing::Test
{
protected:
    // The member initialisers below run before this body, so the noise and the folder are ready
    // here. The checks are EXPECT because the ASSERT macros return from the function, which a
    // constructor does not allow.
    WaveAndAIFFTags()
    {
        folder.Write("song.wav", MakeRawFile("WAVE", {MakeFormat(2, 44100, 16, 4), {"data", noise}}));
        EXPECT_TRUE(folder.Convert("song.wav", "song.w64", L"Wave64"));
        EXPECT_TRUE(folder.Convert("song.wav", "song.aiff", L"AIFF"));
    }

    // Returns the reader's summary of the chunks in file order, which lets tests check which
    // chunks exist and where they are.
    std::string Chunks(const std::string &name) const
    {
        NTag properties;
        folder.ReadTags(name, &properties);
        return properties.GetValue(L"Riff Chunks").ToUTF8();
    }

    // 40004 bytes are 10001 frames of 4 bytes. The size is even, so Wave and AIFF need no padding,
    // but it is no multiple of 8, so Wave64 needs 4 more bytes.
    const XMem noise = MakeNoise(40004);
    ModuleFolder folder;
};

}   // namespace

// Programs that don't know these formats append tags of other kinds.
TEST_F(WaveAndAIFFTags, MayFollowTheChunks)
{
    // The ID3v1 tag must have exactly 128 bytes: 3 for "TAG", 30 for the title, and 95 that begin
    // with the artist and are otherwise zero.
    folder.Run(
        "/usr/bin/python3 - <<'END'\n"
        "from mutagen.apev2 import APEv2\n"
        "open('id3', 'wb').write(b'TAG' + b'Old title'.ljust(30, b'\\0') + b'Old artist'.ljust(95, b'\\0'))\n"
        "open('ape', 'wb').close(); tags = APEv2(); tags['Title'] = 'Söng'; tags.save('ape')\n"
        "END");
    for (const std::string name : {"song.wav", "song.w64", "song.aiff"}) {
        SCOPED_TRACE(name);
        const XMem audio = folder.Decode(name);
        // ID3v1 has to be the last thing in the file, so the APE tag goes between the chunks and
        // it.
        folder.Run("cat " + name + " id3 >id3-" + name + "; cat " + name + " ape id3 >ape-" + name);
        // With both tags present, the title of the APE tag wins, while the artist, which only
        // ID3v1 has, is still found.
        for (const auto &[file, title] : {std::pair("id3-" + name, L"Old title"), {"ape-" + name, L"Söng"}}) {
            EXPECT_TRUE(folder.Decode(file) == audio);
            NTag tags = folder.ReadTags(file);
            EXPECT_EQ(tags.GetValue(L"Title"), title);
            EXPECT_EQ(tags.GetValue(L"Artist"), L"Old artist");
            EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
            // Writing only a title must leave the artist alone until the deletion names it. Both
            // steps have to reach each of the tags at the end, or an old value would show up
            // again.
            NTag changed;
            changed.Add(L"Title", L"New");
            ASSERT_TRUE(folder.WriteTags(file, changed) && folder.DeleteTags(file, {L"Artist"}));
            tags = folder.ReadTags(file);
            EXPECT_EQ(tags.GetValue(L"Title"), L"New");
            EXPECT_FALSE(tags.Contains(L"Artist"));
            // The ID3v1 title starts 3 bytes into the last 128, hence 125 from the end. The zero
            // after "New" shows that the longer old title does not shine through. The explicit
            // length keeps that zero in the expected string.
            EXPECT_EQ(folder.Run("tail -c 125 " + file + " | head -c 4"), std::string("New\0", 4));
            ASSERT_TRUE(folder.DeleteTags(file));
            EXPECT_FALSE(folder.ReadTags(file).Contains(L"Title"));
            EXPECT_TRUE(folder.Decode(file) == audio);
        }
    }
}

// A tag at the end of the file needs a footer, or programs don't find it. Other tags may precede it.
TEST_F(WaveAndAIFFTags, MayFollowTheChunksAsID3v2)
{
    folder.Run("/usr/bin/python3 -c \"from mutagen.apev2 import APEv2; open('ape', 'wb').close(); "
               "tags = APEv2(); tags['Mood'] = 'calm'; tags.save('ape')\"");
    const XMem ape = folder.Read("ape");
    // This earlier tag holds another artist, which would come to light if a deletion changed only
    // the last ID3v2 tag.
    const std::string oldArtist = MakeID3WithFooter({{"TPE1", "Older"}});
    const std::string tag = MakeID3WithFooter({{"TIT2", "Old title"}, {"TPE1", "Old artist"}});
    // 3 + 9 + 115 + 1 bytes make up the 128 of an ID3v1 tag.
    const std::string id3v1 = "TAGOld title" + std::string(115, 0) + '\xFF';
    // The first round ends the file with the footer of the ID3v2 tag, the second one puts an ID3v1
    // tag behind it.
    for (const std::string &following : {std::string(), id3v1}) {
        for (const std::string name : {"song.wav", "song.w64", "song.aiff"}) {
            SCOPED_TRACE(name);
            const XMem audio = folder.Decode(name);
            XMem bytes = folder.Read(name);
            bytes.insert(bytes.end(), ape.begin(), ape.end());
            // The resulting order is chunks, APE, the older ID3v2 tag, the newer one and perhaps
            // ID3v1, so the reader has to work backwards through four tags at most.
            for (const std::string &end : {oldArtist, tag, following})
                bytes.insert(bytes.end(), end.begin(), end.end());
            folder.Write("id3-" + name, bytes);
            NTag title;
            title.Add(L"Title", L"A longer title");
            ASSERT_TRUE(folder.WriteTags("id3-" + name, title)) << folder.TakeErrors();
            ASSERT_TRUE(folder.DeleteTags("id3-" + name, {L"Artist"})) << folder.TakeErrors();
            EXPECT_EQ(Missing(title, folder.ReadTags("id3-" + name)), "");
            EXPECT_FALSE(folder.ReadTags("id3-" + name).Contains(L"Artist"));
            // The length 15 includes the terminating zero after the 14 letters, which the written
            // frame is expected to have.
            const std::string changed = MakeID3WithFooter({{"TIT2", std::string("A longer title", 15)}});
            bytes = folder.Read("id3-" + name);
            // The rewritten tag must end exactly where the file or the ID3v1 tag behind it
            // demands. A gap after its footer would hide it from programs that search from the
            // end.
            EXPECT_TRUE(std::equal(changed.begin(), changed.end(),
                                   bytes.end() - std::ssize(changed) - std::ssize(following)));
            ASSERT_TRUE(folder.DeleteTags("id3-" + name, {L"Title"})) << folder.TakeErrors();
            EXPECT_FALSE(folder.ReadTags("id3-" + name).Contains(L"Title"));
            EXPECT_FALSE(folder.ReadTags("id3-" + name).Contains(L"Artist"));
            EXPECT_TRUE(folder.Decode("id3-" + name) == audio);
            EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
        }
    }
}

// The header and the footer state the size of the tag, so that damaged frames don't hide its end.
TEST_F(WaveAndAIFFTags, CanBeWrittenIfTheID3v2TagAfterTheChunksIsDamaged)
{
    // The tag header takes 10 bytes and the name of the frame 4. The size of the frame follows in
    // 4 bytes, the lowest of which is at 10 + 4 + 3 = 17.
    constexpr size_t frameSize = 17;
    std::string end = MakeID3WithFooter({{"TIT2", "Old title"}}) + "TAGOld title" + std::string(116, 0);
    // The frame now claims 100 bytes, far more than "Old title" needs, so its end lies outside the
    // tag.
    end[frameSize] = 100;
    XMem bytes = folder.Read("song.wav");
    bytes.insert(bytes.end(), end.begin(), end.end());
    folder.Write("song.wav", bytes);
    NTag title;
    title.Add(L"Title", L"New");
    EXPECT_TRUE(folder.WriteTags("song.wav", title)) << folder.TakeErrors();
    EXPECT_EQ(folder.ReadTags("song.wav").GetValue(L"Title"), L"New");
}

// The new title fits into the space before the audio, but not into the APE tag.
TEST_F(WaveAndAIFFTags, AreUnchangedIfThoseAfterTheChunksCannotBeWritten)
{
    // With this value, lists go before the audio, where an edit can succeed without making the
    // file longer.
    folder.SetModuleOption(L"Tagging\\WaveLISTPos", 1);
    folder.SetModuleOption(L"Tagging\\Wave64LISTPos", 1);
    for (const std::string name : {"song.wav", "song.w64", "song.aiff"}) {
        NTag tags;
        tags.Add(L"Title", L"Old");
        ASSERT_TRUE(folder.WriteTags(name, tags));
        // The title is now both in the chunks and in an APE tag at the end, so the next edit has
        // two places to update.
        folder.Run(
            "/usr/bin/python3 -c \"from mutagen.apev2 import APEv2; tags = APEv2(); tags['Title'] = 'Old';"
            "tags.save('" +
            name + "')\"");
        const XMem before = folder.Read(name);
        tags.SetValue(L"Title", L"A longer title");
        // The limit applies to a whole process, so the edit runs in a child and the test itself
        // can go on writing files. At the present size, bytes may be replaced but the file cannot
        // grow, as the longer APE title requires.
        EXPECT_FALSE(RunInChild([&] {
            LimitFileSize(before.size());
            return folder.WriteTags(name, tags);
        })) << name;
        // Comparing the whole file also catches a half-done edit, with the new title in the chunks
        // and the old one in the APE tag.
        EXPECT_TRUE(folder.Read(name) == before) << name;
        EXPECT_NE(folder.TakeErrors(), "");
    }
}

// Files from a pipe, and those of some programs, lack the padding after the last chunk. An edit inserts it
// and keeps all of the tag behind, whatever its size.
TEST_F(WaveAndAIFFTags, MayTakeThePlaceOfPadding)
{
    // 9999 mono samples of 8 bits give an odd number of bytes, so a padding byte is due. The
    // script cuts it off where it was written. When writing to a pipe, ffmpeg cannot go back to
    // complete the header. The long APE field makes the tag too large to be moved in one small
    // block.
    folder.Run("sox song.wav -c 1 -b 8 odd.wav trim 0 9999s; ffmpeg -v error -i odd.wav -c:a pcm_s8 odd.aiff;"
               "ffmpeg -v error -i odd.wav -c:a pcm_u8 -f wav - | cat >piped.wav;"
               "ffmpeg -v error -i odd.wav -c:a pcm_u8 -f w64 - | cat >piped.w64;"
               "/usr/bin/python3 - <<'END'\n"
               "from mutagen.apev2 import APEv2\n"
               "for name in 'odd.wav', 'odd.aiff':\n"
               "    whole = open(name, 'rb').read(); open(name, 'wb').write(whole[:-1])\n"
               "for name in 'odd.wav', 'odd.aiff', 'piped.wav', 'piped.w64':\n"
               "    tags = APEv2(); tags['Artist'] = 'Björk'; tags['Long'] = 'x' * 100000; tags.save(name)\n"
               "END");
    for (const std::string name : {"odd.wav", "odd.aiff", "piped.wav", "piped.w64"}) {
        SCOPED_TRACE(name);
        const XMem audio = folder.Decode(name);
        NTag changed;
        changed.Add(L"Genre", L"Rock");
        ASSERT_TRUE(folder.WriteTags(name, changed)) << folder.TakeErrors();
        // Drops the messages up to here, so that the last check of the loop covers only the later
        // reading and decoding.
        folder.TakeInformation();
        EXPECT_EQ(folder.ReadTags(name).GetValue(L"Genre"), L"Rock");
        // The artist and the full length of the long field show that the APE tag was moved as a
        // whole and is still found by another program.
        EXPECT_EQ(folder.Run("/usr/bin/python3 -c \"from mutagen.apev2 import APEv2; t = APEv2('" + name +
                             "'); print(t['Artist'], len(t['Long'][0]))\""),
                  "Björk 100000\n");
        EXPECT_TRUE(folder.Decode(name) == audio);
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
    }
}

TEST_F(WaveAndAIFFTags, SeparateSeveralValuesBySemicolons)
{
    // FLAC stores the two artists as separate fields of the same name, so the conversion has to
    // join them.
    folder.Run(
        "sox -n -r 44100 -b 16 -c 2 in.wav synth 0.2 sine 440; flac -s -T ARTIST=Abba -T ARTIST=Them in.wav");
    for (const auto &[file, encoder] :
         {std::pair<std::string, std::string>("out.wav", "Wave"), {"out.w64", "Wave64"}}) {
        folder.Run(WorkerFolder::Command("in.flac", encoder, "", file));
        EXPECT_EQ(
            folder.Run("ffprobe -v error -show_entries format_tags=artist -of default=nw=1:nk=1 " + file),
            "Abba; Them\n");
        // The joined text is split again on reading, so the two values survive the round trip.
        EXPECT_EQ(folder.ReadTags(file).GetValue(L"Artist"), L"Abba\rThem");
    }
}

TEST_F(WaveAndAIFFTags, AreWrittenChangedAndRemoved)
{
    folder.Run("convert rose: cover.png");
    for (const char *file : {"song.wav", "song.w64", "song.aiff"}) {
        SCOPED_TRACE(file);
        const XMem original = folder.Read(file);
        NTag tags = MakeTags();
        // Converting one side to std::string compares the letters; two plain pointers would be
        // compared by address.
        const bool isWave64 = file == std::string("song.w64");
        if (isWave64)   // does not support these
            tags.RemoveByName(L"Mood");
        else
            tags.AddAlbumArt(3, L"", folder.Read("cover.png"));
        ASSERT_TRUE(folder.WriteTags(file, tags)) << folder.TakeErrors();
        EXPECT_EQ(Missing(tags, folder.ReadTags(file)), "");
        EXPECT_EQ(folder.Decode(file), noise);

        // The container holds just the title. Fields that it lacks must stay in the file, and the
        // longer text forces the chunk to grow.
        NTag change;
        change.Add(L"Title", L"Another title, which is a good deal longer than the first");
        ASSERT_TRUE(folder.WriteTags(file, change));
        tags.SetValue(L"Title", change.GetValue(L"Title"));
        EXPECT_EQ(Missing(tags, folder.ReadTags(file)), "") << "an edit changes no other field";

        // Field names are matched without regard to case: the tag was written as "Artist".
        ASSERT_TRUE(folder.DeleteTags(file, {L"artist"}));
        EXPECT_FALSE(folder.ReadTags(file).Contains(L"Artist"));
        EXPECT_TRUE(folder.ReadTags(file).Contains(L"Album"));
        ASSERT_TRUE(folder.DeleteTags(file));
        // With the default options, a full deletion gives back the original file byte for byte, so
        // sizes in headers must be restored and no filler may remain.
        EXPECT_EQ(folder.Read(file), original);
    }
    EXPECT_EQ(folder.TakeErrors(), "");
}

TEST_F(WaveAndAIFFTags, AreReadByOtherPrograms)
{
    ASSERT_TRUE(folder.WriteTags("song.wav", MakeTags()) && folder.WriteTags("song.aiff", MakeTags()));
    // mutagen reads the ID3 chunk of both formats. The two artists arrive as one text with a slash
    // between them.
    for (const char *reader : {"wave.WAVE(\"song.wav\")", "aiff.AIFF(\"song.aiff\")"})
        EXPECT_EQ(folder.Run(std::string("/usr/bin/python3 -c 'from mutagen import wave, aiff; t = ") +
                             reader + ".tags; print(t[\"TIT2\"], t[\"TPE1\"], t[\"TRCK\"], t[\"TMOO\"])'"),
                  "Töne Björk/東京 3/12 calm\n");
    EXPECT_EQ(folder.Run("ffprobe -v error -show_entries format_tags=album,track,date -of csv=p=0 song.wav"),
              "Album,3/12,2004\n");
}

// Some programs forget the padding of entries, or count a terminating zero that they don't write.
TEST_F(WaveAndAIFFTags, AreReadFromUnusualLists)
{
    // The first case has no padding after the 5 letters of the title, so the next entry begins at
    // an odd place. In the second, the artist claims 7 bytes but the list ends after 6, which is
    // accepted. In the third, it claims 63 (octal 77) with 6 left, which is reported, yet the
    // title before it is kept. The lengths are explicit because the entries contain zeros.
    const struct {
        std::string Entries, Artist, Report;
    } cases[] = {
        {std::string("INAM\5\0\0\0TitleIART\6\0\0\0Artist", 27), "Artist", ""},
        {std::string("INAM\6\0\0\0Title\0IART\7\0\0\0Artist", 28), "Artist", ""},
        {std::string("INAM\5\0\0\0Title\0IART\77\0\0\0Artist", 28), "",
         "Error LIST sub chunk is corrupted  [InitFrom]\r\n"},
    };
    for (const auto &[entries, artist, report] : cases) {
        const std::string list = "INFO" + entries;
        folder.Write("list.wav", MakeRawFile("WAVE", {MakeFormat(2, 44100, 16, 4),
                                                      {"data", MakeNoise(100)},
                                                      {"LIST", XMem(list.begin(), list.end())}}));
        const NTag tags = folder.ReadTags("list.wav");
        EXPECT_EQ(tags.GetValue(L"Title"), L"Title");
        EXPECT_EQ(tags.GetValue(L"Artist").ToUTF8(), artist);
        EXPECT_EQ(folder.TakeInformation(), report);
    }
}

// Many players show only the LIST chunk.
TEST_F(WaveAndAIFFTags, HaveAllLettersInLists)
{
    // This value makes new tags go to the LIST chunk.
    folder.SetModuleOption(L"Tagging\\WaveTagDefault", 1);
    // The flag tells whether the list is expected in UTF-8. "Bjork" is the same in both encodings,
    // and "Björk" fits the one-byte Western encoding. "Dvořák" and "Ария" do not fit it. "Ã©"
    // would fit, but as the bytes C3 A9, which a reader could take for "é" in UTF-8.
    for (const auto &[title, isUTF8] :
         {std::pair(L"Bjork", true), {L"Björk", false}, {L"Dvořák", true}, {L"Ария", true}, {L"Ã©", true}}) {
        NTag tags;
        tags.Add(L"Title", title);
        ASSERT_TRUE(folder.WriteTags("song.wav", tags));
        EXPECT_EQ(Missing(tags, folder.ReadTags("song.wav")), "");
        const std::string shown =   // ffprobe expects UTF-8
            folder.Run("ffprobe -v error -show_entries format_tags=title -of csv=p=0 song.wav");
        // Compares the outcome with the flag, so "Björk" has to look wrong in ffprobe.
        EXPECT_EQ(shown == XStr(title).ToUTF8() + "\n", isUTF8) << shown;
    }
}

// Other programs decode a list as a whole.
TEST_F(WaveAndAIFFTags, HaveTheEncodingOfTheOldList)
{
    // ffmpeg writes the list in UTF-8.
    folder.Run("ffmpeg -v error -i song.wav -c copy -metadata artist=Björk tagged.wav");
    // "début" would fit the one-byte encoding, but after the first edit it shares the list with
    // the UTF-8 "Björk". Mixed encodings would garble one of the fields. The second edit then
    // replaces the old artist.
    for (const wchar_t *field : {L"Album", L"Artist"}) {
        NTag tags;
        tags.Add(field, L"début");
        ASSERT_TRUE(folder.WriteTags("tagged.wav", tags));
    }
    EXPECT_EQ(folder.Run("ffprobe -v error -show_entries format_tags=artist,album -of csv=p=0 tagged.wav"),
              "début,début\n");
}

TEST_F(WaveAndAIFFTags, UpdateTheTextChunksOfAIFF)
{
    folder.Run("ffmpeg -v error -i song.wav -metadata title=Old -metadata author='Them; Us' text.aiff");
    EXPECT_EQ(folder.ReadTags("text.aiff").GetValue(L"Title"), L"Old");
    EXPECT_EQ(folder.ReadTags("text.aiff").GetValue(L"Artist"), L"Them\rUs");
    NTag tags;
    tags.Add(L"Title", L"New");
    tags.Add(L"Artist", L"Them\rYou");
    ASSERT_TRUE(folder.WriteTags("text.aiff", tags));
    // The search goes through the raw bytes, so "Old" must be gone from the whole file, and the
    // two artists must be stored as one text with a semicolon. Repeated matches count once.
    EXPECT_EQ(folder.Run("grep -aoE 'Old|New|Them; You' text.aiff | sort -u"), "New\nThem; You\n");
    ASSERT_TRUE(folder.DeleteTags("text.aiff"));
    // An empty section means that ffprobe finds no tag in any chunk.
    EXPECT_EQ(folder.Run("ffprobe -v error -show_entries format_tags text.aiff"), "[FORMAT]\n[/FORMAT]\n");
    EXPECT_EQ(folder.Decode("text.aiff"), noise);
}

// Old programs for the Macintosh write Mac Roman, those for Windows its own encoding.
TEST_F(WaveAndAIFFTags, AreReadFromOldAIFFFiles)
{
    const XMem common = {0, 1, 0, 0, 0, 2, 0, 16, 0x40, 0x0E, 0xAC, 0x44, 0, 0, 0, 0, 0, 0};
    // The text chunk does not name its encoding, so the reader has to infer it from the bytes. For
    // example, "é" is 8E in Mac Roman and E9 in CP1252, where 8E is "Ž", while E9 is "È" in Mac
    // Roman.
    for (const auto &[encoding, titles] :
         {std::pair("MACINTOSH", std::vector<std::string>{"Chanson été", "Ça ira", "España", "Così fan tutte",
                                                          "Don’t", "Straße", "Schöner", "È più", "Små"}),
          {"CP1252",
           {"Chanson été", "Ça ira", "España", "Così fan tutte", "Don’t", "Straße", "Œuvre", "“Cœur” – A–B…",
            "„Hallo“", "100 €"}},
          {"UTF-8", {"Chanson été"}}})
        for (const std::string &title : titles) {
            folder.Write("title", XMem(title.begin(), title.end()));
            folder.Run(std::string("iconv -f UTF-8 -t ") + encoding + " title >text");
            folder.Write(
                "old.aiff",
                MakeRawFile("AIFF", {{"COMM", common}, {"NAME", folder.Read("text")}, {"SSND", XMem(12)}}));
            EXPECT_EQ(folder.ReadTags("old.aiff").GetValue(L"Title").ToUTF8(), title) << encoding;
        }
}

// SoX writes its comments there.
TEST_F(WaveAndAIFFTags, UpdateTheCommentListOfAIFF)
{
    folder.Run("sox song.wav --comment Old! sox.aiff");
    EXPECT_EQ(folder.ReadTags("sox.aiff").GetValue(L"Comment"), L"Old!");
    // The comment list states the length of a text in 16 bits, so 65535 is the limit. The longer
    // comment has to be kept elsewhere, and soxi must then show nothing instead of the previous
    // "New".
    for (const std::wstring &comment : {std::wstring(L"New"), std::wstring(70'000, L'x')}) {
        NTag tags;
        tags.Add(L"Comment", comment);
        ASSERT_TRUE(folder.WriteTags("sox.aiff", tags));
        EXPECT_EQ(Missing(tags, folder.ReadTags("sox.aiff")), "");
        EXPECT_EQ(folder.Run("soxi -a sox.aiff"), comment == L"New" ? "New\n" : "");
    }
    // Starts again from a fresh file, since the long comment is no longer in the list.
    folder.Run("sox song.wav --comment Old! sox.aiff");
    ASSERT_TRUE(folder.DeleteTags("sox.aiff", {L"Comment"}));
    EXPECT_EQ(folder.ReadTags("sox.aiff").Tags.size(), 0);
    EXPECT_EQ(folder.Decode("sox.aiff"), noise);
}

// Most programs write only a LIST chunk to WAV files.
TEST_F(WaveAndAIFFTags, AreWrittenToID3IfAListCannotHoldThem)
{
    folder.SetModuleOption(L"Tagging\\WaveTagDefault", 1);
    NTag plain;
    plain.Add(L"Title", L"Song");
    ASSERT_TRUE(folder.WriteTags("song.wav", plain));
    // The list made above is still there, so a field that it can hold goes into it even without
    // the option, and no ID3 chunk appears.
    folder.SetModuleOption(L"Tagging\\WaveTagDefault", 0);
    plain.Add(L"Artist", L"Björk");
    ASSERT_TRUE(folder.WriteTags("song.wav", plain));
    EXPECT_EQ(Chunks("song.wav").find("id3"), std::string::npos);
    // These tags include a mood and Japanese letters. The check asks only that no field is lost,
    // wherever it is stored.
    ASSERT_TRUE(folder.WriteTags("song.wav", MakeTags()));
    EXPECT_EQ(Missing(MakeTags(), folder.ReadTags("song.wav")), "");
}

// Programs that read the ID3 chunk look there for all fields, but it has no seconds.
TEST_F(WaveAndAIFFTags, HaveTheDateOfTheListInID3)
{
    // ID3v2.3 keeps the year, the day with the month, and the time in hours and minutes in
    // separate frames. A month without a day is therefore dropped, and 10:11:12 becomes 10:11:00.
    for (const auto &[date, expected] :
         std::map<std::string, std::string>{{"2003-04", "2003"},
                                            {"2003-04-05", "2003-04-05"},
                                            {"2003-04-05 10:11:12", "2003-04-05 10:11:00"}}) {
        folder.Run("ffmpeg -v error -y -f lavfi -i sine=d=0.1 -metadata date='" + date + "' out.wav");
        NTag title;
        title.Add(L"Title", L"Песня");
        ASSERT_TRUE(folder.WriteTags("out.wav", title));
        EXPECT_EQ(folder.Run("/usr/bin/python3 -c 'from mutagen import wave\n"
                             "print(wave.WAVE(\"out.wav\").tags[\"TDRC\"])'"),
                  expected + "\n");
        // Reading must still give the full date of the list, not the shortened one of ID3.
        EXPECT_EQ(folder.ReadTags("out.wav").GetValue(L"Year").ToUTF8(), date);
    }
}

// The first edit adds padding before the audio, which the next ones use.
TEST_F(WaveAndAIFFTags, MoveTheAudioOnlyOnce)
{
    folder.SetModuleOption(L"Tagging\\WaveLISTPos", 1);
    folder.SetModuleOption(L"Tagging\\WaveTagDefault", 1);
    folder.SetModuleOption(L"Tagging\\Wave64LISTPos", 1);
    // Finds the noise itself instead of trusting chunk headers, so it gives the true offset of the
    // audio.
    const auto audioBegins = [&](const char *file) {
        const XMem bytes = folder.Read(file);
        return std::search(bytes.begin(), bytes.end(), noise.begin(), noise.end()) - bytes.begin();
    };
    for (const char *file : {"song.wav", "song.w64"}) {
        ASSERT_TRUE(folder.WriteTags(file, MakeTags()));
        const auto place = audioBegins(file);
        EXPECT_GT(place, 2048) << file;
        // The texts shrink and grow again, so the space given up by a short one must be available
        // to the next.
        for (const size_t length : {1900, 1, 30, 1000}) {
            // For Wave64 the lengths become 475, 0, 7 and 250 characters, so the second round
            // writes an empty text.
            NTag tags;
            // In Wave64, texts need twice the space, and the filler of the conversion holds the first tags.
            tags.Add(L"Comment", std::wstring(length / (file == std::string("song.w64") ? 4 : 1), L'x'));
            ASSERT_TRUE(folder.WriteTags(file, tags));
            EXPECT_EQ(Missing(tags, folder.ReadTags(file)), "");
            EXPECT_EQ(audioBegins(file), place) << file << " " << length;
        }
        ASSERT_TRUE(folder.DeleteTags(file));
        // Deleted tags leave filler behind, so the audio keeps its place here, unlike with the
        // default position.
        EXPECT_EQ(audioBegins(file), place) << file;
    }
    EXPECT_EQ(Chunks("song.wav"), "'fmt ' 16 bytes,  'JUNK' 3 KB,  'data' 40 KB");
}

// SoX plays all chunks after the audio of Wave64 files as noise. An edit moves lists that are there, unless
// the user wants them there.
TEST_F(WaveAndAIFFTags, AreNotPlayedAsAudioOfWave64)
{
    XMem withPadding = noise;   // silent bytes up to a multiple of 8
    withPadding.resize(40008);
    // SoX plays the 4 padding bytes too, as silence. A chunk after the audio would make the output
    // longer than that.
    const auto isPlayedRight = [&] {
        folder.Run("sox song.w64 -t s16 played.raw");
        return folder.Read("played.raw") == withPadding;
    };
    const auto writeTitle = [&](const wchar_t *title) {
        NTag tags;
        tags.Add(L"Title", title);
        EXPECT_TRUE(folder.WriteTags("song.w64", tags)) << folder.TakeErrors();
        EXPECT_EQ(Missing(tags, folder.ReadTags("song.w64")), "");
        EXPECT_EQ(folder.Decode("song.w64"), noise);
    };
    writeTitle(L"New");
    EXPECT_TRUE(isPlayedRight());
    ASSERT_TRUE(folder.DeleteTags("song.w64"));
    // Zero asks for the list behind the audio. The second title checks that a further edit leaves
    // it there.
    folder.SetModuleOption(L"Tagging\\Wave64LISTPos", 0);
    writeTitle(L"Behind");
    writeTitle(L"Still behind");
    EXPECT_GT(Chunks("song.w64").find("SUMMARYLIST"), Chunks("song.w64").find("'data'"));
    // Removing the value brings back the default, which differs from the explicit zero: the next
    // edit has to move the list in front of the audio.
    ASSERT_TRUE(
        XRegistry::DeleteValue(L"Wave64LISTPos", SettingsHive, BuildSettingsKeyPath(L"\\Tagging").c_str()));
    writeTitle(L"In front");
    EXPECT_TRUE(isPlayedRight());
}

TEST_F(WaveAndAIFFTags, KeepOtherDataOfTheBroadcastChunk)
{
    // The first 346 bytes hold the texts, the date and time, and the time reference, the
    // originator being at 256. The noise behind them stands for data that an edit must not touch.
    XMem bext = MakeNoise(620);
    std::ranges::fill(bext.begin(), bext.begin() + 346, 0);
    std::ranges::copy("Old", bext.begin() + 256);
    folder.Write("song.wav",
                 MakeRawFile("WAVE", {{"bext", bext}, MakeFormat(2, 44100, 16, 4), {"data", noise}}));
    NTag tags;
    tags.Add(L"Description", L"Wald");
    // This number exceeds 32 bits, so both halves of the time reference are needed.
    tags.Add(L"TimeReference", L"123456789012");
    tags.Add(L"Title", L"Vögel");
    ASSERT_TRUE(folder.WriteTags("song.wav", tags)) << folder.TakeErrors();
    const NTag found = folder.ReadTags("song.wav");
    EXPECT_EQ(Missing(tags, found), "");
    EXPECT_EQ(found.GetValue(L"Originator"), L"Old");
    const XMem file = folder.Read("song.wav");
    // The chunk comes first, so its data begins after 12 bytes of file header and 8 of chunk
    // header. The 256 bytes from 346 to 602 must be unchanged.
    EXPECT_TRUE(std::equal(bext.begin() + 346, bext.begin() + 602, file.begin() + 12 + 8 + 346));
    EXPECT_EQ(folder.Run("grep -c Wald song.wav"), "1\n");
    // The dots match the zero bytes between the letters in UTF-16. When grep counts no match it
    // exits with 1, which "true" covers.
    EXPECT_EQ(folder.Run("grep -ac W.a.l.d song.wav || true"), "0\n") << "nor in the ID3 tag";

    // Values that do not fit into the chunk must not be lost.
    for (const XStr &text : {XStr(L"Лес"), XStr(std::wstring(300, L'x'))}) {
        // The first text has letters outside the Western encodings, and the second is longer than
        // the 256 bytes of the field.
        tags.SetValue(L"Description", text);
        ASSERT_TRUE(folder.WriteTags("song.wav", tags));
        EXPECT_EQ(Missing(tags, folder.ReadTags("song.wav")), "");
    }
    // The last description was too long for the chunk, so the deletion has to clear the other
    // place where it was put as well.
    ASSERT_TRUE(folder.DeleteTags("song.wav", {L"description"}));
    EXPECT_FALSE(folder.ReadTags("song.wav").Contains(L"Description"));
}

// Conversions keep cue points, their labels and the chunks of other programs.
TEST_F(WaveAndAIFFTags, AreKeptWithOtherChunksInConversions)
{
    // The unknown chunk has an odd size and stands before the format, so both its padding and its
    // place are tested.
    const std::vector<RawChunk> chunks = {
        {"abcd", MakeNoise(33)},
        MakeFormat(2, 44100, 16, 4),
        {"cue ", MakeNoise(28)},
        {"JUNK", XMem(100)},
        {"data", noise},
        {"LIST", {'a', 'd', 't', 'l', 'l', 'a', 'b', 'l', 4, 0, 0, 0, 1, 0, 0, 0}},
        {"LIST", {'I', 'N', 'F', 'O', 'I', 'N', 'A', 'M', 2, 0, 0, 0, 'x', 0}},
    };
    folder.Write("in.wav", MakeRawFile("WAVE", chunks));
    ASSERT_TRUE(folder.Convert("in.wav", "out.w64", L"Wave64") &&
                folder.Convert("out.w64", "out.wav", L"Wave"));
    // With the default, the title could go to another chunk than the list of the source. The
    // second conversion replaces the output, and just that one is compared.
    folder.SetModuleOption(L"Tagging\\WaveTagDefault", 1);
    ASSERT_TRUE(folder.Convert("out.w64", "out.wav", L"Wave"));
    std::vector<RawChunk> expected = chunks;
    expected.erase(expected.begin() + 3);   // the filler
    // The comparison covers the whole file, so the order of the chunks, their padding and their
    // sizes must all survive the way through Wave64.
    EXPECT_EQ(folder.Read("out.wav"), MakeRawFile("WAVE", expected));
}
