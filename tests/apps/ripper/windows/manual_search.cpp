/*
 * Operates the manual search panel against a local server and checks which releases it lists,
 * which one it selects and what it hands back. The fixture begins the panel in a window that
 * already shows another one, so that tests can also see the return to the former panel. The
 * handler collects its results in a vector: 1 after a release was applied, 0 after cancelling or
 * closing. Replies are set before search sends its requests, and two tests hold a reply back with
 * a semaphore in order to act while it is awaited.
 */
#include "apps/ripper/windows/metadata/manual_search.h"
#include "metadata/disc_ids.h"
#include "support/lookup_server.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "ui/toolkit/panel_host.h"

#include <QLineEdit>
#include <QTableView>

#include <semaphore>

class ManualSearch : public testing::Test
{
protected:
    ManualSearch()
    {
        DiscMetadata typed;
        typed.Tracks.resize(disc.Tracks.size());
        // The releases of the server have no such comment, so a test can check that applying one
        // keeps what was typed before.
        typed.Tracks[0].Add(L"Comment", L"Gift");
        panel = std::make_shared<CDRipperMetaManualSearch>(disc, typed, BuildSettingsKeyPath(L"\\Profile"));
        // The former panel has to be current before the search begins, because the tests expect
        // the window to return to it.
        host->setCurrentPanel(before);
        panel->beginIn(host, [this](int result) { results.push_back(result); });
    }
    // Closing the window can still call the handler, which writes to results, so it has to happen
    // while the members exist.
    ~ManualSearch() override { closeAllWindows(); }

    void search()
    {
        auto *album = find<QLineEdit>(panel.get(), "album");
        // Unlike key clicks, setText doesn't count as an edit by the user in Qt. The test about
        // other editions relies on this difference.
        album->setText("Salt");
        QTest::keyClick(album, Qt::Key_Return);
    }
    int rowsOf(const char *list) const { return find<QTableView>(panel.get(), list)->model()->rowCount(); }

    // What the preview says about the length of the first track.
    QString lengthNote() const
    {
        // The tooltip in the length column is empty as long as the release and the disc agree.
        return find<QTableView>(panel.get(), "tracks")->model()->index(0, 2).data(Qt::ToolTipRole).toString();
    }
    // Adds a set of three discs, of which the second is another pressing of the inserted one.
    std::string addSet()
    {
        // The first track lasts 30000 / 75 = 400 seconds here, but 15000 / 75 = 200 on the
        // inserted disc, so this medium can't be the right one.
        const std::string other = LookupServer::ReleaseJSON(MakeDisc({0, 30000, 32000, 48000}), {});
        // Only the last track differs from the inserted disc, by 600 sectors or 8 seconds.
        std::string fitting = LookupServer::ReleaseJSON(MakeDisc({0, 15000, 30000, 48600}), {});
        const std::string length = std::to_string(disc.MillisecondsOf(1));
        // Tracks 1 and 2 both last 200 seconds, so the text 200000 stands for either of them.
        // Searching from the end leaves the first one, which lengthNote needs.
        fitting.replace(fitting.rfind(length), length.size(), "null");   // it is unknown
        const auto mediumOf = [](const std::string &release) {
            const size_t start = release.find(R"({"position")");
            // Cuts out the medium without the last two characters of the release, which close its
            // list of media and the release itself.
            return release.substr(start, release.size() - 2 - start);
        };
        std::string set = other;
        // Inserting before the same two closing characters extends the list of media. The order
        // becomes other, fitting, other, so the fitting disc is in row 1.
        set.insert(set.size() - 2, "," + mediumOf(fitting) + "," + mediumOf(other));
        server.SetReply("/ws/2/release?", R"({"releases":[)" + set + "]}");
        server.SetReply("/ws/2/release/", set);
        return set;
    }

    SettingsFolder folder;
    LookupServer server;
    // Three tracks of 200, 200 and 240 seconds, at 75 sectors per second.
    const DiscRecord disc = MakeDisc({0, 15000, 30000, 48000});
    std::vector<int> results;
    ZKTPanelHostBase *host = ZKTPanelHostBase::newWindow();
    PanelPtr before = std::make_shared<ZKTPanel>();
    std::shared_ptr<CDRipperMetaManualSearch> panel;
};

TEST_F(ManualSearch, OffersTheTitlesOnTheDiscOnlyIfItHasSome)
{
    // This asks for the state of the widget itself, whereas isVisible would also be false while
    // the window isn't shown.
    EXPECT_TRUE(find(panel.get(), "useDiscTitles")->isHidden());
}

TEST_F(ManualSearch, ListsReleasesWithTheSameTrackCountAndAppliesOne)
{
    // The second track has 17000 sectors instead of 15000, about 227 seconds instead of 200, so
    // only its row gets a note.
    const DiscRecord otherPressing = MakeDisc({0, 15000, 32000, 50000});
    server.AddAlbum(otherPressing, {.Cover = MakePicture(300, 300)});
    // The search offers a release with one track, which must be left out, and one with the lengths
    // of the inserted disc. The note on the second track shows that the lengths come from the
    // album loaded afterwards, not from this reply.
    server.SetReply("/ws/2/release?", R"({"releases":[)" +
                                          LookupServer::ReleaseJSON(MakeDisc({0, 900}), {.Id = "single"}) +
                                          "," + LookupServer::ReleaseJSON(disc, {}) + "]}");
    checkLooks(host, "manual-search-empty");
    search();
    ASSERT_TRUE(waitUntil([&] { return rowsOf("tracks") == 3; }));
    EXPECT_EQ(rowsOf("releases"), 1);
    const QAbstractItemModel *tracks = find<QTableView>(panel.get(), "tracks")->model();
    EXPECT_EQ(tracks->index(0, 2).data(Qt::ToolTipRole).toString(), "");
    EXPECT_EQ(tracks->index(1, 2).data(Qt::ToolTipRole).toString(), "On the disc this track lasts 3:20");
    checkLooks(host, "manual-search");

    click(panel.get(), "apply");   // the cover may still be loading
    ASSERT_TRUE(waitUntil([&] { return !results.empty(); }));
    EXPECT_EQ(results, std::vector{1});
    EXPECT_EQ(host->currentPanel(), before);
    const NTag &first = panel->metadata().Tracks[0];
    // The title comes from the release, while the comment was typed before the search and has to
    // survive.
    EXPECT_EQ(first.GetValue(L"Title"), L"Song 1");
    EXPECT_EQ(first.GetValue(L"Comment"), L"Gift");
    EXPECT_TRUE(first.FindAlbumArt(1));
}

TEST_F(ManualSearch, ListsOtherEditionsOfTheDiscUntilTheUserTypesASearch)
{
    const auto release = [this](const std::string &title, const std::string &id) {
        return LookupServer::ReleaseJSON(disc, {.Title = title, .Id = id});
    };
    const std::string discs =
        R"("discs":[{"id":")" + ComputeMusicBrainzDiscId(disc.TOCs).ToUTF8() + R"("}],)";
    // Puts the disc ID into the first medium, just before its position. Of the three releases
    // below only "Salz" and "Salt" get it, so "Similar" must not be listed.
    const auto known = [&](std::string text) { return text.insert(text.find(R"("position")"), discs); };
    server.SetReply("/ws/2/discid/", R"({"releases":[)" + known(release("Salz", "2")) + "," +
                                         known(release("Salt", "1")) + "," + release("Similar", "3") + "]}");
    server.SetReply("/ws/2/release?",
                    R"({"releases":[)" + release("Salt Live", "4") + "," + release("Salt", "1") + "]}");
    const auto titles = [this] {
        const QAbstractItemModel *const releases = find<QTableView>(panel.get(), "releases")->model();
        QStringList texts;
        for (int row = 0; row < releases->rowCount(); ++row)
            texts << releases->index(row, 0).data().toString();
        return texts.join(", ");
    };
    search();
    // The editions with the disc ID come first, then the remaining search results. "Salt" is in
    // both replies but is listed once.
    EXPECT_TRUE(waitUntil([&] { return titles() == "Salt, Salz, Salt Live"; })) << titles().toStdString();
    auto *const album = find<QLineEdit>(panel.get(), "album");
    QTest::keyClicks(album, " Live");
    QTest::keyClick(album, Qt::Key_Return);
    // After real typing only the search counts: its own order is kept and "Salz" is gone.
    EXPECT_TRUE(waitUntil([&] { return titles() == "Salt Live, Salt"; })) << titles().toStdString();
}

TEST_F(ManualSearch, PreselectsTheDiscOfASetWhoseLengthsFit)
{
    addSet();
    search();
    ASSERT_TRUE(waitUntil([&] { return rowsOf("tracks") == 3; }));
    auto *const releases = find<QTableView>(panel.get(), "releases");
    EXPECT_TRUE(releases->selectionModel()->isRowSelected(1));
    EXPECT_EQ(lengthNote(), "");
    checkLooks(host, "manual-search-set");
    releases->selectRow(0);
    // The first medium claims 400 seconds for this track, so the note appears as soon as it is
    // selected.
    EXPECT_EQ(lengthNote(), "On the disc this track lasts 3:20");
    // All media of the set came with one reply, so changing the selection must not load the
    // release again.
    EXPECT_EQ(server.Requests("/ws/2/release/").size(), 1);
}

TEST_F(ManualSearch, KeepsTheDiscOfASetThatIsClickedWhileTheTracksAreLoaded)
{
    const std::string set = addSet();
    std::counting_semaphore<> clicked(0);
    // Holds the tracks back until the click has happened. The time limit keeps a failed test from
    // hanging, as the server is destroyed before the semaphore.
    const HttpServer slow([&](const HttpServerRequest &) {
        (void)clicked.try_acquire_for(std::chrono::minutes(1));
        return HttpReply(200, set);
    });
    // The redirection delays only the request for the tracks; the list of releases still arrives
    // at once.
    server.SetReply("/ws/2/release/", HttpReply(307, {}, "Location: " + slow.URL("/") + "\r\n"));
    search();
    ASSERT_TRUE(waitUntil([&] { return !slow.Requests().empty(); }));
    auto *const releases = find<QTableView>(panel.get(), "releases");
    const QPoint first = releases->visualRect(releases->model()->index(0, 0)).center();
    QTest::mouseClick(releases->viewport(), Qt::LeftButton, {}, first);
    // Ten permits cover repeated requests as well.
    clicked.release(10);
    ASSERT_TRUE(waitUntil([&] { return rowsOf("tracks") == 3; }));
    // Row 1 would fit better, but the user's choice must win over the preselection.
    EXPECT_TRUE(releases->selectionModel()->isRowSelected(0));
    EXPECT_EQ(lengthNote(), "On the disc this track lasts 3:20");
}

TEST_F(ManualSearch, LeavesTheFocusWhereTheUserIsTyping)
{
    server.AddAlbum(disc, {});
    const auto focusAfterTyping = [this](const QString &text) {
        auto *const album = find<QLineEdit>(panel.get(), "album");
        album->setFocus();
        search();
        QTest::keyClicks(album, text);
        EXPECT_TRUE(waitUntil([&] { return rowsOf("releases") == 1; }));
        return host->focusWidget()->objectName();
    };
    // The letter is typed after Return, while the search is under way, so the arriving list must
    // not take the focus. Without further typing the focus moves to the list.
    EXPECT_EQ(focusAfterTyping("y"), "album");
    EXPECT_EQ(focusAfterTyping(""), "releases");
}

TEST_F(ManualSearch, AppliesAReleaseThatIsDoubleClickedBeforeItsTracksAreLoaded)
{
    const LookupServer::Album album{.Cover = MakePicture(300, 300), .Id = "release-2"};
    server.AddAlbum(disc, {});
    server.AddAlbum(disc, album);
    server.SetReply("/ws/2/release?", R"({"releases":[)" + LookupServer::ReleaseJSON(disc, {}) + "," +
                                          LookupServer::ReleaseJSON(disc, album) + "]}");
    search();
    // Waits for the tracks of the first release, so that only those of the second are still to be
    // loaded when it is clicked.
    ASSERT_TRUE(waitUntil([&] { return rowsOf("tracks") == 3; }));
    auto *const releases = find<QTableView>(panel.get(), "releases");
    const QPoint second = releases->visualRect(releases->model()->index(1, 0)).center();
    QTest::mouseClick(releases->viewport(), Qt::LeftButton, {}, second);
    QTest::mouseDClick(releases->viewport(), Qt::LeftButton, {}, second);
    ASSERT_TRUE(waitUntil([&] { return !results.empty(); }));
    EXPECT_EQ(results, std::vector{1});
    // The cover was given only to the second release, so it proves which one was applied.
    EXPECT_TRUE(panel->metadata().Tracks[0].FindAlbumArt(1));
}

TEST_F(ManualSearch, ReportsFailuresAndCanBeCancelledDuringARequest)
{
    server.SetReply("/ws/2/", HttpReply(503));
    search();
    ASSERT_TRUE(waitUntil([&] { return textsOf(panel.get()).contains("the server is busy"); }));
    server.SetReply("/ws/2/", HttpNoReply());
    search();
    click(panel.get(), "cancel");
    // There is no wait here: cancelling has to call the handler at once, although the server never
    // answers.
    EXPECT_EQ(results, std::vector{0});
    EXPECT_EQ(host->currentPanel(), before);
}

TEST_F(ManualSearch, SaysThatTheCoverFailedBeforeItUsesTheReleaseWithoutOne)
{
    std::counting_semaphore<> sent(0);
    // The cover fails only after Apply was clicked, so the click has to wait for the outcome of
    // the download.
    const HttpServer covers([&](const HttpServerRequest &) {
        (void)sent.try_acquire_for(std::chrono::minutes(1));
        return HttpReply(500);
    });
    server.AddAlbum(disc, {.Cover = MakePicture(300, 300)});
    server.SetReply("/release/release-1/front", HttpReply(307, {}, "Location: " + covers.URL("/") + "\r\n"));
    search();
    ASSERT_TRUE(waitUntil([&] { return !covers.Requests().empty(); }));
    click(panel.get(), "apply");
    sent.release(10);
    ASSERT_TRUE(waitUntil([&] { return textsOf(panel.get()).contains("The cover could not be loaded."); }));
    EXPECT_TRUE(results.empty());
    checkLooks(host, "manual-search-no-cover");
    // The user has now seen the message, so the second click accepts the release without its
    // cover.
    click(panel.get(), "apply");
    EXPECT_EQ(results, std::vector{1});
}

TEST_F(ManualSearch, CallsTheHandlerWhenTheWindowCloses)
{
    host->close();
    ASSERT_TRUE(waitUntil([&] { return !results.empty(); }));
    EXPECT_EQ(results, std::vector{0});
}
