/*
 * Shrinks the pictures of a tag to size limits and checks that small, foreign-format and damaged
 * ones keep their bytes.
 */
#include "tags/artwork.h"

#include "images/image_info.h"
#include "support/scratch_folder.h"

TEST(ShrinkTagArtwork, ShrinksEveryPicture)
{
    const ScratchFolder folder;
    folder.Run("convert rose: -resize '200x100!' large.png; convert rose: -resize '50x50!' small.png");
    NTag tag;
    tag.Add(L"title", L"Song");
    tag.AddData(L"_albumart_1_Front Album Cover", folder.Read("small.png"));
    tag.AddData(L"_albumart_2_Back Album Cover", folder.Read("large.png"));
    tag.AddData(L"_albumart_3_Other", folder.Read("large.png"));
    // The longer side may have 60 pixels, and 0 sets no limit for the second value. 200x100
    // becomes 60x30, while 50x50 already fits.
    EXPECT_TRUE(ShrinkTagArtwork(tag, 60, 0));
    EXPECT_EQ(tag.GetValue(L"title"), L"Song");
    EXPECT_EQ(tag.FindAlbumArt(1)->Data, folder.Read("small.png"));
    EXPECT_EQ(XImageInfo(tag.FindAlbumArt(2)->Data).Width, 60u);
    EXPECT_EQ(XImageInfo(tag.FindAlbumArt(3)->Data).Height, 30u);

    // Pictures within the limits are never encoded again.
    folder.Run("convert -size 9x9 xc:none gif:small.gif; convert -size 9x9 xc:none webp:small.webp");
    for (const char *name : {"small.gif", "small.webp"}) {
        tag.FindAlbumArt(1)->Data = folder.Read(name);
        EXPECT_TRUE(ShrinkTagArtwork(tag, 60, 60));
        EXPECT_EQ(tag.FindAlbumArt(1)->Data, folder.Read(name));
    }

    XMem damaged = folder.Read("large.png");
    damaged.resize(damaged.size() / 2);
    tag.AddData(L"_albumart_4_Other", damaged);
    // Half a PNG can't be decoded, so the call reports failure, but the damaged data must stay as
    // it was.
    EXPECT_FALSE(ShrinkTagArtwork(tag, 60, 0));
    EXPECT_EQ(tag.FindAlbumArt(4)->Data, damaged);
}
