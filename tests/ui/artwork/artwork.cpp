/*
 * Checks how album pictures are read, chosen, shown and stored in a tag, from single helper
 * functions up to the whole handler widget. The handler tests share a fixture in which each edit
 * reported by the handler is written back to one tag, so a test acts on the widget and then reads
 * the result from that tag. Pictures are loaded, downloaded and searched for asynchronously, which
 * is why results are polled with waitUntil instead of being compared at once. Files come from a
 * scratch folder and web replies from a local lookup server.
 */
#include "artwork/tag_artwork.h"
#include "core/application.h"
#include "support/lookup_server.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "ui/artwork/album_art_handler.h"
#include "ui/artwork/images.h"
#include "ui/artwork/picture_files.h"
#include "ui/artwork/type_chooser.h"
#include "ui/artwork/viewer.h"
#include "ui/models/main_thread.h"
#include "ui/models/urls.h"

#include <QAction>
#include <QComboBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMimeData>

TEST(Images, AreScaledToFitAndRejectedIfTooLarge)
{
    QSize stored;
    // The longer side decides the scale: 600 x 400 is halved to fit 300 x 300, while the third
    // argument receives the size before scaling. A smaller picture is not enlarged.
    EXPECT_EQ(KLLoadImageFitting(MakePicture(600, 400), {300, 300}, &stored).size(), QSize(300, 200));
    EXPECT_EQ(stored, QSize(600, 400));
    EXPECT_EQ(KLLoadImageFitting(MakePicture(200, 100), {300, 300}).size(), QSize(200, 100));

    // One bit per pixel keeps these 81 million pixels at about 10 MB in memory, so the rejection
    // depends on the dimensions and not on the amount of data.
    QImage huge(9000, 9000, QImage::Format_Mono);
    huge.fill(0);
    EXPECT_FALSE(pictureForTag(kl_exportPNG(huge)));
    EXPECT_FALSE(pictureForTag({1, 2, 3}));
    EXPECT_EQ(pictureForTag(MakePicture(8, 8)), MakePicture(8, 8));
    // A plain-text pixmap with a single pixel. It can be decoded but is not kept in its own
    // format: it is converted to JPEG, whereas the PNG above passes through byte for byte.
    const std::string pixmap = "P3 1 1 255 10 20 30\n";
    EXPECT_EQ(QXArtworkElem({}, {}, pictureForTag({pixmap.begin(), pixmap.end()}).value()).formatExtension(),
              L"jpg");
}

TEST(PictureLinks, AreOnlyWebAddresses)
{
    // A missing scheme becomes https, leading blanks are dropped and the text ends at the first
    // line break. Other schemes and ordinary words give an empty link.
    for (const auto &[text, link] : {std::pair("WWW.a.b/c", L"https://WWW.a.b/c"),
                                     {" http://a/b\nx", L"http://a/b"},
                                     {"file:///etc/passwd", L""},
                                     {"a cover", L""}}) {
        QMimeData data;
        data.setText(text);
        EXPECT_EQ(kl_albumArtGetWebLink(&data), link);
    }
}

TEST(DroppedPictures, MayBeLargeScans)
{
    const ScratchFolder folder;
    // Random noise hardly compresses, so the scan is a large file. The second file has a picture's
    // extension but only text inside.
    folder.Run("convert -size 800x800 xc:gray +noise Random scan.tif; echo text > text.tif");
    for (const char *const name : {"scan.tif", "text.tif"}) {
        QMimeData data;
        data.setUrls({urlFromLocation(PathFromOS(folder / name))});
        EXPECT_EQ(kl_albumArtAvailable(&data), name == std::string("scan.tif"));
    }
}

TEST(TypeChooser, OffersOnlyUnusedTypes)
{
    // With the front cover taken, 18 types remain, and accepting without a choice yields the first
    // of them, the back cover.
    ArtworkList pictures{{FrontCoverType, {}, {1}}};
    XStr chosen;
    pickAlbumArtType(nullptr, pictures, {}, [&](const XStr &type) { chosen = type; });
    QDialog *sheet = waitForSheet();
    checkLooks(sheet, "artwork-type");
    EXPECT_EQ(find<QComboBox>(sheet, "type")->count(), 18);
    EXPECT_TRUE(textsOf(sheet).contains("To replace it, remove it first"));
    click(sheet, "accept");
    ASSERT_TRUE(waitUntil([&] { return chosen == L"Back Album Cover"; }));

    // Uses up every remaining type, so the next call can only explain that nothing can be added
    // and must not run its callback.
    for (const XStr &type : unusedArtworkTypes(pictures))
        pictures.emplace_back(type, XStr(), XMem{1});
    pickAlbumArtType(nullptr, pictures, {}, [](const XStr &) { FAIL(); });
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Cannot add more album artwork"));
}

TEST(ArtworkViewer, ShowsSizeAndFormat)
{
    QWidget *viewer = ZKTShowArtwork::show({FrontCoverType, L"<b>Scan", MakePicture(500, 400)}, nullptr);
    checkLooks(viewer, "artwork-viewer");
    EXPECT_TRUE(textsOf(viewer).contains("500 x 400"));
    EXPECT_TRUE(textsOf(viewer).contains("(PNG)"));
}

// Members are destroyed in reverse order, so the handler goes before the tag that its signal
// writes to. Keep the tag declared above it.
class AlbumArt : public testing::Test
{
protected:
    AlbumArt()
    {
        tag.Add(L"Artist", L"Lantern Ferries, The\rGuest");
        tag.Add(L"Album", L"Salt Almanac");
        handler.cdRipperTrackListChanged(&tag);
        // Without this connection edits would never reach the tag, and coverSize() would stay
        // empty.
        QObject::connect(&handler, &CDRipperAlbumArtHandler::artworkEdited, &handler,
                         [this](const ArtworkList &pictures) { setArtworks(tag, pictures); });
        handler.show();
    }

    bool drop(const std::string &name)
    {
        return dropOn(find(&handler, "albumArt"), {PathFromOS(folder / name).c_str()});
    }
    // Gives the dimensions of the first picture as text, such as "300 x 200", or an empty string
    // if the tag has none.
    XStr coverSize() const
    {
        return tag.FindAlbumArt(1) ? artWorkElems(tag)[0].artworkInfoLines()[0] : XStr();
    }

    // Triggers a menu entry by its object name. Triggering an action directly leaves the open menu
    // on screen, so it is closed afterwards.
    void command(const char *name)
    {
        processEvents();
        click(&handler, "albumArt");
        find<QAction>(&handler, name)->trigger();
        handler.findChild<QMenu *>()->close();
    }

    SettingsFolder folder;
    LookupServer server;
    NTag tag;
    CDRipperAlbumArtHandler handler{[] { return BuildSettingsKeyPath(L"\\Profile"); }};
};

TEST_F(AlbumArt, AcceptsDroppedPicturesByContentAndScalesHugeOnesDown)
{
    // The name has a misleading extension and a byte that is not valid UTF-8, so it must survive
    // the way through the drop unchanged. At 3600 x 1800 the picture is scaled by 5/6 to 3000 x
    // 1500.
    folder.Write("cover\xFF.txt", MakePicture(3600, 1800));
    folder.Write("text.jpg", {'h', 'i'});
    // Opening a named pipe for reading blocks until something writes to it, so it has to be
    // refused without being read.
    folder.Run("mkfifo pipe.jpg");
    checkLooks(&handler, "album-art-empty");
    EXPECT_FALSE(drop("text.jpg"));
    EXPECT_FALSE(drop("pipe.jpg"));
    handler.setEditable(false);
    EXPECT_FALSE(drop("cover\xFF.txt"));
    handler.setEditable(true);
    EXPECT_TRUE(drop("cover\xFF.txt"));
    EXPECT_TRUE(waitUntil([&] { return coverSize() == L"3000 x 1500"; }));
    checkLooks(&handler, "album-art");

    command("removeArt");
    EXPECT_EQ(coverSize(), L"");
}

TEST_F(AlbumArt, KeepsThePictureThatWasChosenLast)
{
    folder.Write("large.png", MakePicture(3600, 1800));   // takes longer to read
    folder.Write("small.png", MakePicture(300, 200));
    EXPECT_TRUE(drop("large.png"));
    EXPECT_TRUE(drop("small.png"));
    EXPECT_TRUE(waitUntil([&] { return coverSize() == L"300 x 200"; }));
    // Seeing the small picture once is not enough, because the large one may finish later and
    // replace it. All pending work is completed before the second check.
    finishBackgroundWork();
    processEvents();
    EXPECT_EQ(coverSize(), L"300 x 200");
}

// The scans for a pile of discs are in one folder.
TEST_F(AlbumArt, LooksForTheNextPictureWhereTheLastOneWas)
{
    SetAppFolder(L"Ripper", true);
    folder.Run("mkdir scans");
    folder.Write("scans/1.png", MakePicture(300, 200));
    const auto openDialog = [this] {
        command("chooseArt");
        return qobject_cast<QFileDialog *>(waitForSheet());
    };
    QFileDialog *dialog = openDialog();
    const QUrl scans = urlFromLocation(PathFromOS(folder / "scans"));
    // Shows that the dialog does not start in this folder by itself; otherwise the comparison
    // after reopening would prove nothing.
    EXPECT_NE(dialog->directoryUrl(), scans);
    dialog->selectUrl(urlFromLocation(PathFromOS(folder / "scans/1.png")));
    // accept() is protected in QFileDialog but public in QDialog. As it is virtual, the file
    // dialog's own version still runs.
    static_cast<QDialog *>(dialog)->accept();
    EXPECT_TRUE(waitUntil([this] { return coverSize() == L"300 x 200"; }));

    dialog = openDialog();
    EXPECT_EQ(dialog->directoryUrl(), scans);
    dialog->reject();
}

TEST_F(AlbumArt, DiscardsDownloadsAfterADiscChange)
{
    server.AddAlbum(MakeDisc({0, 1000}), {.Cover = MakePicture(64, 64)});
    // A true result only means that the link was taken, as the missing picture below is accepted
    // too. Failure shows up later in the sheet.
    const auto paste = [&](const std::string &path) {
        QMimeData data;
        data.setText(QString::fromStdString(server.URL(path)));
        EXPECT_TRUE(handler.albumArtImageDropped(&data));
    };
    // Waits until the old sheet is really gone, so that a later lookup cannot find it again.
    const auto sheetIsDeleted = [&] {
        return waitUntil([&] {
            processEvents();
            return !handler.findChild<QDialog *>();
        });
    };

    paste("/missing");
    QDialog *sheet = waitForSheet();
    ASSERT_TRUE(waitUntil([&] { return textsOf(sheet).contains("Could not download"); }));
    checkLooks(sheet, "artwork-download");
    click(sheet, "cancel");
    ASSERT_TRUE(sheetIsDeleted());

    paste("/pictures/release-1");
    // Passing the same tag again counts as a new disc, which must close the sheet and drop the
    // download.
    handler.cdRipperTrackListChanged(&tag);
    ASSERT_TRUE(sheetIsDeleted());
    EXPECT_EQ(coverSize(), L"");

    // The same link now succeeds, so the empty result above came from the disc change and not from
    // the address.
    paste("/pictures/release-1");
    EXPECT_TRUE(waitUntil([&] { return coverSize() == L"64 x 64"; }));
}

TEST_F(AlbumArt, IsFoundOnline)
{
    tag.AddAlbumArt(3, {}, MakePicture(300, 200, 220));
    handler.cdRipperArtworkChanged(tag);
    server.AddAlbum(MakeDisc({0, 1000}), {.Cover = MakePicture(500, 500, 30)});
    // One of the two sources fails, yet the cover from the other must still be offered beside the
    // error.
    server.SetReply("/search?", HttpReply(503));
    command("searchArt");
    QDialog *sheet = waitForSheet();
    ASSERT_TRUE(waitUntil([&] { return textsOf(sheet).contains("1 cover found; iTunes: "); }));
    // Only the artist before the carriage return is searched for, with the article moved to the
    // front: "Lantern Ferries, The" becomes "The Lantern Ferries".
    EXPECT_EQ(
        server.Requests("/search?media=music&entity=album&limit=10&term=The Lantern Ferries Salt Almanac")
            .size(),
        1u);

    auto *covers = find<QListWidget>(sheet, "covers");
    covers->setCurrentRow(0);
    QTest::keyClick(find<QLineEdit>(sheet, "album"), Qt::Key_Return);
    // A new search removes the found cover at once but keeps row 0, so the next result is in row 1
    // again.
    EXPECT_EQ(covers->count(), 1);
    ASSERT_TRUE(waitUntil([&] { return textsOf(sheet).contains("1 cover found"); }));
    covers->setCurrentRow(1);
    checkLooks(sheet, "cover-search");
    click(sheet, "accept");
    EXPECT_TRUE(waitUntil([&] { return coverSize() == L"500 x 500"; }));
    // The chosen cover replaces the picture added at the start instead of joining it.
    EXPECT_EQ(artWorkElems(tag).size(), 1u);
}

TEST_F(AlbumArt, IsTakenFromASearchByTabAndReturn)
{
    server.AddAlbum(MakeDisc({0, 1000}), {.Cover = MakePicture(500, 500, 30)});
    command("searchArt");
    QDialog *sheet = waitForSheet();
    ASSERT_TRUE(waitUntil([&] { return textsOf(sheet).contains("1 cover found"); }));
    auto *covers = find<QListWidget>(sheet, "covers");
    // No row is selected here: reaching the list by keyboard must be enough for Return to take the
    // cover.
    covers->setFocus(Qt::TabFocusReason);
    QTest::keyClick(covers, Qt::Key_Return);
    EXPECT_TRUE(waitUntil([&] { return coverSize() == L"500 x 500"; }));
}

TEST_F(AlbumArt, SaysWhyNothingWasFoundOnline)
{
    command("searchArt");
    QDialog *sheet = waitForSheet();
    EXPECT_TRUE(waitUntil([&] { return textsOf(sheet).contains("No covers found"); }));

    // Nothing is expected to listen on this local port, so both sources fail to connect. The open
    // sheet must use the new addresses in its next search. The loop variable hides the fixture's
    // server.
    for (const wchar_t *server : {L"MusicBrainzServer", L"ITunesServer"})
        XRegistry::SetString(L"http://127.0.0.1:1", server);
    QTest::keyClick(find<QLineEdit>(sheet, "album"), Qt::Key_Return);
    EXPECT_TRUE(waitUntil([&] { return textsOf(sheet).contains("The search failed: "); }));
    EXPECT_FALSE(textsOf(sheet).contains("No covers found"));
    checkLooks(sheet, "cover-search-failed");
}
