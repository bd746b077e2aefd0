/*
 * Checks how pictures get from tags into lists and back, how a front cover is chosen, how the
 * lists of several files are merged, and how single pictures are resized and converted. Most tests
 * use a few arbitrary bytes as content, because lists and merging compare bytes and don't need a
 * real image. MakePicture supplies real ones where dimensions or formats matter.
 */
#include "artwork/tag_artwork.h"
#include "support/lookup_server.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

TEST(Artwork, IsReadFromTagsAndWrittenUnchanged)
{
    NTag tag;
    tag.Add(L"Title", L"x");
    tag.AddAlbumArt(4, L"under_score", MakePicture(4, 4));
    // These bytes are no image, yet they must survive the way through the list and back.
    tag.AddAlbumArt(0, {}, {1, 2, 3});
    const NTag before = tag;
    ArtworkList pictures = artWorkElems(tag);
    setArtworks(tag, pictures);
    EXPECT_EQ(tag.Tags, before.Tags);

    EXPECT_EQ(unusedArtworkTypes(pictures).Count(), 18u);
}

TEST(Artwork, HasOneCover)
{
    ArtworkList pictures{{L"Media", {}, {1}}, {L"Back Album Cover", {}, {2}}};
    EXPECT_EQ(findCover(pictures), &pictures[0]);
    // Neither picture is a front cover, so the first call adds one. The second call replaces that
    // one, which leaves three pictures and not four.
    setFrontCover(pictures, {4});
    setFrontCover(pictures, {5});
    ASSERT_EQ(pictures.size(), 3u);
    EXPECT_EQ(findCover(pictures)->content(), XMem{5});

    // Without types, the first picture is the cover.
    pictures = {{{}, {}, {1}}, {{}, {}, {2}}};
    setFrontCover(pictures, {3});
    EXPECT_EQ(pictures, (ArtworkList{{FrontCoverType, {}, {3}}, {{}, {}, {2}}}));
    // "Undefined" counts as no type, so this picture is replaced too, and its description is
    // dropped.
    pictures = {{L"Undefined", L"x", {1}}};
    setFrontCover(pictures, {2});
    EXPECT_EQ(pictures, (ArtworkList{{FrontCoverType, {}, {2}}}));
}

TEST(Artwork, IsSharedByFilesOrReplacedByAMarkerIfDifferent)
{
    const auto file = [](uint8_t last) { return ArtworkList{{FrontCoverType, {}, {1, 2, last}}}; };
    const std::vector<ArtworkList> same{file(3), file(3)};
    EXPECT_EQ(same[0][0], same[1][0]);
    EXPECT_EQ(QXArtworkElem::mergeMultiFileArtList(same), same[0]);
    // A file without pictures differs from one with a picture just as different content does.
    for (const ArtworkList &other : {file(4), ArtworkList()})
        EXPECT_TRUE(QXArtworkElem::mergeMultiFileArtList({file(3), other}).at(0).isDifferentArtworks());

    // A missing or undefined type agrees with any type, and the merged list takes the types and
    // descriptions from the file that has them. In the last check, front and back cover contradict
    // each other although their bytes are equal.
    const ArtworkList typed{{FrontCoverType, {}, {1}}, {L"Media", L"CD", {2}}};
    const ArtworkList untyped{{{}, {}, {1}}, {L"Undefined", {}, {2}}};
    const ArtworkList back{{L"Back Album Cover", {}, {1}}, typed[1]};
    EXPECT_EQ(QXArtworkElem::mergeMultiFileArtList({untyped, typed, untyped}), typed);
    EXPECT_TRUE(QXArtworkElem::mergeMultiFileArtList({typed, untyped, back}).at(0).isDifferentArtworks());
}

TEST(Artwork, IsDescribedResizedAndConverted)
{
    QXArtworkElem picture({}, {}, MakePicture(200, 100));
    const QXArtworkElem copy = picture;
    // Zero means no limit, and a picture that already fits is left alone. Limiting the width to 50
    // divides both sides by 4, so 200 x 100 becomes 50 x 25, stored as JPEG.
    EXPECT_FALSE(picture.resizeToFitInPixels(0, 0));
    EXPECT_FALSE(picture.resizeToFitInPixels(200, 500));
    EXPECT_TRUE(picture.resizeToFitInPixels(50, 0));
    EXPECT_EQ(picture.artworkInfoLines()[0], L"50 x 25");
    EXPECT_TRUE(picture.artworkInfoLines()[1].EndsWith(L"  (JPEG)"));
    EXPECT_EQ(picture.contentAsJPEG(), picture.content());
    // The copy was made before the resizing and must still hold the original PNG.
    EXPECT_EQ(copy.formatExtension(), L"png");
    EXPECT_EQ(QXArtworkElem({}, {}, copy.contentAsJPEG().value()).formatExtension(), L"jpg");

    QXArtworkElem rubbish({}, {}, XMem(5000, 1));
    EXPECT_EQ(rubbish.artworkInfoLines()[0], L"Unknown format");
    EXPECT_FALSE(rubbish.resizeToFitInPixels(0, 1));
    EXPECT_FALSE(rubbish.contentAsJPEG());
}

// Larger pictures lie in a temporary file.
TEST(QXArtworkElem, ReturnsItsContentWhateverItsSize)
{
    std::vector<QXArtworkElem> pictures;
    for (const size_t size : {1, 5000, 100'000})
        for (const uint8_t byte : {1, 2})
            pictures.push_back({L"Media", L"", XMem(size, byte)});
    // Erasing the third entry moves the later ones down by one, so index 2 now has 5000 bytes of 2
    // and index 4 has 100,000. Content must follow its element through these moves.
    pictures.erase(pictures.begin() + 2);
    EXPECT_EQ(pictures[2].content(), XMem(5000, 2));
    EXPECT_EQ(pictures[4].content(), XMem(100'000, 2));
    EXPECT_EQ(pictures[4], QXArtworkElem(L"Media", L"", XMem(100'000, 2)));
}
