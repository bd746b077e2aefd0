/*
 * Checks how edits, pasted text and reviewed suggestions change the tags of a disc. In the Editing
 * tests, text goes in through the fields, a cell of the list or pasteMetadata, the selection and
 * the checks decide which tracks get it, and values() reads one field back, joined with "|". The
 * fields and the list work on one shared disc, and setValues stands for values that nobody typed.
 * The ReviewModel tests need no window: they fill the candidates of several providers, adopt cells
 * or whole columns, and read finalMeta().
 */
#include "apps/ripper/state/metadata/artists.h"
#include "apps/ripper/state/metadata/clipboard_text.h"
#include "apps/ripper/state/metadata/fields.h"
#include "apps/ripper/state/metadata/review_model.h"
#include "apps/ripper/state/metadata/text_tools.h"
#include "apps/ripper/state/tracks/track_list_model.h"
#include "fixture.h"
#include "metadata/cache.h"
#include "metadata/rules.h"
#include "ui/models/item_roles.h"
#include "ui/models/text.h"

#include <QAbstractItemModelTester>

class Editing : public ShownDiscTest
{
protected:
    // Replaces the disc with three tracks of 3:20 each, as 15000 sectors at 75 a second are 200
    // seconds, and types the artist. No track is selected in its callers, so the artist reaches
    // all three.
    void showDiscBy(const wchar_t *artist)
    {
        disc.setTrackList(makeDisc({0, 15000, 30000, 45000}));
        fields.metaEdit(L"Artist", artist);
    }
    // Edits the cell as a view would. The row is the index of the track only while the list is
    // unsorted, which holds for the callers.
    void setArtist(int row, const char *artist)
    {
        list.setData(list.index(row, static_cast<int>(TrackColumn::Artist)), artist, Qt::EditRole);
    }
    std::optional<MetadataFields::PartialValue> findPartialValue() const
    {
        return fields.findPartialValue(disc.checkedTracks());
    }

    MetadataFields fields{disc, settings};
    TrackListModel list{disc};
    // The testers watch the signals and indexes of their model during the edits, and Fatal aborts
    // the program at the first inconsistency. They are declared after the models, whose addresses
    // they take.
    QAbstractItemModelTester fieldsTester{&fields, QAbstractItemModelTester::FailureReportingMode::Fatal};
    QAbstractItemModelTester listTester{&list, QAbstractItemModelTester::FailureReportingMode::Fatal};
};

// Views request this text when the user copies without a current row.
TEST_F(Editing, ReturnsNoTextWithoutARow)
{
    EXPECT_FALSE(fields.data({}, Qt::DisplayRole).isValid());
    EXPECT_FALSE(list.data({}, Qt::DisplayRole).isValid());
}

TEST_F(Editing, WritesAlbumFieldsToAllTracksAndOthersToTheSelectedOnes)
{
    // The indexes count from 0 and may come in any order, while the heading counts from 1 and
    // joins neighbours: {5, 1, 2, 3} becomes "2 to 4, 6".
    disc.setSelectedTracks({5, 1, 2, 3});
    EXPECT_EQ(fields.heading(), "Meta Data for Tracks 2 to 4, 6");
    // The artist is split at the semicolon into two values, which \r separates in the stored text,
    // and goes to the four selected tracks. The album is neither split nor limited to the
    // selection, so all six tracks get "X; Y".
    EXPECT_TRUE(fields.metaEdit(L"Artist", L"A; B"));
    fields.metaEdit(L"Album", L"X; Y");
    fields.metaEdit(L"Year", L"2001");
    EXPECT_EQ(values(L"Artist"), L"|A\rB|A\rB|A\rB||A\rB");
    EXPECT_EQ(values(L"Album"), L"X; Y|X; Y|X; Y|X; Y|X; Y|X; Y");
    // Until here the year counts as that of the album and reaches all tracks. On a compilation it
    // belongs to the single songs, so 1999 replaces 2001 only on tracks 2, 3, 4 and 6.
    fields.setCompilation(true);
    fields.metaEdit(L"Year", L"1999");
    EXPECT_EQ(values(L"Year"), L"2001|1999|1999|1999|2001|1999");

    // Without a selection the fields sum up all tracks, and differing values appear as a
    // placeholder. Entering that placeholder unchanged must write nothing, or it would replace the
    // artists; the result false tells so.
    disc.setSelectedTracks({});
    EXPECT_EQ(fields.shownValue(L"Artist"), L"<Various Artists>");
    EXPECT_EQ(fields.shownValue(L"Year"), L"<Various>");
    EXPECT_FALSE(fields.metaEdit(L"Artist", L"<Various Artists>"));
}

// The artist may be meant for the disc, since a track often stays selected after its title was edited. The
// next rip asks.
TEST_F(Editing, WritesTheFirstArtistOnlyToTheSelectedTrack)
{
    disc.setSelectedTracks({5});
    fields.metaEdit(L"Artist", L"Beatels");
    // The second edit has to replace the first on the same track without passing for a correction
    // of the whole disc. Five tracks without an artist next to one that has it do not make a
    // compilation.
    fields.metaEdit(L"Artist", L"Beatles");
    EXPECT_EQ(values(L"Artist"), L"|||||Beatles");
    EXPECT_FALSE(disc.isCompilation());
    const auto partial = findPartialValue();
    ASSERT_TRUE(partial);
    // The five remaining tracks share an empty artist, so others is empty and the joined text is
    // just the number "6".
    EXPECT_EQ(partial->tracks + toQ(partial->others), "6");
    fields.giveToAllTracks(*partial);
    EXPECT_EQ(values(L"Artist"), L"Beatles|Beatles|Beatles|Beatles|Beatles|Beatles");
    EXPECT_FALSE(disc.isCompilation());
}

TEST_F(Editing, RemovesTheSortNameOfAnEditedName)
{
    setValues(L"Artist", L"The Who|The Who");
    setValues(L"Artist Sort", L"Who, The|Who, The");
    // An edit of the album must not touch the sort names of artists. Only a new artist makes the
    // stored one wrong, and only on the edited track, so "Who, The" stays on the second.
    fields.metaEdit(L"Album", L"Tommy");
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Artist Sort"), L"Who, The");
    disc.setSelectedTracks({0});
    fields.metaEdit(L"Artist", L"Guest");
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Artist Sort"), L"");
    EXPECT_EQ(disc.tracks()[1].tags.GetValue(L"Artist Sort"), L"Who, The");
}

TEST_F(Editing, TellsThatFilesGetNoSortNamesByDefault)
{
    fields.metaEdit(L"Album Sort", L"Night 1");
    fields.metaEdit(L"Mood", L"Calm");
    // Finds the row by the name in its first column, so the test does not depend on the order of
    // the fields, and reads the note from the value column. at(0) needs a match, which is why both
    // fields are filled before.
    const auto note = [this](const char *field) {
        const QModelIndex name = fields.match(fields.index(0, 0), Qt::DisplayRole, field).at(0);
        return name.siblingAtColumn(MetadataFields::ValueColumn).data(DetailRole).toString();
    };
    EXPECT_EQ(note("Album Sort"), "not written, see ID Tags");
    EXPECT_EQ(note("Mood"), "");
    // The setting holds the names of fields, separated by \r. The note is gone right afterwards
    // without a call to the model, so it has to be worked out when it is asked for and not when
    // the field was typed.
    XRegistry::SetString(L"Genre\rAlbum Sort", L"WriteTagElements", SettingsHive,
                         settings.profile().registryKey().c_str());
    EXPECT_EQ(note("Album Sort"), "");
}

TEST_F(Editing, RemovesBlanksAndLineBreaksAroundPastedText)
{
    // Blanks at both ends are dropped, and a line break inside becomes one blank together with the
    // blank after it: " Great\n Album \r\n" gives "Great Album". A comment may have several lines
    // and keeps its inner break.
    fields.metaEdit(L"Album", L" Great\n Album \r\n");
    fields.metaEdit(L"Comment", L"one\ntwo");
    list.setData(list.index(0, static_cast<int>(TrackColumn::Title)), "Song\n", Qt::EditRole);
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Album"), L"Great Album");
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Comment"), L"one\ntwo");
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Title"), L"Song");
}

TEST_F(Editing, NamesTracksWithoutATitleByTheirNumber)
{
    setValues(L"Title", L"a|b|c|d|e|f");
    // An empty title falls back to the number of the track, whether it comes from a cell or, as
    // with index 4 below, from reviewed metadata.
    list.setData(list.index(3, static_cast<int>(TrackColumn::Title)), "", Qt::EditRole);
    EXPECT_EQ(values(L"Title"), L"a|b|c|Track 4|e|f");
    DiscMetadata reviewed = disc.trackList()->metadata();
    reviewed.Tracks[4].SetValue(L"Title", L"");
    disc.setEditedMetadata(std::move(reviewed));
    EXPECT_EQ(values(L"Title"), L"a|b|c|Track 4|Track 5|f");
    // The substitutes are not real titles, so the swap must not turn them into artists: tracks 4
    // and 5 get an empty one. Swapping back gives the same six titles, with the numbers filled in
    // again.
    swapArtistAndTitle(disc);
    EXPECT_EQ(values(L"Artist"), L"a|b|c|||f");
    swapArtistAndTitle(disc);
    EXPECT_EQ(values(L"Title"), L"a|b|c|Track 4|Track 5|f");
    EXPECT_EQ(values(L"Artist"), L"|||||");
}

TEST_F(Editing, MarksACompilationWhenTheArtistsDiffer)
{
    setArtist(0, "Alpha");
    // Case and a guest after "feat." are ignored, so this counts as the same artist as "Alpha".
    // "Gamma" on the third track does not, and taking it back also takes back the mark, as long as
    // the user has not set that.
    setArtist(1, "alpha feat. Beta");
    EXPECT_FALSE(disc.isCompilation());
    setArtist(2, "Gamma");
    EXPECT_TRUE(disc.isCompilation());
    setArtist(2, "Alpha");
    EXPECT_FALSE(disc.isCompilation());

    setArtist(2, "Gamma");
    fields.setCompilation(false);
    setArtist(3, "Delta");
    EXPECT_FALSE(disc.isCompilation()) << "the user has decided";
    // A typed album artist is kept as well: the new artist of track 4 changes neither it nor the
    // mark.
    fields.metaEdit(L"Album Artist", L"Alpha");
    setArtist(3, "Beta");
    EXPECT_FALSE(disc.isCompilation());
    EXPECT_EQ(disc.tracks()[3].tags.GetValue(L"Album Artist"), L"Alpha");
}

TEST_F(Editing, GivesSongsWithoutAnArtistThatOfTheirAlbum)
{
    // In the first case the tracks have no artist and get that of the album, split into two
    // values. In the second they have one and keep it. The third shows that "Various Artists"
    // names nobody and is not handed down to the songs.
    const struct {
        const wchar_t *albumArtist, *artist;
        XStr artists;
    } cases[] = {
        {L"Ann; Bob", L"", L"Ann\rBob|Ann\rBob|Ann\rBob"},
        {L"Ann", L"Choir", L"Choir|Choir|Choir"},
        {L"Various Artists", L"", L"||"},
    };
    for (const auto &[albumArtist, artist, artists] : cases) {
        showDiscBy(artist);
        fields.metaEdit(L"Album Artist", albumArtist);
        fields.completeArtists();
        EXPECT_EQ(values(L"Artist"), artists);
    }
    showDiscBy(L"");
    fields.metaEdit(L"Album Artist", L"Ann");
    // Gaps are filled track by track, so the guest stays between two tracks that get "Ann".
    setArtist(1, "Guest");
    fields.completeArtists();
    EXPECT_EQ(values(L"Artist"), L"Ann|Guest|Ann");
}

TEST_F(Editing, FindsValuesThatReachedOnlySomeTracks)
{
    disc.setTrackList(makeDisc({0, 15000, 30000, 48000, 60000}));
    disc.setSelectedTracks({1, 2});   // whose composer was typed
    // Two of four tracks get the artist while the others stay empty. The result counts tracks from
    // 1, so the indexes 1 and 2 become "2 to 3", and giveToAllTracks fills the rest.
    fields.metaEdit(L"Artist", L"Choir");
    ASSERT_TRUE(findPartialValue());
    EXPECT_EQ(findPartialValue()->tracks, "2 to 3");
    fields.giveToAllTracks(*findPartialValue());
    EXPECT_EQ(values(L"Artist"), L"Choir|Choir|Choir|Choir");
    disc.setSelectedTracks({3});
    // Now the other tracks do have an artist, and others holds it. After keepPartialValue the
    // difference counts as intended: "Choir" becomes the album artist of all four, the disc is no
    // longer a compilation, and the same question does not come up again.
    fields.metaEdit(L"Artist", L"Soloist");
    EXPECT_TRUE(disc.isCompilation());
    EXPECT_EQ(findPartialValue()->others, L"Choir");
    fields.keepPartialValue(*findPartialValue());
    fields.completeArtists();
    EXPECT_EQ(values(L"Album Artist"), L"Choir|Choir|Choir|Choir");
    EXPECT_FALSE(disc.isCompilation() || findPartialValue());

    // Track 4 is still selected, so only it gets the composers. giveToAllTracks has to store on
    // the other tracks just what the edit stored here, which the comparison of tracks 1 and 4
    // checks.
    fields.metaEdit(L"Composer", L"Bach; Busoni");
    ASSERT_TRUE(findPartialValue());
    EXPECT_EQ(findPartialValue()->value, L"Bach; Busoni");
    fields.giveToAllTracks(*findPartialValue());
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Composer"), disc.tracks()[3].tags.GetValue(L"Composer"));
    // Unlike the artist "Soloist" above, a composer that differs from that of the other tracks
    // raises no question once those have one.
    fields.metaEdit(L"Composer", L"Holst");
    EXPECT_FALSE(findPartialValue()) << "composers differ";

    disc.setTrackList(makeDisc({0, 15000, 30000, 48000, 60002}));
    disc.editTags([](TrackTags &tags) {   // as from a lookup
        // Both fields get the same text, so the album artist holds the unwanted name, too. Giving
        // the corrected artist to all tracks must therefore also replace the album artist.
        for (NTag &tag : tags)
            for (const wchar_t *field : {L"Artist", L"Album Artist"})
                tag.SetValue(field, L"Bach; Vauquelin");
    });
    disc.setSelectedTracks({1});
    fields.metaEdit(L"Artist", L"Vauquelin");
    fields.giveToAllTracks(findPartialValue().value());
    EXPECT_EQ(values(L"Album Artist"), L"Vauquelin|Vauquelin|Vauquelin|Vauquelin");

    // The two edits below cover the disc half and half, as "Ann|Ann|Bob|Bob". No track was left
    // out, so nothing is found.
    disc.setTrackList(makeDisc({0, 15000, 30000, 48000, 60001}));
    disc.setSelectedTracks({0, 1});
    fields.metaEdit(L"Artist", L"Ann");
    disc.setSelectedTracks({2, 3});
    fields.metaEdit(L"Artist", L"Bob");
    EXPECT_FALSE(findPartialValue());
}

TEST_F(Editing, FindsYearsAndCommentsThatReachedOnlySomeTracks)
{
    // An empty text stands for no finding, while a finding whose other tracks are empty still ends
    // in ", not ".
    const auto found = [this] {
        const auto partial = findPartialValue();
        return partial ? partial->tracks + ": " + toQ(partial->value) + ", not " + toQ(partial->others) : "";
    };
    // On a compilation a typed year goes only to the selected track, which the checks below need.
    setValues(L"Compilation", L"1|1|1|1|1|1");
    setValues(L"Year", L"2001-05-03|2001-05-03|2001-05-03|2001-05-03|2001-05-03|2001-05-03");
    setValues(L"Comment", L"Live||||Demo|");   // as from a lookup
    EXPECT_EQ(found(), "");
    disc.setSelectedTracks({5});
    fields.metaEdit(L"Comment", L"Last song");
    EXPECT_EQ(found(), "") << "comments differ";
    // The other five years agree, so a different one on track 6 may have been meant for the disc.
    // If the others differ among themselves, as 1965 and 1970 do further down, the typed one is
    // taken as it is.
    fields.metaEdit(L"Year", L"1999");
    EXPECT_EQ(found(), "6: 1999, not 2001-05-03");
    fields.giveToAllTracks(findPartialValue().value());
    EXPECT_EQ(values(L"Year"), L"1999|1999|1999|1999|1999|1999");

    setValues(L"Year", L"1965|1970|1970|1970|1970|1970");
    fields.metaEdit(L"Year", L"1971");
    EXPECT_EQ(found(), "") << "years differ";

    // Empty comments agree with each other as well, so a single comment on an otherwise bare disc
    // is reported, with nothing after "not".
    setValues(L"Comment", L"|||||");
    fields.metaEdit(L"Comment", L"For Ann");
    EXPECT_EQ(found(), "6: For Ann, not ");
    fields.giveToAllTracks(findPartialValue().value());
    EXPECT_EQ(values(L"Comment"), L"For Ann|For Ann|For Ann|For Ann|For Ann|For Ann");
    EXPECT_EQ(found(), "");
}

TEST_F(Editing, FindsTypedYearsThatMayBeMistyped)
{
    const auto found = [this] { return fields.mistypedYears(disc.checkedTracks()).Join(L"|"); };
    // These have five digits, too, but nobody typed them, so they are not questioned.
    setValues(L"Year", L"20199|20199|20199|20199|20199|20199");   // as from a lookup
    EXPECT_EQ(found(), L"");
    // A plain year, a full date in either order and an empty field pass.
    for (const wchar_t *year : {L"2003", L"2003-05-12", L"12.05.2003", L""}) {
        fields.metaEdit(L"Year", year);
        EXPECT_EQ(found(), L"");
    }
    fields.metaEdit(L"Year", L"20003");
    // Replaces the year of track 2 alone. Both values are then reported, and "20003" just once
    // although five tracks have it. Unchecking track 2 drops "203" from the result.
    list.setData(list.index(1, static_cast<int>(TrackColumn::Year)), "203", Qt::EditRole);
    EXPECT_EQ(found(), L"20003|203");
    disc.setChecks([](size_t index, const TrackInfo &) { return index != 1; });
    EXPECT_EQ(found(), L"20003");
    // Confirms just these values: the next typed year with five digits is reported again.
    fields.keepYears(fields.mistypedYears(disc.checkedTracks()));
    EXPECT_EQ(found(), L"");
    fields.metaEdit(L"Year", L"20004");
    EXPECT_EQ(found(), L"20004");
}

TEST_F(Editing, KeepsACompilationThatTheUserHasChosen)
{
    // The mark is set before anything else so that it counts as the user's choice. Neither an
    // artist for the last track nor a typed album artist, which could suggest an album by one
    // group, may clear it.
    fields.setCompilation(true);
    setValues(L"Artist", L"a|b|c|d|e|");
    disc.setSelectedTracks({5});
    fields.metaEdit(L"Artist", L"f");
    fields.metaEdit(L"Album Artist", L"Family");
    EXPECT_TRUE(disc.isCompilation());
}

TEST_F(Editing, KeepsTheArtistsOfASamplerIfVariousArtistsIsTyped)
{
    setValues(L"Artist", L"a|b|c|d|e|f");
    disc.setSelectedTracks({2});   // the one that was typed last
    // On a disc whose artists differ, this text describes the album. It is written to the album
    // artist, also on tracks outside the selection, and the six artists stay.
    EXPECT_TRUE(fields.metaEdit(L"Artist", L"Various Artists"));
    EXPECT_EQ(values(L"Artist"), L"a|b|c|d|e|f");
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Album Artist"), L"Various Artists");
}

TEST_F(Editing, KeepsVariousArtistsIfTheTracksGetTheirArtistsLater)
{
    showDiscBy(L"Various Artists");
    // Until here each track has "Various Artists" as its artist. When the pasted lines bring the
    // real ones, the old text moves to the album artist instead of getting lost.
    pasteMetadata(disc, L"A - x\nB - y\nC - z");
    EXPECT_EQ(values(L"Artist"), L"A|B|C");
    EXPECT_EQ(values(L"Album Artist"), L"Various Artists|Various Artists|Various Artists");
    EXPECT_TRUE(disc.isCompilation());
    EXPECT_EQ(fields.shownValue(L"Artist"), L"<Various Artists>");

    // The text must also move while the cells are being filled in: after two of three edits the
    // last track still has "VA", but the album artist is there already.
    showDiscBy(L"VA");
    fields.setCompilation(true);
    setArtist(0, "A");
    setArtist(1, "B");
    EXPECT_EQ(values(L"Artist"), L"A|B|VA");
    EXPECT_EQ(values(L"Album Artist"), L"VA|VA|VA");
    // The next edit replaces the last "VA", which could move the text to the album artist once
    // more. The cleared field has to win.
    fields.metaEdit(L"Album Artist", L"");
    setArtist(2, "C");
    EXPECT_EQ(values(L"Album Artist"), L"||") << "the user has removed it";

    showDiscBy(L"Various Artists");
    setValues(L"Title", L"A / x|???|C / z");
    EXPECT_FALSE(detectArtistsInTitles(disc)) << "so that the user is told";
    setValues(L"Title", L"A / x|B / y|C / z");
    EXPECT_TRUE(detectArtistsInTitles(disc));
    EXPECT_EQ(values(L"Album Artist"), L"Various Artists|Various Artists|Various Artists");

    disc.setTrackList(makeDisc({0, 15000, 30000, 45000, 60000}));
    setValues(L"Artist", L"A|A|VA|VA");
    disc.setSelectedTracks({1, 2});
    // The edit turns the artists into A|B|B|VA and fills the album artist as a side effect. Undo
    // has to take back both fields in one step.
    fields.metaEdit(L"Artist", L"B");
    EXPECT_EQ(values(L"Album Artist"), L"VA|VA|VA|VA");
    fields.undoLastEdit();
    EXPECT_EQ(values(L"Artist"), L"A|A|VA|VA");
    EXPECT_EQ(values(L"Album Artist"), L"|||");
}

TEST_F(Editing, GivesAnAlbumByASingleArtistNoVariousArtists)
{
    showDiscBy(L"Various Artists");
    // One artist for the whole disc replaces the text instead of moving it, so the guest that
    // follows must not bring it back as the album artist.
    fields.metaEdit(L"Artist", L"Abba");
    setArtist(2, "Guest");
    EXPECT_EQ(values(L"Album Artist"), L"||");

    showDiscBy(L"Various Artists");
    // After the first two rows the disc looks like a sampler that is being filled in. Only the
    // third shows that all tracks have the same artist, and then neither the album artist nor the
    // mark may be left over.
    for (const int row : {0, 1, 2})
        setArtist(row, "Abba");
    EXPECT_EQ(values(L"Album Artist"), L"||") << "corrected one by one";
    EXPECT_FALSE(disc.isCompilation());

    // Here just one of three cells holds the text, so it says nothing about the disc and is not
    // kept as its album artist.
    setArtist(2, "Various Artists");
    setArtist(2, "Guest");
    EXPECT_EQ(values(L"Album Artist"), L"||") << "a single track";
}

TEST_F(Editing, CorrectsTheAlbumArtistOfALookupWithTheArtist)
{
    const auto showFound = [this](const wchar_t *albumArtist) {
        // The list {3} makes the third track a data track, so the two values below cover the audio
        // tracks.
        disc.setTrackList(makeDisc({0, 15000, 50000, 60000}, {3}));
        setValues(L"Artist", (XStr(albumArtist) + L"|" + albumArtist).c_str());
        setValues(L"Album Artist", (XStr(albumArtist) + L"|" + albumArtist).c_str());
    };
    const auto afterEdit = [this](const wchar_t *artist) {
        fields.metaEdit(L"Artist", artist);
        return disc.tracks()[0].tags.GetValue(L"Album Artist");
    };
    showFound(L"Beatels");
    // The album artist follows a corrected spelling, even twice in a row: "Beatels" becomes
    // "Beatels, The" and then "Beatles, The". Emptying the artist is no correction, so the album
    // artist keeps the last name.
    EXPECT_EQ(afterEdit(L"Beatels, The"), L"Beatels, The");
    EXPECT_EQ(afterEdit(L"Beatles, The"), L"Beatles, The");
    EXPECT_EQ(afterEdit(L""), L"Beatles, The");

    showFound(L"Queen");
    // The old name is still part of the new text. A partner was added to the songs, and the album
    // stays one by "Queen".
    EXPECT_EQ(afterEdit(L"Queen; David Bowie"), L"Queen");
    showFound(L"Queen");
    disc.setSelectedTracks({0});
    EXPECT_EQ(afterEdit(L"David Bowie"), L"Queen") << "a single track";
    showFound(L"Queen");
    // The new list covers only a range of 15000 sectors, so an artist typed for it says nothing
    // about the rest of the disc.
    disc.setTrackList(disc.trackList()->initRipAsOne(0, 15000));
    EXPECT_EQ(afterEdit(L"David Bowie"), L"Queen") << "a range";
    showFound(L"Various Artists");
    EXPECT_EQ(afterEdit(L"David Bowie"), L"Various Artists");

    showFound(L"Quen");
    // From this edit on the album artist is the user's own. It no longer follows the artist, not
    // even when that starts out equal to it, as in the last check.
    fields.metaEdit(L"Album Artist", L"Queen");
    EXPECT_EQ(afterEdit(L"Queen"), L"Queen");
    EXPECT_EQ(afterEdit(L"Queen & David Bowie"), L"Queen") << "typed";
}

// A power cut must not destroy them.
TEST_F(Editing, StoresTypedTitlesWhileTheDiscIsShown)
{
    setValues(L"Title", L"a|b|c|d|e|f");
    // Nothing in the test saves the titles, so the disc has to do it by itself some time after the
    // edit, which is why the check polls. It compares the last of the six titles.
    EXPECT_TRUE(waitUntil([this] {
        const auto cached = LoadCachedMetadata(disc.trackList()->discRecord());
        return cached && cached->Tracks[5].GetValue(L"Title") == L"f";
    }));
}

TEST_F(Editing, IgnoresTheEmptyTagsOfDataTracks)
{
    disc.setTrackList(makeDisc({0, 15000, 50000, 60000}, {3}));
    // Only the two audio tracks get values. If the empty tags of the data track were counted, the
    // fields would show a placeholder for differing values instead of "X" and "A".
    setValues(L"Album", L"X|X");
    setValues(L"Artist", L"A|A");
    EXPECT_EQ(fields.shownValue(L"Album"), L"X");
    EXPECT_EQ(fields.shownValue(L"Artist"), L"A");
}

TEST_F(Editing, WritesANewFieldOnlyAfterItGetsAName)
{
    // A new row has no name, so there is no tag to write to, and the value is refused with false.
    // The same call works once the name is set.
    const int row = fields.addRow();
    EXPECT_FALSE(fields.setData(fields.index(row, 1), "lost", Qt::EditRole));
    fields.setData(fields.index(row, 0), "Mood", Qt::EditRole);
    fields.setData(fields.index(row, 1), "Calm", Qt::EditRole);
    disc.setSelectedTracks({0});
    // The row is looked up by its text, so the test does not rely on where a named row stands.
    // Deleting obeys the selection: only track 1 loses the field.
    fields.deleteRow(fields.match(fields.index(0, 0), Qt::DisplayRole, "Mood").at(0).row());
    EXPECT_EQ(values(L"Mood"), L"|Calm|Calm|Calm|Calm|Calm");
}

TEST_F(Editing, TakesTypedRatingsForStars)
{
    const int row = fields.addRow();
    fields.setData(fields.index(row, 0), "Rating", Qt::EditRole);
    // Ratings are stored in half stars, so 4 typed stars become 8, and the shown value is halved
    // again. By the same scale a stored 7 appears as 3.5 in copied text.
    fields.setData(fields.index(row, 1), "4", Qt::EditRole);
    EXPECT_EQ(values(L"Rating"), L"8|8|8|8|8|8");
    EXPECT_EQ(fields.shownValue(L"Rating"), L"4");
}

TEST_F(Editing, KeepsResultsThatARipHasWrittenMeanwhile)
{
    // Written straight into the record, past the disc. The edit that follows must add the genre to
    // the current tags of the record; writing back an older copy would lose this value.
    disc.trackList()->trackRecords()[0]->MetaData.SetValue(L"_CRC", L"1A2B");
    fields.metaEdit(L"Genre", L"Folk");
    EXPECT_EQ(values(L"_CRC"), L"1A2B|||||");
}

TEST_F(Editing, ChangesTheRightTracksOfASortedList)
{
    const int title = static_cast<int>(TrackColumn::Title), rating = static_cast<int>(TrackColumn::Rating);
    setValues(L"Title", L"b|f|a|10|9|c");
    // Descending order gives f, c, b, a, 10, 9, as numbers are compared by their value. Row 0 is
    // thus track 2 and row 5 is track 5, and the edits have to reach these, not tracks 1 and 6.
    list.sort(title, Qt::DescendingOrder);
    list.setData(list.index(0, title), "first", Qt::EditRole);
    list.setData(list.index(5, 0), Qt::Unchecked, Qt::CheckStateRole);
    EXPECT_EQ(list.index(list.summaryRow(), rating).data().toString(), "Rate All");
    // The summary row passes the rating on to the checked tracks, so track 5 stays without one.
    // The number is in half stars already and is stored as 7, whereas a number typed into the
    // fields is doubled.
    list.setData(list.index(list.summaryRow(), rating), 7.0, Qt::EditRole);
    // The cell shows stars instead of text.
    EXPECT_FALSE(list.index(list.summaryRow(), rating).data().isValid());
    EXPECT_EQ(values(L"Title"), L"b|first|a|10|9|c");
    EXPECT_EQ(values(L"Rating"), L"7|7|7|7||7");
    EXPECT_EQ(list.index(list.summaryRow(), static_cast<int>(TrackColumn::Length)).data().toString(),
              "16:40");
}

TEST_F(Editing, PastesCopiedMetadataOntoAnotherDisc)
{
    fields.metaEdit(L"Album", L"X");
    fields.metaEdit(L"Comment", L"one\n\ntwo");
    setValues(L"Title", L"a|b");
    setValues(L"Rating", L"7|");
    // Only two tracks are copied, and the offset of 10 turns their numbers into 11 and 12. The
    // second has no rating, so its entry ends with the length.
    disc.setChecks([](size_t index, const TrackInfo &) { return index < 2; });
    disc.setTrackNumberOffset(10);
    const XStr text = copyMetadata(disc, CDRipperColumns::defaultColumns());
    EXPECT_TRUE(text.EndsWith(L"\n\n\nTrack : 11\nTitle : a\nLength : 3:20\nRating : 3.5\n\n\nTrack : "
                              L"12\nTitle : b\nLength : 3:20"))
        << text.ToUTF8();

    disc.setTrackList(makeDisc({0, 15000, 50000, 60000}));
    setValues(L"Artist", L"A|A|A");
    // With this offset the tracks are numbered 10 to 12. The entries 11 and 12 therefore go to the
    // second and third track, and the first keeps its title. Fields of the album still reach it,
    // as its comment shows.
    disc.setTrackNumberOffset(9);
    pasteMetadata(disc, text + L"\n");   // as from another program, so that only its numbers count
    EXPECT_EQ(values(L"Title"), L"Track 1|a|b");
    EXPECT_EQ(values(L"Rating"), L"|7|");
    EXPECT_EQ(values(L"Artist"), L"A|A|A");
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Comment"), L"one\n\ntwo");

    // Now no track has an artist, so the one in the pasted entry is taken for all of them,
    // although the entry names only track 10.
    setValues(L"Artist", L"||");
    pasteMetadata(disc, L"Album : X\n\nTrack : 10\nTitle : a\nArtist : B");
    EXPECT_EQ(values(L"Artist"), L"B|B|B") << "the next disc of a set can have more tracks";
}

TEST_F(Editing, RestoresWhatWasCopied)
{
    for (const wchar_t *album : {L"", L"X"}) {   // without fields of the album, the text starts with a track
        setValues(
            L"Album",
            (XStr(album) + L"|" + album + L"|" + album + L"|" + album + L"|" + album + L"|" + album).c_str());
        // The titles contain what the text format uses itself, such as " : ", " - " and bare
        // numbers, and some fields have gaps beside filled tracks. A title mistaken for a label,
        // or a value spread into a gap, would thus show up.
        setValues(L"Title", L"a|b : c|d - e|4|5|6");
        setValues(L"Artist", L"A|B|A|A|A|A");
        setValues(L"Composer", L"Bach||Mozart|Bach|Bach|Bach");
        setValues(L"Genre", L"Rock|Pop|Rock|Rock|Rock|Rock");
        setValues(L"Rating", L"7||10|2|2|2");
        setValues(L"Work", L"Mass||Mass|Mass|Mass|Mass");
        setValues(L"Conductor", L"K|K|K|K|K|K");
        // The last track is left out of the copy, so the text has nothing with which to restore
        // it.
        disc.setChecks([](size_t index, const TrackInfo &) { return index != 5; });
        const XStr text = copyMetadata(disc, {TrackColumn::Check, TrackColumn::Title});
        const std::vector fields = {L"Album", L"Title",  L"Artist", L"Composer",
                                    L"Genre", L"Rating", L"Work",   L"Conductor"};
        std::vector<XStr> before, after;
        for (const wchar_t *field : fields)
            before.push_back(values(field));
        // Pasted over the very values it was copied from, the text must change nothing. The second
        // time it has to bring back fields that were overwritten; those get five values, which
        // leave the uncopied sixth track as it was.
        pasteMetadata(disc, text);
        for (const wchar_t *field : fields)
            after.push_back(values(field));
        EXPECT_EQ(after, before);
        for (const wchar_t *field : {L"Title", L"Composer", L"Work", L"Conductor"})
            setValues(field, L"x|x|x|x|x");
        pasteMetadata(disc, text);
        after.clear();
        for (const wchar_t *field : fields)
            after.push_back(values(field));
        EXPECT_EQ(after, before);
    }
}

TEST_F(Editing, PastesCopiedTracksInTheirOrderWhateverTheirNumbersAre)
{
    const struct {
        int copied, pasted;
    } offsets[] = {{10, 0}, {0, 10}, {1, 0}, {0, 1}, {3, 3}};
    // With {10, 0} the text numbers the tracks 12 to 14 while the other disc counts from 1, and
    // with {0, 10} it is the other way round. In each case the three titles have to land on tracks
    // 2 to 4, the places they were copied from.
    for (const auto &[copied, pasted] : offsets) {
        disc.setTrackList(makeDisc({0, 15000, 30000, 45000, 60000}));
        setValues(L"Title", L"a|b|c|d");
        setValues(L"Artist", L"A|B|C|D");
        disc.setTrackNumberOffset(copied);
        disc.setChecks([](size_t index, const TrackInfo &) { return index > 0; });
        const XStr text = copyMetadata(disc, CDRipperColumns::defaultColumns());
        disc.setTrackList(makeDisc({0, 16000, 31000, 46000, 61000, 75000}));
        disc.setTrackNumberOffset(pasted);
        pasteMetadata(disc, text);
        EXPECT_EQ(values(L"Title"), L"Track 1|b|c|d|Track 5") << copied << " " << pasted;
        EXPECT_EQ(values(L"Artist"), L"|B|C|D|") << copied << " " << pasted;
        // Without numbers the titles fill the disc from its first track on, and the tracks beyond
        // the end of the text keep theirs.
        pasteMetadata(disc, L"Album : X\n\nTitle : v\n\nTitle : w");
        EXPECT_EQ(values(L"Title"), L"v|w|c|d|Track 5") << "a text without numbers";
    }
}

TEST_F(Editing, RestoresFieldsThatOnlyAnUncheckedOrTheHiddenTrackHas)
{
    const STMetaCDTOCs tocs = MakeDisc({3000, 15000, 30000, 45000}).TOCs;
    // The list has to contain the audio before sector 3000 as a track of its own, which the next
    // check confirms by its number 0. The four values in the loop belong to tracks 0 to 3.
    disc.setTrackList(std::make_shared<CDDATrackList>(CDDADrive(L"sr0 [A - B]"), tocs, true));
    ASSERT_EQ(disc.tracks()[0].number, 0);
    disc.setChecks([](size_t index, const TrackInfo &) { return index != 2; });
    // In the first pair the hidden track has a composer of its own and only the unchecked track
    // has a comment. In the second the hidden track lacks the composer and alone has a comment. A
    // copy pasted onto the same disc must leave all this as it is.
    for (const auto &[composer, comment] : {std::pair(L"Own|A|A|A", L"||Live|"), {L"|A|A|A", L"Hidden|||"}}) {
        setValues(L"Composer", composer);
        setValues(L"Comment", comment);
        pasteMetadata(disc, copyMetadata(disc, {TrackColumn::Check, TrackColumn::Title}));
        EXPECT_EQ(values(L"Composer"), composer);
        EXPECT_EQ(values(L"Comment"), comment);
    }
}

// MusicBrainz joins some artists that way, and their album has one folder.
TEST_F(Editing, KeepsSemicolonsWithinAnArtist)
{
    // The semicolon is part of the first name here, and \r separates it from the second. The
    // copied text has to keep them apart, since a plain split at semicolons would make three
    // artists of two.
    const XStr artists = L"Orchestra; Soloist\rChoir|Choir|Choir|Choir|Choir|Choir";
    setValues(L"Artist", artists.c_str());
    setValues(L"Composer", L"Bach; Busoni|Bach; Busoni|Bach; Busoni|Bach; Busoni|Bach; Busoni|Bach; Busoni");
    const XStr text = copyMetadata(disc, {TrackColumn::Check, TrackColumn::Title, TrackColumn::Artist});
    disc.setTrackList(makeDisc({0, 15000, 30000, 48000, 60000, 75000, 90000}));
    pasteMetadata(disc, text);
    EXPECT_EQ(values(L"Artist"), artists);
    EXPECT_EQ(disc.tracks()[5].tags.GetValue(L"Composer"), L"Bach; Busoni");

    // The shown text holds a semicolon that belongs to a single value. Correcting a word must not
    // split it, unlike a new entry such as "A; B" for the artist in an earlier test.
    XStr corrected = fields.shownValue(L"Composer");
    corrected.Replace(L"Bach", L"Bach J. S.");
    fields.metaEdit(L"Composer", corrected);
    EXPECT_EQ(disc.tracks()[5].tags.GetValue(L"Composer"), L"Bach J. S.; Busoni");
    fields.metaEdit(L"Album", fields.shownValue(L"Composer"));   // copied from one box to another
    EXPECT_EQ(disc.tracks()[5].tags.GetValue(L"Album"), L"Bach J. S.; Busoni");
    const QModelIndex cell = list.index(0, static_cast<int>(TrackColumn::Artist));
    // The cell shows two values as one text. After the edit the border between them has to be
    // found again behind "Soloist", so that \r stays in its place.
    list.setData(cell, cell.data().toString().replace("Choir", "Quire"), Qt::EditRole);
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Artist"), L"Orchestra; Soloist\rQuire");
}

TEST_F(Editing, PastesLabelsThatWereTyped)
{
    const struct {
        const wchar_t *text, *title, *album, *genre;
    } cases[] = {
        {L"title : New", L"New", L"X", L"Rock"},
        {L"ALBUM : Y\nPrice : 9\ngenre :Pop", L"Track 1", L"Y", L"Pop"},
        {L"Album : Y\n\nTrack : 1\nTitle : New", L"New", L"Y", L""},
    };
    // Typed labels may differ in case and in the blanks around the colon, and an unknown one such
    // as "Price" is dropped. Fields that the text does not mention stay, except in the third case:
    // there "Track : 1" makes it look like a full copy, so the missing genre is cleared.
    for (const auto &[text, title, album, genre] : cases) {
        disc.setTrackList(makeDisc({0, 15000}));
        fields.metaEdit(L"Album", L"X");
        fields.metaEdit(L"Genre", L"Rock");
        pasteMetadata(disc, text);
        const NTag &tags = disc.tracks()[0].tags;
        EXPECT_EQ((std::vector{tags.GetValue(L"Title"), tags.GetValue(L"Album"), tags.GetValue(L"Genre")}),
                  (std::vector<XStr>{title, album, genre}));
        EXPECT_FALSE(tags.Contains(L"Price"));
    }
    fields.metaEdit(L"Genre", L"Rock");
    // A plain numbered line does not make the text a full copy, so the genre survives although it
    // is not mentioned.
    pasteMetadata(disc, L"Album : Y\n\n1. New");
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Genre"), L"Rock") << "French has a blank there, too";
}

// The disc has six tracks of 3:20, 3:20, 4:00, 2:40, 3:20 and 3:20, of which the second is
// unchecked. Up to five titles go to the checked tracks in turn unless their numbers say
// otherwise, so "a, b" gives "a|Track 2|b". Six titles match the whole disc: the second is skipped
// and the others go to their own tracks, as in "a|Track 2|c|d|e|f".
TEST_F(Editing, PastesOneLineForEachCheckedTrack)
{
    // In a list that begins with 1, the numbers are places among the checked tracks. For "1. a, 2.
    // b, 4. d, 5. e" the fourth place is track 5, which gets "d", and track 4 keeps its
    // substitute. A list that begins later, such as "5. x, 6. y", uses the numbers of the disc. In
    // "1 a, 2 b, 4 c, 7 d, e" they fit neither way and stay in the titles.
    const struct {
        // A time after a single blank may belong to the title, so it is compared with the disc. In
        // "a 3:18, b 4:03, c 2:41, At 5:15, e" the first three are within a few seconds of 3:20,
        // 4:00 and 2:40 and are removed, while 5:15 is far from the 3:20 of its track and stays.
        // "Dawn 5:15" and "Noon 12:00" stay for the same reason.
        const wchar_t *text, *titles, *artists;
        // Expected only where at least two different artists come out, so "A||A|||" leaves the
        // disc unmarked. "A - x - y" is cut at its first hyphen, but an ending such as " - Live"
        // on each line stays in the titles. In a table the heading decides: without one, the cells
        // "Ann" and "a" are joined to the title "Ann a".
        bool isCompilation = false;
    } cases[] = {
        {L"A - x - y\r\n\r\n B -  z \r\nC - ", L"x - y|Track 2|z|C|Track 5|Track 6", L"A||B|||", true},
        {L"x\ny - Live\n\n7 Seconds", L"x|Track 2|y - Live|7 Seconds|Track 5|Track 6", L"|||||"},
        {L"09. x\n10. 4 y\n11. z", L"x|Track 2|4 y|z|Track 5|Track 6", L"|||||"},
        {L"A \u2013 x\nB \u2013 y - Live", L"x|Track 2|y - Live|Track 4|Track 5|Track 6", L"A||B|||", true},
        {L"1 - A - x\n2 - A - y", L"x|Track 2|y|Track 4|Track 5|Track 6", L"A||A|||"},
        {L"1.\tx\t7:21\n2.\t3:16 \t 1:04:05\n3.\ty (Live)\t12:00", L"x|Track 2|3:16|y (Live)|Track 5|Track 6",
         L"|||||"},
        {L"x 7  7:21\ny (Live)   12:00", L"x 7|Track 2|y (Live)|Track 4|Track 5|Track 6", L"|||||"},
        {L"x\t7:21", L"x|Track 2|Track 3|Track 4|Track 5|Track 6", L"|||||"},
        {L"x (7:21)\nTrain at 5:15 [0:59]", L"x|Track 2|Train at 5:15|Track 4|Track 5|Track 6", L"|||||"},
        {L"x at 5:15\ny\t 3:16\nz (4:33)", L"x at 5:15|Track 2|y 3:16|z (4:33)|Track 5|Track 6", L"|||||"},
        {L"1.\t\"a\"\t0:18\n2.\t\"b\"\t0:12", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"1. \"a\" \u2013 3:01\n2. \"b\" \u2013 0:59", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"01. 0:00 a\n02. 0:59 b", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"1\na\n3:01\n2\nb\n0:59", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"1\n2\n3", L"1|Track 2|2|3|Track 5|Track 6", L"|||||"},
        {L"a\n3:01\nb\n0:59\nc", L"a|Track 2|b|c|Track 5|Track 6", L"|||||"},
        {L"0:00 a\n[3:01] - b - c", L"a|Track 2|b - c|Track 4|Track 5|Track 6", L"|||||"},
        {L"1. a\n2. b\nBonus", L"1. a|Track 2|2. b|Bonus|Track 5|Track 6", L"|||||"},
        // Tables with further columns. The first lists writers in lines of their own.
        {L"Side one\nNo.\tTitle\tWriter(s)\tLength\n1.\t\"a\"\t\nAnn\nBob\n\t3:20\n2.\t\"b\"\tAnn\t4:00\n"
         "Side two\nNo.\tTitle\tWriter(s)\tLength\n3.\t\"c\"\tBob\t2:40\n4.\t\"d\"\tBob\t\n5.\t\"7 "
         "e\"\tAnn\t3:20\n"
         "Total length:\t16:40",
         L"a|Track 2|b|c|d|7 e", L"|||||"},
        {L"\tArtist\tTitle\n1\tAnn\ta\n2\tBob\tb", L"a|Track 2|b|Track 4|Track 5|Track 6", L"Ann||Bob|||",
         true},
        {L"No.\tTitle\tWriter(s)\tArtist(s)\tLength\n1.\t\"a\" (live)\tEve\tAnn\t3:20\n"
         L"2.\t\"The \"In\" b\"\tEve\tBob\t4:00\n3.\t\"c\"\tEve\tCy\t4:00\nTotal length:\t11:20",
         L"a (live)|Track 2|The \"In\" b|c|Track 5|Track 6", L"Ann||Bob|Cy||", true},
        {L"A1\tAnn\tTitle\t3:20\tPop\nA2\tAnn\tb\t\tPop\nBonus", L"Title|Track 2|b|Bonus|Track 5|Track 6",
         L"|||||"},
        {L"Side one\nNo.\tTitle\tLength\n1.\ta\t3:20\n2.\tb\t4:00\n3.\tc\t2:40\nSide two\n"
         "No.\tTitle\tLength\n4.\td\t3:20\n5.\te\t3:20\nTotal length:\t6:40",
         L"a|Track 2|b|c|d|e", L"|||||"},
        // Several lines for each track
        {L"#\nTitle\n14\na\nAnn\n3:20\n15\n16\nAnn\n4:00\n16.\nc\n17\nd\nAnn\nBob\n18\ne\nAnn",
         L"a|Track 2|16|c|d|e", L"|||||"},
        {L"Title\n1\na\nAnn\n2\nb\nAnn\n3\nc\nAnn\n4\nd\nAnn\n5\ne\nAnn\n6\nBonus\nAnn",
         L"a|Track 2|c|d|e|Bonus", L"|||||"},
        // The headings of other tables
        {L"Title\tLength\n1\ta\t3:20\n2\tb\t4:00", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"Title\tArtist\n1\ta\tAnn\t3:20\n2\tb\tBob\t4:00", L"a|Track 2|b|Track 4|Track 5|Track 6",
         L"Ann||Bob|||", true},
        {L"Artist\tTitle\n1\tAnn\ta\n2\tBob\tb", L"a|Track 2|b|Track 4|Track 5|Track 6", L"Ann||Bob|||",
         true},
        {L"Disc\tTrack\tTitle\tArtist Name\n1\t1\ta\tAnn\n1\t2\tb\tBob",
         L"a|Track 2|b|Track 4|Track 5|Track 6", L"Ann||Bob|||", true},
        {L"Title\tInterpret(en)\na\tAnn\t3:21\nb\t3:21", L"a|Track 2|b|Track 4|Track 5|Track 6", L"Ann|||||"},
        {L"Title\tArtist\na\tLittle Mix\nb\tLittle Mix", L"a|Track 2|b|Track 4|Track 5|Track 6",
         L"Little Mix||Little Mix|||"},
        {L"Title\tArtist\tTime\na\tdeadmau5\t3:00\nb - x\t\t3:00\nb\t-\t3:00\n\"a\"\talt-J\t3:00",
         L"a|Track 2|b - x|b|\"a\"|Track 6", L"deadmau5||||alt-J|", true},
        {L"Nr.\tInterpret\tTitel\n1.\tAnn\ta\n2.\tBob\tb", L"a|Track 2|b|Track 4|Track 5|Track 6",
         L"Ann||Bob|||", true},
        {L"1.\tAnn\ta\n2.\tBob\tb", L"Ann a|Track 2|Bob b|Track 4|Track 5|Track 6", L"|||||"},
        {L"Side one\na\nb\nc\nSide two:\nd\ne", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Ann, 70\n \na\nb\nc\nd\ne\n\nBob", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Dear Ann, this is on it:\na\nb\nc\nd\ne", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"CD 1\n\na\nb\nc\nd\ne\n\n1999\nBob", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"a\n\nb\n\nc\n\nd\n\ne\n\nf", L"a|Track 2|c|d|e|f", L"|||||"},
        // Slips in the numbers
        {L"a\n2. b\n3. c\n4. d\n5. e", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"1. a\n2. b\n3. c\n3. d\n4. e", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"0. a\n1. b\n2. c\n3. d\n4. e", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Programme\n1. a\n2. b\n3. c\n4. d", L"a|Track 2|b|c|d|Track 6", L"|||||"},
        // Two discs, of which this is the first
        {L"CD 1\n1. a\n2. b\n3. c\nCD 2\n1. d\n2. e\n3. f", L"a|Track 2|c|d|e|f", L"|||||"},
        // An e-mail with wrapped lines
        {L"1. Sonata No. 14 in C sharp minor, Op. 27 No. 2: I. Adagio\nsostenuto\n"
         L"2. Sonata No. 14 in C sharp minor, Op. 27 No. 2: II.\nAllegretto",
         L"Sonata No. 14 in C sharp minor, Op. 27 No. 2: I. Adagio sostenuto|Track 2|"
         L"Sonata No. 14 in C sharp minor, Op. 27 No. 2: II. Allegretto|Track 4|Track 5|Track 6",
         L"|||||"},
        {L"Sonata No. 14 in C sharp minor, Op. 27 No. 2: I. Adagio\n"
         L"Sonata No. 14 in C sharp minor, Op. 27 No. 2: III. Presto",
         L"Sonata No. 14 in C sharp minor, Op. 27 No. 2: I. Adagio|Track 2|"
         L"Sonata No. 14 in C sharp minor, Op. 27 No. 2: III. Presto|Track 4|Track 5|Track 6",
         L"|||||"},
        // Long titles without numbers, of which one begins with such, and the performers of others
        {L"24 Preludes, Op. 28: No. 15 in D flat major \"Raindrop\"\nNocturne in E flat major\n"
         L"Waltz in D flat major, Op. 64 No. 1 \"Minute\"",
         L"24 Preludes, Op. 28: No. 15 in D flat major \"Raindrop\"|Track 2|Nocturne in E flat major|"
         L"Waltz in D flat major, Op. 64 No. 1 \"Minute\"|Track 5|Track 6",
         L"|||||"},
        {L"1. Symphony No. 5 in C minor, Op. 67: I. Allegro con brio\nThe Band\n"
         L"2. Symphony No. 5 in C minor, Op. 67: II. Andante con moto\nThe Band\n3. a\nThe Band\n4. b\nThe "
         L"Band",
         L"Symphony No. 5 in C minor, Op. 67: I. Allegro con brio|Track 2|"
         L"Symphony No. 5 in C minor, Op. 67: II. Andante con moto|a|b|Track 6",
         L"|||||"},
        // Lengths after a single blank, which nearly are those of the tracks
        {L"1. a 3:18\n2. At 5:15 4:03\n3. c 9:59", L"a|Track 2|At 5:15|c|Track 5|Track 6", L"|||||"},
        {L"a 3:18\nb 4:03\nc 2:41\nAt 5:15\ne", L"a|Track 2|b|c|At 5:15|e", L"|||||"},
        {L"Dawn 5:15\nNoon 12:00", L"Dawn 5:15|Track 2|Noon 12:00|Track 4|Track 5|Track 6", L"|||||"},
        {L"Minute 3:20", L"Minute 3:20|Track 2|Track 3|Track 4|Track 5|Track 6", L"|||||"},
        // Artists and counts of plays that start with a number
        {L"1\na\n3 Men\n3:20\n2\nb\n3 Men\n3:20\n3\nc\n3 Men\n3:20\n4\nd\n3 Men\n3:20",
         L"a|Track 2|b|c|d|Track 6", L"|||||"},
        {L"1\na\n1.234.567\n3:20\n2\nb\n3.456.789\n4:00", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        // The same ending of all titles
        {L"a - Live\nb - Live\nc - Live", L"a - Live|Track 2|b - Live|c - Live|Track 5|Track 6", L"|||||"},
        // Both sides of a record, and discs of a set
        {L"Side A\n1. a\n2. b\n3. c\n4. d\nSide B\n1. e", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"CD 1\n1. x\n2. y\n3. z\nCD 2\n1. a\n2. b\n3. c\n4. d\n5. e", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"1-01\tx\t3:20\n1-02\ty\t4:00\n2-01\ta\t3:20\n2-02\tb\t3:20\n2-03\tc\t3:20\n2-04\td\t3:20\n2-"
         L"05\te\t3:20",
         L"a|Track 2|b|c|d|e", L"|||||"},
        {L"a\nb\n4 c\n5 d\ne\nf", L"a|Track 2|4 c|5 d|e|f", L"|||||"},
        // Writers after the lengths
        {L"a \u2013 3:20 (Ann \u2013 Bob)\nb (Live) \u2013 4:00 (Ann)",
         L"a|Track 2|b (Live)|Track 4|Track 5|Track 6", L"|||||"},
        {L"a \u2013 3:20\nb \u2013 4:00 (Live)", L"a|Track 2|b (Live)|Track 4|Track 5|Track 6", L"|||||"},
        // A total on a disc with more tracks
        {L"\u2116\t\u041d\u0430\u0437\u0432\u0430\u043d\u0438\u0435\n1.\t\u00aba\u00bb\t3:20\n2."
         L"\t\u00abb\u00bb\t4:00\n"
         L"3.\t\u00abc\u00bb\t4:00\n\u0412\u0441\u0435\u0433\u043e:\t11:20",
         L"a|Track 2|b|c|Track 5|Track 6", L"|||||"},
        // A heading above starting times
        {L"Tracks:\n0:00 a\n3:20 b\n7:20 c\n9:59 d\n12:00 e", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"No.\tTitle\tLength\n1.\ta\t2:14\n2.\tb\t2:14\n3.\tc\t2:14\n4.\td\t2:14\n5.\te\t2:14\nTotal:\t11:"
         L"10",
         L"a|Track 2|b|c|d|e", L"|||||"},
        // A guest, a footnote, and tracks without a writer or a length
        {L"No.\tTitle\tWriter(s)\tLength\n1.\t\"Heroes\"\tAnn\t3:20\n2.\t\"b\" (featuring "
         L"Bob)[a]\tAnn\t4:00\n"
         "3.\t\"'39\"\t\t2:40\n4.\t\"1979\"[b]\tAnn\t3:20\n5.\t\"7 e\"\tAnn\t3:20",
         L"Heroes|Track 2|b (featuring Bob)|'39|1979|7 e", L"|||||"},
        {LR"--(Side one
1. "a (I)" – 3:20
2. "b" (Ann, Bob) – 4:00
3. "c" (live) (Ann) – 2:40
Side two
1. "d" (Radio Edit) (Cy) – 3:20
2. "e" (Bob (music), Ann) – 3:20*)--",
         L"a (I)|Track 2|b|c (live)|d (Radio Edit)|e", L"|||||"},
        {LR"(1. a – 3:20 (Ann)
2. b – 4:00
3. c – 2:40 (Bob)
4. d – 3:20 (Ann)
5. e – 3:20 (Ann))",
         L"a|Track 2|b|c|d|e", L"|||||"},
        {L"1. a (3:20)\n2. b (4:00)\n3. Live\n4. d (2:40)\n5. e (3:20)", L"a|Track 2|b|Live|d|e", L"|||||"},
        {LR"(1. "a" (Take 1) – 3:20
2. "b" (Early Take) – 4:00
3. "c" (Paris, 1980) – 2:40)",
         L"a (Take 1)|Track 2|b (Early Take)|c (Paris, 1980)|Track 5|Track 6", L"|||||"},
        {L"1. \"a\" (Ann) – 3:20\n2. \"b\" (Bob) – 4:00\n3. \"c\" (Ann) – 2:40\n4. \"d\" (Bob) – 3:20",
         L"a|Track 2|b|c|d|Track 6", L"|||||"},
        {L"1. Part 1 - a\n2. Part 2 - b", L"Part 1 - a|Track 2|Part 2 - b|Track 4|Track 5|Track 6", L"|||||"},
        // Quotation marks that belong to some titles, and what follows them
        {LR"(1. "a"
2. b "B"
3. "c" (Live)
4. d)",
         LR"("a"|Track 2|b "B"|"c" (Live)|d|Track 6)", L"|||||"},
        {LR"(1. "a" – Live
2. "b" / "B" – Live
3. "The "c" d" – Live
4. "d" – Live)",
         LR"(a – Live|Track 2|"b" / "B" – Live|The "c" d – Live|d – Live|Track 6)", L"|||||"},
        // Samplers
        {LR"(Tracks
"a" – Ann – 3:20
"b - B" – Bob feat. Ann – 4:00
"c" – 2:40
"1979" – Ann – 3:20
"e" – Cy – 3:20)",
         L"a|Track 2|b - B|c|1979|e", L"Ann||Bob feat. Ann||Ann|Cy", true},
        {L"1. Ann – „a“\n2. Bob – „b“ (live)", L"a|Track 2|b (live)|Track 4|Track 5|Track 6", L"Ann||Bob|||",
         true},
        {L"1\tAnn\u2013\ta\t3:20\n2\tBob\u2013\tb\t4:00", L"a|Track 2|b|Track 4|Track 5|Track 6",
         L"Ann||Bob|||", true},
        // Ratings between the rows of a table
        {L"#\tTitle\tRating\tLength\n1\ta\t\n4.5\n\t3:20\n2\tb\t\n1\n\t4:00\n3\tc\t\n4.35\n\t2:"
         L"40\n4\td\t\n5\n"
         "\t3:20\n5\te\t\t3:20",
         L"a|Track 2|b|c|d|e", L"|||||"},
        // Numbers of movements
        {L"Sonata\n1. Satz: a\n2. Satz: b\n3. Satz: c\n4. Satz: d\n5. Satz: e",
         L"1. Satz: a|Track 2|2. Satz: b|3. Satz: c|4. Satz: d|5. Satz: e", L"|||||"},
        {L"Kind of Red\na (3:20)\nb (4:00)\nc (2:40)\nd (3:20)\ne (3:20)", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Kind of Red\na 3:20\nb 4:00\nc 2:40\nd 3:20\ne 3:20\nTotal length: 16:40", L"a|Track 2|b|c|d|e",
         L"|||||"},
        {L"Kind of Red\na\n3:20\nb\n4:00\nc\n2:40\nd\n3:20\ne\n3:20", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Sonata\nI. Grave – Allegro (3:20)\nII. Adagio (4:00)\nIII. Rondo (2:40)\nSonatina\n"
         "I. Andante (3:20)\nII. Rondo (3:20)",
         L"I. Grave – Allegro|Track 2|II. Adagio|III. Rondo|I. Andante|II. Rondo", L"|||||"},
        // Lists that leave titles out
        {L"1. a\n2. b\n4. d\n5. e", L"a|Track 2|b|Track 4|d|e", L"|||||"},
        {L"1. a\n2. b\n3.\n4. d\n5. e", L"a|Track 2|b|Track 4|d|e", L"|||||"},
        {L"1.\n2. b\n3. c\n4. d", L"Track 1|Track 2|b|c|d|Track 6", L"|||||"},
        {L"Hallo, die Titel:\n1) a\n2) b\n3)\n4) Ü\n5) e\nLiebe Grüße", L"a|Track 2|b|Track 4|Ü|e", L"|||||"},
        {L"01 Ann - a 3:18\n03 Bob - c 2:42\n04 Ann - d 3:18\n05 Cy - e 3:22\nTotal: 12:40",
         L"a|Track 2|Track 3|c|d|e", L"Ann|||Bob|Ann|Cy", true},
        {L"No.\tTitle\tLength\n1.\ta\t3:20\n2.\tb\t4:00\n3.\tc\t2:40\n5.\te\t3:20\nTotal length:\t13:20",
         L"a|Track 2|b|c|Track 5|e", L"|||||"},
        {L"1 a\n2 b\n4 c\n7 d\ne", L"1 a|Track 2|2 b|4 c|7 d|e", L"|||||"},
        {L"1. Satz: a\n2. Satz: b\n4. Satz: d", L"1. Satz: a|Track 2|2. Satz: b|4. Satz: d|Track 5|Track 6",
         L"|||||"},
        // Parts of lists that begin with a later track
        {L"5. x\n6. y", L"Track 1|Track 2|Track 3|Track 4|x|y", L"|||||"},
        {L"03 x 4:03\n04 y 2:42", L"Track 1|Track 2|x|y|Track 5|Track 6", L"|||||"},
        {L"3\nx\nAnn\n4\ny\nAnn", L"Track 1|Track 2|x|y|Track 5|Track 6", L"|||||"},
        // Both sides of a record
        {L"Kind of Red\nA1. a\nA2. b\nSide B\nB1. c\nB2. d\nB3. e", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Kind of Red\nA1 a\nA2 b\nB1 c", L"a|Track 2|b|c|Track 5|Track 6", L"|||||"},
        {L"Kind of Red\nPos\tTitle\tArtist\nA1\ta\tAnn\nB1\tb\tBob", L"a|Track 2|b|Track 4|Track 5|Track 6",
         L"Ann||Bob|||", true},
        {L"Kind of Red\nA1\na\n3:20\nA2\nb\n4:00\nB1\nc\n2:40", L"a|Track 2|b|c|Track 5|Track 6", L"|||||"},
        {L"B1 Bomber\nA1", L"B1 Bomber|Track 2|A1|Track 4|Track 5|Track 6", L"|||||"},
        {L"A Long Night\nB1 b\nB2 c\nC1 d\nC2 e", L"A Long Night|Track 2|B1 b|B2 c|C1 d|C2 e", L"|||||"},
        {L"A1 a\nA2 b\nInterlude\nB1 d\nB2 e", L"A1 a|Track 2|A2 b|Interlude|B1 d|B2 e", L"|||||"},
        {L"A1\nA2\nB1\nB2\nB3", L"A1|Track 2|A2|B1|B2|B3", L"|||||"},
        // Headings of discs without numbers
        {L"CD 1\na\n3:20\nb\n4:00", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"CD 2\na\nb\nc\nd", L"a|Track 2|b|c|d|Track 6", L"|||||"},
        {L"Disc 1:\nx\ny\nDisc 2:\na\nb\nc\nd\n7 e", L"a|Track 2|b|c|d|7 e", L"|||||"},
        {L"Disco '79\na\nb\nc\nd", L"Disco '79|Track 2|a|b|c|d", L"|||||"},
        {L"Disco 2000\nCD 1", L"Disco 2000|Track 2|CD 1|Track 4|Track 5|Track 6", L"|||||"},
        // Lists of all tracks, also of the unchecked one
        {L"a\nb\nc\nd\ne\nf", L"a|Track 2|c|d|e|f", L"|||||"},
        {L"Side A\n1. a\n2. b\n3. c\nSide B\n1. d\n2. e\n3. f", L"a|Track 2|c|d|e|f", L"|||||"},
        {L"Tracklist:\n\"a\"\n\"b\"\n\"c\"\n\"d\"\n\"e\"\n\"f\"", L"a|Track 2|c|d|e|f", L"|||||"},
        {L"Hits:\n1. a\n2. b\n3. c\n4. d\n5. e\n6. f\n7. g", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Hits:\n1. Ann - a (3:20)\n2. Bob - b (3:20)\n3. Ann - c (4:00)\n4. Ann - d (2:40)\n"
         L"5. Ann - e (3:20)\n6. Ann - f (3:20)",
         L"a|Track 2|c|d|e|f", L"Ann||Ann|Ann|Ann|Ann"},
        // Other forms of numbers, lengths and writers
        {L"1、a .... 3:20\n2、b [4'00]", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"1.) a\n2.) b", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"1.- a: 3:20\n2.- b: 4:00", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"(1) a - 3:20 Min.\n(2) b - 4:00 Min.", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"Track 1: a \u2013 3 min 20 s\nTrack 2: b \u2013 4 min 5 s", L"a|Track 2|b|Track 4|Track 5|Track 6",
         L"|||||"},
        {L"\u2022 a (3'20'')\n\u2022 b (4'00'')", L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"1. a \u2013 3:20 (testo: Ann \u2013 musica: Bob)\n2. b \u2013 4:00 (testo: Ann \u2013 musica: Cy)",
         L"a|Track 2|b|Track 4|Track 5|Track 6", L"|||||"},
        {L"a (12.06.42)\nb (13.06.42)", L"a (12.06.42)|Track 2|b (13.06.42)|Track 4|Track 5|Track 6",
         L"|||||"},
        {L"1. Kapitel\n2. Kapitel", L"1. Kapitel|Track 2|2. Kapitel|Track 4|Track 5|Track 6", L"|||||"},
        // Other headings
        {L"Titel\na\nb\nc\nd\ne", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Album : x\nListe des titres :\na\nb\nc\nd\ne", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Cara A\na\nb\nc\nCara B\nd\ne", L"a|Track 2|b|c|d|e", L"|||||"},
        {L"Spring: a\nSpring: b\nc\nd\ne\nf\ng", L"Spring: a|Track 2|Spring: b|c|d|e", L"|||||"},
        {L"Track\tArtist\na\tAnn\nb\tBob", L"a|Track 2|b|Track 4|Track 5|Track 6", L"Ann||Bob|||", true},
        {L"Name\tAge\tPiece\nAnn\t9\ta\nBob\t10\tb\nCy\t9\tc", L"a|Track 2|b|c|Track 5|Track 6",
         L"Ann||Bob|Cy||", true},
        // Versions of a song, movements of a work, and samplers
        {L"a - Radio Edit\na - Instrumental\na - Remastered 2009",
         L"a - Radio Edit|Track 2|a - Instrumental|a - Remastered 2009|Track 5|Track 6", L"|||||"},
        {L"Suite No. 1 - a\nSuite No. 1 - b",
         L"Suite No. 1 - a|Track 2|Suite No. 1 - b|Track 4|Track 5|Track 6", L"|||||"},
        {L"Title song\nPart 1 - b\nPart 2 - c\nPart 3 - d\nPart 4 - e",
         L"Title song|Track 2|Part 1 - b|Part 2 - c|Part 3 - d|Part 4 - e", L"|||||"},
        {L"Ann - a Radio Edit\nBob - b Club Mix\nCy - c Live",
         L"a Radio Edit|Track 2|b Club Mix|c Live|Track 5|Track 6", L"Ann||Bob|Cy||", true},
        {L"Intro\nAnn - a\nBob - b\nCy - c\nDi - d", L"Intro|Track 2|a|b|c|d", L"||Ann|Bob|Cy|Di", true},
    };
    for (const auto &[text, titles, artists, isCompilation] : cases) {
        // A new track list for each case discards the tags and the mark of the one before. The
        // tracks start as "Track 1" to "Track 6" without artists, which is what the expected texts
        // show for tracks that get nothing.
        disc.setTrackList(makeDisc({0, 15000, 30000, 48000, 60000, 75000, 90000}));
        disc.setChecks([](size_t index, const TrackInfo &) { return index != 1; });
        pasteMetadata(disc, text);
        EXPECT_EQ(values(L"Title"), titles) << PathToOS(text);
        EXPECT_EQ(values(L"Artist"), artists);
        EXPECT_EQ(disc.isCompilation(), isCompilation);
    }
    disc.setTrackList(makeDisc({0, 15000, 30000}));
    // Headings are understood in other languages, too, and composers go to a field of their own
    // instead of the artist.
    pasteMetadata(disc, L"Nr.\tTitel\tKomponist\tDauer\n1\ta\tBach\t3:20\n2\tb\tHolst\t4:00");
    EXPECT_EQ(values(L"Title") + L"|" + values(L"Composer"), L"a|b|Bach|Holst");
    // A writer is not taken for a composer, so this column is ignored and the composers of the
    // text before remain.
    pasteMetadata(disc, L"Title\tWriter\na\tEve\nb\tEve");
    EXPECT_EQ(values(L"Composer"), L"Bach|Holst");
    // "Name" is taken for the artist, since another column holds the titles. The composer column
    // is present this time, so its empty cell clears "Bach" on the first track.
    pasteMetadata(disc, L"Name\tInstrument\tTitel\tKomponist\nAnn\tFlute\ta\t\nBob\tHorn\tb\tMozart");
    EXPECT_EQ(values(L"Title") + L"|" + values(L"Artist"), L"a|b|Ann|Bob");
    EXPECT_EQ(values(L"Composer"), L"|Mozart");
    // The column "Track" holds only numbers here, so the titles come from "Work". In the table
    // with "Track" and "Artist" above, it held the titles itself.
    pasteMetadata(disc, L"Track\tComposer\tWork\tSoloist(s)\n1\tBach\tAir\tAnn\n2\tHolst\tMars\tBob");
    EXPECT_EQ(values(L"Title") + L"|" + values(L"Composer"), L"Air|Mars|Bach|Holst");
    // The row "Sonata" has neither a number nor a composer and is passed over. Counted as a track,
    // it would shift the titles by one.
    pasteMetadata(disc, L"#\tTitle\tComposer\n\tSonata\t\n1\tAllegro\tMozart\n2\tAdagio\tMozart");
    EXPECT_EQ(values(L"Title") + L"|" + values(L"Composer"), L"Allegro|Adagio|Mozart|Mozart");
    disc.setSelectedTracks({1});
    // The single line goes to the selected track and leaves the other alone. Its end stays in the
    // title, so no artist "x" is split off.
    pasteMetadata(disc, L"x - Live\n");
    EXPECT_EQ(values(L"Title"), L"Allegro|x - Live");
    // From here on the disc is the second of its set, and a text with several discs must yield
    // that part. In the first one only the numbers, which start again at 1, separate "Mozart" from
    // "Haydn"; the texts after it use headings, numbers that run on, or lines with a total.
    fields.metaEdit(L"Disc", L"2");
    pasteMetadata(disc, L"Nr.\tTitel\tKomponist\n1\tAllegro\tMozart\n2\tAllegro\tMozart\n"
                        L"1\tAllegro\tHaydn\n2\tAllegro\tHaydn");
    EXPECT_EQ(values(L"Title") + L"|" + values(L"Composer"), L"Allegro|Allegro|Haydn|Haydn");
    pasteMetadata(disc, L"CD 1\n1. a\n2. b\nCD 2:\n3. c\n4. d");
    EXPECT_EQ(values(L"Title"), L"c|d") << "the numbers run on";
    pasteMetadata(disc, L"CD 2: Live\n1. a\n2. b\nCD 3\n1. c\n2. d");
    EXPECT_EQ(values(L"Title"), L"a|b") << "the text begins with another disc than the first";
    // The first disc has no heading here, so the lines before "CD 2" have to be left out without
    // one.
    pasteMetadata(disc, L"1. a\n2. b\nCD 2\n1. c\n2. d");
    EXPECT_EQ(values(L"Title"), L"c|d");
    pasteMetadata(disc, L"1. a\n2. b\nDisc 1 total length: 40:00\n1. c\n2. d\nDisc 2 total length: 41:00");
    EXPECT_EQ(values(L"Title"), L"c|d");
    // Two discs of the same size follow each other, and the heading selects the first of them,
    // because its number equals that of the disc.
    pasteMetadata(disc, L"CD 2\ng\nh\nCD 3\ni\nj");
    EXPECT_EQ(values(L"Title"), L"g|h");
    pasteMetadata(disc, L"CD 1\na\nb\nCD 2\ne\nf");
    EXPECT_EQ(values(L"Title"), L"e|f");
    fields.metaEdit(L"Artist", L"Ann");
    pasteMetadata(disc, L"c - Live\nd - Studio");
    EXPECT_EQ(values(L"Title"), L"c - Live|d - Studio") << "the artist is known";
    // The same text as before is now split, as "VA" leaves the artists open: what stands before
    // each hyphen becomes the artist of its track.
    fields.metaEdit(L"Artist", L"VA");
    pasteMetadata(disc, L"c - Live\nd - Studio");
    EXPECT_EQ(values(L"Artist"), L"c|d");
    pasteMetadata(disc, L"CD1-1\ta\nCD1-2\tb\nCD2-1\te\nCD2-2\tf");
    EXPECT_EQ(values(L"Title"), L"e|f");
    // A letter with a combining mark becomes one composed character, and the soft hyphen is
    // dropped. Otherwise names that look the same would differ when compared. The typed artist
    // below is treated alike and also loses its zero width space.
    pasteMetadata(disc, L"Fu\u0308r Elise\nKlavier\u00ADsonate");
    EXPECT_EQ(values(L"Title"), L"F\u00FCr Elise|Klaviersonate");
    fields.metaEdit(L"Artist", L"Dvor\u030Ca\u0301k\u200B");
    EXPECT_EQ(disc.tracks()[1].tags.GetValue(L"Artist"), L"Dvo\u0159\u00E1k");

    // The third track is a data track, for which the text has no line. As both lines name the same
    // artist, that is given to the whole disc.
    disc.setTrackList(makeDisc({0, 15000, 30000, 48000}, {3}));
    pasteMetadata(disc, L"Ann - a\nAnn - b");
    EXPECT_EQ(values(L"Artist"), L"Ann|Ann|Ann") << "the list lacks the last track";
}

TEST_F(Editing, DetectsArtistsInTitlesAndSwapsThem)
{
    disc.setTrackList(makeDisc({0, 15000, 50000, 60000}, {3}));
    setValues(L"Title", L"A / x|B / y|data");
    // The part behind the slash goes to the artist, so the titles become "A" and "B" until the
    // swap exchanges them. The data track has no separator in its title and must not prevent the
    // split.
    detectArtistsInTitles(disc);
    EXPECT_TRUE(disc.isCompilation());
    swapArtistAndTitle(disc);
    EXPECT_EQ(values(L"Title"), L"x|y|data");
    EXPECT_EQ(values(L"Artist"), L"A|B|");

    // Each title contains a hyphen as well, but the slash takes precedence, so "Song - Live" stays
    // in one piece.
    setValues(L"Title", L"Song - Live / Anna|Other - Live / Bob");
    detectArtistsInTitles(disc);
    EXPECT_EQ(values(L"Title"), L"Song - Live|Other - Live|data");
    EXPECT_EQ(values(L"Artist"), L"Anna|Bob|");

    // Hyphen and dash count as the same separator, even mixed on one disc, but only between
    // blanks: the hyphen within "Jay-Z" is no place to cut.
    for (const wchar_t *titles :
         {L"Jay-Z - One|Ann - Two", L"Jay-Z – One|Ann – Two", L"Jay-Z - One|Ann – Two"}) {
        setValues(L"Title", titles);
        detectArtistsInTitles(disc);
        EXPECT_EQ(values(L"Title"), L"Jay-Z|Ann|data");
    }
    // The cut is made at the dash that both titles share, and the later " - Live" stays with the
    // second part.
    setValues(L"Title", L"Jay-Z – One|Ann – Two - Live");
    detectArtistsInTitles(disc);
    EXPECT_EQ(values(L"Artist"), L"One|Two - Live|");
}

TEST(TextTools, CapitalizeOnlyHumanReadableFields)
{
    // The plain form raises the first letter of each word and lowers nothing, so a text in
    // capitals stays. The smart form also lowers: "THE BEST OF ME" becomes "The Best of me". After
    // \r a new value begins and gets a capital in both, but the "x" behind the semicolon stays
    // small in the smart form. The last three fields hold codes or results and must not change.
    constexpr struct {
        const wchar_t *field, *text, *plain, *smart;
    } cases[] = {
        {L"Title", L"THE BEST OF ME", L"THE BEST OF ME", L"The Best of me"},
        {L"Title", L"o'brien & i (cd2)", L"O'brien & I (Cd2)", L"O'brien & I (CD2)"},
        {L"Artist", L"AC/DC\rthe who; x", L"AC/DC\rThe Who; X", L"Ac/dc\rThe Who; x"},
        {L"Comment", L"one\ntwo", L"One\nTwo", L"One\ntwo"},
        {L"Title", L"österreich ÉTUDE", L"Österreich ÉTUDE", L"Österreich Étude"},
        {L"ISRC", L"gbaaa", L"gbaaa", L"gbaaa"},
        {L"CorrivexResult", L"Accurate (confidence 2)", L"Accurate (confidence 2)",
         L"Accurate (confidence 2)"},
        {L"_cdindex", L"a:I0", L"a:I0", L"a:I0"},
    };
    for (const auto &[field, text, plain, smart] : cases) {
        NTag tag;
        tag.Add(field, text);
        // Both functions change the tag in place, so each gets its own copy of the text.
        NTag other = tag;
        capitalize(tag);
        smartCapitalize(other);
        EXPECT_EQ(tag.GetValue(field), plain);
        EXPECT_EQ(other.GetValue(field), smart);
    }
}

TEST(ReviewModel, AdoptsSingleValuesAndWholeProviders)
{
    const auto tagsOf = [](const wchar_t *album, const XStrList &titles) {
        std::vector<NTag> tags;
        for (const XStr &title : titles)
            tags.push_back({0, {{L"Album", album, {}}, {L"Title", title, {}}}});
        return tags;
    };
    std::vector<NTag> tracks = tagsOf(L"Mine", {L"a", L"b", L"data"});
    tracks[1].SetValue(L"Album", L"Other");
    tracks[1].AddAlbumArt(3, L"", XMem{1, 2});
    DiscMetadata metadata;
    metadata.Tracks = tracks;
    // One track for two reviewed ones makes this the short list of the checks below. The next
    // provider has tags for both.
    metadata.Candidates.DiscogsMeta = tagsOf(L"S", {L"s"});
    metadata.Candidates.FreedbMeta = tagsOf(L"W", {L"v", L"w"});
    ReviewModel model(metadata, {0, 1});
    const QAbstractItemModelTester tester(&model, QAbstractItemModelTester::FailureReportingMode::Fatal);
    const int shortList = ReviewModel::FirstProviderColumn, album = 1;
    const auto second = [&](const wchar_t *field) { return model.finalMeta().Tracks[1].GetValue(field); };

    // The first track has this album already, so the edit changes nothing and must not overwrite
    // "Other" on the second. The short list is then not adopted as a whole, since it has no tags
    // for the second track.
    model.setData(model.index(album, ReviewModel::MainColumn), "Mine", Qt::EditRole);
    model.adoptProvider(shortList);
    EXPECT_EQ(second(L"Album"), L"Other");
    // A single album can still be taken from the short list, as one value serves the whole disc.
    model.adoptValue(model.index(album, shortList));
    EXPECT_EQ(second(L"Album"), L"S");
    EXPECT_EQ(model.finalMeta().Tracks[2].GetValue(L"Album"), L"S");   // a data track is not reviewed
    model.changeEveryTag([](NTag &tag) {
        tag.SetValue(L"ISRC", L"DEA120000001");
        tag.SetValue(L"Rating", L"4");
    });
    // This provider knows neither ISRC nor rating, so both stay next to its title. The expected
    // text is "w", the code and "4" in a row.
    model.adoptProvider(shortList + 1);
    EXPECT_EQ(second(L"Title") + second(L"ISRC") + second(L"Rating"), L"wDEA1200000014");
    EXPECT_TRUE(model.finalMeta().Tracks[1].FindAlbumArt(1));
    metadata.Tracks[0].AddAlbumArt(3, L"", XMem{3});   // arrives during the review
    // The review is merged into tags that have changed since the model was made: they get the
    // title "v" and keep the picture that was added in the line before.
    model.applyChanges(metadata);
    EXPECT_EQ(metadata.Tracks[0].GetValue(L"Title"), L"v");
    EXPECT_TRUE(metadata.Tracks[0].FindAlbumArt(1));

    model.changeEveryTag([](NTag &tag) { tag.SetValue(L"Album Sort", L"old"); });
    // A new album makes the old sort name wrong, so the edit clears that as well.
    model.setData(model.index(album, ReviewModel::MainColumn), "New", Qt::EditRole);
    EXPECT_EQ(second(L"Album Sort"), L"");
    model.setShowSortValues(true);
    model.setShowTrackArtists(true);
    // There are 12 rows for the album and 5 for each of the two reviewed tracks, 22 in all. Hiding
    // the sort values removes 4 of the album and 2 of each track, which leaves 8 + 2 * 3 = 14.
    EXPECT_EQ(model.rowCount(), 12 + 2 * 5);
    const QModelIndex albumSort = model.index(3, ReviewModel::MainColumn);
    EXPECT_EQ(albumSort.data(DetailRole).toString(), "");
    // The note that refers to the settings for ID tags appears only when the cell has a value, so
    // it is read once before and once after the edit.
    model.setData(albumSort, "New 1", Qt::EditRole);
    EXPECT_TRUE(albumSort.data(DetailRole).toString().contains("ID Tags"));
    model.setShowSortValues(false);
    EXPECT_EQ(model.rowCount(), 8 + 2 * 3);
}

TEST(ReviewModel, KeepsTheArtistsOfACompilationUnlessOneIsMeantForAll)
{
    DiscMetadata metadata;
    for (const wchar_t *artist : {L"Anna", L"Bob", L"Anna", L""})
        metadata.Tracks.push_back({0, {{L"Artist", artist, {}}}});
    metadata.Candidates.MusicBrainzMeta = {{0, {{L"Artist", L"Anne", {}}}}};
    ReviewModel model(metadata, {0, 1, 2, 3});
    const auto artists = [&] {
        XStrList values;
        for (const NTag &tag : model.finalMeta().Tracks)
            values.Add(tag.GetValue(L"Artist"));
        return values.Join(L"|");
    };
    // Tracks 1 and 3 have "Anna", the first artist, and track 4 has none: these three get the new
    // name, and "Bob" stays. The typed "Ann" replaces "Anne" by the same rule, and only the button
    // writes it to all four.
    model.adoptValue(model.index(0, ReviewModel::FirstProviderColumn));
    EXPECT_EQ(artists(), L"Anne|Bob|Anne|Anne");
    model.setData(model.index(0, ReviewModel::MainColumn), "Ann", Qt::EditRole);
    EXPECT_EQ(artists(), L"Ann|Bob|Ann|Ann");
    model.pressButton(0);
    EXPECT_EQ(artists(), L"Ann|Ann|Ann|Ann");
}

TEST(ReviewModel, KeepsSemicolonsWithinAnArtist)
{
    DiscMetadata metadata;
    metadata.Tracks.resize(1);
    metadata.Candidates.MusicBrainzMeta = {{0, {{L"Artist", L"Orchestra; Soloist\rChoir", {}}}}};
    ReviewModel model(metadata, {0});
    // The provider separates the names with \r already, so the value has to be taken over as it
    // is. Splitting it at the semicolon would turn two artists into three.
    model.adoptValue(model.index(0, ReviewModel::FirstProviderColumn));
    EXPECT_EQ(model.finalMeta().Tracks[0].GetValue(L"Artist"), L"Orchestra; Soloist\rChoir");
}

TEST(ReviewModel, KeepsWhatTheAdoptedProviderDoesNotKnow)
{
    DiscMetadata metadata;
    metadata.Candidates.DiscogsMeta = {{0, {{L"Artist", L"S", {}}, {L"Label", L"S Records", {}}}}};
    metadata.Candidates.MusicBrainzMeta = {{0, {{L"Artist", L"M", {}}}}};
    metadata.Tracks = metadata.Candidates.DiscogsMeta;
    NTag &typed = metadata.Tracks[0];
    typed.Add(L"Artist Sort", L"S, The");
    typed.Add(L"Composer", L"Bach");
    typed.Add(L"Work", L"Mass");
    ReviewModel model(metadata, {0});
    // Only providers with tags get a column, so the second one is MusicBrainz here, while in the
    // first of these tests the same column held the Freedb tags.
    model.adoptProvider(ReviewModel::FirstProviderColumn + 1);
    const auto value = [&](const wchar_t *field) { return model.finalMeta().Tracks[0].GetValue(field); };
    // In a row, the text holds "M" from the adopted provider, then "Bach" and "Mass", which were
    // typed, and "S Records" from the other provider. A field that the adopted one lacks is thus
    // kept, whatever its source.
    EXPECT_EQ(value(L"Artist") + value(L"Composer") + value(L"Work") + value(L"Label"),
              L"MBachMassS Records");
    EXPECT_EQ(value(L"Artist Sort"), L"") << "of another artist";
}

TEST(ReviewModel, KeepsTheArtistsOfACompilationIfTheAdoptedProviderHasNone)
{
    const auto tagsOf = [](const wchar_t *field, const wchar_t *first, const wchar_t *second) {
        return TrackTags{{0, {{field, first, {}}}}, {0, {{field, second, {}}}}};
    };
    DiscMetadata metadata;
    metadata.Candidates.DiscogsMeta = tagsOf(L"Artist", L"Bob", L"Bob");
    metadata.Candidates.FreedbMeta = tagsOf(L"Title", L"One", L"Two");
    metadata.Candidates.CDTextMeta = tagsOf(L"Artist", L"The Band", L"Anna");
    metadata.Tracks = metadata.Candidates.CDTextMeta;
    // The rules turn "The Band" into "Band, The" and set the compilation mark, as the first check
    // shows. The model thus starts with an artist that is spelled differently from that of its
    // provider.
    DoMetaDataRules(metadata.Tracks, {});
    ReviewModel model(metadata, {0, 1});
    const auto adopt = [&](int provider) {
        model.adoptProvider(ReviewModel::FirstProviderColumn + provider);
        XStrList values;
        for (const NTag &tag : model.finalMeta().Tracks)
            for (const wchar_t *field : {L"Title", L"Artist", L"Compilation"})
                values.Add(tag.GetValue(field));
        return values.Join(L"|");
    };
    // The three calls build on each other. The first brings only titles and keeps the artists and
    // the mark. The second brings back "The Band" as the provider spells it and keeps the titles.
    // The last gives both tracks the same artist, which clears the mark.
    EXPECT_EQ(adopt(1), L"One|Band, The|1|Two|Anna|1");
    EXPECT_EQ(adopt(2), L"One|The Band|1|Two|Anna|1");
    EXPECT_EQ(adopt(0), L"One|Bob||Two|Bob|");
}

TEST(ReviewModel, KeepsWhatWasTypedWhenAnEmptyCellIsClicked)
{
    DiscMetadata metadata;
    const NTag typed{0, {{L"Title", L"Air", {}}, {L"Composer", L"Bach", {}}, {L"ComposerSort", L"B", {}}}};
    metadata.Tracks = {typed, typed};
    metadata.Candidates.MusicBrainzMeta = {{0, {{L"Title", L"Aria", {}}}}, {}};
    ReviewModel model(metadata, {0, 1});
    // Both kinds of rows are shown so that the loop also clicks the cells of sort names and of the
    // single tracks.
    model.setShowSortValues(true);
    model.setShowTrackArtists(true);
    // The provider knows only the title of the first track, so nearly all of these cells are
    // empty. Adopting an empty cell must not clear a field: of the six values read below, just one
    // changes, from "Air" to "Aria".
    for (int row = 0; row < model.rowCount(); ++row)
        model.adoptValue(model.index(row, ReviewModel::FirstProviderColumn));
    XStrList values;
    for (const NTag &tag : model.finalMeta().Tracks)
        for (const wchar_t *field : {L"Title", L"Composer", L"ComposerSort"})
            values.Add(tag.GetValue(field));
    EXPECT_EQ(values.Join(L"|"), L"Aria|Bach|B|Air|Bach|B");
}
