/*
 * Tests the conversion between the bytes of an ID3v2 tag and the fields of an NTag, all in memory.
 * Frame and Tag build the input by hand, ReadFrom turns it into fields, and ChangeIn edits the
 * bytes in place, which FramesOf then returns without the tag header for an exact comparison.
 * Several tests call ChangeIn repeatedly on the same bytes, so each step starts from the result of
 * the one before. An NTag filled by ReadFrom also carries what its values don't show, such as
 * languages and play counts, and some tests rely on passing that same NTag on to a new tag.
 */
#include "tags/id3/id3v2.h"

#include "support/print_text.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

// Creates a frame of version 2.3. For short frames, version 2.4 is identical.
static std::string Frame(const std::string &name, const std::string &body, const std::string &flags = "\0\0"s)
{
    // The size is in the last of four bytes. Version 2.4 uses only seven bits of each, so both
    // versions agree up to 127 bytes, and a body for version 2.3 may have up to 255.
    return name + "\0\0\0"s + static_cast<char>(body.size()) + flags + body;
}

// The size in the header has seven bits per byte in all versions, and only the two lower bytes are
// set here. 2990 becomes 23 and 46, as 23 * 128 + 46 = 2990. The frames may therefore take up to
// 16383 bytes.
static XMem Tag(char version, const std::string &frames, char flags = 0)
{
    const auto size = static_cast<int>(frames.size());
    const std::string bytes = "ID3"s + version + "\0"s + flags + "\0\0"s + static_cast<char>(size >> 7) +
                              static_cast<char>(size & 0x7F) + frames;
    return XMem(bytes.begin(), bytes.end());
}

// Skips the 10 bytes of the header without parsing the rest, so padding would be part of the
// result. The bytes must hold at least a header.
static std::string FramesOf(const XMem &bytes)
{
    return {bytes.begin() + 10, bytes.end()};
}

// Drops the result of ReadFrom, so damaged tags give what could be read of them. Tests of the
// damage itself call ReadFrom directly.
static NTag Read(const XMem &bytes)
{
    NTag tag;
    TagID3v2().ReadFrom(bytes, tag, false);
    return tag;
}

TEST(ID3v2, ReadsFramesAsFields)
{
    // In version 2.3, TDAT holds day and month: 1205 with the year 2004 is 2004-05-12, and 0005
    // has no day. A TXXX frame named Year holds a date that TYER can't. It counts only beside a
    // standard frame with the same year or with 0000; alone it gives no field.
    const struct {
        // The version decides what separates values. In 2.3 a slash does, unless it belongs to a
        // known name such as AC/DC or to numbers such as 20/20. In 2.4 only a zero does, so
        // "A/B\0C" has two values.
        char Version;
        // An octal escape takes up to three digits, so a literal is split where a digit follows
        // \0: "\02004" would start with the byte \020. "\00017" uses up all three digits instead.
        std::string Frames;
        const wchar_t *Field;
        // An empty value stands for a missing field. Ratings don't grow evenly with the byte: 0x21
        // gives 4, but the higher 0x36 only 3. A genre number in parentheses gives way to a text
        // behind it, so (17)(4)Eurodisco is Rock and Eurodisco, without Disco.
        const wchar_t *Value;
    } cases[] = {
        {3, Frame("TPE1", "\0A / B"s), L"Artist", L"A\rB"},
        {3,
         Frame("TXXX", "\0RATING\0"
                       "80"s),
         L"Rating", L"8"},
        {3, Frame("TXXX", "\0\0A"s), L"User defined text", L"A"},
        {3, Frame("UFID", "a.org\0B"s), L"Unique file identifier a.org", L"B"},
        {3, Frame("TPE1", "\0AC/DC/B"s), L"Artist", L"AC/DC\rB"},
        {3, Frame("TPE1", "\0M/A/R/R/S/s / s / s/A/A"s), L"Artist", L"M/A/R/R/S\rs/s/s\rA\rA"},
        {3, Frame("TCOM", "\0Young/Young/Scott"s) + Frame("TXXX", "\0COMPOSER\0Scott"s), L"Composer",
         L"Young\rYoung\rScott"},
        {4, Frame("TCON", "\00017\0Rock"s), L"Genre", L"Rock"},
        {2, "TP2\0\0\4\0003/3"s, L"Album Artist", L"3/3"},
        {3, Frame("TXXX", "\0Soloists\00020/20"s), L"Soloists", L"20/20"},
        {4, Frame("TCOM", "\3M\0A\0R\0R\0S\0M/A/R/R/S"s), L"Composer", L"M/A/R/R/S\rM/A/R/R/S"},
        {4, Frame("TPE1", "\3A/B\0C"s), L"Artist", L"A/B\rC"},
        {3, Frame("TIT2", "\1\xFF\xFE\x71\x67"s), L"Title", L"東"},
        {3, Frame("TIT2", "\1\xFE\xFF\x67\x71"s), L"Title", L"東"},
        {4, Frame("TIT2", "\2\x67\x71"s), L"Title", L"東"},
        {4, Frame("TIT2", "\3\xC3("s), L"Title", L"Ã("},   // not valid UTF-8
        {3, Frame("TIT2", "\0\x80"s), L"Title", L"€"},
        {3,
         Frame("TYER", "\0"
                       "2004"s) +
             Frame("TDAT", "\0"
                           "1205"s),
         L"Year", L"2004-05-12"},
        {3,
         Frame("TDAT", "\0"
                       "0005"s) +
             Frame("TYER", "\0"
                           "2004"s),
         L"Year", L"2004-05"},
        {3,
         Frame("TDAT", "\0"
                       "1205"s) +
             Frame("TIME", "\0"
                           "1345"s) +
             Frame("TYER", "\0"
                           "2004"s),
         L"Year", L"2004-05-12T13:45"},
        {3,
         Frame("TDAT", "\0"
                       "0000"s) +
             Frame("TYER", "\0"
                           "2004"s),
         L"Year", L"2004"},
        {3,
         Frame("TORY", "\0"
                       "1980"s) +
             Frame("TXXX", "\0ORIGINALDATE\0"
                           "1973-03-01"s),
         L"Original Date", L"1980"},
        {3,
         Frame("TXXX", "\0Year\0"
                       "2004-05"s),
         L"Year", L""},
        // Other programs change only the year of a date that has no day.
        {3,
         Frame("TXXX", "\0Year\0"
                       "2004-05"s) +
             Frame("TYER", "\0"
                           "2006"s),
         L"Year", L"2006"},
        {4,
         Frame("TYER", "\0"
                       "2004"s) +
             Frame("TDRC", "\0"
                           "2004-05-12"s),
         L"Year", L"2004-05-12"},
        {4,
         Frame("TYER", "\0"
                       "1999"s) +
             Frame("TDRC", "\0"
                           "2001-05-06"s),
         L"Year", L"2001-05-06"},
        // Programs that convert the tag to version 2.4 change its new frames, and keep those with a
        // description.
        {4,
         Frame("TXXX", "\0Year\0"
                       "2004-05"s) +
             Frame("TDRC", "\0"
                           "2006"s),
         L"Year", L"2006"},
        {4,
         Frame("TDRC", "\0"
                       "2004"s) +
             Frame("TXXX", "\0Year\0"
                           "2004-05"s),
         L"Year", L"2004-05"},
        {4,
         Frame("TXXX", "\0Year\0"
                       "2004-05"s),
         L"Year", L""},
        {4,
         Frame("TXXX", "\0ORIGINALDATE\0"
                       "1973-03-01"s) +
             Frame("TORY", "\0"
                           "1973"s) +
             Frame("TDOR", "\0"
                           "1980"s),
         L"Original Date", L"1980"},
        // Programs write 0 for an unknown number.
        {3,
         Frame("TBPM", "\0"
                       "0"s) +
             Frame("TXXX", "\0BPM\0"
                           "98"s),
         L"Tempo", L"98"},
        {4,
         Frame("TDRC", "\0"
                       "0000"s) +
             Frame("TXXX", "\0Year\0"
                           "2004"s),
         L"Year", L"2004"},
        {4, Frame("TIT2", "\3One\0Two"s), L"Title", L"One\rTwo"},
        {3, Frame("TCON", "\0(17)(6)"s), L"Genre", L"Rock\rGrunge"},
        {3, Frame("TCON", "\0(137)Heavy Metal"s), L"Genre", L"Heavy Metal"},
        {3, Frame("TCON", "\0(17)(4)Eurodisco"s), L"Genre", L"Rock\rEurodisco"},
        {3, Frame("TCON", "\0(255)"s), L"Genre", L""},
        {4, Frame("TCON", "\0(191)\0CR"s), L"Genre", L"Psybient\rCover"},
        {3,
         Frame("TCON", "\0"
                       "17; Pop"s),
         L"Genre", L"Rock\rPop"},
        {3, Frame("TCON", "\0((x)"s), L"Genre", L"(x)"},
        {3, Frame("TCON", "\0(RX)"s), L"Genre", L"Remix"},
        {4,
         Frame("TCON", "\0"
                       "200\0"
                       "40"s),
         L"Genre", L"200\rAlternative Rock"},
        {3, Frame("POPM", "x\0\x21"s), L"Rating", L"4"},
        {3, Frame("POPM", "x\0\xFF"s), L"Rating", L"10"},
        // Other players divide the range differently.
        {3, Frame("POPM", "x\0\x36"s), L"Rating", L"3"},
        {3, Frame("POPM", "x\0\x99"s), L"Rating", L"6"},
        {3, Frame("TIT1", "\0A"s), L"Grouping", L"A"},
        {3, Frame("TIT1", "\0A"s) + Frame("GRP1", "\0B"s), L"Grouping", L"B"},
        {3, Frame("TIT1", "\0A"s) + Frame("GRP1", "\0B"s), L"Work", L"A"},
        {3, Frame("TPE2", "\0A"s) + Frame("TXXX", "\0ALBUM ARTIST\0A"s), L"Album Artist", L"A"},
        // Most programs change only the standard frame.
        {3, Frame("TXXX", "\0ALBUM ARTIST\0B"s) + Frame("TPE2", "\0A"s), L"Album Artist", L"A"},
        {4, Frame("TKEY", "\0Am"s) + Frame("TXXX", "\0INITIALKEY\0F#m"s), L"Initial key", L"Am"},
        {3, Frame("TPUB", "\0A"s) + Frame("TXXX", "\0LABEL\0B"s), L"Label", L"A\rB"},
        {3,
         Frame("TPOS", "\0"
                       "1"s) +
             Frame("TXXX", "\0DISCTOTAL\0"
                           "2"s),
         L"Disc", L"1/2"},
        {3, Frame("TXXX", "\0Lyricist/Text writer\0A"s), L"Lyricist", L"A"},   // from older versions
        {3, Frame("IPLS", "\0producer\0A\0violin\0B"s), L"Producer", L"A"},
        {3, Frame("IPLS", "\0producer\0A\0violin\0B"s), L"Performer", L"B (violin)"},
        {3,
         Frame("MVIN", "\0"
                       "2/4"s),
         L"Movement Count", L"4"},
        {3, Frame("COMM", "\0eng\0text"s), L"Comment", L"text"},
        {3, Frame("COMM", "\0engabout\0text"s), L"Comment about", L"text"},
        {3, Frame("TXXX", "\0Soloists\0A/B"s), L"Soloists", L"A\rB"},
        {3, Frame("TXXX", "\0Mood[2]\0A/B"s), L"Mood", L"A/B"},
        {3, Frame("WXXX", "\1\xFF\xFEx\0\0\0http://x"s), L"User defined URL link x", L"http://x"},
        {2, "TT2\0\0\4\0Old"s, L"Title", L"Old"},
        {2, "ULT\0\0\x0A\0eng\0Words"s, L"Lyrics", L"Words"},
    };
    for (const auto &expected : cases)
        EXPECT_EQ(Read(Tag(expected.Version, expected.Frames)).GetValue(expected.Field), expected.Value)
            << expected.Frames;
}

// These tags violate the standard, but players read them.
TEST(ID3v2, ReadsMalformedTags)
{
    const std::string title = Frame("TIT2", "\0Song"s);
    // The size bytes 0 0 1 0 mean 256 in version 2.3, which fits the encoding byte and 255
    // letters. Version 2.4 would read them as 128 and look for the next frame amid the letters.
    const std::string longText =
        // The size format of version 2.3 in a tag of version 2.4.
        "TPE1\0\0\1\0\0\0\0"s + std::string(255, 'x');
    // The title stands behind the malformed part where possible, so it is found only if that part
    // was measured correctly. In the unsynchronised tag, the zero inserted at 13 separates \xFF
    // from \xE0: 10 bytes of header, then x, \0 and \xFF. The size of the frame doesn't count it.
    // The lyrics have 200 bytes in the format of version 2.4, but would have 328 in that of 2.3.
    const struct {
        const char *What;
        XMem Bytes;
    } cases[] = {
        {"sizes of version 2.3 in 2.4", Tag(4, longText + title)},
        {"sizes of version 2.4 in 2.3", Tag(3, "TPE1\0\0\2\0\0\0\0"s + std::string(255, 'x') + title)},
        {"unsynchronised", Tag(3, Frame("PRIV", "x\0\xFF\xE0"s).insert(13, 1, 0) + title, '\x80')},
        {"unsynchronised in name only", Tag(3, Frame("PRIV", "x\0\xFF\xE0"s) + title, '\x80')},
        {"cut off", Tag(3, title + "TALB\0\0\1\0\0\0\0half"s)},
        {"padded", Tag(3, title + std::string(100, '\0'))},
        // Read with the other format of sizes, the lyrics would end in the zeros of the frame with a wrong
        // size.
        {"with a frame of a wrong size", Tag(4, "USLT\0\0\1\x48\0\0"s + std::string(200, 'x') + title +
                                                    "PRIV\0\0\7\7\0\0"s + std::string(200, '\0') + "x")},
        {"with an extended header", Tag(3, "\0\0\0\6\0\0\0\0\0\0"s + title, '\x40')},
    };
    for (const auto &expected : cases)
        EXPECT_EQ(Read(expected.Bytes).GetValue(L"Title"), L"Song") << expected.What;
}

// One wrong byte in the header of a frame hides neither the damage nor the frames behind it, and edits keep
// the bytes of the frame.
TEST(ID3v2, ReadsAndKeepsDamagedFrames)
{
    // The padding behind the title gives a wrong size room to point into, and shows that the
    // search for the next frame doesn't depend on the end of the tag.
    const std::string title = Frame("TIT2", "\0Song"s), padding(40, '\0');
    const struct {
        std::string Damaged;
        bool IsReadable, HasTitle;
    } cases[] = {
        {Frame("TPE1", "\0Singer"s), true, true},
        {Frame("Tpe1", "\0Singer"s), false, true},
        {Frame("\0PE1"s, "\0Singer"s), false, true},
        {Frame("TPE1", "\0Singer"s, "\0\x08"s), false, true},   // seems to be compressed
        {"TPE1\0\0\0\x45\0\0\0Singer"s, true, true},            // ends in the padding
        {"TPE1\0\1\0\7\0\0\0Singer"s, true, true},              // exceeds the tag
        {"TPE1\0\0\0\3\0\0\0Singer"s, false, false},
        {"TPE1\0\0\0\2\0\0\1\xFF\xFES\0i\0"s, false, false},
        {"PRIV\0\1\0\7\0\0Singer\0"s, false, false},
    };
    // A false HasTitle means that reading can't get past the damage: with a size of 3, the next
    // header would start inside Singer. The title is still in the bytes, and the edit below must
    // not lose it.
    for (const auto &[damaged, isReadable, hasTitle] : cases) {
        XMem bytes = Tag(4, Frame("TALB", "\0Old"s) + damaged + title + padding);
        NTag tag, album;
        EXPECT_EQ(TagID3v2().ReadFrom(bytes, tag, false), isReadable) << damaged;
        EXPECT_EQ(tag.GetValue(L"Title"), hasTitle ? L"Song" : L"") << damaged;
        EXPECT_EQ(tag.GetValue(L"Album"), L"Old") << damaged;
        album.Add(L"Album", L"New");
        TagID3v2().ChangeIn(bytes, album);
        // A frame that could be read in spite of its wrong size is written with the right one. Any
        // other keeps its damaged bytes.
        const std::string kept = isReadable ? Frame("TPE1", "\0Singer"s) : damaged;
        EXPECT_TRUE(FramesOf(bytes).starts_with(Frame("TALB", "\0New\0"s) + kept + title)) << damaged;
    }
}

// Some programs end an empty UTF-16 text with one zero, leave out the description of a picture, or copy the
// frames of old tags unchanged.
TEST(ID3v2, ReadsFramesWithWrongDescriptions)
{
    const std::string picture = "GIF89a\3\0\2\0\0\0\0;"s, text = "\xFF\xFE\xE4\0"s;
    // The text is an ä with its byte order mark. A single zero ends the empty description, so a
    // search for two zeros would run into the text.
    const NTag tag = Read(Tag(3, Frame("COMM", "\1eng\0"s + text) + Frame("USLT", "\1eng\0"s + text)));
    EXPECT_EQ(tag.GetValue(L"Comment") + tag.GetValue(L"Lyrics"), L"ää");
    // Without a zero, there is no description, and everything behind the language is the text.
    const NTag shorter = Read(Tag(3, Frame("COMM", "\1eng"s + text) + Frame("USLT", "\0engWords"s)));
    EXPECT_EQ(shorter.GetValue(L"Comment") + shorter.GetValue(L"Lyrics"), L"äWords");
    // The description is A, and the text has only a byte order mark, so it is empty and gives no
    // field. The literal is split because a hex escape would take the A as a further digit.
    const std::string emptied = "\1eng\xFF\xFE"
                                "A\0\0\0\xFF\xFE"s;
    EXPECT_TRUE(Read(Tag(3, Frame("COMM", emptied) + Frame("USLT", emptied))).Tags.empty());
    NTag unread;
    EXPECT_FALSE(TagID3v2().ReadFrom(Tag(3, Frame("TIT2", "Song")), unread, false));   // lacks the encoding
    // The headers vary in three ways: a MIME type or the three letters of version 2.2, Latin-1 or
    // UTF-16, and an empty description that ends in one zero, in two or is absent. The picture
    // contains zeros too, so its start has to be found exactly.
    for (const std::string &header : {"\1image/gif\0\3\0"s, "\1image/gif\0\3"s, "\0image/gif\0\3"s,
                                      "\0GIF\3\0"s, "\1GIF\3\0\0"s, "\1GIF\3\0"s}) {
        const NTag pictures = Read(Tag(3, Frame("APIC", header + picture)));
        XStr type, description;
        const STInternalTag *const found = pictures.FindAlbumArt(1, &type, &description);
        ASSERT_TRUE(found) << header;
        EXPECT_EQ(found->Data, XMem(picture.begin(), picture.end())) << header;
        EXPECT_EQ(AlbumArtTypeFromName(type), 3) << header;
    }
}

// Names often have no kana, by which a text is recognised.
TEST(ID3v2, ReadsAllTextsInShiftJISIfOneIs)
{
    // These two characters are no kana, so the frame alone stays in the ANSI code page and keeps
    // its bytes. Beside a title in kana, the same bytes are read as Shift-JIS.
    const std::string artist = Frame("TPE1", "\0\x8F\x89\x97\xF6"s);
    EXPECT_EQ(Read(Tag(3, Frame("TIT2", "\0\x82\xB3\x82\xAD\x82\xE7"s) + artist)).GetValue(L"Artist"),
              L"初恋");
    EXPECT_EQ(Read(Tag(3, artist)).GetValue(L"Artist").ToAnsi(), "\x8F\x89\x97\xF6");
}

TEST(ID3v2, IgnoresOldBytesInThePadding)
{
    const std::string old = "ld\0"s + Frame("TPE1", "\0Singer"s);
    // Four zeros are just the name of a frame, and ten are a whole header. Either must end the
    // search, or the old artist would come back.
    for (const size_t zeros : {4, 10, 100}) {
        NTag tag;
        EXPECT_TRUE(TagID3v2().ReadFrom(Tag(3, Frame("TIT2", "\0Song"s) + std::string(zeros, '\0') + old),
                                        tag, false));
        EXPECT_EQ(tag.GetValue(L"Title"), L"Song");
        EXPECT_EQ(tag.GetValue(L"Artist"), L"");
    }
}

TEST(ID3v2, KeepsCompressedAndGroupedFrames)
{
    // A zlib stream of the five bytes "\0Song". The four bytes put before it in the cases below
    // are this uncompressed size.
    const std::string compressed = "\x78\x9C\x63\x08\xCE\xCF\x4B\x07\x00\x03\xE1\x01\x98"s;
    const struct {
        char Version;
        std::string Flags, Body;
    } cases[] = {
        {3, "\x80\0"s, "\0Song"s},   // the frame may be discarded when the tag changes
        {3, "\0\x80"s, "\0\0\0\5"s + compressed},
        {3, "\0\x20"s, "g\0Song"s},
        {4, "\x10\0"s, "\0Song"s},   // read-only
        {4, "\0\x09"s, "\0\0\0\5"s + compressed},
        {4, "\0\x41"s, "g\0\0\0\5\0Song"s},
        {4, "\0\x03"s, "\0\0\0\7\1\xFF\0\xFE\xFF\0\0"s},
    };
    for (const auto &[version, flags, body] : cases) {
        const std::string title = Frame("TIT2", body, flags);
        XMem bytes = Tag(version, Frame("TALB", "\0Old"s) + title);
        // In the last case, a zero protects each \xFF. Without these zeros, the text is the byte
        // order mark \xFF\xFE and \xFF\0, which is ÿ.
        EXPECT_EQ(Read(bytes).GetValue(L"Title"), flags == "\0\3"s ? L"ÿ" : L"Song") << title;
        NTag tag;
        tag.Add(L"Album", L"New");
        TagID3v2().ChangeIn(bytes, tag);
        // Only the album was changed, so the title has to keep its flags and its stored form, even
        // if it could be written more simply.
        EXPECT_EQ(FramesOf(bytes), Frame("TALB", "\0New\0"s) + title);
    }
}

// Sizes in the format of version 2.3 mean that the whole tag follows that version.
TEST(ID3v2, TakesTheVersionFromTheSizes)
{
    // The size is 256 only in the format of version 2.3. The slash in the artist then separates
    // values, which it wouldn't in version 2.4.
    const XMem bytes = Tag(4, "TALB\0\0\1\0\0\0\0"s + std::string(255, 'x') + Frame("TPE1", "\0A/B"s));
    NTag tag;
    TagID3v2().ReadFrom(bytes, tag, true);
    EXPECT_EQ(tag.GetValue(L"TagVersion"), L"ID3v2.3");
    EXPECT_EQ(tag.GetValue(L"Artist"), L"A\rB");
}

// Programs that ignore ID3v2 tags must not find audio in a picture.
TEST(ID3v2, ProtectsNewFramesInVersion24)
{
    TagID3v2 id3;
    id3.SetOption(L"ID3v2WriteV24");
    NTag tag;
    // A zero goes behind \xFF if \xE0 or more, a zero or the end of the frame follows, so \xFF\xD8
    // stays as it is and three zeros are added. The size 0x15 = 21 counts the bytes before that:
    // 14 up to the picture and 7 of the picture.
    const XMem picture = {0xFF, 0xD8, 0xFF, 0xE0, 0xFF, 0, 0xFF};
    tag.AddAlbumArt(3, L"", picture);
    XMem bytes = Tag(4, Frame("PRIV", "x\0\xFF\0y"s));
    id3.ChangeIn(bytes, tag);
    // The flag in the header says that all frames are protected. The old PRIV frame therefore has
    // to be converted too, though its content doesn't change.
    EXPECT_EQ(bytes[5], 0x80);
    EXPECT_EQ(FramesOf(bytes),
              Frame("PRIV", "\0\0\0\5x\0\xFF\0\0y"s, "\0\3"s) +
                  Frame("APIC", "\0\0\0\x15\0image/jpeg\0\3\0\xFF\xD8\xFF\0\xE0\xFF\0\0\xFF\0"s, "\0\3"s));
    EXPECT_EQ(Read(bytes).FindAlbumArt(1)->Data, picture);
}

TEST(ID3v2, KeepsUnrelatedFrames)
{
    const std::string protectedFrame = Frame("TALB", "\0Album"s, "\x20\0"s);
    const std::string others = Frame("PRIV", "owner\0\xFF\xE0"s) +
                               Frame("COMM", "\0deu\0Gr\xFC\xDF"
                                             "e"s) +
                               Frame("TPE1", "\0A/B"s) + protectedFrame;
    // Claims 128 bytes but has 4. Such a rest can't be parsed, so it has to stay behind all other
    // frames, where it hides none of them.
    const std::string unreadable = "TCOM\0\0\1\0\0\0half"s;
    XMem bytes = Tag(4, Frame("TIT2", "\0Old"s) + others + unreadable);
    NTag tag;
    tag.Add(L"Title", L"New");
    TagID3v2().ChangeIn(bytes, tag);
    EXPECT_EQ(FramesOf(bytes), Frame("TIT2", "\0New\0"s) + others + unreadable);
    // The third argument names fields to remove. Their case doesn't matter, and a field that the
    // tag lacks, here Genre, is no error.
    TagID3v2().ChangeIn(bytes, {}, {L"title", L"Genre"});
    EXPECT_EQ(FramesOf(bytes), others + unreadable);
}

// Version 2.2 is never written.
TEST(ID3v2, KeepsUnknownFramesOfVersion22)
{
    // The three bytes of the size claim 65536, far more than the tag has.
    const std::string unreadable = "TAL\1\0\0half"s;
    XMem bytes =
        Tag(2, "XYZ\0\0\4data"s + "TT2\0\0\4\0Old"s + "TP1\0\0\2\0A"s + "PIC\0\0\2\7x"s + unreadable);
    NTag tag;
    tag.Add(L"Title", L"New");
    TagID3v2().ChangeIn(bytes, tag);
    // Names with a counterpart are translated, TP1 to TPE1. The others get a zero as their fourth
    // letter, which marks them as foreign but keeps their data, as does the picture that can't be
    // read.
    EXPECT_EQ(FramesOf(bytes), Frame("TIT2", "\0New\0"s) + Frame("TPE1", "\0A"s) + Frame("XYZ\0"s, "data") +
                                   Frame("PIC\0"s, "\7x") + unreadable);
}

TEST(ID3v2, KeepsPlayCountsAndLanguages)
{
    // The player's name ends in a zero, then come the rating and a play count of four bytes. The
    // zero is added as a character because a plain "\0" literal would add nothing.
    const auto rating = [](const std::string &player, char value, char count) {
        return Frame("POPM", player + '\0' + value + "\0\0\0"s + count);
    };
    XMem bytes = Tag(4, rating("a", '\x40', 57) + rating("b", '\x20', 12) + Frame("COMM", "\0deu\0Eins"s) +
                            Frame("COMM", "\0spa\0Dos"s) + Frame("USLT", "\0fra\0Oh"s));
    NTag tag;
    tag.Add(L"Rating", L"10");
    tag.Add(L"Comment", L"Zwei");
    tag.Add(L"Lyrics", L"Ah");
    TagID3v2().ChangeIn(bytes, tag);
    // The single new comment takes the place of both old ones, in the language of the first.
    const std::string texts = Frame("USLT", "\0fra\0Ah\0"s) + Frame("COMM", "\0deu\0Zwei\0"s);
    EXPECT_EQ(FramesOf(bytes), texts + rating("a", '\xFF', 57) + rating("b", '\xFF', 12));
    TagID3v2().ChangeIn(bytes, {}, {L"Rating"});
    EXPECT_EQ(Read(bytes).GetValue(L"Rating"), L"");
    // The frames stay with a rating of 0, since removing them would lose the play counts. Reading
    // takes 0 as no rating.
    EXPECT_EQ(FramesOf(bytes), rating("a", 0, 57) + rating("b", 0, 12) + texts);
    NTag best;
    best.Add(L"Rating", L"10");
    TagID3v2().ChangeIn(bytes, best);
    EXPECT_EQ(FramesOf(bytes), rating("a", '\xFF', 57) + rating("b", '\xFF', 12) + texts);
}

TEST(ID3v2, KeepsTextsInOtherLanguages)
{
    const std::string german = Frame("USLT", "\0deuabout\0Eins\nZwei"s);
    XMem bytes = Tag(4, german + Frame("USLT", "\0eng\0One\nTwo"s) + Frame("COMM", "\0fra\0Un"s));
    NTag tag = Read(bytes);
    EXPECT_EQ(tag.GetValue(L"Lyrics"), L"Eins\nZwei\rOne\nTwo");
    // Extends the last value only, so the German frame, the first value, must keep its bytes.
    tag.Find(L"Lyrics")->Value += L"!";
    tag.SetValue(L"Comment", L"Deux");
    TagID3v2().ChangeIn(bytes, tag);
    EXPECT_EQ(FramesOf(bytes),
              german + Frame("USLT", "\0eng\0One\nTwo!\0"s) + Frame("COMM", "\0fra\0Deux\0"s));
    // New values take over the languages and descriptions of the old frames in their order.
    tag.SetValue(L"Lyrics", L"Drei\rThree");
    TagID3v2().ChangeIn(bytes, tag);
    EXPECT_EQ(FramesOf(bytes), Frame("USLT", "\0deuabout\0Drei\0"s) + Frame("USLT", "\0eng\0Three\0"s) +
                                   Frame("COMM", "\0fra\0Deux\0"s));
    // With one value for two frames, the English one is kept, though it is the second.
    tag.SetValue(L"Lyrics", L"Four");
    TagID3v2().ChangeIn(bytes, tag);
    EXPECT_EQ(FramesOf(bytes), Frame("USLT", "\0eng\0Four\0"s) + Frame("COMM", "\0fra\0Deux\0"s));
}

// A converted file gets a new tag. Fields have no language, and only one frame may have the same language and
// description.
TEST(ID3v2, KeepsLanguagesInNewTags)
{
    const std::string german = Frame("USLT", "\0deu\0Eins"s), english = Frame("USLT", "\0eng\0One"s);
    const std::string comment = Frame("COMM", "\0fra\0Un"s);
    const NTag tag = Read(Tag(4, german + english + comment));
    XMem bytes;
    // The bytes are empty, so the languages can come only from the NTag that was read. They also
    // survive copying it, as the next step shows.
    TagID3v2().ChangeIn(bytes, tag);
    EXPECT_EQ(FramesOf(bytes), german + english + comment);

    NTag others = tag;
    others.SetValue(L"Lyrics", L"Uno");
    others.RemoveByName(L"Comment");
    bytes.clear();
    TagID3v2().ChangeIn(bytes, others);
    EXPECT_EQ(FramesOf(bytes), Frame("USLT", "\0eng\0Uno\0"s));

    // Nothing is known about the languages of these values, so both become English. The second
    // gets the description 2 to differ from the first.
    NTag unknown;
    unknown.AddValues(L"Lyrics", {L"Eins", L"One"});
    bytes.clear();
    TagID3v2().ChangeIn(bytes, unknown);
    EXPECT_EQ(FramesOf(bytes), Frame("USLT", "\0eng\0Eins\0"s) + Frame("USLT", "\0eng"
                                                                               "2\0One\0"s));
}

// Fields contain only the rating.
TEST(ID3v2, KeepsPlayCountsInNewTags)
{
    const auto rating = [](char value) { return Frame("POPM", "me\0"s + value + "\0\0\0\x11"s); };
    NTag tag = Read(Tag(3, rating('\xC4')));
    // Takes tag by reference, so each call writes its current fields, and always into a new tag.
    const auto inNewTag = [&tag] {
        XMem bytes;
        TagID3v2().ChangeIn(bytes, tag);
        return FramesOf(bytes);
    };
    EXPECT_EQ(inNewTag(), rating('\xC4'));
    tag.SetValue(L"Rating", L"10");
    EXPECT_EQ(inNewTag(), rating('\xFF'));
    tag.RemoveByName(L"Rating");
    // The NTag still knows the player and the count of 17, so the frame is written even without a
    // rating.
    EXPECT_EQ(inNewTag(), rating(0));
}

TEST(ID3v2, KeepsTheRatingsOfAllPlayersInNewTags)
{
    const auto ratings = [](char first, char last) {
        return Frame("POPM", "me\0"s + first) + Frame("POPM", "you\0"s + last);
    };
    NTag tag = Read(Tag(3, ratings('\xFF', '\x40')));
    // The field shows the rating of the second frame. As long as it isn't changed, each player
    // gets its own rating back; a new one goes to both.
    EXPECT_EQ(tag.GetValue(L"Rating"), L"4");
    const auto inNewTag = [&tag] {
        XMem bytes;
        TagID3v2().ChangeIn(bytes, tag);
        return FramesOf(bytes);
    };
    EXPECT_EQ(inNewTag(), ratings('\xFF', '\x40'));
    tag.SetValue(L"Rating", L"8");
    EXPECT_EQ(inNewTag(), ratings('\xC4', '\xC4'));
}

// Other formats have fields for what ID3v2 stores in these frames.
TEST(ID3v2, ReplacesFramesWithOtherNames)
{
    XMem bytes = Tag(3, Frame("TPUB", "\0Old"s) + Frame("TMED", "\0Old"s));
    NTag tag;
    // TPUB is read as Label, but a publisher has to replace it too instead of getting a frame of
    // its own beside it.
    tag.Add(L"publisher", L"New");
    tag.Add(L"media", L"CD");
    TagID3v2().ChangeIn(bytes, tag);
    EXPECT_EQ(FramesOf(bytes), Frame("TPUB", "\0New\0"s) + Frame("TMED", "\0CD\0"s));
}

// Another program has removed the year of "2004-05".
TEST(ID3v2, ReplacesTheRestOfARemovedYear)
{
    XMem bytes = Tag(3, Frame("TXXX", "\0Year\0"
                                      "2004-05"s));
    NTag tag;
    tag.Add(L"Year", L"2004");
    TagID3v2().ChangeIn(bytes, tag);
    // The old TXXX frame has to go. Its year is the same as the new one, so reading could prefer
    // it and bring back the month.
    EXPECT_EQ(FramesOf(bytes), Frame("TYER", "\0"
                                             "2004\0"s));
}

TEST(ID3v2, WritesFieldsAsFrames)
{
    // Times lose their seconds, and TDAT has the day first: 2004-05-12 gives 1205. A date without
    // a day or in another order goes whole into a TXXX frame, while TYER gets the year for other
    // programs.
    const struct {
        const wchar_t *Option;
        // The last parentheses of a performer hold the role, so "L (x) (lead vocals)" is L (x)
        // with lead vocals. A rating of 11 exceeds the range of POPM and is stored as text.
        const wchar_t *Field;
        const wchar_t *Value;
        // A new text ends in a zero, or two in UTF-16. The genre "(x)" gets a second parenthesis,
        // so that it isn't taken for a number or code. In a URL, é is one Latin-1 byte, and 東,
        // which Latin-1 lacks, becomes its escaped UTF-8 bytes.
        std::string Frames;
    } cases[] = {
        {L"", L"Year", L"2004-05-12 13:45:30Z",
         Frame("TYER", "\0"
                       "2004\0"s) +
             Frame("TDAT", "\0"
                           "1205\0"s) +
             Frame("TIME", "\0"
                           "1345\0"s)},
        {L"", L"Year", L"2004-05",   // TDAT would need a day
         Frame("TYER", "\0"
                       "2004\0"s) +
             Frame("TXXX", "\0Year\0"
                           "2004-05\0"s)},
        {L"", L"Year", L"2004-00-00",
         Frame("TYER", "\0"
                       "2004\0"s)},
        {L"", L"Year", L"12.5.2004",
         Frame("TYER", "\0"
                       "2004\0"s) +
             Frame("TXXX", "\0Year\0"
                           "12.5.2004\0"s)},
        {L"", L"Year", L"circa 1990", Frame("TYER", "\0circa 1990\0"s)},
        {L"WriteFullDateInYearTag", L"Year", L"2004-05-12",
         Frame("TYER", "\0"
                       "2004-05-12\0"s)},
        {L"WriteStrictYearDate", L"Year", L"2004-05-12",
         Frame("TYER", "\0"
                       "2004\0"s) +
             Frame("TDAT", "\0"
                           "1205\0"s)},
        {L"WriteStrictYearDate", L"Year", L"1990s",
         Frame("TYER", "\0"
                       "1990\0"s) +
             Frame("TXXX", "\0Year\0"
                           "1990s\0"s)},
        {L"", L"Performer", L"L (x) (lead vocals)", Frame("IPLS", "\0lead vocals\0L (x)\0"s)},
        {L"", L"Performer", L"L (guitar (electric))", Frame("IPLS", "\0guitar (electric)\0L\0"s)},
        {L"TPE2Orchestra", L"Orchestra", L"X", Frame("TPE2", "\0X\0"s)},
        {L"", L"Genre", L"(x)\rPop", Frame("TCON", "\0((x);Pop\0"s)},
        {L"", L"Title", L"東", Frame("TIT2", "\1\xFF\xFE\x71\x67\0\0"s)},   // not available in Latin-1
        // Version 2.3 has no UTF-8.
        {L"ID3v2EncodeUTF8", L"Title", L"é", Frame("TIT2", "\1\xFF\xFE\xE9\0\0\0"s)},
        {L"", L"Unique file identifier http://a.org", L"1",
         Frame("UFID", "http://a.org\0"
                       "1"s)},
        {L"", L"User defined text", L"A", Frame("TXXX", "\0\0A\0"s)},
        {L"", L"iTunNORM", L" 0000", Frame("COMM", "\0engiTunNORM\0 0000\0"s)},
        {L"", L"Rating", L"11",
         Frame("TXXX", "\0Rating\0"
                       "11\0"s)},
        {L"", L"Note", L"A\rB", Frame("TXXX", "\0Note\0A\0"s) + Frame("TXXX", "\0Note\0B\0"s)},
        {L"", L"User defined URL link x", L"http://é東", Frame("WXXX", "\0x\0http://\xE9%E6%9D%B1"s)},
    };
    for (const auto &expected : cases) {
        // A new object for each case keeps an option from affecting the next ones.
        TagID3v2 id3;
        id3.SetOption(expected.Option);
        NTag tag;
        tag.Add(expected.Field, expected.Value);
        XMem bytes;
        id3.ChangeIn(bytes, tag);
        EXPECT_EQ(FramesOf(bytes), expected.Frames) << expected.Frames;
    }
}

// One frame contains several fields, and the meaning of another depends on a third.
TEST(ID3v2, KeepsTheOtherFieldsOfAFrame)
{
    XMem bytes = Tag(3, Frame("IPLS", "\0producer\0A\0violin\0B"s) + Frame("TIT1", "\0Work"s) +
                            Frame("GRP1", "\0Group"s) +
                            Frame("MVIN", "\0"
                                          "2/4"s));
    NTag tag;
    tag.Add(L"Producer", L"C");
    tag.Add(L"Movement Number", L"3");
    // TIT1 is the work only while GRP1 holds the grouping. Once that is removed, TIT1 would be
    // read as the grouping, so the work moves to a TXXX frame. Violin and the count of 4 stay, as
    // only the other half of their frames was set.
    TagID3v2().ChangeIn(bytes, tag, {L"Grouping"});
    EXPECT_EQ(FramesOf(bytes), Frame("IPLS", "\0producer\0C\0violin\0B\0"s) +
                                   Frame("MVIN", "\0"
                                                 "3/4\0"s) +
                                   Frame("TXXX", "\0WORK\0Work\0"s));
}

TEST(ID3v2, ReusesTheSpaceOfTheOldTag)
{
    TagID3v2 id3;
    id3.MaxPadding = 1024;
    id3.Alignment = 2;
    // A title takes 22 bytes more than its letters: 10 for the tag header, 10 for the frame
    // header, the encoding and the final zero. The old tag is pure padding of the given total
    // size, which must be at least 10.
    const auto sizeWith = [&](size_t length, size_t old) {
        NTag tag;
        tag.Add(L"Title", std::wstring(length, L'x'));
        XMem bytes = Tag(3, std::string(old - 10, '\0'));
        id3.ChangeIn(bytes, tag);
        return bytes.size();
    };
    EXPECT_EQ(sizeWith(2500, 3000), 3000u);
    EXPECT_EQ(sizeWith(3979, 3000), 4002u + 1024);   // rounded up to an even size
    // The 122 bytes used leave far more than MaxPadding, but this space was padding before, so the
    // size stays.
    EXPECT_EQ(sizeWith(100, 3000), 3000u);

    XMem bytes;   // removing a large field must shrink the tag
    NTag large, small;
    large.Add(L"Title", std::wstring(3000, L'x'));
    small.Add(L"Title", std::wstring(100, L'x'));
    id3.ChangeIn(bytes, large);
    // Here the free space comes from the old title, so the padding is limited to 1024.
    id3.ChangeIn(bytes, small);
    EXPECT_EQ(bytes.size(), 122u + 1024);
}
