#include "net/media_file.h"
#include "support/scratch_folder.h"

TEST(MediaFile, ReadsLocalFiles)
{
    const ScratchFolder folder;
    folder.Write("http: song", {'0', '1', '2', '3', '4'});
    XMediaFile file;
    ASSERT_TRUE(file.Open(PathFromOS(folder / "http: song")));
    char text[4] = "";
    bool error = true;
    EXPECT_TRUE(file.Seek(-3, XMediaFile::Where::End) && file.ReadExactly(text, 3));
    EXPECT_STREQ(text, "234");
    EXPECT_TRUE(file.IsEOF());
    EXPECT_EQ(file.Read(text, 1, XMediaFile::Where::End, &error), 0u);
    EXPECT_FALSE(error);
}

TEST(MediaFile, KnowsAddresses)
{
    EXPECT_TRUE(XMediaFile::IsURL(L"HTTPS://example.org/stream"));
    EXPECT_FALSE(XMediaFile::IsURL(L"/music/http://song"));
    EXPECT_FALSE(XMediaFile::IsURL(L"ftp://example.org/song"));
}
