/*
 * Runs metadata lookups against a local server and checks which tags of the shown disc they may
 * fill, which edits they must keep and what the user is told. A lookup goes on in the background
 * after it is started, so a test can edit, replace or remove the disc before it waits for the end.
 * What was found or typed is stored per disc, and inserting a blank copy of the same disc brings
 * it back. The number of requests that reached the server shows whether a result came from storage
 * or from a service.
 */
#include "apps/ripper/state/metadata/lookup.h"

#include "apps/ripper/state/metadata/fields.h"
#include "apps/ripper/state/options/tables.h"
#include "artwork/tag_artwork.h"
#include "core/process/process_mutex.h"
#include "fixture.h"
#include "metadata/disc_ids.h"
#include "tags/artwork.h"

#include <chrono>
#include <semaphore>
#include <thread>

// The fixture is itself the prompts object that the lookup reports to. The three show functions
// append to one list, so tests can check the wording as well as that nothing was said.
class Lookups : public ShownDiscTest, public RipperPrompts
{
protected:
    void showMessage(const QString &message, int) override { messages << message; }
    void showDiscMessage(const QString &message) override { messages << message; }
    void showDiscNote(const QString &message) override { messages << message; }
    void notifyIfAway(const QString &) override {}
    void recoverInterruptedRips(std::function<void()>) override {}
    void askAboutExistingFiles(const std::shared_ptr<ZKTCheckFilenamesState> &,
                               std::function<void(bool)>) override
    {
    }
    void showStatusLog(const CDDATrackList &, bool) override {}
    bool isEditing() const override { return false; }
    bool finish()
    {
        return waitUntil([this] { return !lookup.isRunning(); });
    }
    void insertAndLookUp(const CDDATrackList &newDisc)
    {
        // Inserting a copy keeps newDisc blank, so a test can insert it repeatedly, and whatever
        // shows up afterwards comes from storage or the server.
        disc.setTrackList(newDisc.copyForMetaOps());
        closeAllWindows();
        lookup.getMeta();
        EXPECT_TRUE(finish());
    }

    LookupServer server;
    MetadataLookup lookup{disc, settings, *this};
    QStringList messages;
};

TEST_F(Lookups, KeepEditsMadeMeanwhileAndCacheTheResult)
{
    server.AddAlbum(disc.trackList()->discRecord(), {});
    // Copied before the lookup starts, so titles that this copy shows later cannot have been in it
    // already.
    const CDDATrackList::Pointer blank = disc.trackList()->copyForMetaOps();
    lookup.getMeta();
    // Both edits fall between the start of the lookup and its end. Only the first title was typed,
    // so the other five are still filled from the server.
    setValues(L"Title", L"Mine");
    disc.setTrackNumberOffset(10);
    ASSERT_TRUE(finish());
    EXPECT_EQ(values(L"Title"), L"Mine|Song 2|Song 3|Song 4|Song 5|Song 6");

    disc.setTrackList(blank);
    closeAllWindows();
    // Counted after the first lookup. If the number is the same after the second, the titles and
    // the offset of 10 came from storage.
    const size_t requests = server.Requests().size();
    lookup.getMeta();
    ASSERT_TRUE(finish());
    EXPECT_EQ(server.Requests().size(), requests);
    EXPECT_EQ(disc.trackNumberOffset(), 10);
    EXPECT_EQ(values(L"Title"), L"Mine|Song 2|Song 3|Song 4|Song 5|Song 6");
}

TEST_F(Lookups, ReplaceTheNamesOfASearchThatEndedMeanwhile)
{
    server.AddAlbum(disc.trackList()->discRecord(), {});
    lookup.getBetterTitles();
    MetadataFields fields(disc, settings);
    // A name filled in from a search does not count as typed, so the lookup may replace "Slat".
    // The artist goes through metaEdit and has to stay.
    fields.fillFromSearch(L"Album", L"Slat");
    fields.metaEdit(L"Artist", L"Mine");
    ASSERT_TRUE(finish());
    EXPECT_EQ(fields.shownValue(L"Album"), L"Salt Almanac");
    EXPECT_EQ(fields.shownValue(L"Artist"), L"Mine");
}

TEST_F(Lookups, KeepStoredTitlesIfTheDiscIsEditedBeforeTheyAreRead)
{
    const CDDATrackList::Pointer blank = disc.trackList()->copyForMetaOps();
    // While the test holds this mutex, the lookup cannot get at the stored tags. That stretches
    // the moment in which the disc is edited but its stored titles are still unread.
    XProcessMutex cacheMutex(L"CDRipperCache");
    // In the first pass the disc stays in place until the stored tags are read. In the second it
    // is removed while they are still locked, so the edit has to be merged without a shown disc.
    for (const bool leavesSoon : {false, true}) {
        setValues(L"Title", L"a|b|c|d|e|f");
        setValues(L"Comment", L"signed|||||");
        // Set on the third track only, hence "||1|||" below. It checks that merging an edited
        // title does not lose other stored fields.
        disc.trackList()->trackRecords()[2]->MetaData.SetValue(L"_RipError", L"1");
        disc.setTrackList(blank->copyForMetaOps());
        closeAllWindows();
        // The semaphores are declared before the thread because jthread joins in its destructor,
        // and they must outlive it. isEdited has to be released before any ASSERT that can return,
        // or that join would never end.
        std::binary_semaphore isLocked{0}, isEdited{0};
        std::jthread slowDisk([&] {
            const XProcessMutex::Guard guard(cacheMutex);
            isLocked.release();
            isEdited.acquire();
            std::this_thread::sleep_for(std::chrono::milliseconds(leavesSoon ? 700 : 0));
        });
        // Without this wait, the lookup could read the stored tags before the thread has the
        // mutex.
        isLocked.acquire();
        lookup.getMeta();
        // Only "Mine" differs from the default names. "Track 2" to "Track 6" therefore do not
        // count as edits, and the stored b to f win over them.
        setValues(L"Title", L"Mine|Track 2|Track 3|Track 4|Track 5|Track 6");
        lookup.cancel();
        // Cancelling must not end the lookup here, since the edit still has to be combined with
        // the stored tags.
        EXPECT_TRUE(lookup.isRunning()) << "A rip would replace what is stored.";
        if (leavesSoon)
            disc.setTrackList(nullptr);
        isEdited.release();
        if (leavesSoon)
            closeAllWindows();   // waits for less time than the disk needs
        ASSERT_TRUE(finish());
        insertAndLookUp(*blank);
        EXPECT_EQ(values(L"_RipError"), L"||1|||") << leavesSoon;
        EXPECT_EQ(values(L"Title"), L"Mine|b|c|d|e|f") << leavesSoon;
        EXPECT_EQ(values(L"Comment"), L"signed|||||") << leavesSoon;
    }
}

TEST_F(Lookups, KeepCustomFieldsThatWereEditedForTheDisc)
{
    // Writes the tags straight into the profile's key, so the reload is needed before the shown
    // disc gets them.
    const auto choose = [this](const TextPairs &tags) {
        XRegistry::SetString(joinCustomTags(tags), L"CustomTags", SettingsHive,
                             settings.profile().registryKey().c_str());
        settings.reload();
    };
    // The same addresses make it the same disc to the storage, while the new track list carries
    // none of the earlier values.
    const auto insertAgain = [this] {
        disc.setTrackList(makeDisc({0, 15000, 30000, 48000, 60000, 75000, 90000}));
        closeAllWindows();
        lookup.getMeta();
        EXPECT_TRUE(finish());
        return values(L"Condition") + L" " + values(L"Comment");
    };
    choose({{L"Condition", L"good"}, {L"Comment", L"mine"}});
    // Track 1 gets a value of its own and track 2 is emptied on purpose. The other four equal the
    // default and must not be taken for edits.
    setValues(L"Condition", L"scratched||good|good|good|good");
    setValues(L"Comment", L"signed");
    EXPECT_EQ(insertAgain(), L"scratched||good|good|good|good signed|mine|mine|mine|mine|mine");
    // The second round makes sure that storing the merged values has not turned the defaults into
    // edits.
    EXPECT_EQ(insertAgain(), L"scratched||good|good|good|good signed|mine|mine|mine|mine|mine");

    choose({{L"Condition", L"fair"}, {L"Comment", L"ours"}});
    // New defaults reach only tracks that still had the old ones: "good" becomes "fair", while
    // "scratched" and the emptied second track stay.
    EXPECT_EQ(insertAgain(), L"scratched||fair|fair|fair|fair signed|ours|ours|ours|ours|ours");
    choose({});
    // Without the custom tag its defaults disappear, but the edited value remains.
    EXPECT_EQ(values(L"Condition"), L"scratched|||||");
    choose({{L"Condition", L"good"}});
    // The emptied second track is remembered even while the tag was not chosen, so it does not
    // receive "good" when the tag returns.
    EXPECT_EQ(values(L"Condition"), L"scratched||good|good|good|good");
}

TEST_F(Lookups, AskAgainForACoverThatCouldNotBeFetched)
{
    const XMem picture = MakePicture(300, 300);
    server.AddAlbum(disc.trackList()->discRecord(), {.Cover = picture, .Id = "id"});
    // The album is found but its picture fails, so the disc gets titles and a remembered cover
    // failure.
    server.SetReply("/release/id/front-1200", HttpReply(500));
    const CDDATrackList::Pointer blank = disc.trackList()->copyForMetaOps();
    const auto insert = [&] { insertAndLookUp(*blank); };
    const auto hasCover = [this] { return FindCover(disc.firstTrackTags()) != nullptr; };
    insert();
    EXPECT_EQ(values(L"Title"), L"Song 1|Song 2|Song 3|Song 4|Song 5|Song 6");
    setValues(L"Title", L"Mine|Song 2|Song 3|Song 4|Song 5|Song 6");
    // Emptying a field is an edit too; the later lookups must not fill the genre again.
    setValues(L"Genre", L"|||||");
    const std::string discId = ComputeMusicBrainzDiscId(blank->metaCDTOCs()).ToUTF8();
    // The first pass fails at the picture, the second already at the disc ID. Either way the
    // failure must stay recorded, so that the next insertion asks again.
    for (const std::string &service : {std::string("/release/id/front-1200"), "/ws/2/discid/" + discId}) {
        server.SetReply(service, HttpReply(500));
        insert();
        EXPECT_FALSE(hasCover());
        EXPECT_EQ(disc.trackList()->coverFailure.Count(), 2u) << service;
    }
    // Needed again because the loop has replaced the answer for the disc ID by an error.
    server.AddAlbum(disc.trackList()->discRecord(), {.Cover = picture, .Id = "id"});
    server.SetReply("/release/id/front-1200", std::string(picture.begin(), picture.end()));
    insert();
    EXPECT_TRUE(hasCover());
    EXPECT_TRUE(disc.trackList()->coverFailure.IsEmpty());
    EXPECT_EQ(values(L"Title"), L"Mine|Song 2|Song 3|Song 4|Song 5|Song 6");
    EXPECT_EQ(values(L"Genre"), L"|||||");

    // Removing the picture by hand is an edit and not a failure: the next insertion asks nobody
    // and shows no cover.
    disc.setPictures({});
    const size_t requests = server.Requests().size();
    insert();
    EXPECT_FALSE(hasCover());
    EXPECT_EQ(server.Requests().size(), requests);
}

TEST_F(Lookups, AskAgainForTheTitlesOfAServiceThatDidNotAnswer)
{
    const CDDATrackList::Pointer blank = disc.trackList()->copyForMetaOps();
    const auto insert = [&] { insertAndLookUp(*blank); };
    // The lower-case titles mark the freedb answer, which is used while MusicBrainz fails.
    server.AddToFreedb(blank->discRecord());
    server.SetReply("/ws/2/", HttpReply(500));
    // Each insertion tries the failing service once more, so the count equals the number of the
    // pass.
    for (const size_t requests : {1, 2}) {
        insert();
        EXPECT_EQ(values(L"Title"), L"song 1|song 2|song 3|song 4|song 5|song 6");
        EXPECT_EQ(server.Requests("/ws/2/").size(), requests);
    }
    // An edited genre does not end the retries: the third insertion sends the third request.
    setValues(L"Genre", L"Mine|||||");
    insert();
    EXPECT_EQ(server.Requests("/ws/2/").size(), 3u);
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Genre"), L"Mine");

    // The other tracks belong into the folder of the ripped one.
    disc.trackList()->rippedFiles = {{1, L"/a/1.flac", 1, {}}};
    // After a rip the titles must no longer change, so the count stays at 3 although the better
    // titles are still marked as lacking.
    disc.onRipped({});
    insert();
    EXPECT_EQ(server.Requests("/ws/2/").size(), 3u);
    EXPECT_TRUE(disc.trackList()->lacksBestTitles);
}

TEST_F(Lookups, TellWhyAskingAgainHasFailed)
{
    const DiscRecord record = disc.trackList()->discRecord();
    server.SetReply("/ws/2/", HttpReply(500));
    // Clearing first makes the returned text hold only what this one call has reported.
    const auto askAgain = [this] {
        messages.clear();
        lookup.getBetterTitles();
        EXPECT_TRUE(finish());
        return messages.join('|').toStdString();
    };
    const auto isAboutFailure = testing::AllOf(
        testing::StartsWith("The titles of this disc could not be looked up. The disc keeps what it had."),
        testing::HasSubstr("MusicBrainz"));
    setValues(L"Title", L"Mine");
    lookup.getMeta();
    ASSERT_TRUE(finish());
    EXPECT_TRUE(messages.isEmpty()) << "the user has not asked";
    EXPECT_THAT(askAgain(), isAboutFailure);
    server.AddToFreedb(record);
    EXPECT_EQ(askAgain(), "") << "it has found titles";
    // The freedb titles are already there, so this time nothing new is found and the failure of
    // the other service is reported again.
    EXPECT_THAT(askAgain(), isAboutFailure);
    server.AddAlbum(record, {});
    EXPECT_EQ(askAgain(), "");
    EXPECT_EQ(values(L"Title"), L"Mine|Song 2|Song 3|Song 4|Song 5|Song 6");
}

TEST_F(Lookups, AreRepeatedForTypedTitlesUntilTheServicesAnswer)
{
    const CDDATrackList::Pointer blank = disc.trackList()->copyForMetaOps();
    // Not waited for: the title is typed while the lookup still runs, so no answer has been taken
    // in when the disc is inserted again.
    lookup.getMeta();
    setValues(L"Title", L"Mine");
    server.SetReply("/ws/2/", HttpReply(500));
    insertAndLookUp(*blank);
    EXPECT_EQ(values(L"Title"), L"Mine|Track 2|Track 3|Track 4|Track 5|Track 6");
    server.AddAlbum(blank->discRecord(), {});
    insertAndLookUp(*blank);
    EXPECT_EQ(values(L"Title"), L"Mine|Song 2|Song 3|Song 4|Song 5|Song 6");
}

TEST_F(Lookups, AreNotRepeatedForTypedTitlesOfAnUnknownDisc)
{
    const CDDATrackList::Pointer blank = disc.trackList()->copyForMetaOps();
    lookup.getMeta();
    setValues(L"Title", L"Mine");
    // Here the services do answer, and they do not know the disc. That settles the matter, so the
    // album added below is not asked for.
    insertAndLookUp(*blank);
    const size_t requests = server.Requests().size();
    EXPECT_GT(requests, 0u);
    server.AddAlbum(blank->discRecord(), {});
    insertAndLookUp(*blank);
    EXPECT_EQ(server.Requests().size(), requests);
    EXPECT_EQ(values(L"Title"), L"Mine|Track 2|Track 3|Track 4|Track 5|Track 6");
}

TEST_F(Lookups, ShowTheTitlesBeforeTheCoverArrives)
{
    const XMem found = MakePicture(300, 300), own = MakePicture(200, 200);
    // Holds back each cover until the test releases it. The limit of one minute keeps a failed
    // test from blocking the server thread for good.
    std::counting_semaphore<> sent(0);
    const HttpServer covers([&](const HttpServerRequest &) {
        (void)sent.try_acquire_for(std::chrono::minutes(1));
        return HttpReply(200, std::string(found.begin(), found.end()));
    });
    const XStr songs = L"Song 1|Song 2|Song 3|Song 4|Song 5|Song 6";
    // Each Change runs when the titles are shown and the cover is still on its way. Titles and
    // Cover are what the disc must have in the end; an empty Cover means none.
    const struct {
        std::function<void()> Change;
        XStr Titles;
        XMem Cover;
    } cases[] = {
        {[this] { setValues(L"Title", L"Track 1|b|c|d|e|f"); }, L"Track 1|b|c|d|e|f", found},
        {[&] {
             disc.setPictures({{FrontCoverType, {}, own}});
         },
         songs, own},
        {[this] { lookup.cancel(); }, songs, {}},
        {[this] {
             // The album is now offered without a cover, and the refresh must also drop the cover
             // still expected from the first lookup.
             server.AddAlbum(disc.trackList()->discRecord(), {});
             lookup.getMetaRefresh();
         },
         songs,
         {}},
        {[this] {
             lookup.discard();
             setValues(L"Title", L"a|b|c|d|e|f");   // as a search does
         },
         L"a|b|c|d|e|f",
         {}},
        {[&] {
             lookup.retrieveFrom(MetaProvider::CDText,
                                 true);   // finds nothing, and the cover is requested again
             // Two requests are held back in this case, the original and the repeated one. This
             // release and the one in the loop let both go.
             sent.release();
         },
         songs, found},
    };
    for (uint32_t number = 0; const auto &[change, titles, cover] : cases) {
        // A different end makes each case a new disc, 90001, 90002 and so on, so nothing stored by
        // an earlier case is used.
        disc.setTrackList(makeDisc({0, 15000, 30000, 48000, 60000, 75000, 90000 + ++number}));
        server.AddAlbum(disc.trackList()->discRecord(), {.Cover = found});
        // The redirect leads to the server that holds back its answer, so titles arrive at once
        // and only the cover waits.
        server.SetReply("/release/release-1/front",
                        HttpReply(307, {}, "Location: " + covers.URL("/") + "\r\n"));
        lookup.getMeta();
        ASSERT_TRUE(waitUntil([this] { return !lookup.isFindingTitles(); }));
        EXPECT_EQ(values(L"Title"), songs);
        // The cover server serves all cases and its requests add up: by the third case there must
        // have been three.
        EXPECT_TRUE(lookup.isRunning() && covers.WaitForRequests(number));
        change();
        sent.release();
        ASSERT_TRUE(finish());
        closeAllWindows();
        EXPECT_EQ(values(L"Title"), titles) << number;
        const NTag tags = disc.trackList()->metadata().Tracks[5];
        const STInternalTag *const shown = FindCover(tags);
        EXPECT_TRUE((shown ? shown->Data : XMem()) == cover) << number;
    }
}

TEST_F(Lookups, ChangeNothingIfNoMetadataIsFound)
{
    setValues(L"Title", L"a|b|c|d|e|f");
    lookup.getMetaRefresh();
    ASSERT_TRUE(finish());
    EXPECT_EQ(values(L"Title"), L"a|b|c|d|e|f");
    EXPECT_TRUE(messages.value(0).startsWith("No metadata was found."));

    // No server answers there, so the lookup fails instead of finding nothing, and the message has
    // to tell the two apart.
    XRegistry::SetString(L"http://127.0.0.1:1", L"MusicBrainzServer");
    lookup.getMetaRefresh();
    ASSERT_TRUE(finish());
    EXPECT_TRUE(messages.value(1).startsWith("The titles of this disc could not be looked up."));
}

TEST_F(Lookups, BringBackWhatWasClearedUntilTheDiscIsEdited)
{
    const CDDATrackList::Pointer blank = disc.trackList()->copyForMetaOps();
    const auto hasCover = [this] { return FindCover(disc.firstTrackTags()) != nullptr; };
    setValues(L"Title", L"a|b|c|d|e|f");
    disc.setPictures({{FrontCoverType, {}, MakePicture(200, 200)}});
    disc.clearMeta();
    EXPECT_EQ(values(L"Title"), L"Track 1|Track 2|Track 3|Track 4|Track 5|Track 6");
    EXPECT_FALSE(hasCover());
    closeAllWindows();
    lookup.retrieveFrom(MetaProvider::Cache, false);
    ASSERT_TRUE(finish());
    EXPECT_EQ(values(L"Title"), L"a|b|c|d|e|f");
    EXPECT_TRUE(hasCover());

    // Clearing alone keeps the stored tags, so with the empty name the cover returns. Typing "New"
    // stores the cleared state for good. That pass must be the last, as it leaves no cover to
    // bring back.
    for (const wchar_t *album : {L"", L"New"}) {
        disc.clearMeta();
        if (*album)
            setValues(L"Album", album);
        disc.setTrackList(blank->copyForMetaOps());
        closeAllWindows();
        lookup.getMeta();
        ASSERT_TRUE(finish());
        EXPECT_EQ(hasCover(), !*album);
    }
}

TEST_F(Lookups, DiscardTheirResultIfTheDiscHasChanged)
{
    server.AddAlbum(disc.trackList()->discRecord(), {});
    lookup.getMeta();
    ASSERT_TRUE(lookup.isRunning());
    disc.setTrackList(makeDisc({0, 1000, 2000, 3000, 4000, 5000, 6000}));
    closeAllWindows();
    // Gives a late result the chance to arrive, so the empty albums show that it was dropped.
    processEvents();
    EXPECT_EQ(values(L"Album"), L"|||||");
}

TEST_F(Lookups, SendNoRequestsIfInternetAccessIsDisabled)
{
    XRegistry::SetDWORD(1, L"NoInternetForDB");
    lookup.getMeta();
    ASSERT_TRUE(finish());
    EXPECT_TRUE(server.Requests().empty());
    lookup.retrieveFrom(MetaProvider::Discogs, false);
    EXPECT_FALSE(lookup.isRunning());
    // The automatic lookup stays silent; the single message comes from asking for one provider
    // explicitly.
    EXPECT_EQ(messages.size(), 1);
}
