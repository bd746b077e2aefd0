// Tags, pictures and the other metadata of FLAC files.

#include "support/child.h"
#include "support/damage.h"
#include "support/module_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

// Gives each test a new folder with song.wav, song.flac and two pictures, and a set of tags that
// are hard to store. The tags are not yet in song.flac; a test has to write them itself. The two
// helpers below look at song.flac only, and do so with foreign programs, so that an error made in
// both our writing and our reading can't hide.
class FlacTags : public testing::Test
{
protected:
    FlacTags()
    {
        folder.Run("sox -n -r 44100 -c 2 -b 16 song.wav synth 2 pinknoise && flac -s song.wav;"
                   "convert rose: cover.png; convert rose: back.jpg");
        // A line break belongs to the value of a title, but separates several values of an artist.
        tags.Add(L"Title", L"Töne\rim Wald");
        tags.Add(L"Artist", L"Björk\r東京");
        // Some values change on the way into the file: the track is split into number and total, a
        // rating of 7 is stored as 3.5, and the name a=b becomes a_b, because the first equals
        // sign ends the name of a comment.
        tags.Add(L"Track", L"3/12");
        tags.Add(L"Year", L"2004");
        tags.Add(L"rating", L"7");
        tags.Add(L"a=b", L"c=d");
        // A field that must not show up among the comments.
        tags.AddData(L"_crc", {});
        // The numbers are picture types of FLAC: 3 is the front cover and 4 the back cover.
        tags.AddAlbumArt(3, L"Vorne", folder.Read("cover.png"));
        tags.AddAlbumArt(4, L"", folder.Read("back.jpg"));
    }

    std::string Comments() const
    {
        // Without the conversion, the UTF-8 text comes out as stored and does not depend on the
        // locale.
        return folder.Run("metaflac --no-utf8-convert --export-tags-to=- song.flac");
    }
    // Lists the pictures as mutagen reads them.
    std::string Pictures() const
    {
        return folder.Run("/usr/bin/python3 -c 'from mutagen.flac import FLAC\n"
                          "for p in FLAC(\"song.flac\").pictures:"
                          " print(p.type, p.mime, p.desc, p.width, p.height, len(p.data))'");
    }

    ModuleFolder folder;
    NTag tags;
};

}   // namespace

TEST_F(FlacTags, AreWrittenChangedAndRemoved)
{
    const XMem audio = folder.Decode("song.flac");
    // MOOD is not among the new tags and must stay, while this artist must be replaced.
    folder.Run("metaflac --set-tag=MOOD=calm --set-tag=Artist=Nobody song.flac");
    ASSERT_TRUE(folder.WriteTags("song.flac", tags)) << folder.TakeErrors();
    EXPECT_EQ(Comments(),
              "MOOD=calm\nTitle=Töne\rim Wald\nArtist=Björk\nArtist=東京\nTRACKNUMBER=3\nDate=2004\n"
              "rating=3.5\na_b=c=d\nTRACKTOTAL=12\n");
    // Width and height come from the image data, as the tags don't give them. The empty
    // description leaves two spaces in a row.
    EXPECT_EQ(Pictures(), "3 image/png Vorne 70 46 " + std::to_string(folder.Read("cover.png").size()) +
                              "\n4 image/jpeg  70 46 " + std::to_string(folder.Read("back.jpg").size()) +
                              "\n");
    folder.Run("flac -s -t song.flac");

    const NTag found = folder.ReadTags("song.flac");
    // Reading reverses the changes made by writing, so that track is 3/12 and rating is 7 again.
    // The field a=b is not compared, since it comes back under its new name.
    for (const wchar_t *name : {L"Title", L"Artist", L"Track", L"Year", L"rating"})
        EXPECT_EQ(found.GetValue(name), tags.GetValue(name));
    // The number is a position and not a picture type: 1 finds the front cover, which has type 3.
    EXPECT_EQ(found.FindAlbumArt(1)->Data, tags.FindAlbumArt(1)->Data);
    EXPECT_EQ(found.FindAlbumArt(1)->Name, tags.FindAlbumArt(1)->Name);
    EXPECT_EQ(found.FindAlbumArt(2)->Data, tags.FindAlbumArt(2)->Data);

    // Removing Track takes both the number and the total away. The picture is named by its field,
    // and the back cover stays.
    ASSERT_TRUE(folder.DeleteTags("song.flac", {L"Artist", L"Track", L"_albumart_1_Front Album Cover"}));
    EXPECT_EQ(Comments(), "MOOD=calm\nTitle=Töne\rim Wald\nDate=2004\nrating=3.5\na_b=c=d\n");
    EXPECT_THAT(Pictures(), testing::StartsWith("4 image/jpeg"));
    // Without a list of names, all tags and pictures go.
    ASSERT_TRUE(folder.DeleteTags("song.flac"));
    EXPECT_EQ(Comments() + Pictures(), "");
    EXPECT_EQ(folder.Decode("song.flac"), audio);
    EXPECT_EQ(folder.TakeErrors(), "");
}

TEST_F(FlacTags, MayContainACoverInTheOldForm)
{
    // Before there were picture blocks, covers were stored as base64 text in a comment. The text
    // must be a single line.
    folder.Run(
        "metaflac --set-tag=COVERARTMIME=image/png --set-tag=COVERART=$(base64 -w0 cover.png) song.flac");
    ASSERT_TRUE(folder.ReadTags("song.flac").FindAlbumArt(1));
    EXPECT_EQ(folder.ReadTags("song.flac").FindAlbumArt(1)->Data, folder.Read("cover.png"));
    folder.Run("cp song.flac both.flac; metaflac --import-picture-from=back.jpg both.flac");
    // With a picture block beside the old form, one cover is read and not two.
    EXPECT_EQ(folder.ReadTags("both.flac").Tags.size(), 1u);
    NTag back;
    back.AddAlbumArt(4, L"", folder.Read("back.jpg"));
    ASSERT_TRUE(folder.WriteTags("song.flac", back));
    EXPECT_EQ(Comments(), "");
    // Writing another picture turns the old form into a picture block: no comment is left, but
    // both covers are.
    EXPECT_EQ(folder.ReadTags("song.flac").Tags.size(), 2u);
}

// Edits must keep all other metadata, and those fields of pictures that NTag does not have.
TEST_F(FlacTags, KeepOtherBlocks)
{
    // An ID3 tag of 15 bytes, a header of 10 and the text hello, is put before the FLAC stream.
    // The picture has type 0 and a description.
    folder.Run("printf 'FILE \"x\" WAVE\\n TRACK 01 AUDIO\\n  INDEX 01 00:00:00\\n' > x.cue;"
               "flac -s -f --cuesheet=x.cue --picture='0|image/png|Anderes||cover.png' song.wav;"
               "printf 'ID3\\3\\0\\0\\0\\0\\0\\5hello' | cat - song.flac > tagged && mv tagged song.flac");
    const auto others = [&] {
        // The headings contain the numbers of the blocks, which may shift when padding comes or
        // goes.
        return folder.Run("metaflac --list --except-block-type=PADDING,VORBIS_COMMENT song.flac |"
                          " grep -v 'METADATA block'");
    };
    const std::string before = others();
    // The letter takes two bytes in UTF-8, so 10000 of them need 20000 bytes, more than the 8192
    // bytes of padding that flac leaves. After this the tag shrinks again.
    for (const size_t length : {10, 100, 10000, 100}) {
        NTag title;
        title.Add(L"Title", std::wstring(length, L'ж'));
        ASSERT_TRUE(folder.WriteTags("song.flac", title)) << folder.TakeErrors();
        EXPECT_EQ(folder.ReadTags("song.flac").GetValue(L"Title").Length(), length);
        EXPECT_EQ(others(), before) << length;
    }
    // The first 15 bytes must still be the ID3 tag, and a valid FLAC stream must start right after
    // them.
    folder.Run("head -c 15 song.flac | grep -q hello && tail -c +16 song.flac | flac -s -t -");
}

// Some programs append tags of other kinds.
TEST_F(FlacTags, AreAddedFromTheEndOfTheFile)
{
    // The ID3 tag has a footer, 3DI, by which it can be found from the end of the file. Its size,
    // 15, is a frame header of 10 bytes and 5 bytes of content. The digits 0120 are a literal of
    // their own, or Python would read the first of them as part of the escape before them.
    folder.Run("/usr/bin/python3 - <<'END'\n"
               "from mutagen.apev2 import APEv2\n"
               "open('ape', 'wb').close(); tags = APEv2(); tags['Mood'] = 'calm'; tags.save('ape')\n"
               "open('id3', 'wb').write(b'ID3\\4\\0\\x10\\0\\0\\0\\x0fTBPM\\0\\0\\0\\5\\0\\0\\0' + b'0120'"
               " + b'3DI\\4\\0\\x10\\0\\0\\0\\x0f')\n"
               "END\n"
               "flac -s -f song.wav; cat song.flac ape >ape.flac; cat song.flac id3 >id3.flac");
    const XMem audio = folder.Decode("song.flac");
    for (const auto &[file, field] : {std::pair("ape.flac", L"Mood"), {"id3.flac", L"Tempo"}}) {
        EXPECT_EQ(folder.ReadTags(file).Tags.size(), 1u) << file;
        EXPECT_TRUE(folder.ReadTags(file).Contains(field)) << file;
        NTag title;
        title.Add(L"Title", L"Song");
        // A title is added while the foreign tag exists, and then only the foreign field is
        // removed. Just the title may remain, and the audio must be the same.
        ASSERT_TRUE(folder.WriteTags(file, title)) << folder.TakeErrors();
        ASSERT_TRUE(folder.DeleteTags(file, {field})) << folder.TakeErrors();
        EXPECT_EQ(folder.ReadTags(file).Tags, title.Tags) << file;
        EXPECT_TRUE(folder.Decode(file) == audio);
    }
    // Takes the frame out of id3, without header and footer, and puts it before the stream under a
    // header without a footer. Octal 17 is its size, 15. Now one tag stands before the audio and
    // one after it, and removal must reach both.
    folder.Run("tail -c +11 id3 | head -c 15 >frame; "
               "{ printf 'ID3\\4\\0\\0\\0\\0\\0\\17'; cat frame song.flac id3; } >both.flac");
    EXPECT_TRUE(folder.ReadTags("both.flac").Contains(L"Tempo"));
    ASSERT_TRUE(folder.DeleteTags("both.flac")) << folder.TakeErrors();
    EXPECT_TRUE(folder.ReadTags("both.flac").Tags.empty());
}

// If the tags did not fit, the file would be replaced and get another inode.
TEST_F(FlacTags, FitIntoThePaddingOfNewFiles)
{
    ASSERT_TRUE(folder.WriteTags("song.flac", tags));
    // The file exists before the conversion, so that its inode can be compared afterwards.
    const std::string before = folder.Run("touch new.flac; stat -c %i new.flac");
    ASSERT_TRUE(folder.Convert("song.flac", "new.flac", L"FLAC")) << folder.TakeErrors();
    EXPECT_EQ(folder.Run("stat -c %i new.flac"), before);
    EXPECT_EQ(folder.ReadTags("new.flac").Tags, folder.ReadTags("song.flac").Tags);
}

TEST_F(FlacTags, AreRejectedIfTooLarge)
{
    const XMem before = folder.Read("song.flac");
    // The length of a block has 24 bits and ends at 16777215. This picture is one byte larger even
    // without its description.
    tags.AddAlbumArt(5, L"", XMem(1 << 24));
    EXPECT_FALSE(folder.WriteTags("song.flac", tags));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("16 MB"));
    EXPECT_TRUE(folder.Read("song.flac") == before);
}

// If a block states a wrong size, an edit would overwrite audio.
TEST_F(FlacTags, AreNotWrittenIntoDamagedMetadata)
{
    // The marker and STREAMINFO take 42 bytes. The second block follows with one byte for its
    // type, and the three bytes at 43 are its length, which becomes 256.
    folder.Run("printf '\\0\\1\\0' | dd of=song.flac bs=1 seek=43 conv=notrunc status=none");
    const XMem before = folder.Read("song.flac");
    EXPECT_FALSE(folder.WriteTags("song.flac", tags));
    EXPECT_FALSE(folder.DeleteTags("song.flac"));
    EXPECT_TRUE(folder.Read("song.flac") == before);
}

TEST_F(FlacTags, AreReportedIfThereAreTooMany)
{
    // This is one comment more than are read. The rest must be reported and not dropped in
    // silence.
    folder.Run("seq -f 'FIELD%g=x' 10001 >fields; metaflac --import-tags-from=fields song.flac");
    EXPECT_EQ(folder.ReadTags("song.flac").Tags.size(), 10000u);
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("only the first 10000 of 10001 comments are read"));
}

// The FLAC library drops what follows a wrong length or number, without an error.
TEST_F(FlacTags, AreReportedAndKeptIfDamaged)
{
    folder.Run("flac -s -f -T title=Song -T artist=Nobody song.wav; flac -s --ogg song.flac -o ogg.flac");
    for (const char *whole : {"song.flac", "ogg.flac"})
        EXPECT_EQ(folder.ReadTags(whole).GetValue(L"Artist"), L"Nobody");
    EXPECT_EQ(folder.TakeInformation(), "");
    const XMem bytes = folder.Read("song.flac");
    const std::string text(bytes.begin(), bytes.end());
    const size_t title = text.find("title="), artist = text.find("artist=");
    // Each comment follows its length, four bytes with the lowest first, and the number of
    // comments stands before the first length. So artist - 4 is the length 13, which becomes 127
    // or 1, and title - 8 is the number 2, which becomes 1.
    for (const auto &[at, wrong] : {std::pair(artist - 4, 0x7F), {artist - 4, 1}, {title - 8, 1}}) {
        XMem damaged = bytes;
        damaged[at] = static_cast<uint8_t>(wrong);
        folder.Write("bad.flac", damaged);
        // The title lies before the damage and is still found.
        EXPECT_EQ(folder.ReadTags("bad.flac").GetValue(L"Title"), L"Song");
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("comments of this FLAC file are damaged")) << at;
        // Writing back only what was read would lose the rest, so the edit is refused.
        EXPECT_FALSE(folder.WriteTags("bad.flac", tags));
        EXPECT_TRUE(folder.Read("bad.flac") == damaged) << at;
    }
}

TEST_F(FlacTags, AreUnchangedIfTheDiskIsFull)
{
    // The folder disk holds nothing but the song, so that a forgotten temporary file would show up
    // at the end.
    folder.Run("flac -s -f song.wav -T ARTIST=Nobody; mkdir disk");
    const XMem old = folder.Read("song.flac");
    NTag title;
    title.Add(L"Title", L"Song");
    const std::function<bool()> edits[] = {
        [&] { return folder.WriteTags("disk/song.flac", title); },   // in place
        [&] { return folder.WriteTags("disk/song.flac", tags); },
        [&] { return folder.DeleteTags("disk/song.flac"); },
    };
    for (const auto &edit : edits) {
        folder.Write("disk/song.flac", old);
        // The edit is first done without a limit, to learn what a complete result looks like.
        ASSERT_TRUE(edit()) << folder.TakeErrors();
        const XMem edited = folder.Read("disk/song.flac");
        int failures = 0;
        // Small steps test limits within the first metadata, large ones the rest. The last limit
        // is above the size of the edited file, since the range goes 20000 bytes beyond it and a
        // step is 17011.
        for (size_t limit = 0; limit < edited.size() + 20000; limit += limit < 300 ? 37 : 17011) {
            folder.Write("disk/song.flac", old);
            const bool succeeded = RunInChild([&] {
                LimitFileSize(limit);
                return edit();
            });
            failures += !succeeded;
            // There are two allowed results, the complete edit or the old file, and the reported
            // success must tell which.
            EXPECT_TRUE(folder.Read("disk/song.flac") == (succeeded ? edited : old)) << limit;
        }
        // If no edit had failed, the limit would not have worked and the loop would prove nothing.
        EXPECT_GT(failures, 0);
    }
    EXPECT_EQ(folder.Run("ls -A disk"), "song.flac\n");
}

// Reading a damaged file must end, and a failed edit must not change it.
TEST_F(FlacTags, SurviveRandomDamage)
{
    // Without a seed of its own, the generator gives the same sequence in each run.
    std::mt19937 random;
    folder.Run("sox -n -r 44100 -c 2 -b 16 song.wav synth 0.2 noise && flac -s -f song.wav &&"
               "flac -s --ogg song.wav -o ogg.flac");
    ASSERT_TRUE(folder.WriteTags("song.flac", tags));
    for (const char *source : {"song.flac", "ogg.flac"}) {
        const XMem whole = folder.Read(source);
        for (int round = 0; round < 300; round++) {
            const XMem damaged = Damaged(whole, random);
            folder.Write("bad.flac", damaged);
            // Whether this succeeds does not matter, only that it returns.
            folder.Convert("bad.flac", "out.wav", L"Wave");
            folder.TakeErrors();
            // An edit may succeed despite the damage. Only after a failure must the bytes be
            // unchanged.
            if (!folder.WriteTags("bad.flac", tags)) {
                ASSERT_TRUE(folder.Read("bad.flac") == damaged) << round;
            }
        }
    }
}
