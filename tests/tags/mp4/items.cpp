/*
 * Checks which items the tag functions store in an MP4 file and how they read them back. Most
 * tests edit a short file made by ffmpeg, then ask Mutagen, ffprobe or AtomicParsley what they
 * see, and compare ReadTags() with what was written. WriteTheseTags() replaces the stored tags,
 * MergeFileTags() changes the given fields and keeps the rest, and DeleteATag() removes the named
 * fields, or the tags in general if no name is given. Other tests build the content of a "udta"
 * box in memory and pass it to ReadUdata() directly, for forms that these programs don't write.
 */
#include "tags/mp4/items.h"

#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "tags/mp4/encoder_info.h"
#include "tags/mp4/item_table.h"
#include "tags/mp4/moov_update.h"
#include "tags/mp4/mp4file.h"
#include "tags/mp4/tag_writer.h"

#include <gmock/gmock.h>

using namespace lib4pm;

namespace
{

class MP4Items : public testing::Test
{
protected:
    // With "bitexact", ffmpeg doesn't store its own name as the encoder. Tests that list all
    // items, such as KeepDecimalsOfTheTempo, would otherwise find one more.
    MP4Items() { folder.Run("ffmpeg -v error -f lavfi -i sine=d=0.1 -c:a aac -fflags bitexact file.m4a"); }

    // The code goes through a file rather than the command line, so it may contain both kinds of
    // quotes and line breaks. The result is what the script prints, including the line break that
    // print() adds, hence the "\n" at the end of the expected texts.
    std::string Python(const std::string &code)
    {
        folder.Write("script.py", XMem(code.begin(), code.end()));
        return folder.Run("/usr/bin/python3 script.py");
    }

    ScratchFolder folder;
    // This must stay below the folder, because members are initialized in the order of their
    // declaration. The file itself doesn't exist until the body of the constructor has run.
    XStr path = PathFromOS(folder / "file.m4a");
};

}   // namespace

TEST_F(MP4Items, AreUnderstoodByOtherPrograms)
{
    const struct {
        const wchar_t *Field, *Value;
        const char *Key, *Expected;   // as returned by Mutagen
        const wchar_t *ReadBack = nullptr;
    } cases[] = {
        {L"Title", L"Smörgås 音楽", "\\xa9nam", "['Smörgås 音楽']"},
        {L"Artist", L"One\rTwo", "\\xa9ART", "['One', 'Two']"},
        {L"Genre", L"Rock", "\\xa9gen", "['Rock']"},
        {L"Track", L"3/12", "trkn", "[(3, 12)]"},
        {L"Disc", L"2", "disk", "[(2, 0)]"},
        {L"Tempo", L"120 BPM", "tmpo", "[120]"},
        {L"Compilation", L"yes", "cpil", "True", L"1"},
        {L"Play Gap", L"1", "pgap", "True"},
        {L"MediaType", L"Audiobook", "stik", "[2]"},
        {L"Content Rating", L"Explicit", "rtng", "[4]"},
        {L"AppleStoreCatalogID", L"123456789", "cnID", "[123456789]"},
        {L"Album Artist Sort", L"Artists, Various", "soaa", "['Artists, Various']"},
        {L"Description", L"About", "desc", "['About']"},
        {L"Café", L"ä", "----:com.apple.iTunes:Caf\\xc3\\xa9",
         "[MP4FreeForm(b'\\xc3\\xa4', <AtomDataType.UTF8: 1>)]"},
    };
    NTag tags;
    for (const auto &entry : cases)
        tags.Add(entry.Field, entry.Value);
    ASSERT_TRUE(WriteTheseTags(tags, path, {}, {}));
    const XMem bytes = folder.Read("file.m4a");
    memory_reader reader(bytes);
    const NTag readBack = ReadTags(reader, {});
    for (const auto &[field, value, key, expected, changed] : cases) {
        EXPECT_EQ(
            Python("import mutagen.mp4; print(mutagen.mp4.MP4('file.m4a')['" + std::string(key) + "'])"),
            std::string(expected) + "\n");
        EXPECT_EQ(readBack.GetValue(field), changed ? changed : value);
    }
    // Equal numbers show that no item was read as an additional field.
    EXPECT_EQ(readBack.Tags.size(), std::size(cases));
}

// DJ programs write tempos with decimals, which the standard item can't hold. Players know only that item.
TEST_F(MP4Items, KeepDecimalsOfTheTempo)
{
    // The fraction is cut off and not rounded: 127.98 gives 127 for players, and the exact text
    // goes into an item of its own. "128.00" loses nothing as a number, so it needs no such text.
    for (const auto &[tempo, items] :
         {std::pair(L"128.00", "tmpo [128]\n"),
          {L"127.98",
           "tmpo [127]\n----:com.apple.iTunes:BPM [MP4FreeForm(b'127.98', <AtomDataType.UTF8: 1>)]\n"}}) {
        NTag tags;
        tags.Add(L"Tempo", tempo);
        ASSERT_TRUE(WriteTheseTags(tags, path, {}, {}));
        EXPECT_EQ(Python("import mutagen.mp4\n"
                         "for item in mutagen.mp4.MP4('file.m4a').items(): print(*item)"),
                  items);
    }
}

// Records have "A3", "3b" and "LP2", and other albums "1-03" on their first disc.
TEST_F(MP4Items, KeepNumbersThatAreTexts)
{
    // The number for players comes from the digits at the front: "3b/12" gives 3 of 12 and
    // "1-03/12" gives 1 of 12. "A3" has none there, so "trkn" is missing. That row also uses the
    // setting that joins several values with slashes, where the slash in "LP2/3" must not be
    // mistaken for such a border.
    const struct {
        uint32_t handling;
        const wchar_t *track;
        const char *number;   // for players
    } cases[] = {{0, L"3b", "[(3, 0)]\n"},
                 {0, L"3b/12", "[(3, 12)]\n"},
                 {0, L"1-03/12", "[(1, 12)]\n"},
                 {2, L"A3", "None\n"}};
    for (const auto &[handling, track, number] : cases) {
        NTag tags;
        tags.Add(L"Track", track);
        tags.Add(L"Disc", L"LP2/3");
        ASSERT_TRUE(MergeFileTags(path, tags, {.MultiTagHandling = handling}, {}));
        const auto read = [&] {
            const XMem bytes = folder.Read("file.m4a");
            memory_reader reader(bytes);
            return ReadTags(reader, {.MultiTagHandling = handling}).Tags;
        };
        EXPECT_EQ(read(), tags.Tags);
        EXPECT_EQ(Python("import mutagen.mp4; print(mutagen.mp4.MP4('file.m4a').get('trkn'))"), number);
        // Plain numbers fit into the standard items. The texts written above must disappear then,
        // or they would contradict the new values, so the list below has just two items.
        tags.SetValue(L"Track", L"3/12");
        tags.SetValue(L"Disc", L"2");
        ASSERT_TRUE(MergeFileTags(path, tags, {.MultiTagHandling = handling}, {}));
        EXPECT_EQ(read(), tags.Tags);
        EXPECT_EQ(Python("import mutagen.mp4; print(sorted(mutagen.mp4.MP4('file.m4a').items()))"),
                  "[('disk', [(2, 0)]), ('trkn', [(3, 12)])]\n");
    }
}

// Other programs correct only the standard items, and leave the texts that this program has written.
TEST_F(MP4Items, PreferNumbersToTexts)
{
    NTag tags;
    tags.Add(L"Track", L"3b");
    tags.Add(L"Disc", L"LP2/3");
    tags.Add(L"Tempo", L"120.5");
    ASSERT_TRUE(MergeFileTags(path, tags, {}, {}));
    const auto setTempo = [this](const std::string &tempo) {
        Python("import mutagen.mp4; file = mutagen.mp4.MP4('file.m4a'); file['tmpo'] = [" + tempo +
               "]; file.save()");
    };
    // The new track number 4 contradicts the text "3b", so the number wins. A disc number of 0
    // with a total of 3 still agrees with "LP2/3", which has no leading digits, so that text stays
    // valid.
    Python("import mutagen.mp4; file = mutagen.mp4.MP4('file.m4a')\n"
           "file['trkn'] = [(4, 0)]; file['disk'] = [(0, 3)]; file.save()");
    const auto read = [&](const wchar_t *field) {
        const XMem bytes = folder.Read("file.m4a");
        memory_reader reader(bytes);
        return ReadTags(reader, {}).GetValue(field);
    };
    EXPECT_EQ(read(L"Track"), L"4");
    EXPECT_EQ(read(L"Disc"), L"LP2/3");
    // A text of 120.5 has to be accepted beside 121 too, because another program may round up
    // where this one cuts off. 99 can't come from 120.5, so it counts as a correction and replaces
    // the text.
    setTempo("121");
    EXPECT_EQ(read(L"Tempo"), L"120.5") << "which was rounded";
    setTempo("0");
    EXPECT_EQ(read(L"Tempo"), L"120.5") << "since 0 means none";
    setTempo("99");
    EXPECT_EQ(read(L"Tempo"), L"99 BPM");
    tags = {};
    tags.Add(L"Tempo", L"98 BPM");
    tags.Add(L"Track", L"5");
    tags.Add(L"Disc", L"1");
    ASSERT_TRUE(MergeFileTags(path, tags, {}, {}));
    // The list covers the whole file, so it also shows that the texts "3b", "LP2/3" and "120.5"
    // are gone.
    EXPECT_EQ(Python("import mutagen.mp4; print(sorted(mutagen.mp4.MP4('file.m4a').items()))"),
              "[('disk', [(1, 0)]), ('tmpo', [98]), ('trkn', [(5, 0)])]\n");
}

// Programs have different names for some of the numbers.
TEST_F(MP4Items, KeepGenreNamesInOtherPrograms)
{
    // The name is stored as a text, so each of the three programs has to show exactly this
    // spelling and not one from a table of its own.
    for (const std::string genre :
         {"Rock", "Alternative Rock", "Gangsta Rap", "Psychedelic", "Bebop", "A Cappella"}) {
        NTag tags;
        tags.Add(L"Genre", XStr::FromUTF8(genre));
        ASSERT_TRUE(WriteTheseTags(tags, path, {}, {}));
        EXPECT_EQ(folder.Run("ffprobe -v error -show_entries format_tags=genre -of csv=p=0 file.m4a"),
                  genre + "\n");
        EXPECT_EQ(Python("import mutagen.mp4; print(*mutagen.mp4.MP4('file.m4a')['\\xa9gen'])"),
                  genre + "\n");
        EXPECT_THAT(folder.Run("AtomicParsley file.m4a -t"), testing::HasSubstr("contains: " + genre + "\n"));
    }
}

// Programs use different data types for the number of a genre.
TEST_F(MP4Items, ReadNumericGenres)
{
    // Mutagen first writes a text of two bytes, which is then replaced by the number 0x0012. Code,
    // type and value keep their lengths, so the sizes of the surrounding boxes remain right. The
    // numbers count from 1: 18 stands for entry 17 of the ID3v1 list, which is Rock. The type is
    // hexadecimal, and "01" claims UTF-8 text although a number follows.
    for (const std::string type : {"00", "01", "15"}) {
        Python(
            "import mutagen.mp4; file = mutagen.mp4.MP4('file.m4a'); file['\\xa9gen'] = 'xy'; file.save()\n"
            "data = open('file.m4a', 'rb').read()\n"
            "data = data.replace(b'\\xa9gen', b'gnre').replace(b'data\\0\\0\\0\\1\\0\\0\\0\\0xy',"
            " b'data\\0\\0\\0\\x" +
            type + "\\0\\0\\0\\0\\0\\x12')\nopen('file.m4a', 'wb').write(data)");
        const XMem bytes = folder.Read("file.m4a");
        memory_reader reader(bytes);
        EXPECT_EQ(ReadTags(reader, {}).GetValue(L"Genre"), L"Rock") << type;
    }
}

TEST_F(MP4Items, KeepUnknownItemsWhenEdited)
{
    Python(R"(
import mutagen.mp4 as m
f = m.MP4('file.m4a')
f['\xa9nam'] = 'Old'
f['\xa9cmt'] = 'long ' * 100
f['\xa9ART'] = ['One', 'Two', 'Three']
f['\xa9xyz'] = 'no field of ours'
f['desc'] = 'of the podcast'
f['----:org.example:Note'] = [b'first', b'second']
f['----:org.example:Blob'] = m.MP4FreeForm(b'\x00\x01\xff', m.AtomDataType.IMPLICIT)
f['----:com.apple.iTunes:CONDUCTOR'] = b'spelled in capitals'
f['covr'] = [m.MP4Cover(b'\xff\xd8\xff front'), m.MP4Cover(b'\x89PNG back', m.AtomDataType.PNG)]
f.save())");
    // The title is left out because it is the one item that the edits change. The image format is
    // printed as well, since a cover could keep its bytes and lose its type.
    const std::string list = "import mutagen.mp4\n"
                             "for k, v in sorted(mutagen.mp4.MP4('file.m4a').items()):\n"
                             "    if k != '\\xa9nam': print(k, v, getattr(v[0], 'imageformat', ''))";
    const std::string before = Python(list);
    NTag changes;
    changes.Add(L"Title", L"New");
    // Setting 1 stores two values in reverse order when it writes a field. The three artists
    // aren't edited here, so they must keep their order under it as well.
    for (const uint32_t multiTagHandling : {0, 1}) {
        ASSERT_TRUE(MergeFileTags(path, changes, {.MultiTagHandling = multiTagHandling}, {}));
        EXPECT_EQ(Python(list), before);
    }
    // An edited field keeps its namespace. Long texts are not truncated.
    changes.Add(L"Note", L"third");
    // The field is just called "Note", so the writer has to take "org.example" from the item that
    // it replaces. 300 characters are more than a length of one byte could express.
    changes.Add(L"Comment", std::wstring(300, L'x'));
    ASSERT_TRUE(MergeFileTags(path, changes, {}, {}));
    EXPECT_EQ(Python("import mutagen.mp4\nf = mutagen.mp4.MP4('file.m4a')\n"
                     "print(bytes(f['----:org.example:Note'][0]), len(f['\\xa9cmt'][0]))"),
              "b'third' 300\n");
}

// Players that know only one of the two codes must not show an old description.
TEST_F(MP4Items, HaveOneDescriptionWhenEdited)
{
    // Whichever of the codes the file had, a single item with the new text must remain. The test
    // leaves open which code that is.
    for (const std::string codes : {"\\xa9des", "desc", "\\xa9des desc"}) {
        Python("import mutagen.mp4; file = mutagen.mp4.MP4('file.m4a')\n"
               "for code in '" +
               codes +
               "'.split(): file[code] = 'Old in ' + code\n"
               "file.save()");
        NTag changes;
        changes.Add(L"Description", L"New");
        ASSERT_TRUE(MergeFileTags(path, changes, {}, {}));
        EXPECT_EQ(Python("import mutagen.mp4; file = mutagen.mp4.MP4('file.m4a')\n"
                         "print([file[code] for code in ('\\xa9des', 'desc') if code in file])"),
                  "[['New']]\n")
            << codes;
        // Without names, the tags are deleted, so the next round starts without a description.
        ASSERT_TRUE(DeleteATag(path, {}, {}, {}));
    }
}

// Players show the first picture.
TEST_F(MP4Items, BeginWithTheFrontCover)
{
    // The third byte tells the pictures apart, and c[2] prints it. The first two make them look
    // like JPEG files. Type 3 is the front cover, which was added last and must still come first,
    // while the others keep their order: 3, 1, 2.
    const XMem back = {0xFF, 0xD8, 1}, leaflet = {0xFF, 0xD8, 2}, front = {0xFF, 0xD8, 3};
    NTag tags;
    tags.AddAlbumArt(4, L"", back);
    tags.Add(L"Title", L"T");
    tags.AddAlbumArt(5, L"", leaflet);
    tags.AddAlbumArt(3, L"", front);
    ASSERT_TRUE(MergeFileTags(path, tags, {}, {}));
    EXPECT_EQ(Python("import mutagen.mp4; print([c[2] for c in mutagen.mp4.MP4('file.m4a')['covr']])"),
              "[3, 1, 2]\n");
}

// The second number of a value is its type.
TEST_F(MP4Items, StateTheFormatOfPictures)
{
    NTag tags;
    // There is no number for TIFF ("II*"), so it is expected as 13, the same as JPEG.
    for (const std::string picture : {"GIF89a", "\xFF\xD8\xFF", "\x89PNG", "BM", "II*"})
        tags.AddAlbumArt(5, L"", XMem(picture.begin(), picture.end()));
    ASSERT_TRUE(WriteTheseTags(tags, path, {}, {}));
    // Mutagen isn't used here because the raw type is wanted. After the name "data" come four
    // bytes of type, most significant first, so value[3] is the lowest one.
    EXPECT_EQ(Python("covers = open('file.m4a', 'rb').read().split(b'covr')[1]\n"
                     "print([value[3] for value in covers.split(b'data')[1:6]])"),
              "[12, 13, 14, 27, 13]\n");
}

// An editor replaces all pictures that it knows. Another program may have added a cover before them.
TEST_F(MP4Items, KeepPicturesThatAnotherProgramAdded)
{
    const XMem added = {0xFF, 0xD8, 1}, known = {0xFF, 0xD8, 2}, leaflet = {0xFF, 0xD8, 3};
    const auto pictures = [&] {
        return Python("import mutagen.mp4; print([c[2] for c in mutagen.mp4.MP4('file.m4a')['covr']])");
    };
    NTag stored, changes;
    stored.AddAlbumArt(3, L"", added);
    ASSERT_TRUE(WriteTheseTags(stored, path, {}, {}));
    changes.AddAlbumArt(5, L"", leaflet);   // the editor knows no picture
    // The last argument of MergeFileTags() names the pictures that the editor has seen. It is
    // missing here, so the stored picture counts as unknown and stays, and the new one follows it.
    ASSERT_TRUE(MergeFileTags(path, changes, {}, {}));
    EXPECT_EQ(pictures(), "[1, 3]\n");

    stored.AddAlbumArt(0, L"", known);
    ASSERT_TRUE(WriteTheseTags(stored, path, {}, {}));
    changes = {};
    changes.AddAlbumArt(0, L"", known);
    changes.AddAlbumArt(5, L"", leaflet);
    // The editor saw one picture and calls it number 1, but in the file that number now belongs to
    // the added cover, and the known one is second. Going by the number alone would replace the
    // wrong picture. The result must contain each of the three once.
    ASSERT_TRUE(MergeFileTags(path, changes, {}, {}, {L"_albumart_1"}));
    EXPECT_EQ(pictures(), "[1, 2, 3]\n");

    // All are known now: the second is removed, and the others change places.
    changes = {};
    changes.AddAlbumArt(0, L"", leaflet);
    changes.AddAlbumArt(0, L"", added);
    // With all three names given, the changes are the complete new list. Picture 2 isn't in it and
    // goes, and the order becomes that of the changes.
    ASSERT_TRUE(MergeFileTags(path, changes, {}, {}, {L"_albumart_1", L"_albumart_2", L"_albumart_3"}));
    EXPECT_EQ(pictures(), "[3, 1]\n");
}

// Phones store tags with keys instead of codes in a box with the same name.
TEST_F(MP4Items, KeepOtherKindsOfTags)
{
    const auto list = [&] { return folder.Run("ffprobe -v error -show_entries format_tags file.m4a"); };
    folder.Run("ffmpeg -v error -y -f lavfi -i sine=d=0.1 -c:a aac -metadata com.example.place=here "
               "-movflags use_metadata_tags file.m4a");
    NTag tags;
    tags.Add(L"Title", L"New");
    ASSERT_TRUE(MergeFileTags(path, tags, {}, {}));
    EXPECT_THAT(list(), testing::AllOf(testing::HasSubstr("title=New"),
                                       testing::HasSubstr("com.example.place=here")));
    ASSERT_TRUE(DeleteATag(path, {}, {}, {}));
    EXPECT_EQ(list().find("com.example"), std::string::npos);
}

// QuickTime and 3GPP files have texts outside of the item list. An edit moves them there, so that no other
// program shows an old value.
TEST_F(MP4Items, IncludeTheTextsOfOtherFileTypes)
{
    // The old title is "Älter", and the check below looks for "lter" without its first letter.
    // That way an old title is noticed even if a program shows the umlaut in a wrong encoding.
    const std::string ffmpeg = "ffmpeg -v error -y -f lavfi -i sine=d=0.1 -c:a aac -metadata title=Älter "
                               "-metadata album=Alt -metadata genre=Rock -metadata com.example.place=here ";
    for (const std::string type : {"-f mov", "-f 3gp", "-f mp4 -movflags use_metadata_tags"}) {
        folder.Run(ffmpeg + type + " file.m4a");
        NTag tags;
        tags.Add(L"Title", L"New");
        ASSERT_TRUE(MergeFileTags(path, tags, {}, {}));
        EXPECT_THAT(folder.Run("ffprobe -v error -show_entries format_tags file.m4a"),
                    testing::AllOf(testing::HasSubstr("title=New"), testing::HasSubstr("album=Alt"),
                                   testing::HasSubstr("genre=Rock"),
                                   testing::Not(testing::HasSubstr("lter"))))
            << type;
        ASSERT_TRUE(DeleteATag(path, {}, {}, {}));
        // This searches the raw bytes, so it also finds texts in boxes that ffprobe doesn't show.
        // grep prints 0 but returns an error if nothing matches, which "|| true" hides.
        EXPECT_EQ(folder.Run("grep -cE 'New|Alt' file.m4a || true"), "0\n") << type;
    }
    // Phones store the number of the track after the title of its album.
    folder.Run(ffmpeg + "-metadata track=7 -f 3gp file.m4a");
    const XMem phone = folder.Read("file.m4a");
    memory_reader reader(phone);
    EXPECT_EQ(ReadTags(reader, {}).GetValue(L"Track"), L"7");
    // A text in the encoding of old Macintosh systems.
    const uint8_t old[] = {0, 4, 0, 0, 'S', 0x9F, 'd', 0xCA};
    membuffer udta;
    // The bytes are a length of 4, the language code 0, and four letters. In Mac Roman, 0x9F is
    // "ü" and 0xCA is a no-break space, which must survive the reading.
    udta.WriteBox("\251nam"_box, [&] { udta.WriteBytes(old); });
    EXPECT_EQ(ReadUdata(udta.Bytes, MultiValues::SeparateItems).Tags.GetValue(L"Title"), L"Süd\u00A0");
}

// Programs such as ffmpeg give the keys any names. QuickTime's own lie beside "udta", and those of cameras
// must stay there.
TEST_F(MP4Items, IncludeTextsWithKeys)
{
    // The names differ from those of the fields on purpose: "ARTISTSORT" must become "Artist
    // Sort", and the number 3 and the total 12 must be joined to "3/12". "Klang" matches no known
    // field and keeps its name.
    folder.Run("ffmpeg -v error -y -f lavfi -i sine=d=0.1 -c:a aac -metadata ISRC=DEAAA1234567 "
               "-metadata ARTISTSORT='Rivers, Ann' -metadata TRACKNUMBER=3 -metadata TRACKTOTAL=12 "
               "-metadata Klang=hell -movflags use_metadata_tags file.m4a");
    NTag tags;
    const auto read = [&] {
        const XMem bytes = folder.Read("file.m4a");
        memory_reader reader(bytes);
        tags = ReadTags(reader, {});
    };
    read();
    for (const auto &[field, value] : {std::pair(L"ISRC", L"DEAAA1234567"),
                                       {L"Artist Sort", L"Rivers, Ann"},
                                       {L"Track", L"3/12"},
                                       {L"Klang", L"hell"}})
        EXPECT_EQ(tags.GetValue(field), value);
    EXPECT_FALSE(tags.Contains(L"major_brand"));

    // Replaces "udta" by a "meta" box directly in "moov", as QuickTime does. The code of an item
    // is the position of its key, counted from 1, and the types are 1 for UTF-8, 13 for JPEG and
    // 21 for an integer. This "meta" box has no version field. The script insists that "moov" is
    // the last box, because a change of its size would otherwise move the media and invalidate the
    // sample offsets.
    Python(R"(
import struct
def box(kind, *parts):
    payload = b''.join(parts)
    return struct.pack('>I', len(payload) + 8) + kind + payload
values = [(b'artist', 1, b'Ann'), (b'artist', 1, b'Eve'), (b'author', 1, b'Bob'), (b'title', 1, b'Old'),
          (b'model', 1, b'Phone'), (b'track', 21, b'\0\7'), (b'artwork', 13, b'\xFF\xD8picture')]
keys = [box(b'mdta', b'com.apple.quicktime.' + key) for key, kind, value in values]
items = [box(struct.pack('>I', i + 1), box(b'data', struct.pack('>II', kind, 0), value))
         for i, (key, kind, value) in enumerate(values)]
meta = box(b'meta', box(b'hdlr', bytes(8), b'mdta', bytes(13)),
           box(b'keys', bytes(4), struct.pack('>I', len(values)), *keys),
           box(b'ilst', *items))
file = open('file.m4a', 'rb').read()
at, moov = 0, None
while at < len(file):
    size, kind = struct.unpack('>I4s', file[at:at + 8])
    if kind == b'moov':
        moov = at, size
    at += size
start, size = moov
assert start + size == len(file)
children, at = b'', start + 8
while at < len(file):
    size, kind = struct.unpack('>I4s', file[at:at + 8])
    if kind != b'udta':
        children += file[at:at + size]
    at += size
open('file.m4a', 'wb').write(file[:start] + box(b'moov', children, meta))
)");
    read();
    // Two items with the key "artist" become one field with two values. "author" isn't merged with
    // them and stays a field of its own.
    EXPECT_EQ(tags.GetValue(L"Artist") + tags.GetValue(L"author") + tags.GetValue(L"Title"),
              L"Ann\rEveBobOld");
    EXPECT_EQ(tags.GetValue(L"Track"), L"7");
    EXPECT_TRUE(tags.FindAlbumArt(1));
    NTag change;
    change.Add(L"Title", L"New");
    ASSERT_TRUE(MergeFileTags(path, change, {}, {}));
    read();
    EXPECT_EQ(tags.GetValue(L"Artist") + tags.GetValue(L"author") + tags.GetValue(L"Title"),
              L"Ann\rEveBobNew");
    EXPECT_TRUE(tags.FindAlbumArt(1));
    // One match means that the edit neither lost the picture nor left a second copy in the old
    // place.
    EXPECT_EQ(folder.Run("grep -ao picture file.m4a"), "picture\n");
    EXPECT_THAT(folder.Run("ffprobe -v error -show_entries format_tags file.m4a"),
                testing::AllOf(testing::HasSubstr("quicktime.model=Phone"),
                               testing::Not(testing::HasSubstr("=Old"))));
}

// An edit moves them to the usual place, so that no other program shows an old value.
TEST_F(MP4Items, MayBelongToTheOnlyTrack)
{
    folder.Run("ffmpeg -v error -y -f lavfi -i sine=d=0.1 -c:a aac -metadata:s title=Stereo -f mp4 file.m4a");
    NTag tags, change;
    tags.Add(L"Title", L"Old");
    tags.Add(L"Artist", L"Ann");
    change.Add(L"Title", L"New");
    XFile file;
    ASSERT_TRUE(file.OpenUpdateMedia(path));
    // The tags are put into the unusual place directly, because MergeFileTags() would store them
    // in the usual one. The file has to be closed before it is read again.
    UpdateUdtaInPlace(file, {}, {}, BuildUdta(tags, {}, {}, MultiValues::SeparateItems));
    ASSERT_TRUE(file.Close());
    const auto read = [&] {
        const XMem bytes = folder.Read("file.m4a");
        memory_reader reader(bytes);
        const NTag stored = ReadTags(reader, {});
        return stored.GetValue(L"Title") + stored.GetValue(L"Artist");
    };
    EXPECT_EQ(read(), L"OldAnn");
    ASSERT_TRUE(MergeFileTags(path, change, {}, {}));
    // The artist wasn't part of the change, so it shows that the edit moves the other tags along
    // instead of dropping them.
    EXPECT_EQ(read(), L"NewAnn");
    EXPECT_THAT(folder.Run("ffprobe -v error -show_entries format_tags:stream_tags file.m4a"),
                testing::AllOf(testing::HasSubstr("=New"), testing::Not(testing::HasSubstr("=Old"))));
    ASSERT_TRUE(DeleteATag(path, {}, {}, {}));
    EXPECT_EQ(read(), L"");
}

TEST_F(MP4Items, KeepAnID3TagBesideThem)
{
    membuffer meta;
    // The "hdlr" box names the kind of metadata after eight zero bytes. "any data" is no valid ID3
    // tag, so the test passes only if the box is copied without being interpreted.
    meta.WriteBox("meta"_box, [&] {
        meta.WriteU32BE(0);
        meta.WriteBox("hdlr"_box, [&] {
            meta.WriteZeros(8);
            meta.WriteText("ID32");
            meta.WriteZeros(13);
        });
        meta.WriteBox("ID32"_box, [&] { meta.WriteText("any data"); });
    });
    XFile file;
    ASSERT_TRUE(file.OpenUpdateMedia(path));
    UpdateUdtaInPlace(file, {}, meta.Bytes, {});
    ASSERT_TRUE(file.Close());
    NTag tags;
    tags.Add(L"Title", L"New");
    ASSERT_TRUE(MergeFileTags(path, tags, {}, {}));
    const XMem bytes = folder.Read("file.m4a");
    memory_reader reader(bytes);
    XMem kept;
    // The second argument receives this "meta" box, including its header. The returned content is
    // that of "udta", where the title was stored.
    EXPECT_FALSE(extract_udta(reader, &kept).empty());
    EXPECT_EQ(kept, meta.Bytes);
}

TEST_F(MP4Items, KeepTextsInFurtherLanguages)
{
    // Each text starts with its length and a packed language code, in two bytes each. The code has
    // five bits per letter, counted from "a" as 1: 0x15C7 is 5, 14, 7 and thus "eng". 0x15C8
    // differs in the last letter, which is enough for a second language.
    const auto text = [](std::string_view letters, uint8_t language) {
        XMem bytes = {0, static_cast<uint8_t>(letters.size()), 0x15, language};
        bytes.insert(bytes.end(), letters.begin(), letters.end());
        return bytes;
    };
    membuffer udta;
    udta.WriteBox("\251nam"_box, [&] {
        udta.WriteBytes(text("Uno", 0xC7));
        udta.WriteBytes(text("Dos", 0xC8));
    });
    const NTag old = ReadUdata(udta.Bytes, MultiValues::SeparateItems).Tags;
    EXPECT_EQ(old.GetValue(L"Title"), L"Uno");
    // The pair holds the tags before and after an edit. If the title is the same in both, the text
    // in the second language is kept, while the first is left out because it is among the tags
    // already. If the title is gone, no translation of it may remain either.
    const auto rest = [&](const NTag &edited) {
        const XMem bytes = CollectOtherUdtaChildren(udta.Bytes, true, {old, edited});
        return std::string(bytes.begin(), bytes.end());
    };
    EXPECT_THAT(rest(old),
                testing::AllOf(testing::HasSubstr("Dos"), testing::Not(testing::HasSubstr("Uno"))));
    EXPECT_EQ(rest({}), "");
}

// Cameras expect the place of a recording in a box of its own. Who deletes it must be able to rely on that.
TEST_F(MP4Items, KeepThePlaceOfARecordingUntilItIsChanged)
{
    // This hides the member of the same name, so the edits below apply to memo.m4a.
    const XStr path = PathFromOS(folder / "memo.m4a");
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=0.1 -c:a aac -metadata title=T -metadata "
               "location=+48.1371+011.5754/ -f mov memo.m4a");
    const auto edit = [&](const wchar_t *name, const wchar_t *value) {
        NTag tags;
        tags.Add(name, value);
        EXPECT_TRUE(MergeFileTags(path, tags, {}, {}));
    };
    // "-o" prints a line for each match, so wc counts matches and not lines of binary data. "-F"
    // takes the dot literally. A count of 1 also excludes a second copy.
    const auto count = [&] { return folder.Run("grep -aoF +48.1371 memo.m4a | wc -l"); };
    edit(L"Title", L"New");
    EXPECT_EQ(count(), "1\n");
    EXPECT_THAT(folder.Run("ffprobe -v error -show_entries format_tags memo.m4a"),
                testing::HasSubstr("=+48.1371"));
    // A new text makes the stored coordinates obsolete, so they must vanish from the whole file
    // and not just from the tags.
    edit(L"Location", L"Home");
    EXPECT_EQ(count(), "0\n");

    folder.Run(
        "ffmpeg -v error -y -f lavfi -i sine=d=0.1 -c:a aac -metadata location=+48.1371+011.5754/ -f mov "
        "memo.m4a");
    EXPECT_TRUE(DeleteATag(path, {L"Location"}, {}, {}));
    EXPECT_EQ(count(), "0\n");
}

// Some programs omit the version and flags of the "meta" box, others set flags.
TEST_F(MP4Items, AreFoundWhateverTheVersionFieldIs)
{
    folder.Run("ffmpeg -v error -y -f lavfi -i sine=d=0.1 -c:a aac -metadata artist=Someone file.m4a");
    const XMem bytes = folder.Read("file.m4a");
    memory_reader reader(bytes);
    const XMem udta = extract_udta(reader);
    // The content starts with the "meta" box: bytes 0 to 3 are its size, 4 to 7 its name, and 8 to
    // 11 its version and flags. One copy sets the lowest flag. The other drops those four bytes,
    // and the size in byte 3 has to shrink by 4 with them.
    XMem withFlags = udta, without = udta;
    withFlags[11] = 1;
    without.erase(without.begin() + 8, without.begin() + 12);
    without[3] -= 4;
    for (const XMem &form : {udta, withFlags, without}) {
        EXPECT_EQ(ReadUdata(form, MultiValues::SeparateItems).Tags.GetValue(L"Artist"), L"Someone");
        membuffer box;
        // extract_udta() returns the content without the header of "udta", but ParseEncoderInfo()
        // expects the whole box. It is tested with the same three forms, as it has to find the
        // items too.
        box.WriteBox("udta"_box, [&] { box.WriteBytes(form); });
        memory_reader boxReader(box.Bytes);
        mp4file file;
        ParseEncoderInfo(boxReader, {.Type = "udta"_box, .HeaderSize = 8, .Size = box.Bytes.size()}, file);
        EXPECT_THAT(file.EncodingTool, testing::StartsWith("Lavf"));
    }
}

// Some programs state no type, or use UTF-16.
TEST_F(MP4Items, MayHaveTextsOfOtherTypes)
{
    using std::string_view_literals::operator""sv;
    // The suffix "sv" keeps the length of the literals; as C strings, those that begin with a zero
    // byte would be empty. Data without a type counts as text if it looks like one: "Song" does,
    // and the bytes 0 and 7 don't, so the field stays empty. UTF-16 is big-endian here, so 00 E4
    // is "ä".
    for (const auto &[type, text, expected] : {std::tuple(BinaryData, "Song"sv, L"Song"),
                                               {UTF16Data, "\0\xE4"sv, L"ä"},
                                               {BinaryData, "\0\7"sv, L""}}) {
        membuffer udta;
        const auto writeData = [&] {
            udta.WriteBox("data"_box, [&] {
                // The type is the upper half of these eight bytes, and the lower half stays zero.
                udta.WriteU64BE(uint64_t{type} << 32);
                udta.WriteText(text);
            });
        };
        udta.WriteBox("meta"_box, [&] {
            udta.WriteU32BE(0);
            udta.WriteBox("ilst"_box, [&] {
                udta.WriteBox("\251nam"_box, writeData);
                // The same data is written a second time under a free name, so that items with a
                // code and items with a name must follow the same rules. The four zero bytes
                // before "Own" are the version and flags of the "name" box.
                udta.WriteBox("----"_box, [&] {
                    udta.WriteBox("name"_box, [&] { udta.WriteText("\0\0\0\0Own"sv); });
                    writeData();
                });
            });
        });
        const NTag tags = ReadUdata(udta.Bytes, MultiValues::SeparateItems).Tags;
        EXPECT_EQ(tags.GetValue(L"Title"), expected);
        EXPECT_EQ(tags.GetValue(L"Own"), expected);
    }
}

TEST_F(MP4Items, MayBeFollowedByFreeSpace)
{
    for (const uint8_t filling : {0, 1}) {
        membuffer udta;
        udta.WriteBox("meta"_box, [&] {
            udta.WriteU32BE(0);
            udta.WriteBox("ilst"_box, [&] {
                udta.WriteBox("\251nam"_box, [&] {
                    udta.WriteBox("data"_box, [&] {
                        udta.WriteU64BE(uint64_t{1} << 32);
                        udta.WriteText("Song");
                    });
                });
                // Twenty zero bytes are mere padding. Filled with 1, the first four would be a box
                // size of 0x01010101, about 16.8 million bytes, which can't fit. The list is
                // marked as damaged then, but the title before it must still be read.
                udta.WriteBytes(XMem(20, filling));
            });
        });
        const ItemList items = ReadUdata(udta.Bytes, MultiValues::SeparateItems);
        EXPECT_EQ(items.Tags.GetValue(L"Title"), L"Song");
        EXPECT_EQ(items.Damaged, filling != 0);
    }
}

TEST_F(MP4Items, StoreSeveralValuesAsTheSettingsSay)
{
    // The index is the setting: 0 keeps the order, 1 reverses it, and 2 joins the values with a
    // slash.
    const char *const expected[] = {"['One', 'Two']", "['Two', 'One']", "['One/Two']"};
    for (uint32_t handling = 0; handling < 3; ++handling) {
        NTag tags;
        tags.Add(L"Artist", L"One\rTwo");
        tags.Add(L"Album Artist", L"AC/DC\rQueen");   // the first has a slash of its own
        tags.Add(L"WEBSITE", L"https://example.org/a/a");
        ASSERT_TRUE(WriteTheseTags(tags, path, {.MultiTagHandling = handling}, {}));
        EXPECT_EQ(Python("import mutagen.mp4; print(mutagen.mp4.MP4('file.m4a')['\\xa9ART'])"),
                  std::string(expected[handling]) + "\n");
        // ffprobe has to show the main artist under every setting, even under 1, where Mutagen
        // lists it second.
        EXPECT_THAT(folder.Run("ffprobe -v error -show_entries format_tags=artist -of csv=p=0 file.m4a"),
                    testing::StartsWith("One"))
            << "players that know only one artist have to show the main one";
        const XMem bytes = folder.Read("file.m4a");
        memory_reader reader(bytes);
        // Reading needs the same setting as writing, because it has to undo the reversed order or
        // the joining. "AC/DC" and the address must come back whole, although they contain the
        // character that joins values.
        EXPECT_EQ(ReadTags(reader, {.MultiTagHandling = handling}).Tags, tags.Tags);
    }
}

TEST_F(MP4Items, AreRemovedWhenDeleted)
{
    const auto keys = [&] {
        return Python("import mutagen.mp4; print(sorted(mutagen.mp4.MP4('file.m4a')))");
    };
    const XMem front = {0xFF, 0xD8, 1}, back = {0xFF, 0xD8, 2}, newFront = {0x89, 'P', 'N', 'G'};
    NTag tags;
    tags.Add(L"Title", L"T");
    tags.Add(L"Artist", L"A");
    tags.Add(L"Encoding Tool", L"E");
    tags.Add(L"iTunSMPB", L" 00000000 00000840");
    tags.AddData(L"_albumart_1_Front Album Cover", front);
    tags.AddData(L"_albumart_2_Back Album Cover", back);
    ASSERT_TRUE(WriteTheseTags(tags, path, {}, {}));

    // A new picture replaces the one with the same number.
    NTag picture;
    // The number in the name decides the place: the PNG takes that of the old front cover, and
    // picture 2 stays behind it.
    picture.AddData(L"_albumart_1_Front Album Cover", newFront);
    ASSERT_TRUE(MergeFileTags(path, picture, {}, {}));
    EXPECT_EQ(Python("import mutagen.mp4; print([bytes(c) for c in mutagen.mp4.MP4('file.m4a')['covr']])"),
              "[b'\\x89PNG', b'\\xff\\xd8\\x02']\n");

    // The lower-case "artist" has to match the field "Artist", and the number of a picture is
    // enough without the description that follows it in the stored name.
    ASSERT_TRUE(DeleteATag(path, {L"artist", L"_albumart_1", L"_albumart_2"}, {}, {}));
    EXPECT_EQ(keys(), "['----:com.apple.iTunes:iTunSMPB', '©nam', '©too']\n");
    // An empty list of names means all tags, except for the two items that describe the encoding
    // of the audio rather than the music. "iTunSMPB" is needed for playback without gaps, so it
    // must survive.
    ASSERT_TRUE(DeleteATag(path, {}, {}, {}));
    EXPECT_EQ(keys(), "['----:com.apple.iTunes:iTunSMPB', '©too']\n");
}
