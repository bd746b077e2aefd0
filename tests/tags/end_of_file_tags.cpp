/*
 * Tests how ID3v1 and APEv2 tags at the end of a file are read, merged and removed. A test
 * typically writes bytes to a file of its own folder, opens a tag object on the path, passes
 * fields in an NTag to Merge and compares the result of Read or the whole file. Item, Footer and
 * ApeTagOf build APE tags by hand, so that the expected bytes don't depend on the tested code. The
 * steps of a test share the file, so their order matters.
 */
#include "tag_files.h"

#include "tags/common_names.h"

#include <algorithm>

using namespace std::string_literals;

static XMem Bytes(const std::string &text)
{
    return {text.begin(), text.end()};
}

static NTag OneField(const wchar_t *name, const wchar_t *value)
{
    NTag tag;
    tag.Add(name, value);
    return tag;
}

TEST(TagID3v1, TruncatesLongValues)
{
    // A value is fitted to its place: a title is cut after 30 letters, a date keeps only its year,
    // be it first or last, and 7/12 loses the total. A letter that can't be stored becomes an
    // underscore. Track 300 exceeds one byte and an unknown genre has no number, so both are left
    // out.
    const struct {
        const wchar_t *Field;
        const wchar_t *Value;
        const wchar_t *Stored;
    } cases[] = {
        {L"Title", L"A title that is longer than thirty letters", L"A title that is longer than th"},
        {L"Artist", L"A\rЖ", L"A\r_"},
        {L"Year", L"1990s", L"1990"},
        {L"DATE", L"1990-02-03", L"1990"},
        {L"Year", L"3.2.1990", L"1990"},
        {L"Track", L"7/12", L"7"},
        {L"Track", L"300", L""},
        {L"Genre", L"rock\rPop", L"Rock"},
        {L"Genre", L"[No Genre]", L""},
        {L"Genre", L"Unheard of", L""},
    };
    const ScratchFolder folder;
    const XStr path = PathFromOS(folder / "file");
    const XMem audio(200, 'x');
    for (const auto &expected : cases) {
        folder.Write("file", audio);
        TagID3v1 id3(path, true);
        EXPECT_TRUE(id3.Merge(OneField(expected.Field, expected.Value)));
        NTag tag;
        EXPECT_TRUE(id3.Read(tag, false));
        EXPECT_EQ(tag.GetValue(FieldOfCommonName(expected.Field)), expected.Stored);
        // If nothing of the value could be stored, Merge still succeeds but leaves no tag. Remove
        // then has to succeed on a file without one.
        EXPECT_EQ(id3.IsPresent(), *expected.Stored != 0);
        EXPECT_TRUE(id3.Remove());
        EXPECT_EQ(folder.Read("file"), audio);
    }
}

// UTF-8 is recognised, even if its last character was cut.
TEST(TagID3v1, KeepsTheBytesOfUnchangedFields)
{
    const std::string sakura = "\x82\xB3\x82\xAD\x82\xE7", hatsukoi = "\x8F\x89\x97\xF6";   // in Shift-JIS
    // The names take 29 bytes in UTF-8, and \xC4 is the first half of a letter whose second half
    // didn't fit into the 30 bytes of the field.
    const std::string artist = "Dvořák, Janáček, Martinů\xC4";
    const auto pad = [](std::string text, size_t size) {
        text.resize(size);
        return text;
    };
    // 3 + 3 * 30 + 4 + 30 + 1 = 128 bytes, the fixed size of such a tag. The last byte is the
    // genre: 0xBF is 191, Psybient.
    const auto block = [&](const std::string &comment) {
        return Bytes("TAG" + pad(sakura, 30) + pad(artist, 30) + pad(hatsukoi, 30) + "1999" +
                     pad(comment, 30) + "\xBF");
    };
    const ScratchFolder folder;
    const XMem audio(200, 'x');
    XMem file = audio;
    std::ranges::copy(block("old"), std::back_inserter(file));
    folder.Write("file", file);
    TagID3v1 id3(PathFromOS(folder / "file"), true);
    NTag tag;
    EXPECT_TRUE(id3.Read(tag, false));
    EXPECT_EQ(tag.GetValue(L"Artist"), L"Dvořák, Janáček, Martinů");
    EXPECT_EQ(tag.GetValue(L"Album"), L"初恋");   // has no kana, unlike the title
    EXPECT_EQ(tag.GetValue(L"Genre"), L"Psybient");
    tag.SetValue(L"Comment", L"new");
    EXPECT_TRUE(id3.Merge(tag));
    const XMem edited = folder.Read("file");
    // Only the comment differs. The title is in Shift-JIS and the artist ends in half a letter, so
    // encoding them anew from their decoded values could not give these bytes; the old ones have
    // to be reused.
    EXPECT_EQ(XMem(edited.begin() + 200, edited.end()), block("new"));
}

TEST(TagID3v1, IsReadByOtherPrograms)
{
    const TagFiles files(1);
    const XStr path = files.Path("song.mp3");
    NTag tag = OneField(L"Title", L"Grüße");
    tag.Add(L"Artist", L"A\rB");
    tag.Add(L"Track", L"9");
    EXPECT_TRUE(TagID3v1(path, true).Merge(tag));
    // Each call uses a new object, so the earlier fields can come only from the file. Merging a
    // genre alone must leave title, artist and track as they are.
    EXPECT_TRUE(TagID3v1(path, true).Merge(OneField(L"Genre", L"Dance Hall")));
    EXPECT_TRUE(TagID3v1(path, true).Merge(OneField(L"TRACKTOTAL", L"12")));   // has no place there
    EXPECT_EQ(files.Witness("read song.mp3 3"),
              "version = 1.1\nTCON = 125\nTIT2 = Grüße\nTPE1 = A; B\nTRCK = 9\n");

    files.Witness("write song.mp3 3");
    EXPECT_TRUE(TagID3v1(path, false).Read(tag, true));
    EXPECT_EQ(tag.GetValue(L"Album"), L"Album");
    EXPECT_EQ(tag.GetValue(L"Year"), L"2004");
    EXPECT_EQ(tag.GetValue(L"Track"), L"3");
    EXPECT_EQ(tag.GetValue(L"TagVersion"), L"ID3v1.1");
}

// Creates an item with the size of its value, its type and its key.
static std::string Item(const std::string &key, const std::string &value, char kind = 0)
{
    // Only the lowest byte of the size is set, so a value may have up to 255 bytes. The s suffix
    // keeps the zeros of the literals. Item("Title", "old") has 4 + 4 + 5 + 1 + 3 = 17 bytes.
    return static_cast<char>(value.size()) + "\0\0\0"s + kind + "\0\0\0"s + key + "\0"s + value;
}

// Builds the header too, which differs only in its flags. The size counts the items and the 32
// bytes of the footer, but not the header. Only its lowest byte is set, so the items may take up
// to 223 bytes.
static std::string Footer(size_t itemBytes, char count, const std::string &flags)
{
    return "APETAGEX\xD0\7\0\0"s + static_cast<char>(itemBytes + 32) + "\0\0\0"s + count + "\0\0\0"s + flags +
           std::string(8, '\0');
}

static std::string ApeTagOf(const std::string &items, char count)
{
    return Footer(items.size(), count, "\0\0\0\xA0"s) + items + Footer(items.size(), count, "\0\0\0\x80"s);
}

TEST(TagAPEv2, KeepsUnrelatedItems)
{
    const ScratchFolder folder;
    const std::string audio(300, 'x'), id3v1 = "TAG" + std::string(124, 'i') + "\xFF";
    const std::string link = Item("Link", "http://x", 4), composer = Item("Media JukeBox: Composer", "old");
    const std::string tooLarge = "\1\0\0\1\0\0\0\0Key\0value"s;   // claims more than 16 MiB
    const std::string others = Item("Performer", "A\0B"s) + Item("Cover Art (Back)", "b\0\1"s, 2);
    folder.Write("file", Bytes(audio + ApeTagOf(link + composer + others + tooLarge, 5) + id3v1));

    TagAPEv2 ape(PathFromOS(folder / "file"), true);
    NTag tag;
    EXPECT_FALSE(ape.Read(tag, true));   // one item can't be read
    EXPECT_EQ(tag.GetValue(L"Composer"), L"old");
    EXPECT_EQ(tag.GetValue(L"TagVersion"), L"APEv2");
    tag.TakeValue(L"TagVersion");
    tag.SetValue(L"Composer", L"new");
    tag.Add(L"Rating", L"7");
    EXPECT_TRUE(ape.Merge(tag));
    // The changed item stays in its place under its old key, a new one goes behind the readable
    // items, and the unreadable one stays last. The rating 7 is stored as half of it, 3.5.
    const std::string edited = link + Item("Media JukeBox: Composer", "new") + Item("Performer", "A\0B"s) +
                               Item("Cover Art (Back)", "b\0\1"s, 2) + Item("Rating", "3.5");
    EXPECT_EQ(folder.Read("file"), Bytes(audio + ApeTagOf(edited + tooLarge, 6) + id3v1));

    // Includes the ID3v1 tag behind the APE tag: 140 bytes of items + 64 for header and footer +
    // 128 = 332.
    EXPECT_EQ(ape.TrailingTagSize(), static_cast<int64_t>(folder.Read("file").size()) - 300);
    EXPECT_TRUE(ape.Remove());
    EXPECT_EQ(folder.Read("file"), Bytes(audio + id3v1));
}

// The key of a second picture of a type has a number.
TEST(TagAPEv2, KeepsTheTypesOfSeveralCovers)
{
    const ScratchFolder folder;
    folder.Write("file", Bytes(std::string(300, 'x')));
    NTag tag;
    tag.AddAlbumArt(4, L"", Bytes("first"));
    tag.AddAlbumArt(4, L"", Bytes("second"));
    // The second pass writes what the first has read, so a type that is lost in either direction
    // is noticed.
    for (int time = 0; time < 2; ++time) {
        TagAPEv2 ape(PathFromOS(folder / "file"), true);
        ASSERT_TRUE(ape.Merge(tag));
        tag = {};
        ASSERT_TRUE(ape.Read(tag, false));
        tag.RemoveByName(L"TagVersion");
        ASSERT_EQ(tag.Tags.size(), 2u);
        for (const STInternalTag &picture : tag.Tags) {
            XStr type, description;
            SplitAlbumArtName(picture.Name, type, description);
            EXPECT_EQ(AlbumArtTypeFromName(type), 4) << picture.Name.ToUTF8();
        }
    }
}

TEST(TagAPEv2, ReadsCoversWithoutAFileName)
{
    const ScratchFolder folder;
    // The value starts with the picture itself, which has zeros of its own. Taking everything up
    // to the first zero as a file name would cut off GIF89a and the byte behind it.
    const std::string picture = "GIF89a\3\0\2\0\0\0\0;"s, cover = Item("Cover Art (Front)", picture, 2);
    folder.Write("file", Bytes(std::string(300, 'x') + ApeTagOf(cover, 1)));
    TagAPEv2 ape(PathFromOS(folder / "file"), true);
    NTag tag;
    ASSERT_TRUE(ape.Read(tag, false));
    ASSERT_TRUE(tag.FindAlbumArt(1));
    EXPECT_EQ(tag.FindAlbumArt(1)->Data, Bytes(picture));
    tag.TakeValue(L"TagVersion");
    ASSERT_TRUE(ape.Merge(tag));
    EXPECT_EQ(folder.Read("file"), Bytes(std::string(300, 'x') + ApeTagOf(cover, 1)));
}

// Readers would lose all fields after such a picture.
TEST(TagAPEv2, RefusesPicturesThatNoReaderAccepts)
{
    const ScratchFolder folder;
    folder.Write("file", XMem(200, 'x'));
    NTag tag = OneField(L"Title", L"Song");
    // 17 MiB, more than the 16 MiB that an item may have. The exception has to come before the
    // first write, as the title must not be stored either.
    tag.AddAlbumArt(3, {}, XMem(17 << 20));
    EXPECT_THROW(TagAPEv2(PathFromOS(folder / "file"), true).Merge(tag), std::runtime_error);
    EXPECT_EQ(folder.Read("file"), XMem(200, 'x'));
}

TEST(TagAPEv2, HasOneTotalForEachNumber)
{
    const ScratchFolder folder;
    const std::string audio(300, 'x');
    folder.Write("file", Bytes(audio + ApeTagOf(Item("disctotal", "5") + Item("DISC", "1"), 2)));
    TagAPEv2 ape(PathFromOS(folder / "file"), true);
    NTag tag;
    EXPECT_TRUE(ape.Read(tag, false));
    EXPECT_EQ(tag.GetValue(L"Disc"), L"1/5");
    // The new total also replaces the separate item. If disctotal stayed, the tag would claim both
    // 2 and 5 discs. The key keeps its spelling.
    EXPECT_TRUE(ape.Merge(OneField(L"Disc", L"1/2")));
    EXPECT_EQ(folder.Read("file"), Bytes(audio + ApeTagOf(Item("DISC", "1/2"), 1)));
}

// Players read one of the names, and write the other.
TEST(TagAPEv2, MayHaveSeveralNamesForAField)
{
    const ScratchFolder folder;
    folder.Run(
        "touch file; /usr/bin/python3 -c \"import mutagen.apev2 as a; t = a.APEv2(); t['Year'] = '1980'; "
        "t['DATE'] = '2001'; t['Label'] = 'A'; t['PUBLISHER'] = 'B'; t.save('file')\"");
    TagAPEv2 ape(PathFromOS(folder / "file"), true);
    NTag tag;
    EXPECT_TRUE(ape.Read(tag, false));
    EXPECT_EQ(tag.GetValue(L"Year"), L"1980\r2001");
    EXPECT_EQ(tag.GetValue(L"Label"), L"A");
    // Both Year and DATE have to go, or one of the old values would be read beside the new one.
    EXPECT_TRUE(ape.Merge(OneField(L"Year", L"1999")));
    EXPECT_TRUE(ape.Read(tag, false));
    EXPECT_EQ(tag.GetValue(L"Year"), L"1999");
    EXPECT_EQ(tag.GetValue(L"Publisher"), L"B");
}

TEST(TagAPEv2, SeparatesTheValuesOfAField)
{
    // Several values are separated by zeros, while \r\n is a line break inside a value. In a
    // comment, a lone \r is a line break as well. The tempo holds a single number, so it takes the
    // first that the values offer: 120 from "120 BPM\r121 BPM" and from "Fast\r120".
    const struct {
        const wchar_t *Field;
        const wchar_t *Value;
        std::string Stored;
    } cases[] = {
        {L"Artist", L"A\rB", "A\0B"s},
        {L"Performer", L"A\rB", "A\0B"s},
        {L"Any Name", L"two\r\nlines\rB", "two\r\nlines\0B"s},
        {L"Comment", L"two\rlines", "two\rlines"},
        {L"Tempo", L"120 BPM\r121 BPM", "120"},
        {L"Tempo", L"Fast\r120", "120"},
    };
    const ScratchFolder folder;
    for (const auto &[field, value, stored] : cases) {
        folder.Write("file", XMem(100, 'x'));
        TagAPEv2 ape(PathFromOS(folder / "file"), true);
        EXPECT_TRUE(ape.Merge(OneField(field, value)));
        const XMem bytes = folder.Read("file");
        // The zero that ends the key and the start of the footer enclose the value, so the search
        // fails if more or less than the value is stored.
        const std::string end = "\0"s + stored + "APETAGEX";
        EXPECT_NE(std::string(bytes.begin(), bytes.end()).find(end), std::string::npos) << stored;
        NTag tag;
        EXPECT_TRUE(ape.Read(tag, false));
        EXPECT_EQ(tag.GetValue(field), stored == "120" ? L"120" : value);
    }
}

TEST(TagAPEv2, ReplacesABinaryItemWithText)
{
    const ScratchFolder folder;
    folder.Write("file", Bytes(std::string(300, 'x') + ApeTagOf(Item("Title", "old", 2), 1)));
    TagAPEv2 ape(PathFromOS(folder / "file"), true);
    NTag tag;
    EXPECT_TRUE(ape.Read(tag, false));
    tag.SetValue(L"Title", L"new");
    EXPECT_TRUE(ape.Merge(tag));
    EXPECT_TRUE(ape.Read(tag, false));
    EXPECT_EQ(tag.GetValue(L"Title"), L"new");
}

// Other programs can't read a tag that contains one of these names as a key.
TEST(TagAPEv2, StoresFieldsWithReservedNames)
{
    const TagFiles files(0.2);
    NTag tag, stored;
    for (const wchar_t *name : {L"x", L"Ö", L"TAG", L"oggs", L"a~b"})
        tag.Add(name, L"1");
    EXPECT_TRUE(TagAPEv2(files.Path("song.mp3"), true).Merge(tag));
    // Escaping the first letter is enough: T is 0x54 and o is 0x6F. The name x is too short for a
    // key, but %78 has three letters. Ö is escaped as its two UTF-8 bytes, and a~b needs no
    // change.
    EXPECT_EQ(files.Witness("read song.mp3 ape"), "%54AG = 1\n%6Fggs = 1\n%78 = 1\n%C3%96 = 1\na~b = 1\n");
    EXPECT_TRUE(TagAPEv2(files.Path("song.mp3"), false).Read(stored, false));
    EXPECT_EQ(stored.Tags, tag.Tags);
}

TEST(TagAPEv2, IsNotConfusedWithAnID3v1Tag)
{
    const ScratchFolder folder;
    // With 125 letters, the file ends in what looks like a whole ID3v1 tag. With 43, TAG stands
    // 128 bytes before the end as soon as 82 bytes follow, the size that ApeTagOf gives a tag with
    // this title: 3 + 43 + 82.
    for (size_t length = 0; length < 128; length++) {
        folder.Write("file", Bytes(std::string(300, 'x').append("TAG").append(length, 'i')));
        TagAPEv2 ape(PathFromOS(folder / "file"), true);
        EXPECT_TRUE(ape.Merge(OneField(L"Title", L"Song")));
        NTag tag;
        EXPECT_TRUE(ape.Read(tag, false));
        EXPECT_EQ(tag.GetValue(L"Title"), L"Song") << length;
    }
}

TEST(TagAPEv2, IsFoundBeforeOtherBytes)
{
    const ScratchFolder folder;
    const std::string audio(300, 'x'), old = ApeTagOf(Item("Title", "old"), 1),
                                       edited = ApeTagOf(Item("Title", "new"), 1), zeros(512, '\0');
    folder.Write("file", Bytes(audio + old + zeros));
    TagAPEv2 ape(PathFromOS(folder / "file"), true);
    NTag tag;
    EXPECT_TRUE(ape.Read(tag, false));
    EXPECT_EQ(tag.GetValue(L"Title"), L"old");
    EXPECT_TRUE(ape.Merge(OneField(L"Title", L"new")));
    EXPECT_EQ(folder.Read("file"), Bytes(audio + edited + zeros));

    // In joined files, such a tag is that of another song.
    folder.Write("file", Bytes(audio + old + std::string(100000, 'y')));
    // The object was used before the file was rewritten, so it has to look at the file again.
    EXPECT_FALSE(ape.IsPresent());
}

TEST(TagAPEv2, IsReadButNotChangedIfItsEndIsMissing)
{
    const ScratchFolder folder;
    const std::string whole = std::string(300, 'x') + ApeTagOf(Item("Title", "Song") + Item("Mood", "x"), 2);
    // 25 leaves 7 bytes of the footer, 32 removes all of it, and 40 also takes 8 of the 14 bytes
    // of the last item. The title before it stays complete in each case. The inner loop also tests
    // the file with zeros in place of the lost bytes.
    for (const size_t missing : {25, 32, 40}) {
        for (const size_t zeros : {size_t(0), missing}) {
            const XMem file = Bytes(whole.substr(0, whole.size() - missing) + std::string(zeros, '\0'));
            folder.Write("file", file);
            TagAPEv2 ape(PathFromOS(folder / "file"), true);
            NTag tag;
            EXPECT_FALSE(ape.Read(tag, false));
            EXPECT_EQ(tag.GetValue(L"Title"), L"Song") << missing;
            EXPECT_THROW(ape.Merge(OneField(L"Title", L"x")), std::runtime_error);
            EXPECT_EQ(folder.Read("file"), file);
        }
    }
}

TEST(TagAPEv2, DoesNotChangeADamagedTag)
{
    const ScratchFolder folder;
    for (const size_t claimed : {size_t(5000), size_t(0)}) {
        // For 0, the subtraction wraps around and Footer's + 32 wraps back, so the stored size is
        // 0, less than the footer alone takes.
        const XMem damaged = Bytes(std::string(300, 'x') + Footer(claimed - 32, 1, "\0\0\0\0"s));
        folder.Write("file", damaged);
        TagAPEv2 ape(PathFromOS(folder / "file"), true);
        NTag tag;
        EXPECT_FALSE(ape.Read(tag, false));
        EXPECT_THROW(ape.Merge(OneField(L"Title", L"x")), std::runtime_error);
        EXPECT_THROW(ape.Remove(), std::runtime_error);
        EXPECT_EQ(folder.Read("file"), damaged);
    }
}

TEST(TagAPEv2, UpgradesVersion1IfATextRequiresIt)
{
    const ScratchFolder folder;
    folder.Write("file", XMem(200, 'x'));
    TagAPEv2 ape(PathFromOS(folder / "file"), true);
    ape.SetOption(L"APEWriteAPE1Tag");
    // The version also serves as the name of the field. The second text isn't available in
    // Latin-1, so the tag changes to version 2, and the umlauts stored by the first pass must
    // still be read correctly after that.
    for (const auto &[value, version] : {std::pair(L"Grüße", L"APEv1"), {L"東京", L"APEv2"}}) {
        EXPECT_TRUE(ape.Merge(OneField(version, value)));
        NTag tag;
        EXPECT_TRUE(ape.Read(tag, true));
        EXPECT_EQ(tag.GetValue(L"APEv1"), L"Grüße");
        EXPECT_EQ(tag.GetValue(version), value);
        EXPECT_EQ(tag.GetValue(L"TagVersion"), version);
    }
}
