/*
 * Checks how tags are written to, read from and deleted in DSF files, and read from DSDIFF files.
 * The fixture makes a short DSF file without tags, keeps its bytes in memory and prepares a tag
 * set with accents, a field of two values and a picture. Tests write copies of those bytes, often
 * altered, change the tags through the module, and compare the result with the bytes or with the
 * decoded audio, so that a tag operation which harms the sound is noticed.
 */
#include "dsd_files.h"
#include "support/child.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

class DSFTags : public testing::Test
{
protected:
    DSFTags()
    {
        MakeDSF(folder_, "plain.dsf", "synth 0.5 sine 1000");
        plain_ = folder_.Read("plain.dsf");
        folder_.Run("convert rose: cover.png");
        tags_.Add(L"Title", L"Töne");
        // A carriage return separates the values of one field; mutagen shows this artist as
        // Björk/東京.
        tags_.Add(L"Artist", L"Björk\r東京");
        tags_.AddAlbumArt(3, L"", folder_.Read("cover.png"));
    }

    void ExpectTagsIn(const std::string &name) const
    {
        const NTag found = folder_.ReadTags(name);
        EXPECT_EQ(found.GetValue(L"Title"), L"Töne");
        EXPECT_EQ(found.GetValue(L"Artist"), L"Björk\r東京");
        // ASSERT_TRUE leaves only this helper, not the calling test; it keeps the next line from
        // using a missing picture.
        ASSERT_TRUE(found.FindAlbumArt(1));
        EXPECT_EQ(found.FindAlbumArt(1)->Data, tags_.FindAlbumArt(1)->Data);
    }

    ModuleFolder folder_;
    XMem plain_;
    NTag tags_;
};

}   // namespace

TEST_F(DSFTags, CanBeAddedAndRemoved)
{
    folder_.Write("a.dsf", plain_);
    EXPECT_TRUE(folder_.DeleteTags("a.dsf")) << "there was nothing to delete";
    // The second round replaces a tag that is already there. The tag must start at the old end of
    // the file again, so a writer that appends a second one fails here.
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(folder_.WriteTags("a.dsf", tags_)) << folder_.TakeErrors();
        ExpectTagsIn("a.dsf");
        const XMem file = folder_.Read("a.dsf");
        EXPECT_EQ(Get<uint64_t>(file, FileSizeAt), file.size());
        EXPECT_EQ(Get<uint64_t>(file, TagStartAt), plain_.size());
    }
    EXPECT_EQ(folder_.Run("/usr/bin/python3 -c 'from mutagen.dsf import DSF\n"
                          "tags = DSF(\"a.dsf\").tags\n"
                          "print(tags[\"TIT2\"], tags[\"TPE1\"], len(tags.getall(\"APIC\")[0].data))'"),
              "Töne Björk/東京 " + std::to_string(tags_.FindAlbumArt(1)->Data.size()) + "\n");
    NTag properties;
    folder_.ReadTags("a.dsf", &properties);
    EXPECT_EQ(properties.GetValue(L"DSD Type"), L"DSD64   2.8224 MHz");
    EXPECT_EQ(properties.GetValue(L"Contains"), L"Album Art, ID Tag [ID3v2.3]");
    EXPECT_EQ(properties.GetValue(L"Riff Chunks"),
              L"'DSD ' 28 bytes   'fmt ' 52 bytes   'data' 353 KB   'ID3 ' 7 KB");

    EXPECT_TRUE(folder_.DeleteTags("a.dsf", XStrList{L"Title"}));
    EXPECT_FALSE(folder_.ReadTags("a.dsf").Contains(L"Title"));
    EXPECT_TRUE(folder_.DeleteTags("a.dsf"));
    EXPECT_TRUE(folder_.Read("a.dsf") == plain_);
}

TEST_F(DSFTags, NeverOverwriteAudio)
{
    // Positions inside the audio, far behind the end of the file, and the greatest 64-bit number,
    // to which nothing can be added without overflow.
    for (const uint64_t start : {uint64_t{5000}, uint64_t{1} << 40, ~uint64_t{0}}) {
        folder_.Write("a.dsf", With(plain_, TagStartAt, start));
        ASSERT_TRUE(folder_.WriteTags("a.dsf", tags_)) << folder_.TakeErrors();
        ExpectTagsIn("a.dsf");
        EXPECT_EQ(folder_.Decode("a.dsf"), folder_.Decode("plain.dsf"));
    }
}

TEST_F(DSFTags, MayBeAtTheStartOfTheFile)
{
    folder_.Run("ffmpeg -v error -f lavfi -i sine=d=0.1 -metadata title=Old -write_xing 0 a.mp3");
    XMem file = folder_.Read("a.mp3");
    // An ID3v2 header has 10 bytes and states the size of the rest in groups of seven bits. With 1
    // and 5 in its last two bytes that is 128 + 5 = 133, so 143 bytes stay and the MP3 audio goes.
    file.resize(10 + (file[8] << 7 | file[9]));
    file.insert(file.end(), plain_.begin(), plain_.end());
    folder_.Write("a.dsf", file);
    EXPECT_EQ(folder_.ReadTags("a.dsf").GetValue(L"Title"), L"Old");
    ASSERT_TRUE(folder_.WriteTags("a.dsf", tags_)) << folder_.TakeErrors();
    ExpectTagsIn("a.dsf");
    EXPECT_EQ(folder_.Decode("a.dsf"), folder_.Decode("plain.dsf"));
    EXPECT_TRUE(folder_.DeleteTags("a.dsf"));
    EXPECT_TRUE(folder_.Read("a.dsf") == plain_);
}

TEST_F(DSFTags, AreNotWrittenToUnsuitableFiles)
{
    folder_.Write("a.dff", ToDSDIFF(plain_));
    folder_.Write("cut.dsf", XMem(plain_.begin(), plain_.end() - 1));
    for (const auto &[name, message] : {std::pair("a.dff", "Only DSF files"), {"cut.dsf", "incomplete"}}) {
        const XMem before = folder_.Read(name);
        EXPECT_FALSE(folder_.WriteTags(name, tags_));
        EXPECT_THAT(folder_.TakeErrors(), HasSubstr(message));
        EXPECT_TRUE(folder_.Read(name) == before);
    }
    // The tag needs about 7 KB, so each limit stops the writing early. A child process bears the
    // limit, which would otherwise hold for later tests too.
    for (const size_t room : {0, 100, 4000})
        EXPECT_FALSE(RunInChild([&] {
            LimitFileSize(plain_.size() + room);
            return folder_.WriteTags("plain.dsf", tags_);
        }));
    EXPECT_TRUE(folder_.Read("plain.dsf") == plain_);
}

TEST_F(DSFTags, AreReadButNotChangedIfTheirEndIsMissing)
{
    ASSERT_TRUE(folder_.WriteTags("plain.dsf", tags_)) << folder_.TakeErrors();
    XMem file = folder_.Read("plain.dsf");
    file.resize(file.size() - 2000);
    folder_.Write("cut.dsf", file);
    EXPECT_EQ(folder_.ReadTags("cut.dsf").GetValue(L"Title"), L"Töne");
    EXPECT_FALSE(folder_.WriteTags("cut.dsf", tags_));
    EXPECT_TRUE(folder_.Read("cut.dsf") == file);
}

TEST_F(DSFTags, AreReadFromDSDIFFFiles)
{
    const auto text = [](const char *name, const std::string &text) {
        return DSDIFFChunk(name, BigEndianNumber(text.size(), 4) + text);
    };
    folder_.Write("a.dff",
                  ToDSDIFF(plain_, "DSD ", DSDIFFChunk("DIIN", text("DIAR", "Trio") + text("DITI", "Old"))));
    EXPECT_EQ(folder_.ReadTags("a.dff").GetValue(L"Title"), L"Old");
    // The ID3 title takes precedence over DITI, while the artist, which the ID3 tag lacks, still
    // comes from DIAR.
    folder_.Run(
        "/usr/bin/python3 -c 'from mutagen.dsdiff import DSDIFF\n"
        "from mutagen.id3 import TIT2\n"
        "file = DSDIFF(\"a.dff\")\nfile.add_tags()\nfile.tags.add(TIT2(text=\"Töne\"))\nfile.save()'");
    const NTag found = folder_.ReadTags("a.dff");
    EXPECT_EQ(found.GetValue(L"Title"), L"Töne");
    EXPECT_EQ(found.GetValue(L"Artist"), L"Trio");
    EXPECT_EQ(folder_.Decode("a.dff"), folder_.Decode("plain.dsf"));
    EXPECT_EQ(folder_.TakeInformation(), "");

    XMem file = folder_.Read("a.dff");
    file.resize(file.size() - 10);
    folder_.Write("cut.dff", file);
    folder_.ReadTags("cut.dff");
    EXPECT_THAT(folder_.TakeInformation(), HasSubstr("its end is missing"));
}
