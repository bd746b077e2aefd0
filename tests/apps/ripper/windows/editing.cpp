/*
 * Operates the ripper's main window inside the test process with synthetic keys, clicks and
 * clipboard texts, and checks what becomes of the tags of the shown disc. Edits enter through
 * widgets, session().fields or session().disc.editTags, and are read back with cell() or from the
 * tags themselves. Tests that begin with openWithDisc find titles such as Song 1, while those that
 * insert the disc without adding it to the lookup server start from defaults such as Track 1.
 * Lookups and disc changes end later, so a test must wait with waitUntil before it checks them.
 * Questions come as sheets, which waitForSheet returns and click answers by the name of a button.
 */
#include "apps/ripper/state/metadata/artists.h"
#include "apps/ripper/state/metadata/tag_changes.h"
#include "apps/ripper/windows/metadata/provider_menus.h"
#include "artwork/tag_artwork.h"

#include "fixture.h"
#include "tags/name_lists.h"
#include "ui/models/text.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QHeaderView>
#include <QScrollBar>
#include <QSignalSpy>

using Editing = RipperTest;

TEST_F(Editing, ChangesNothingWhenTheFocusMovesThroughAllControls)
{
    openWithDisc();
    // These values could change if a control wrote back what it shows when it loses the focus:
    // album and genre differ between the tracks, the composer contains a separator, and the
    // comment a line break of two characters.
    session().disc.editTags([](TrackTags &tags) {
        tags[0].SetValue(L"Album", L"Another");
        tags[0].SetValue(L"Genre", L"Classical");
        for (NTag &tag : tags) {
            tag.SetValue(L"Composer", L"A; B");
            tag.SetValue(L"Comment", L"one\r\ntwo");
        }
    });
    // Joins the stored settings and the raw tags of the tracks, so that one comparison notices a
    // change in either.
    const auto everything = [this] {
        XMem bytes = folder.Read("XRegistry");
        for (const NTag &tag : session().disc.trackList()->metadata().Tracks)
            std::ranges::copy(tag.ToRaw(), std::back_inserter(bytes));
        return bytes;
    };
    const XMem before = everything();
    QSet<QString> visited;
    for (int step = 0; step < 80; ++step) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
        visited << QApplication::focusWidget()->objectName();
    }
    // Shows that the 80 steps got around the window. If the focus were stuck in one control, the
    // comparison below would pass without having tested anything.
    EXPECT_TRUE(
        visited.contains({"rip", "Album", "Comment", "Movement Name", "tracks", "folder", "fields", "play"}));
    EXPECT_TRUE(everything() == before);
    checkLooks(window, "ripper-classical");
}

TEST_F(Editing, ChangesTheSelectedTrackOfASortedList)
{
    openWithDisc();
    auto *const tracks = find<QTableView>(view, "tracks");
    tracks->sortByColumn(static_cast<int>(TrackColumn::Title), Qt::DescendingOrder);
    tracks->selectRow(0);
    typeInto(find(view, "Artist"), "Guest");
    tracks->selectRow(1);
    // Sorted by title in descending order, the list of three begins with Song 3, so row 0 is the
    // track with index 2. An edit that took the row for the index would have changed Song 1.
    EXPECT_EQ(session().disc.tracks()[2].tags.GetValue(L"Artist"), L"Guest");
    EXPECT_EQ(find<QLineEdit>(view, "Artist")->text(), "Lantern Ferries");

    tracks->selectRow(2);
    // The digit 4 sets the rating to 8, and the plus sign adds one, which makes 9. Row 2 of the
    // sorted list is the track with index 0.
    QTest::keyClicks(tracks, "4+");
    EXPECT_EQ(session().disc.tracks()[0].rating(), 9);

    drives.Insert(0, {.Tracks = {{}, {}, {}, {}}});
    ASSERT_TRUE(waitUntil([this] { return session().disc.tracks().size() == 4; }));
    // The descending order would put Track 4 first, so this also shows that a new disc is listed
    // in its own order again.
    EXPECT_EQ(cell(0, TrackColumn::Title), "Track 1");

    session().fields.metaEdit(L"Album", L"Typed");
    view->onClearMetadata();
    click(waitForSheet(), "accept");
    EXPECT_EQ(session().fields.shownValue(L"Album"), L"");
}

TEST_F(Editing, KeepsTheCheckMarksWhileNamesAreTyped)
{
    openWithDisc();
    auto *const tracks = find<QTableView>(view, "tracks");
    tracks->selectRow(1);
    // Qt uses this interval to decide whether keys belong to one search text. A minute keeps a
    // slow run from splitting the name in two.
    QApplication::setKeyboardInputInterval(60'000);
    // The spaces are what matters here: in a Qt list, the space bar toggles the check mark of the
    // current row, but within a name it must be part of the text.
    QTest::keyClicks(tracks, "4 New Gems");   // digits set the rating
    EXPECT_EQ(session().disc.checkedTracks().size(), session().disc.tracks().size());
}

TEST_F(Editing, TypedLettersEditTheSelectedTrack)
{
    openWithDisc();
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    const auto clickAndType = [&](TrackColumn column, const char *keys) {
        const QRect place = tracks->visualRect(tracks->model()->index(1, static_cast<int>(column)));
        tracks->clearSelection();
        QTest::mouseClick(tracks->viewport(), Qt::LeftButton, {}, place.center());
        // The focus is looked up again for each key, because the first one may open an editor that
        // has to receive the rest.
        for (const char *key = keys; *key; ++key)
            QTest::keyClick(QApplication::focusWidget(), *key);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);   // the next title
    };
    clickAndType(TrackColumn::Title, "Song 3 Live\r");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Song 3 Live");
    // In the title column, a digit begins a text. In the length column, which can't be edited, the
    // same kind of key sets the rating, as the 4 below does.
    clickAndType(TrackColumn::Title, "2112\r");
    EXPECT_EQ(cell(1, TrackColumn::Title), "2112");
    clickAndType(TrackColumn::Length, "4");
    EXPECT_EQ(session().disc.tracks()[1].tags.GetValue(L"Rating"), L"8");
    const QRect first = tracks->visualRect(tracks->model()->index(0, static_cast<int>(TrackColumn::Title)));
    tracks->clearSelection();
    QTest::mouseClick(tracks->viewport(), Qt::LeftButton, {}, first.center());
    // Down moves from row 0 to row 1, where 3 sets a rating. Ctrl+A then selects the whole list,
    // so the 2 rates the third track as well, with the value 4. The titles remain Song 1 and 2112,
    // which joined give the odd text below.
    QTest::keyClick(tracks, Qt::Key_Down);
    QTest::keyClick(tracks, Qt::Key_3);
    QTest::keyClick(tracks, Qt::Key_A, Qt::ControlModifier);
    QTest::keyClick(tracks, Qt::Key_2);
    EXPECT_EQ(cell(0, TrackColumn::Title) + cell(1, TrackColumn::Title), "Song 12112") << "they are rated";
    EXPECT_EQ(session().disc.tracks()[2].tags.GetValue(L"Rating"), L"4");
    clickAndType(TrackColumn::Genre, "Rock\r");
    EXPECT_EQ(cell(1, TrackColumn::Genre), "Rock");
    // Letters go to the title if the clicked column takes no text, whereas the 4 above became a
    // rating in the same column.
    clickAndType(TrackColumn::Length, "New\r");
    EXPECT_EQ(cell(1, TrackColumn::Title), "New");
    // Return had opened the title of the next track, and Escape closed it. Without an editor or a
    // selection, letters have no track to go to and must not open one.
    for (const char key : {'S', 'o'})   // no track is selected any more
        QTest::keyClick(QApplication::focusWidget(), key);
    EXPECT_EQ(cell(0, TrackColumn::Title) + cell(2, TrackColumn::Title), "Song 1Song 3");
    EXPECT_EQ(tracks->selectedRows(), QList<int>());
    EXPECT_FALSE(tracks->isEditing());
}

// Answers the question that comes if the clipboard would replace typed texts.
void replaceTyped()
{
    // A paste that replaces nothing typed brings no question, so a missing dialog is fine here.
    if (QWidget *const question = QApplication::activeModalWidget())
        click(question, "accept");
}

TEST_F(Editing, PastesAllTitlesIntoAnOpenOne)
{
    openWithDisc();
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    QStringList titles;
    for (size_t track = 0; track < disc.Tracks.size(); ++track)
        titles << QString("Title %1").arg(track);
    // Pastes while the title of the first track is open. A single line stays in that editor until
    // commitEdit writes it, while several lines are spread over the tracks.
    const auto paste = [&](const QString &text) {
        QApplication::clipboard()->setText(text);
        tracks->beginEdit(0, static_cast<int>(TrackColumn::Title));
        QTest::keySequence(QApplication::focusWidget(), QKeySequence::Paste);
        tracks->commitEdit();
        replaceTyped();
    };
    for (const QString &text : {QString("One"), titles.join('\n')}) {
        paste(text);
        EXPECT_EQ(cell(0, TrackColumn::Title), text.section('\n', 0, 0));
        // One line leaves the row selected. A whole list clears the selection, so that an artist
        // typed next is written to the disc and not just to the first track.
        EXPECT_EQ(tracks->selectedRows().isEmpty(), text.contains('\n')) << "then, the artist is typed";
    }
    EXPECT_EQ(cell(1, TrackColumn::Title), "Title 1");
    // The numbers in front are dropped, and two lines are accepted as titles although the disc has
    // three tracks.
    paste("1. One\n2. Two");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Two") << "the list lacks the last one";
}

TEST_F(Editing, PastesIntoTheClickedColumn)
{
    openWithDisc();
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    // Here no editor is open: the current cell decides about the column and about the row where
    // the paste begins.
    const auto paste = [&](int row, TrackColumn column, const char *text) {
        QApplication::clipboard()->setText(text);
        tracks->setCurrentIndex(tracks->model()->index(row, static_cast<int>(column)));
        QTest::keySequence(tracks, QKeySequence::Paste);
        replaceTyped();
    };
    // With a title present, pasted names can go to the clicked column. The end of this test shows
    // that they become titles if these are missing.
    session().disc.editTags([](TrackTags &tags) { tags[0].SetValue(L"Title", L"First"); });
    // An empty first line counts as the line of the first track, so Ann is written to the second
    // one and the first composer stays empty.
    paste(0, TrackColumn::Composer, "\nAnn\n");
    EXPECT_EQ(cell(0, TrackColumn::Composer) + "|" + cell(1, TrackColumn::Composer), "|Ann");
    // Three lines for three tracks: the empty one in the middle belongs to the second track, and
    // Bob to the third.
    paste(0, TrackColumn::Composer, "Ann\n\nBob");
    EXPECT_EQ(cell(0, TrackColumn::Composer) + cell(2, TrackColumn::Composer), "AnnBob");
    // These are five lines for three tracks, so the empty ones can only be gaps between the names.
    // Without them, Di is the second name and goes to the second track.
    paste(0, TrackColumn::Composer, "Cy\n\nDi\n\nEve");
    EXPECT_EQ(cell(1, TrackColumn::Composer), "Di");
    // Selecting a row makes another cell current, so the current column is set afterwards, with
    // NoUpdate to keep the selection. Copy then takes the composer of this one track.
    tracks->selectRow(1);
    tracks->selectionModel()->setCurrentIndex(
        tracks->model()->index(1, static_cast<int>(TrackColumn::Composer)), QItemSelectionModel::NoUpdate);
    QTest::keySequence(tracks, QKeySequence::Copy);
    EXPECT_EQ(QApplication::clipboard()->text(), "Di") << "not the whole disc";
    tracks->clearSelection();
    // The line break at the end doesn't make this a list of two, so the name goes to the clicked
    // track.
    paste(1, TrackColumn::Artist, "Guest\n");
    EXPECT_EQ(cell(1, TrackColumn::Artist), "Guest");
    QApplication::clipboard()->setText("Eve\nCy");
    // In an open editor, the lines start at the row being edited and not at the first track: Eve
    // goes to row 1 and Cy to row 2.
    tracks->beginEdit(1, static_cast<int>(TrackColumn::Artist));
    QTest::keySequence(QApplication::focusWidget(), QKeySequence::Paste);
    EXPECT_EQ(cell(1, TrackColumn::Artist) + cell(2, TrackColumn::Artist), "EveCy");
    paste(0, TrackColumn::Artist, "Ann\nBob");
    EXPECT_EQ(cell(0, TrackColumn::Artist) + cell(1, TrackColumn::Artist), "AnnBob")
        << "the titles are known";
    // Two plain lines go to the clicked column even though they are numbers, and the title of the
    // first track stays as it was.
    paste(0, TrackColumn::Year, "1987\n1988");
    EXPECT_EQ(cell(1, TrackColumn::Year), "1988");
    EXPECT_EQ(cell(0, TrackColumn::Title), "First");
    // Lines that end in a playing time look like a track list, so they are taken as titles in
    // spite of the clicked artist column. The dash and the time are cut off.
    paste(0, TrackColumn::Artist, "Night \u2013 3:20\nDay \u2013 4:00");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Day") << "these are no artists";
    // A numbered list with a line for each track becomes the titles, whichever of these two
    // columns is current. After clearMeta, even a single word does, as the disc then has no titles
    // at all.
    for (const TrackColumn column : {TrackColumn::Genre, TrackColumn::Artist}) {
        paste(0, column, "1. One\n2. Two\n3. Three");
        EXPECT_EQ(cell(0, TrackColumn::Title), "One") << "the click has only selected the track";
        session().disc.clearMeta();
        paste(1, column, "Two");
        EXPECT_EQ(cell(1, TrackColumn::Title), "Two");
    }
    session().disc.clearMeta();
    paste(0, TrackColumn::Composer, "First\nSecond");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Second") << "the titles are missing";
}

// A disc with a game begins with one. The cover lists the songs only.
TEST_F(Editing, LeavesDataTracksOut)
{
    // The data track is row 0 and keeps its number, so the songs are rows 1 to 3. Expected texts
    // below therefore begin with Track 1, which is the title of the data track.
    drives.Insert(0, {.Tracks = {{.IsData = true}, {}, {}, {}}});
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    const auto column = [this](TrackColumn which) {
        return cell(0, which) + "|" + cell(1, which) + "|" + cell(2, which) + "|" + cell(3, which);
    };
    const auto clickData = [&](TrackColumn which) {
        tracks->selectRow(0);
        tracks->selectionModel()->setCurrentIndex(tracks->model()->index(0, static_cast<int>(which)),
                                                  QItemSelectionModel::NoUpdate);
    };
    const auto paste = [&](const char *text) {
        QApplication::clipboard()->setText(text);
        QTest::keySequence(tracks, QKeySequence::Paste);
        replaceTyped();
    };
    const int title = static_cast<int>(TrackColumn::Title);
    // The data track has no title to edit, so no editor may open on it.
    tracks->beginEdit(0, title);
    EXPECT_FALSE(tracks->isEditing());
    tracks->beginEdit(1, title);
    // Each Return opens the next title, so the three names fill the three songs in one go.
    for (const char *keys : {"One\r", "Two\r", "Zoo\r"})
        QTest::keyClicks(QApplication::focusWidget(), keys);
    EXPECT_EQ(column(TrackColumn::Title), "Track 1|One|Two|Zoo");

    clickData(TrackColumn::Title);
    // With the data track selected, no editor takes these keys. The Return at their end must not
    // start a rip either, and the title Zoo, which begins like the typed text, must not become
    // selected.
    QTest::keyClicks(tracks, "Zoo Lost\r");
    EXPECT_EQ(tracks->selectedRows(), QList{0});
    EXPECT_FALSE(tracks->isEditing() || session().isRipPending() || session().isRipping());
    paste("Lost");
    EXPECT_EQ(column(TrackColumn::Title), "Track 1|One|Two|Zoo");
    typeInto(find(view, "Artist"), "Ann\r");
    EXPECT_EQ(session().disc.tracks()[3].tags.GetValue(L"Artist"), L"Ann") << "it is meant for the disc";
    // A list that is pasted on the data track starts at the first song. The section call removes
    // the field of the data track from the comparison.
    for (const TrackColumn pasted : {TrackColumn::Composer, TrackColumn::Artist}) {
        clickData(pasted);
        paste("Bob\nCy\nDi");
        EXPECT_EQ(column(pasted).section('|', 1), "Bob|Cy|Di");
    }

    // Sorting by title moves the data track between the songs: One, Track 1, Two, Zoo.
    tracks->sortByColumn(title, Qt::AscendingOrder);
    EXPECT_EQ(column(TrackColumn::Title), "One|Track 1|Two|Zoo");
    // Return jumps over the data track, so 2 replaces Two in row 2. The rows keep their places
    // while titles are typed; sorted anew, 2 would stand before Track 1.
    tracks->beginEdit(0, title);
    for (const char *keys : {"1\r", "2\r"})
        QTest::keyClicks(QApplication::focusWidget(), keys);
    EXPECT_EQ(column(TrackColumn::Title), "1|Track 1|2|Zoo");
}

TEST_F(Editing, UndoBringsBackTheArtistsOfASampler)
{
    openWithDisc();
    const auto artistOf = [this](size_t track) {
        return session().disc.tracks()[track].tags.GetValue(L"Artist");
    };
    // Gives one track an artist of its own, so that a common artist typed later overwrites
    // something that undo has to restore for this track.
    const auto addGuest = [](TrackTags &tags) { tags[1].SetValue(L"Artist", L"Guest"); };
    session().disc.editTags(addGuest);
    QWidget *const artist = find(view, "Artist");
    // The space at the end is dropped when Return writes the name to the tracks.
    typeInto(artist, "Family \r");
    EXPECT_EQ(artistOf(1), L"Family");
    // An edit of another field comes in between. Undo of the artist must leave it alone, as the
    // check for Duet shows below.
    session().disc.editTags([](TrackTags &tags) { tags[1].SetValue(L"Title", L"Duet"); });
    QTest::keyClicks(artist, " Trio\r");
    // The first undo takes back only the typed text Trio, and Return then confirms Family. The
    // second undo goes back over the write to the tracks, and gives each one its former artist.
    QTest::keySequence(artist, QKeySequence::Undo);
    QTest::keyClick(artist, Qt::Key_Return);
    EXPECT_EQ(artistOf(1), L"Family");
    QTest::keySequence(artist, QKeySequence::Undo);
    EXPECT_EQ(artistOf(0), L"Lantern Ferries");
    EXPECT_EQ(artistOf(1), L"Guest");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Duet");
    // A letter is typed and deleted again. The text is what it was, so Return must not write the
    // artist shown in the box over Guest.
    QTest::keyClicks(artist, "x\b\r");
    EXPECT_EQ(artistOf(1), L"Guest");

    typeInto(artist, "Lantern Ferries\r");
    EXPECT_EQ(artistOf(1), L"Lantern Ferries");
    // The earlier artists belong to one track list. After it was exchanged, undo must not write
    // them into its successor, even if that is an equal copy.
    session().disc.setTrackList(session().disc.trackList()->copyForMetaOps());   // as another disc
    QTest::keySequence(artist, QKeySequence::Undo);
    QTest::keyClick(artist, Qt::Key_Return);
    EXPECT_EQ(artistOf(1), L"Lantern Ferries");
}

TEST_F(Editing, UndoesReplacedArtistsOutsideTheirBox)
{
    openWithDisc();
    const auto artists = [this] {
        QStringList all;
        for (const TrackInfo &track : session().disc.tracks())
            all << toQ(track.tags.GetValue(L"Artist"));
        return all.join('|');
    };
    session().disc.editTags([](TrackTags &tags) { tags[1].SetValue(L"Artist", L"Guest"); });
    const QString before = artists();
    const QKeySequence undo = QKeySequence::Undo;
    find(view, "Artist")->setFocus();
    // Tab writes the name and moves the focus to another control, so the undo below is pressed
    // outside the artist box and still has to bring back the artists of the tracks.
    typeInto(find(view, "Artist"), "Family\t");
    EXPECT_EQ(artists().count("Family"), session().disc.tracks().size());
    QTest::keySequence(QApplication::focusWidget(), undo);
    EXPECT_EQ(artists(), before);

    auto *const fields = find<ZKTTableView>(view, "fields");
    const auto editArtist = [&](const char *keys) {
        // The row is searched by the name of the field, as the position of the artist in the list
        // isn't fixed. Without a match, value(0) gives an invalid index, whose row is -1.
        const QModelIndex name = session().fields.index(0, MetadataFields::NameColumn);
        fields->beginEdit(fields->model()->match(name, Qt::DisplayRole, "Artist").value(0).row(),
                          MetadataFields::ValueColumn);
        QTest::keyClicks(QApplication::focusWidget(), keys);
    };
    for (const char *keys : {"Family\r", "Family\t"}) {   // the second opens the next field
        editArtist(keys);
        EXPECT_EQ(artists().count("Family"), session().disc.tracks().size());
        QTest::keySequence(QApplication::focusWidget(), undo);
        EXPECT_EQ(artists(), before);
    }
    // Closes the editor that Tab has opened in the next field, before the list is used again.
    fields->commitEdit();
    editArtist("x\b\r");   // typed into the wrong field, and taken back
    EXPECT_EQ(artists(), before);
    // Opens the artist and accepts it unchanged, which makes its row the current one for Delete.
    // Delete empties the field for all tracks, and undo must restore the differing artists.
    editArtist("\r");
    QTest::keyClick(fields, Qt::Key_Delete);
    EXPECT_FALSE(artists().contains("Guest"));
    QTest::keySequence(fields, undo);
    EXPECT_EQ(artists(), before);

    // What was typed in a box, and then undone there, doesn't reach earlier edits.
    editArtist("Family\r");
    // The first undo removes the x, and the other two find nothing more in this box. They must not
    // go on to the artist that was written before.
    typeInto(find(view, "Album"), "x");
    for (int i = 0; i < 3; ++i)
        QTest::keySequence(find(view, "Album"), undo);
    EXPECT_EQ(artists().count("Family"), session().disc.tracks().size());
}

TEST_F(Editing, TakesTheTotalOfDiscsInWords)
{
    openWithDisc();
    // The first number becomes the disc and the second one the total, joined by a slash: 2 of 3 is
    // written as 2/3. Without a second number there is no slash, and a text without digits is kept
    // as typed.
    const std::pair<const char *, const wchar_t *> cases[] = {{"2 of 3", L"2/3"},
                                                              {"CD 1", L"1"},
                                                              {"Disque n° 2", L"2"},
                                                              {"Disc 2 von 2", L"2/2"},
                                                              {"Bonus", L"Bonus"}};
    for (const auto &[typed, written] : cases) {
        typeInto(find(view, "Disc"), typed);
        QTest::keyClick(find(view, "Disc"), Qt::Key_Return);
        EXPECT_EQ(session().disc.tracks()[0].tags.GetValue(L"Disc"), written);
    }
}

TEST_F(Editing, TogglesTheCompilationAsItWasShown)
{
    openWithDisc();
    auto *const compilation = find<QCheckBox>(view, "compilation");
    // A point near the left edge, at half the height, lies on the mark of the check box and not in
    // the space beside its label.
    const QPoint mark(8, compilation->height() / 2);
    const auto typeVariousArtists = [&] {   // which ticks the box when the field is left
        session().disc.clearMeta();
        find(view, "Album Artist")->setFocus();
        processEvents();
        ASSERT_FALSE(compilation->isChecked());
        typeInto(find(view, "Album Artist"), "Various Artists");
    };
    // The click takes the focus from the field, which ticks the box by itself. The user clicked a
    // box without a tick and wants one, so the click must not remove it again.
    typeVariousArtists();
    QTest::mouseClick(compilation, Qt::LeftButton, {}, mark);
    EXPECT_TRUE(session().disc.isCompilation());

    typeVariousArtists();
    // As above, but events are handled between press and release, so the box has time to show its
    // new tick while the button is down. The result has to be the same.
    QTest::mousePress(compilation, Qt::LeftButton, {}, mark);
    processEvents();
    QTest::mouseRelease(compilation, Qt::LeftButton, {}, mark);
    EXPECT_TRUE(session().disc.isCompilation());

    // With the keyboard, the tick is visible before the space bar is pressed. The key is then
    // meant to remove it, so here the outcome is the opposite of a click.
    typeVariousArtists();
    while (!compilation->hasFocus())
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    processEvents();
    EXPECT_TRUE(compilation->isChecked());
    QTest::keyClick(compilation, Qt::Key_Space);
    EXPECT_FALSE(session().disc.isCompilation());
}

// They show further boxes or columns, which would move the tracks.
TEST_F(Editing, UnticksTheTrackThatIsClickedAfterATextWasTyped)
{
    openWithDisc();
    auto *const tracks = find<QTableView>(view, "tracks");
    const auto areArtistsShown = [&] {
        return !tracks->isColumnHidden(static_cast<int>(TrackColumn::Artist));
    };
    // The position is taken before the text is typed, since it stands for what the user aims at.
    // It is used in both rounds, so the rows must not have moved after the first one.
    const QRect cell = tracks->visualRect(tracks->model()->index(1, static_cast<int>(TrackColumn::Check)));
    const QPoint mark(cell.left() + scaled(Metrics::tableMargin + 6), cell.center().y());
    const QPoint place = tracks->viewport()->mapTo(window, mark);
    for (const auto &[field, text] : {std::pair("Album Artist", "Various Artists"), {"Genre", "Classical"}}) {
        const bool wasChecked = session().disc.tracks()[1].checked;
        find(view, field)->setFocus();
        typeInto(QApplication::focusWidget(), text);
        // The press goes to the native window, so Qt finds the widget under the pointer itself. If
        // the layout moved before the release, the click would miss the check mark.
        QTest::mousePress(window->windowHandle(), Qt::LeftButton, {}, place);
        processEvents();
        // The artist column has to wait until the button is released. In the second round it is
        // visible already, so the check is limited to the album artist.
        EXPECT_FALSE(areArtistsShown() && field == std::string("Album Artist"));
        QTest::mouseRelease(window->windowHandle(), Qt::LeftButton, {}, place);
        // The first round removes the check mark and the second one sets it again, so the state is
        // compared with the one before the click.
        EXPECT_NE(session().disc.tracks()[1].checked, wasChecked) << field;
        EXPECT_TRUE(waitUntil(areArtistsShown));
    }
    EXPECT_TRUE(waitUntil([this] { return find(view, "classical")->isVisible(); }));
}

TEST_F(Editing, OpensTheNextTitleWithEnter)
{
    openWithDisc();
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    tracks->beginEdit(0, static_cast<int>(TrackColumn::Title));
    for (const char *title : {"one", "3 of 4"}) {
        QTest::keyClicks(QApplication::focusWidget(), title);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    }
    EXPECT_EQ(cell(0, TrackColumn::Title), "one");
    EXPECT_EQ(cell(1, TrackColumn::Title), "3 of 4");
    // The second title begins with a digit. If the list had received it in place of the editor,
    // the track would now have a rating.
    EXPECT_EQ(session().disc.tracks()[1].rating(), 0);
}

TEST_F(Editing, ChangesAllTitlesFromTheMenuUnlessTracksAreSelected)
{
    openWithDisc();
    session().disc.editTags([](TrackTags &tags) {
        // Track 1 becomes Singer 1 / Song 1, for example. Detection keeps the part before the
        // slash as the title and makes the other part the artist.
        for (size_t track = 0; track < tags.size(); ++track)
            tags[track].SetValue(L"Title", XStr::Printf(L"Singer %u / Song %u", track, track));
    });
    const auto titles = [this] {
        return cell(0, TrackColumn::Title) + '|' + cell(1, TrackColumn::Title) + '|' +
               cell(2, TrackColumn::Title);
    };
    // The menu is opened on the second track, but no track is selected, so the command applies to
    // the whole disc.
    triggerForTrack(1, "Detect Artists in Titles");
    EXPECT_EQ(titles(), "Singer 0|Singer 1|Singer 2");
    const QSignalSpy highlights(find<QTableView>(view, "tracks")->selectionModel(),
                                &QItemSelectionModel::selectionChanged);
    triggerForTrack(1, "Swap Artist and Title");
    EXPECT_EQ(titles(), "Song 0|Song 1|Song 2");
    EXPECT_TRUE(highlights.isEmpty()) << "as if the menu were for one track";
    // A selected row limits the command to itself: only this title changes back, from Song 1 to
    // Singer 1.
    find<QTableView>(view, "tracks")->selectRow(1);
    triggerForTrack(1, "Swap Artist and Title");
    EXPECT_EQ(titles(), "Song 0|Singer 1|Song 2");
    // The menu opens on a row outside the selection, so the selection moves there first. Only the
    // third title is swapped, and the second one stays.
    triggerForTrack(2, "Swap Artist and Title");
    EXPECT_EQ(titles(), "Song 0|Singer 1|Singer 2") << "the click selects another track";
}

TEST_F(Editing, ReplacesAllOfADefaultTitleThatIsDoubleClickedWhileItIsOpen)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return session().canRip(); }));
    find<ZKTTableView>(view, "tracks")->beginEdit(0, static_cast<int>(TrackColumn::Title));
    // A double click in a QLineEdit selects one word, which would leave a part of a default title
    // like Track 1. Here, the typed text has to replace the number too, even though a single click
    // has placed the cursor before.
    for (const char *title : {"one", "two"}) {
        QTest::mouseClick(QApplication::focusWidget(), Qt::LeftButton, {}, {12, 8});
        QTest::mouseDClick(QApplication::focusWidget(), Qt::LeftButton, {}, {12, 8});
        QTest::keyClicks(QApplication::focusWidget(), title);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);   // opens the next one
    }
    EXPECT_EQ(cell(0, TrackColumn::Title), "one");
    EXPECT_EQ(cell(1, TrackColumn::Title), "two");
}

TEST_F(Editing, PastesAllTitlesFromTheMenusOfAnOpenOne)
{
    openWithDisc();
    for (const bool isMainMenu : {false, true}) {
        // The last line differs between the rounds, so the second one can't pass with the titles
        // of the first.
        const QString last = isMainMenu ? "six" : "three";
        find<ZKTTableView>(view, "tracks")->beginEdit(0, static_cast<int>(TrackColumn::Title));
        QApplication::clipboard()->setText("one\ntwo\n" + last);
        if (isMainMenu) {
            find<QAction>(window, "paste")->trigger();
        } else {
            QWidget *const field = QApplication::focusWidget();
            // The context menu of a line edit opens without blocking, so the test can send the
            // event and then fetch the menu as the active popup.
            QContextMenuEvent event(QContextMenuEvent::Mouse, {5, 5}, field->mapToGlobal(QPoint(5, 5)));
            QApplication::sendEvent(field, &event);
            auto *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
            ASSERT_TRUE(menu);
            // The text of the action may be followed by its shortcut, so only the beginning is
            // compared.
            for (QAction *const action : menu->actions())
                if (action->text().startsWith("&Paste"))
                    action->trigger();
            menu->close();
        }
        replaceTyped();
        EXPECT_EQ(cell(2, TrackColumn::Title), last);
    }
}

TEST_F(Editing, AsksBeforeATextFromTheClipboardReplacesTypedTitles)
{
    openWithDisc();
    auto *const tracks = find<QTableView>(view, "tracks");
    const std::function<void()> commands[] = {[this] { view->onPasteMetadata(); },
                                              [=] { QTest::keySequence(tracks, QKeySequence::Paste); }};
    // The letter has three lines and the disc three tracks, so it passes for a list of titles.
    // This is the accident that the question is there for.
    QApplication::clipboard()->setText("Dear Ann,\nsee you\ntomorrow");
    commands[0]();
    EXPECT_EQ(cell(0, TrackColumn::Title), "Dear Ann,") << "nothing was typed";
    for (const auto &paste : commands) {
        // A change through the model counts as typed, unlike the titles that came with the disc.
        // It is made again in each round, since accepting replaces it.
        tracks->model()->setData(tracks->model()->index(0, static_cast<int>(TrackColumn::Title)), "Typed");
        // Cancel must leave the typed title in place, so the same paste can be tried again and
        // accepted.
        paste();
        click(waitForSheet(), "cancel");
        EXPECT_EQ(cell(0, TrackColumn::Title), "Typed");
        paste();
        click(waitForSheet(), "accept");
        EXPECT_EQ(cell(0, TrackColumn::Title), "Dear Ann,");
    }
}

TEST_F(Editing, AsksBeforeTypedTitlesAreCleared)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return session().canRip(); }));
    find<QTableView>(view, "tracks")
        ->model()
        ->setData(find<QTableView>(view, "tracks")->model()->index(0, static_cast<int>(TrackColumn::Title)),
                  "Typed");
    for (const char *const answer : {"cancel", "accept"}) {
        // In the second round, this shows that cancel has kept the title. The check after the loop
        // shows that accept has cleared it.
        EXPECT_EQ(cell(0, TrackColumn::Title), "Typed");
        click(view, "menu");
        auto *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        // Mnemonics are removed before the comparison. The entry is clicked at its place in the
        // menu, so that the menu closes before the question opens, as it does for a user.
        for (QAction *const action : menu->actions())
            if (action->text().remove('&') == "Clear Metadata")
                QTest::mouseClick(menu, Qt::LeftButton, {}, menu->actionGeometry(action).center());
        checkLooks(waitForSheet(), "ripper-clear-metadata");
        click(waitForSheet(), answer);
    }
    EXPECT_EQ(cell(0, TrackColumn::Title), "Track 1");
}

// Triggers the entry of a provider in the first submenu that addProviderMenus creates. If no entry
// has this exact text, nothing happens, and the test then fails at its next wait.
static void retrieveFrom(const QString &provider, CDRipperMainView *view)
{
    QMenu menu;
    addProviderMenus(menu, view->session(), view);
    for (QAction *const action : menu.actions()[0]->menu()->actions())
        if (action->text() == provider)
            action->trigger();
}

TEST_F(Editing, AsksBeforeRatingsAreCleared)
{
    openWithDisc();
    QAbstractItemModel *const tracks = find<QTableView>(view, "tracks")->model();
    tracks->setData(tracks->index(1, static_cast<int>(TrackColumn::Rating)), 4);
    // A rating alone is no reason to ask before a lookup. Clearing removes ratings as well, so the
    // question does come below.
    EXPECT_FALSE(wouldLoseEdits(session().disc.trackList()->metadata())) << "a lookup keeps them";
    view->onClearMetadata();
    click(waitForSheet(), "accept");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Track 2");
}

TEST_F(Editing, KeepsTheNamesOfASearchWhoseReleaseIsDeclined)
{
    openWithDisc();
    // No question is answered here, since nothing was typed so far. The title typed next is what
    // makes the release need a confirmation.
    view->onClearMetadata();
    QAbstractItemModel *const tracks = find<QTableView>(view, "tracks")->model();
    tracks->setData(tracks->index(1, static_cast<int>(TrackColumn::Title)), "Typed");
    view->onManualSearch();
    typeInto(find(window, "artist"), "Band");
    typeInto(find(window, "album"), "Tides\r");
    ASSERT_TRUE(waitUntil([this] { return find(window, "apply")->isEnabled(); }));
    click(window, "apply");
    // Declining the release protects the typed title. Artist and album were empty before the
    // search, so the names typed there are kept for the disc.
    click(waitForSheet(), "cancel");
    EXPECT_EQ(find<QLineEdit>(view, "Artist")->text(), "Band");
    EXPECT_EQ(find<QLineEdit>(view, "Album")->text(), "Tides");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Typed");
}

TEST_F(Editing, AsksBeforeTypedTitlesAreReplacedByOthers)
{
    openWithDisc();
    const auto type = [this] {
        QAbstractItemModel *const tracks = find<QTableView>(view, "tracks")->model();
        tracks->setData(tracks->index(1, static_cast<int>(TrackColumn::Title)), "Typed");
    };
    // Each way of editing leaves Typed as the title of the second track, so that the loop can
    // check them alike.
    const auto paste = [this] {
        QApplication::clipboard()->setText("One\nTyped\nThree");
        QMetaObject::invokeMethod(find(view, "tracks"), "paste");
    };
    // The titles are changed by a command after they were typed: Typed / Ann becomes Typed. They
    // still count as the user's own, so clearing has to ask.
    const auto detect = [this] {
        QAbstractItemModel *const tracks = find<QTableView>(view, "tracks")->model();
        for (int row = 0; row < 3; ++row)
            tracks->setData(tracks->index(row, static_cast<int>(TrackColumn::Title)), "Typed / Ann");
        detectArtistsInTitles(session().disc);
    };
    // Applies the release that the search offers and waits until the main view is back. If a title
    // was typed, the caller finds the question open at that point.
    const auto search = [this] {
        view->onManualSearch();
        ASSERT_TRUE(waitUntil([this] { return find(window, "apply")->isEnabled(); }));
        click(window, "apply");
        ASSERT_TRUE(waitUntil([this] { return window->currentPanel().get() == view; }));
    };
    // The title is what the second track has after the replacement: Song 2 from a lookup, or Track
    // 2 after clearing. repeatsLookup marks the commands that ask even if only artist and album
    // were typed.
    const struct {
        const char *name;
        std::function<void()> edit, replace;
        QString title;   // afterwards
        bool repeatsLookup = false;
    } cases[] = {
        {"refresh", paste, [this] { click(view, "refresh"); }, "Song 2", true},
        {"retrieve", type, [this] { retrieveFrom("MusicBrainz", view); }, "Song 2", true},
        {"clear", paste, [this] { view->onClearMetadata(); }, "Track 2"},
        {"detected", detect, [this] { view->onClearMetadata(); }, "Track 2"},
        {"search", type, search, "Song 2"},
    };
    for (const auto &[name, edit, replace, title, repeatsLookup] : cases) {
        SCOPED_TRACE(name);
        const auto isReplaced = [&] { return isDiscReady() && cell(1, TrackColumn::Title) == title; };
        // First, just the artist and the album are typed. Clearing and searching then go ahead
        // without a question, and after a repeated lookup one answer is enough.
        typeInto(find(view, "Artist"), "Ferries\r");
        typeInto(find(view, "Album"), "Salt\r");
        replace();
        if (repeatsLookup)   // otherwise, these words may be for a search
            click(waitForSheet(), "accept");
        EXPECT_FALSE(QApplication::activeModalWidget());
        EXPECT_TRUE(waitUntil(isReplaced));
        // Now there is a typed title, so each command has to ask. Cancel keeps it, and the second
        // attempt is accepted.
        edit();
        if (name == std::string("search"))
            reinsertDisc();   // the titles then come from the cache
        replace();
        checkLooks(waitForSheet(), QString("ripper-typed-titles-") + name);
        click(waitForSheet(), "cancel");
        processEvents();
        EXPECT_EQ(cell(1, TrackColumn::Title), "Typed");
        replace();
        click(waitForSheet(), "accept");
        EXPECT_TRUE(waitUntil(isReplaced));
    }

    click(view, "refresh");   // a lookup may find another edition than the one that was just chosen
    click(waitForSheet(), "accept");
    EXPECT_TRUE(waitUntil([this] { return isDiscReady(); }));
    // The disc now has what the lookup found and nothing of the user's, so another refresh goes
    // ahead without a question.
    click(view, "refresh");
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST_F(Editing, AsksBeforeTheTypedDetailsOfAnAlbumAreReplaced)
{
    openWithDisc();
    for (const wchar_t *const field : {L"Year", L"Genre", L"Disc"}) {
        SCOPED_TRACE(toQ(field).toStdString());
        // Each round ends with a cleared disc, so in the next one this field is the only typed
        // value, and has to cause the question by itself.
        session().fields.metaEdit(field, L"1987");
        click(view, "refresh");
        click(waitForSheet(), "cancel");
        EXPECT_EQ(session().disc.firstTrackTags().GetValue(field), L"1987");
        view->onClearMetadata();
        click(waitForSheet(), "accept");
        EXPECT_EQ(session().disc.firstTrackTags().GetValue(field), L"");
    }
}

TEST_F(Editing, AsksBeforeAChosenCoverIsReplaced)
{
    openWithDisc();
    const auto pictures = [this] { return artWorkElems(session().disc.firstTrackTags()); };
    // The cover found by the lookup is kept for comparison, because a refresh has to bring it back
    // in place of the chosen one.
    const ArtworkList found = pictures(), chosen = {{FrontCoverType, {}, MakePicture(200, 200, 90)}};
    const auto clear = [this] { view->onClearMetadata(); };
    const auto refresh = [this] { click(view, "refresh"); };
    const std::pair<std::function<void()>, ArtworkList> cases[] = {{clear, {}}, {refresh, found}};
    for (const auto &[replace, next] : cases) {
        session().disc.setPictures(chosen);
        // After the disc was taken out and inserted again, the picture must still count as chosen,
        // not as found.
        reinsertDisc();
        replace();
        click(waitForSheet(), "cancel");
        EXPECT_TRUE(pictures() == chosen);
        replace();
        click(waitForSheet(), "accept");
        EXPECT_TRUE(waitUntil([&] { return isDiscReady() && pictures() == next; }));
    }
    // The cover comes from the lookup again, so there is nothing left to ask about.
    refresh();
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST_F(Editing, KeepsACoverThatWasJustChosen)
{
    openWithDisc();
    // The longer side is reduced to 3000 and the other in proportion: 3600 x 1800 becomes 3000 x
    // 1500. The checks use that size to see that the work has finished and reached the tags.
    folder.Write("photo.png", MakePicture(3600, 1800, 40));   // is shrunk in the background
    const auto choose = [this] {
        EXPECT_TRUE(dropOn(find(view, "albumArt"), {PathFromOS(folder / "photo.png").c_str()}));
    };
    const auto coverSize = [](const CDDATrackList &shown) {
        return artWorkElems(shown.trackRecords()[2]->MetaData.Get()).at(0).artworkInfoLines()[0];
    };
    choose();
    // The window closes directly after the drop, probably before the picture is ready. Closing has
    // to wait for it, or the disc would come back without a cover.
    closeAllWindows();
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_EQ(coverSize(*session().disc.trackList()), L"3000 x 1500");

    session().disc.setPictures({});
    // Holds the track list beyond its time in the window. The disc is taken out of view right
    // after the drop, and the cover must still get into this list.
    const CDDATrackList::Pointer shown = session().disc.trackList();
    choose();
    session().disc.setTrackList(nullptr);
    EXPECT_EQ(coverSize(*shown), L"3000 x 1500");
}

TEST_F(Editing, PastesATitleFromTheMenuIntoTheRowThatWasBeingEdited)
{
    openWithDisc();
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    tracks->beginEdit(0, static_cast<int>(TrackColumn::Title));
    QTest::keyClicks(QApplication::focusWidget(), "one");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);   // opens the next one
    tracks->commitEdit();                                           // as the menu does
    QApplication::clipboard()->setText("two");
    // The editor is closed by now and no row is selected, so the paste has to go by the row that
    // was edited last. That is the second one, not the first.
    QMetaObject::invokeMethod(tracks, "paste");
    EXPECT_EQ(cell(0, TrackColumn::Title), "one");
    EXPECT_EQ(cell(1, TrackColumn::Title), "two");
    EXPECT_TRUE(tracks->selectedRows().isEmpty());
}

// The list is refreshed while an editor is open, for example when a check for existing files ends.
TEST_F(Editing, ReplacesTheOldTitleAfterARefresh)
{
    openWithDisc();
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    tracks->beginEdit(0, static_cast<int>(TrackColumn::Title));
    // A refresh sets the text of the open editor anew. It must stay selected, or the typed word
    // would be added to the old title.
    Q_EMIT session().disc.outputsChanged();
    QTest::keyClicks(QApplication::focusWidget(), "one");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(cell(0, TrackColumn::Title), "one");
    // Return has opened the second title, which now changes below its editor. The typed word has
    // to replace the new text as well.
    session().disc.editTags([](TrackTags &tags) { tags[1].SetValue(L"Title", L"Retrieved"); });
    QTest::keyClicks(QApplication::focusWidget(), "two");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(cell(1, TrackColumn::Title), "two");
}

TEST_F(Editing, DownInTheGenreBoxOpensItsList)
{
    openWithDisc();
    session().disc.editTags([](TrackTags &tags) { tags[1].SetValue(L"Genre", L"Jazz"); });
    // Genre names the line edit within the combo box; its parent is the box itself, which handles
    // the keys for the list.
    QWidget *const genre = find(view, "Genre")->parentWidget();
    genre->setFocus();
    // In a plain combo box, Down would choose the next entry at once and write it to the tracks.
    // Here it must only open the list, so the second track still has Jazz.
    QTest::keyClick(genre, Qt::Key_Down);
    ASSERT_TRUE(QApplication::activePopupWidget());
    EXPECT_EQ(cell(1, TrackColumn::Genre), "Jazz");
    QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), Qt::Key_Down);
    // The chosen entry is written to the whole disc, so both tracks agree. Undo then has to return
    // Jazz to the second track alone.
    QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), Qt::Key_Return);
    EXPECT_NE(cell(0, TrackColumn::Genre), "");
    EXPECT_EQ(cell(1, TrackColumn::Genre), cell(0, TrackColumn::Genre));
    QTest::keySequence(find(view, "Genre"), QKeySequence::Undo);
    EXPECT_EQ(cell(1, TrackColumn::Genre), "Jazz");

    session().disc.editTags([](TrackTags &tags) {
        for (NTag &tag : tags)
            tag.SetValue(L"Genre", L"Jazz");
    });
    QTest::keyClick(genre, Qt::Key_Down);
    // Return without a move accepts the entry on which the list opened. That has to be the current
    // genre and not the first in the list.
    QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), Qt::Key_Return);
    EXPECT_EQ(cell(1, TrackColumn::Genre), "Jazz");
}

TEST_F(Editing, OffersAGenreThatWasAddedSinceTheWindowOpened)
{
    openWithDisc();
    auto *const genre = static_cast<QComboBox *>(find(view, "Genre")->parentWidget());
    typeInto(find(view, "Genre"), "Typed");
    // The stored list changes after the box was filled, so the box has to read it again when it
    // opens. The typed text must survive this.
    SaveGenreList(L"Jazz\nZydeco");
    genre->showPopup();
    EXPECT_EQ(genre->currentText(), "Typed");
    // End goes to the last entry, which is the one that was added.
    QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), Qt::Key_End);
    QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), Qt::Key_Return);
    EXPECT_EQ(cell(1, TrackColumn::Genre), "Zydeco");
}

TEST_F(Editing, KeepsATypedGenreWithWhichAnotherOneBegins)
{
    openWithDisc();
    QWidget *const genre = find(view, "Genre");
    genre->setFocus();
    // An editable combo box completes a text while it is typed. If a longer genre begins with this
    // word, Tab must not accept the added rest.
    typeInto(genre, "Christian");
    QTest::keyClick(genre, Qt::Key_Tab);
    EXPECT_EQ(cell(0, TrackColumn::Genre), "Christian");
}

TEST_F(Editing, CorrectsTheArtistOfAllTracksAfterTheTitles)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return session().canRip(); }));
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    // Opens one title and types through to the end of the disc, as Return moves on to the next
    // track. After the last one, no editor is open.
    const auto typeTitlesFrom = [&](size_t first) {
        tracks->beginEdit(static_cast<int>(first), static_cast<int>(TrackColumn::Title));
        for (size_t track = first; track < disc.Tracks.size(); ++track) {
            QTest::keyClicks(QApplication::focusWidget(), "title");
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        }
    };
    const auto typeArtist = [&](const QString &artist) {
        typeInto(find(view, "Artist"), artist);
        QTest::keyClick(find(view, "Artist"), Qt::Key_Return);
    };
    const auto artists = [this] {
        QStringList all;
        for (const TrackInfo &track : session().disc.tracks())
            all << toQ(track.tags.GetValue(L"Artist"));
        return all.join(' ');
    };
    typeArtist("Beatels");
    typeTitlesFrom(0);
    // The titles of the whole disc were typed since the first artist, so the corrected name is for
    // all tracks and not for the last one alone.
    typeArtist("Beatles");
    EXPECT_EQ(artists(), "Beatles Beatles Beatles");

    // Starting at the last index types a single title. The artist that follows then belongs to
    // this track.
    typeTitlesFrom(disc.Tracks.size() - 1);   // only this one
    typeArtist("Guest");
    EXPECT_EQ(artists(), "Beatles Beatles Guest");
    // The titles are typed from the first to the last again, but the last track now has its own
    // artist. Band replaces just that one, and the others keep theirs.
    typeTitlesFrom(0);
    typeArtist("Band");
    EXPECT_EQ(artists(), "Beatles Beatles Band");
}

TEST_F(Editing, AsksBeforeRippingWhetherANewArtistIsForAllTracks)
{
    openWithDisc();
    // Sets the album artist too, so that a correction for the whole disc has to change both. The
    // folder that is checked at the end would otherwise keep the wrong name.
    session().disc.editTags([](TrackTags &tags) {
        for (NTag &tag : tags) {
            tag.SetValue(L"Artist", L"Beatels");
            tag.SetValue(L"Album Artist", L"Beatels");   // as from a lookup
        }
    });
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    const auto typeArtist = [&](const char *artist) {
        // With a track selected, a new artist could mean this track or the disc. That is why the
        // program has to ask when Rip is clicked.
        tracks->selectRow(0);   // as after its title was typed
        typeInto(find(view, "Artist"), artist);
        click(view, "rip");   // without Return
    };
    // A change of case alone is enough for the question.
    typeArtist("BEATELS");
    click(waitForSheet(), "cancel");
    typeArtist("Beatles");
    // While the question is open, the other tracks still have the old artist, so nothing has been
    // decided in advance.
    EXPECT_EQ(cell(1, TrackColumn::Artist), "Beatels");
    checkLooks(waitForSheet(), "ripper-new-artist");
    // This choice applies the name to all tracks. A single artist folder in Music shows that no
    // file went to the old one.
    click(waitForSheet(), "choice1");
    ASSERT_TRUE(waitUntil([this] { return !session().isRipping() && !session().isRipPending(); }));
    EXPECT_THAT(folder.Run("ls home/Music/*"), testing::StartsWith("Salt Almanac\n"));
    EXPECT_EQ(folder.Run("ls home/Music"), "Beatles\n");
}

TEST_F(Editing, AsksBeforeRippingAMistypedYear)
{
    openWithDisc();
    typeInto(find(view, "Year"), "20003");
    click(view, "rip");   // without Return
    // Clicking the button takes the focus from the box, so the year is written before it is
    // checked. The question shows it as typed.
    EXPECT_TRUE(textsOf(waitForSheet()).contains("20003"));
    click(waitForSheet(), "cancel");
    EXPECT_FALSE(session().isRipping() || session().isRipPending());
    click(view, "rip");
    // Accepting is enough to rip with the unusual year, and the file gets it unchanged.
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(folder.Run("metaflac --show-tag=DATE 'home/" + album + "01 Lantern Ferries - Song 1.flac'"),
                testing::HasSubstr("=20003\n"));
}

TEST_F(Editing, ShowsANewFieldAlsoWhileAnotherIsAdded)
{
    openWithDisc();
    auto *const fields = find<ZKTTableView>(view, "fields");
    QTest::mouseClick(find(view, "Comment"), Qt::LeftButton);
    QTest::keyClicks(find(view, "Comment"), "adds a field when it loses the focus");
    // This click does two things: the comment loses the focus and adds its field, and the button
    // adds another one and opens it. The list must keep the editor and scroll to it although its
    // rows change meanwhile.
    QTest::mouseClick(find(view, "addField"), Qt::LeftButton);
    EXPECT_TRUE(fields->isEditing());
    EXPECT_TRUE(fields->viewport()->rect().contains(fields->visualRect(fields->currentIndex())));
}

TEST_F(Editing, OpensTheValueOfANewFieldAfterItsName)
{
    openWithDisc();
    QTest::mouseClick(find(view, "addField"), Qt::LeftButton);
    // The first Return ends the name and opens the value beside it, the second one writes the
    // value to the tracks. After that, no further editor may open.
    for (const char *text : {"Conductor", "Genson"}) {
        QTest::keyClicks(QApplication::focusWidget(), text);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    }
    for (const TrackInfo &track : session().disc.tracks())
        EXPECT_EQ(track.tags.GetValue(L"Conductor"), L"Genson");
    EXPECT_FALSE(find<ZKTTableView>(view, "fields")->isEditing());

    const int rows = session().fields.rowCount();
    QTest::mouseClick(find(view, "addField"), Qt::LeftButton);
    // The name is compared without regard to case, so genre means the existing Genre. The value
    // goes there, and the number of rows stays the same.
    for (const char *text : {"genre", "Dub"}) {   // this field exists
        QTest::keyClicks(QApplication::focusWidget(), text);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    }
    EXPECT_EQ(session().disc.tracks()[1].tags.GetValue(L"Genre"), L"Dub");
    EXPECT_EQ(session().fields.rowCount(), rows);
}

TEST_F(Editing, WritesToAllTracksAfterOneTitleWasCorrected)
{
    openWithDisc();
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    tracks->beginEdit(0, static_cast<int>(TrackColumn::Title));
    QTest::keyClicks(QApplication::focusWidget(), "title");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);   // opens the next one
    // The click ends the edit of the second title, which Return had opened. That track was not
    // chosen by the user, so the artist must go to the whole disc.
    QTest::mouseClick(find(view, "Artist"), Qt::LeftButton);
    typeInto(find(view, "Artist"), "Band");
    QTest::keyClick(find(view, "Artist"), Qt::Key_Return);
    for (const TrackInfo &track : session().disc.tracks())
        EXPECT_EQ(track.tags.GetValue(L"Artist"), L"Band");
}

TEST_F(Editing, SelectsOnlyTheTrackWhoseTitleIsClicked)
{
    openWithDisc();
    auto *const tracks = find<ZKTTableView>(view, "tracks");
    // A click into a complete selection could keep it, and later keys would then change the whole
    // disc. The click has to reduce it to one row.
    tracks->selectAll();
    const QModelIndex title = tracks->model()->index(1, static_cast<int>(TrackColumn::Title));
    QTest::mouseClick(tracks->viewport(), Qt::LeftButton, {}, tracks->visualRect(title).center());
    // In a Qt list, an editor may open with a delay, since a second click could still follow. So
    // the test waits for it.
    EXPECT_TRUE(waitUntil([&] { return tracks->isEditing(); }));
    EXPECT_EQ(tracks->selectedRows(), QList{1});
}

TEST_F(Editing, KeepsWhatIsBeingTypedWhenTheDiscIsRemoved)
{
    openWithDisc();
    // The window lets go of the track list when the disc leaves. This pointer keeps it alive, so
    // the tags can be read after that.
    const CDDATrackList::Pointer shown = session().disc.trackList();
    const auto removeDisc = [&] {
        drives.Remove(0);
        return waitUntil([this] { return !session().disc.trackList(); });
    };
    // The album is left without Return or a change of focus, so the removal itself has to write
    // it.
    typeInto(find(view, "Album"), "Typed Album");
    ASSERT_TRUE(removeDisc());
    EXPECT_EQ(shown->trackRecords()[1]->MetaData.GetValue(L"Album"), L"Typed Album");

    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return session().canRip(); }));
    const CDDATrackList::Pointer again = session().disc.trackList();
    find<ZKTTableView>(view, "tracks")->beginEdit(1, static_cast<int>(TrackColumn::Title));
    QTest::keyClicks(QApplication::focusWidget(), "Typed Title");
    // In an inactive window, the editor doesn't have the focus whose loss could write the text.
    // The removal has to do it here too.
    QApplication::setActiveWindow(nullptr);   // the user is in another program
    ASSERT_TRUE(removeDisc());
    EXPECT_EQ(again->trackRecords()[1]->MetaData.GetValue(L"Title"), L"Typed Title");
    QApplication::setActiveWindow(window);
    EXPECT_EQ(QApplication::focusWidget(), find(view, "tracks"));   // and not a button
}

TEST_F(Editing, KeepsItsTitlesAlthoughAnotherWindowShowsTheDisc)
{
    addToLookupServer(disc, {});
    openWindow();
    // Taken before the second window opens, as session() then means the newer one.
    RipperSession &first = session();
    openWindow();
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([&] { return first.canRip() && !first.isPreparing() && isDiscReady(); }));
    // Only the first window changes the title. When the disc leaves, both let go of it, and the
    // second must not store its older copy over the edit.
    first.disc.editTags([](TrackTags &tags) { tags[1].SetValue(L"Title", L"Mine"); });
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([&] { return !first.disc.trackList() && !session().disc.trackList(); }));
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_EQ(cell(1, TrackColumn::Title), "Mine");
}

TEST_F(Editing, ClosesTheReviewWhenTheDiscChanges)
{
    openWithDisc();
    view->onReviewMetadata();
    QDialog *review = waitForSheet();
    QAbstractItemModel *model = find<QTableView>(review, "review")->model();
    // Row 8 holds the title of the first track, and column 1 its value. Smart capitalization turns
    // the first SONG into The First Song.
    model->setData(model->index(8, 1), "the first SONG");
    click(review, "smartCapitalize");
    checkLooks(review, "review");
    click(review, "accept");
    EXPECT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "The First Song"; }));

    view->onReviewMetadata();
    // The pointer becomes null when the dialog is deleted. If the review stayed open, accepting it
    // could write the titles of one disc to another.
    const QPointer<QDialog> open = waitForSheet();
    drives.Insert(0, {.Tracks = {{160}, {150}, {150}}});
    EXPECT_TRUE(waitUntil([&] { return !open; }));
    EXPECT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "Track 1"; }));

    // The accepted titles were stored for the first disc, so they return with it, and the disc in
    // between has default titles.
    drives.Insert(0, disc);
    EXPECT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "The First Song"; }));
}

TEST_F(Editing, OpensTheNextTitleOfTheReviewWithEnter)
{
    openWithDisc();
    view->onReviewMetadata();
    QDialog *const review = waitForSheet();
    // With the artists shown, the rows of the titles are no longer next to each other. Return has
    // to skip the artists; otherwise two would become the artist of a track.
    find<QCheckBox>(review, "showTrackArtists")->setChecked(true);
    find<ZKTTableView>(review, "review")->beginEdit(8, 1);
    for (const char *title : {"one", "two", "three"}) {
        QTest::keyClicks(review->focusWidget(), title);
        QTest::keyClick(review->focusWidget(), Qt::Key_Return);
    }
    click(review, "accept");
    EXPECT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "one"; }));
    EXPECT_EQ(cell(1, TrackColumn::Title), "two");
    EXPECT_EQ(cell(2, TrackColumn::Title), "three");
    EXPECT_EQ(session().disc.tracks()[0].tags.GetValue(L"Artist"), L"Lantern Ferries");
}

TEST_F(Editing, KeepsTextThatIsBeingTypedWhenTheDiscLeavesTheDrive)
{
    openWithDisc();
    auto *const album = find<QLineEdit>(view, "Album");
    album->setFocus();
    typeInto(album, "Tides");
    // The text has neither been confirmed nor has the box lost the focus. It must be stored with
    // the disc to be there when it returns.
    reinsertDisc();
    EXPECT_EQ(album->text(), "Tides");

    auto *const tracks = find<QTableView>(view, "tracks");
    tracks->selectRow(1);
    // F2 opens the title of the selected row. A half typed title in the list is kept in the same
    // way as a text in a box.
    QTest::keyClick(tracks, Qt::Key_F2);
    typeInto(QApplication::focusWidget(), "Half a title");
    reinsertDisc();
    EXPECT_EQ(cell(1, TrackColumn::Title), "Half a title");
}

TEST_F(Editing, ShowsTheManualSearchUntilAnUnknownDiscIsRemoved)
{
    // With 0, the search opens by itself if the lookup doesn't know the disc. The tests below that
    // rely on this set it as well.
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return window->currentPanel().get() != view; }));
    // This disc has no titles of its own, so the search must not mention CD-Text.
    EXPECT_FALSE(find(window, "releases")->accessibleDescription().contains("CD-Text"));
    checkLooks(window, "manual-search-unknown");
    drives.Remove(0);
    EXPECT_TRUE(waitUntil([this] { return window->currentPanel().get() == view; }));
}

TEST_F(Editing, OffersTheTitlesOnAnUnknownDisc)
{
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    disc.Title = "Garden Tapes";
    disc.Tracks[0].Title = "Gate";
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return window->currentPanel().get() != view; }));
    checkLooks(window, "manual-search-cd-text");
    // Takes the titles stored on the disc in place of a search result.
    click(window, "useDiscTitles");
    EXPECT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "Gate"; }));

    // Without metadata, a refresh finds nothing once more. The sheet then has to name the menu
    // through which the titles on the disc can be had, and the next lines take that way.
    session().disc.clearMeta();
    click(view, "refresh");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Retrieve Metadata From > CD-Text"));
    checkLooks(waitForSheet(), "nothing-found-cd-text");
    waitForSheet()->reject();
    retrieveFrom("CD-Text", view);
    EXPECT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "Gate"; }));
}

TEST_F(Editing, FindsTheTitlesByTheBarCodeOfTheCase)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    retrieveFrom("Bar Code Scan / Input", view);
    QDialog *question = waitForSheet();
    // Without a number there is nothing to look up, so the question can't be accepted yet.
    EXPECT_FALSE(find(question, "accept")->isEnabled());
    QTest::keyClicks(find(question, "barCode"), "0 94639 76182 7");
    click(question, "accept");
    ASSERT_TRUE(waitUntil([&] { return waitForSheet() != question; }));
    // The sheet repeats the number, so that a mistyped digit can be noticed.
    EXPECT_TRUE(textsOf(waitForSheet()).contains("The bar code was 0 94639 76182 7."));
    waitForSheet()->accept();

    addToLookupServer(disc, {});
    retrieveFrom("Bar Code Scan / Input", view);
    question = waitForSheet();
    auto *const number = find<QLineEdit>(question, "barCode");
    EXPECT_EQ(number->text(), "0 94639 76182 7");
    // The earlier number has 15 characters with its spaces, so position 14 is in front of the last
    // digit. Delete removes the 7, and a 1 takes its place.
    number->setCursorPosition(14);
    QTest::keyClick(number, Qt::Key_Delete);
    QTest::keyClicks(number, "1");
    checkLooks(question, "bar-code");
    QTest::keyClick(number, Qt::Key_Return);   // as scanners do
    EXPECT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "Song 1"; }));
    // The spaces are for reading only: the request contains the twelve digits without them, and it
    // is sent once.
    EXPECT_EQ(server.Requests("/ws/2/release?fmt=json&limit=25&query=barcode:094639761821 ").size(), 1u);
}

TEST_F(Editing, KeepsTheNamesThatWereTypedForASearch)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    view->onManualSearch();
    typeInto(find(window, "artist"), "Band");
    // Cancel closes the search but keeps the name. The disc had no artist, so this is better than
    // an empty field.
    click(window, "cancel");
    EXPECT_EQ(find<QLineEdit>(view, "Artist")->text(), "Band");
    view->onManualSearch();
    typeInto(find(window, "artist"), "Other");
    typeInto(find(window, "album"), "Tides");
    // This time, the disc leaves while the search is still open. The names have to be stored
    // before the search closes, and replace the one from the earlier search.
    reinsertDisc();
    EXPECT_EQ(find<QLineEdit>(view, "Artist")->text(), "Other");
    EXPECT_EQ(find<QLineEdit>(view, "Album")->text(), "Tides");
}

TEST_F(Editing, ReplacesTheNamesOfASearchOnlyByCorrectedOnes)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    // Opens the search, changes one field and cancels, so just the names are taken over and no
    // release.
    const auto search = [this](const char *field, const char *text) {
        view->onManualSearch();
        typeInto(find(window, field), text);
        click(window, "cancel");
    };
    search("artist", "Ann; Choir");
    // The second album replaces the first, because both come from a search. The artist isn't
    // touched in these rounds, and the shorter form that the search shows must not replace the
    // full one.
    search("album", "Tydes");
    search("album", "Tides");
    EXPECT_EQ(find<QLineEdit>(view, "Album")->text(), "Tides");
    EXPECT_EQ(find<QLineEdit>(view, "Artist")->text(), "Ann; Choir") << "the search starts with the first";

    // From here on the album comes from the lookup. A name from a search doesn't replace it, as it
    // may only be a way to find another edition.
    addToLookupServer(disc, {.Title = "Tides"});
    click(view, "refresh");
    ASSERT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "Song 1"; }));
    search("album", "Other");
    EXPECT_EQ(find<QLineEdit>(view, "Album")->text(), "Tides") << "this name was found";
}

TEST_F(Editing, LeavesTheNamesOfASearchToTheTitlesThatAreFoundLater)
{
    // With status 503 the service is unavailable, so the lookup fails and does not report the disc
    // as unknown.
    server.SetReply("/ws/2/", HttpReply(503));
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    view->onManualSearch();
    typeInto(find(window, "artist"), "Lantren Fery");
    typeInto(find(window, "album"), "Slat");
    click(window, "cancel");
    reinsertDisc();
    EXPECT_EQ(find<QLineEdit>(view, "Artist")->text(), "Lantren Fery");
    // The first value differs from the album in the field, so that setting Slat again is a real
    // change. From then on it is the user's own entry and no longer a word from a search.
    for (const wchar_t *const album : {L"Salt", L"Slat"})   // the second time, it is meant
        session().fields.metaEdit(L"Album", album);

    addToLookupServer(disc, {});
    reinsertDisc();
    EXPECT_EQ(cell(0, TrackColumn::Title), "Song 1");
    // The lookup replaces the artist, which came from the search alone, but keeps the album that
    // was entered in its field.
    EXPECT_EQ(find<QLineEdit>(view, "Artist")->text(), "Lantern Ferries");
    EXPECT_EQ(find<QLineEdit>(view, "Album")->text(), "Slat");
}

TEST_F(Editing, KeepsTheFullNamesOfASearchThatWasTriedWithFewerWords)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    view->onManualSearch();
    // Bnad is no part of the later name, so The Band counts as a correction and replaces it.
    typeInto(find(window, "artist"), "The Bnad\r");
    typeInto(find(window, "artist"), "The Band");
    typeInto(find(window, "album"), "The Miller's Tides, Live\r");
    // These words all occur in the full album name, apart from case and the ending of Miller's.
    // Such a text only widens the search, so the longer name is kept, also after the single word
    // Tides.
    typeInto(find(window, "album"), "miller tides\r");
    typeInto(find(window, "album"), "Tides");
    click(window, "cancel");
    EXPECT_EQ(find<QLineEdit>(view, "Artist")->text(), "The Band");
    EXPECT_EQ(find<QLineEdit>(view, "Album")->text(), "The Miller's Tides, Live");
}

TEST_F(Editing, KeepsTheCorrectionsOfASearch)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    view->onManualSearch();
    typeInto(find(window, "album"), "Ann Lee Live at Home\r");   // the artist belongs to the other field
    typeInto(find(window, "artist"), "Ann Lee");
    // This album also has fewer words than the one before, but the missing ones are now in the
    // artist field. So it is a correction, and the shorter name is kept.
    typeInto(find(window, "album"), "Live at Home\r");
    click(window, "cancel");
    EXPECT_EQ(find<QLineEdit>(view, "Album")->text(), "Live at Home");
}

TEST_F(Editing, StartsNoRipWhenTheUserTypesAfterTheManualSearch)
{
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return window->currentPanel().get() != view; }));
    window->currentPanel()->panelCancel();
    ASSERT_EQ(window->currentPanel().get(), view);
    ASSERT_TRUE(session().canRip());
    // The text contains a space, which would press a button that has the focus. After the search
    // closes, the focus must therefore not be on Rip.
    QTest::keyClicks(QApplication::focusWidget(), "My Album");
    EXPECT_TRUE(session().canRip());
    EXPECT_EQ(window->currentPanel().get(), view);
}

TEST_F(Editing, OpensNoManualSearchWhileTheUserIsTyping)
{
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    openWindow();
    // Opens an editor as soon as the disc appears, which is before its lookup has ended. The
    // search would take the keys away from it.
    const auto editing = QObject::connect(&session().disc, &ShownDisc::trackListChanged, view, [this] {
        find<ZKTTableView>(view, "tracks")->beginEdit(0, static_cast<int>(TrackColumn::Title));
    });
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return session().canRip(); }));
    // Gives a search that was queued the chance to open. Without this, the check could pass too
    // early.
    processEvents();
    EXPECT_EQ(window->currentPanel().get(), view);

    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    // The list must not open an editor this time, as the focus in the folder box alone has to hold
    // back the search.
    QObject::disconnect(editing);
    find<QComboBox>(view, "folder")->setFocus();
    // A different disc, so that nothing stored for the first one has an influence.
    drives.Insert(0, {.Tracks = {{200}}, .Seed = 3});
    ASSERT_TRUE(waitUntil([this] { return session().canRip(); }));
    processEvents();
    EXPECT_EQ(window->currentPanel().get(), view);
}

TEST_F(Editing, OffersTheManualSearchToUsersWhoAreOnTheirWayToAField)
{
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    openWindow();
    // Stands for a user who moves through the controls with Tab during the lookup, and has not
    // typed anything yet.
    const auto pressTab = QObject::connect(&session().disc, &ShownDisc::trackListChanged, view, [this] {
        find(view, "rip")->setFocus();
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    });
    drives.Insert(0, disc);
    // The note takes the place of the search, which would interrupt the user. It offers the search
    // with a button and goes away after that was used.
    const QWidget *const note = find(view, "noTitles");
    ASSERT_TRUE(waitUntil([&] { return note->isVisible(); }));
    EXPECT_EQ(window->currentPanel().get(), view);
    checkLooks(window, "ripper-no-titles");
    click(note->parentWidget(), "search");
    ASSERT_NE(window->currentPanel().get(), view);
    window->currentPanel()->panelCancel();
    EXPECT_FALSE(note->isVisible());

    // Who has pressed Rip can't type until the lookup ends.
    QObject::disconnect(pressTab);
    QObject::connect(&session().disc, &ShownDisc::trackListChanged, view, [this] {
        // The signal also comes when a disc leaves, and then there is nothing to rip.
        if (!session().disc.trackList())
            return;
        find(view, "Album")->setFocus();
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
        // The rip waits for the lookup and locks the fields meanwhile, so nobody is typing and the
        // search may open at once.
        view->onBeginRip();
    });
    drives.Insert(0, {.Tracks = {{200}}, .Seed = 3});
    EXPECT_TRUE(waitUntil([this] { return window->currentPanel().get() != view; }));
}

TEST_F(Editing, ShowsTheResultOfALookupBesideWhatTheUserIsTyping)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    click(view, "refresh");
    auto *const album = find<QLineEdit>(view, "Album");
    // With the focus in a text field, the result has to come as a message within the window. A
    // sheet would take the focus, and the second half of the name would be lost.
    album->setFocus();
    QTest::keyClicks(album, "Night ");
    const QWidget *const note = find(view, "message");
    ASSERT_TRUE(waitUntil([&] { return note->isVisible(); }));
    QTest::keyClicks(QApplication::focusWidget(), "Trains");
    EXPECT_EQ(album->text(), "Night Trains");
    checkLooks(window, "ripper-message");
    click(view, "closeMessage");
    EXPECT_FALSE(note->isVisible());

    // The note that was found above belongs to this first window. Its lookup ends while the second
    // window is active, and must not bring the first one to the front.
    RipperSession &first = session();
    openWindow();
    first.lookup.getMetaRefresh();
    EXPECT_TRUE(waitUntil([&] { return note->isVisible(); }));
    EXPECT_TRUE(window->isActiveWindow());
    drives.Remove(0);   // the next disc has another result
    EXPECT_TRUE(waitUntil([&] { return !note->isVisible(); }));
}

TEST_F(Editing, ClosesTheResultOfALookupWhenTheDiscLeaves)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    click(view, "refresh");
    // Nobody is typing here, so the result comes as a sheet. It is about the disc that leaves, so
    // it has to close with it, which makes the pointer null.
    const QPointer<QDialog> result = waitForSheet();
    drives.Remove(0);
    EXPECT_TRUE(waitUntil([&] { return !result; }));
}

// As with an audio book.
TEST_F(Editing, OpensNoSearchIfOnlyTheTitlesAreUnknown)
{
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    openWindow();
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return window->currentPanel().get() != view; }));
    click(window, "cancel");
    // With the album known, the disc is no longer unknown as a whole. On its return, a note about
    // the titles is enough, and the search stays closed.
    session().fields.metaEdit(L"Album", L"The Cold North");
    reinsertDisc();
    EXPECT_TRUE(waitUntil([this] { return find(view, "noTitles")->isVisible(); }));
    EXPECT_EQ(window->currentPanel().get(), view);
}

TEST_F(Editing, OffersToAskAServiceAgainThatDidNotAnswer)
{
    // One service knows the disc, with titles in lower case, while the other one fails. The titles
    // are usable, but a better answer may come later.
    server.AddToFreedb(recordOf(disc));
    server.SetReply("/ws/2/", HttpReply(503));
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_EQ(cell(0, TrackColumn::Title), "song 1");
    const QWidget *const note = find(view, "betterTitles");
    EXPECT_TRUE(note->isVisible());
    checkLooks(window, "ripper-better-titles");

    addToLookupServer(disc, {});
    // A typed title must survive the new answer, while the titles from the first service are
    // replaced.
    find<ZKTTableView>(view, "tracks")->beginEdit(1, static_cast<int>(TrackColumn::Title));
    typeInto(QApplication::focusWidget(), "Mine");
    // The button disappears together with the note. Unless the focus is moved to the list, it
    // would go to whichever control comes next.
    find(view, "askAgain")->setFocus();
    click(view, "askAgain");
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_TRUE(find(view, "tracks")->hasFocus()) << "keys could change the settings elsewhere";
    EXPECT_EQ(cell(0, TrackColumn::Title), "Song 1");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Mine");
    EXPECT_FALSE(note->isVisible());
}

TEST_F(Editing, OffersToAskAgainForADiscThatOnlyHasItsOwnTitles)
{
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    server.SetReply("/ws/2/", HttpReply(503));
    disc.Title = "Garden Tapes";
    // Each track needs a title, so that the disc counts as complete apart from the failed lookup.
    for (SimulatedDisc::Track &track : disc.Tracks)
        track.Title = "Gate";
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return window->currentPanel().get() != view; }));
    click(window, "useDiscTitles");
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_EQ(cell(0, TrackColumn::Title), "Gate");
    const QWidget *const note = find(view, "betterTitles");
    EXPECT_TRUE(note->isVisible());

    reinsertDisc();   // still without a network
    EXPECT_TRUE(note->isVisible());
    // The failed lookup must leave the titles alone whether or not the disc's own titles are a
    // source for it. If they are, they mustn't count as an answer either.
    for (const bool findsDiscTitles : {true, false}) {
        clMetaData::SetProviderActive(MetaProvider::CDText, findsDiscTitles);
        click(view, "askAgain");
        EXPECT_TRUE(textsOf(waitForSheet()).contains("could not be looked up. The disc keeps what it had."));
        click(waitForSheet(), "accept");
    }
    // An own entry and a finished rip: the first must survive a later answer, and the second keeps
    // the titles from changing without being asked.
    session().fields.metaEdit(L"Genre", L"Mine");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    addToLookupServer(disc, {});
    reinsertDisc();
    EXPECT_EQ(cell(0, TrackColumn::Title), "Gate") << "the other tracks belong into its folder";
    EXPECT_TRUE(note->isVisible());
    // The user now asks for it, so the titles may change although tracks have been ripped. The
    // typed genre stays.
    click(view, "askAgain");
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_EQ(cell(0, TrackColumn::Title), "Song 1");
    EXPECT_EQ(session().fields.shownValue(L"Genre"), L"Mine");
    EXPECT_FALSE(note->isVisible());
}

TEST_F(Editing, OffersToAskAgainIfATitleWasTypedBeforeTheLookupFailed)
{
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    server.SetReply("/ws/2/", HttpReply(503));
    openWindow();
    // The title is still in its editor when the lookup fails. Because someone is typing, a note
    // has to appear and not the search.
    QObject::connect(&session().disc, &ShownDisc::trackListChanged, view, [this] {
        find<ZKTTableView>(view, "tracks")->beginEdit(0, static_cast<int>(TrackColumn::Title));
        typeInto(QApplication::focusWidget(), "Mine");
    });
    drives.Insert(0, disc);
    const QWidget *const note = find(view, "betterTitles");
    ASSERT_TRUE(waitUntil([&] { return note->isVisible(); }));
    checkLooks(window, "ripper-failed-lookup");

    addToLookupServer(disc, {});
    click(view, "askAgain");
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    // The new answer fills in the titles around the typed one.
    EXPECT_EQ(cell(0, TrackColumn::Title), "Mine");
    EXPECT_EQ(cell(1, TrackColumn::Title), "Song 2");
    EXPECT_FALSE(note->isVisible());
}

TEST_F(Editing, SaysHowToRipIfTheLookupFailedThatARipWaitedFor)
{
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    server.SetReply("/ws/2/", HttpReply(503));
    openWindow();
    // Rip is pressed while the lookup is running, so the rip waits for its end. The album is known
    // then, but the titles are not.
    QObject::connect(&session().disc, &ShownDisc::trackListChanged, view, [this] {
        session().fields.metaEdit(L"Album", L"Mine");
        view->onBeginRip();
    });
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return find(view, "noTitles")->isVisible(); }));
    EXPECT_TRUE(find(view, "betterTitles")->isVisible());
    // The rip did not start, so the fields have to be free again. Both notes are visible: one for
    // the missing titles, one for asking again.
    EXPECT_FALSE(session().isLocked());
    checkLooks(window, "ripper-rip-not-started");
}

TEST_F(Editing, NamesTheGroupThatMayAccessTheDrive)
{
    // The simulated drive refuses access. The message must say which group is concerned, and not
    // ask for a disc that could not be read anyway.
    drives.Attach(0, "denied=1");
    openWindow();
    EXPECT_TRUE(waitUntil([this] { return session().noDiscMessage().contains("\"cdrom\""); }));
}

TEST_F(Editing, AsksForADiscOnlyIfThereIsADrive)
{
    drives.Detach(0);
    openWindow();
    const auto waitForMessage = [this](const char *part) {
        return waitUntil([&] { return session().noDiscMessage().contains(part); });
    };
    EXPECT_TRUE(waitForMessage("No CD drive"));
    // The drive is connected while the window is open, so the message has to follow without a
    // restart.
    drives.Attach(0);
    EXPECT_TRUE(waitForMessage("Insert an audio CD"));
}

TEST_F(Editing, StoresTheOrderAndWidthOfColumns)
{
    // The names are separated by carriage returns. The one that stands for no column is skipped,
    // which leaves check mark, file name and title.
    XRegistry::SetString(L"checkstate\rnonsense\rfileName\rtitle", L"CDRipperColumns1");
    openWithDisc();
    QHeaderView *const header = find<QTableView>(view, "tracks")->horizontalHeader();
    // Moves the file name from the second place to the third, behind the title, which is the order
    // expected below.
    header->moveSection(1, 2);
    header->resizeSection(static_cast<int>(TrackColumn::FileName), scaled(280));
    using enum TrackColumn;
    EXPECT_EQ(CDRipperColumns::cfgColumns(), (std::vector{Check, Title, FileName}));
    // The width is stored without the scale of the screen: the header is given scaled(280), and
    // 280 is read back.
    EXPECT_EQ(CDRipperColumns::width(FileName), 280);
    EXPECT_EQ(cell(0, FileName), "Lantern Ferries/Salt Almanac/01 Lantern Ferries - Song 1");
}

TEST_F(Editing, ScrollsToAColumnThatIsAdded)
{
    openWithDisc();
    const auto *const tracks = find<QTableView>(view, "tracks");
    for (const auto &[title, column] :
         {std::pair("File Name", TrackColumn::FileName), {"Composer", TrackColumn::Composer}}) {
        // The request is emitted directly, because a menu opened with the mouse would depend on
        // where the header is.
        Q_EMIT tracks->horizontalHeader()->customContextMenuRequested({});
        auto *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        for (QAction *const action : menu->actions())
            if (action->text() == title)
                action->trigger();
        menu->close();
        // The whole cell has to be visible, or the user might think that the command did nothing.
        const QRect cell = tracks->visualRect(tracks->model()->index(0, static_cast<int>(column)));
        EXPECT_TRUE(tracks->viewport()->rect().contains(cell)) << title;
    }
    // Shows that the columns didn't fit and the list has scrolled. If they all fitted, the checks
    // above would prove little.
    EXPECT_GT(tracks->horizontalScrollBar()->value(), 0);
}

TEST_F(Editing, ShowsTheArtistsOnlyForACompilation)
{
    openWithDisc();
    const auto *const tracks = find<QTableView>(view, "tracks");
    const auto isHidden = [&] { return tracks->isColumnHidden(static_cast<int>(TrackColumn::Artist)); };
    // The artist column appears for the compilation alone and isn't part of the user's own choice
    // of columns.
    const std::vector<TrackColumn> stored = CDRipperColumns::cfgColumns();
    EXPECT_TRUE(isHidden());
    session().fields.setCompilation(true);
    EXPECT_FALSE(isHidden());
    // Moving a column stores the order. There and back gives the former order, so the stored
    // columns must be the same as before, without the artists that are shown for now.
    tracks->horizontalHeader()->moveSection(1, 2);
    tracks->horizontalHeader()->moveSection(2, 1);
    EXPECT_EQ(CDRipperColumns::cfgColumns(), stored);
    session().fields.setCompilation(false);
    EXPECT_TRUE(isHidden());
}
