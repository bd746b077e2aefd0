/*
 * Puts the main window of the ripper together and steers a disc from the lookup to the log. The
 * session holds the state, and its signals reach the panes through the constructor and
 * connectCommands(). commitEdits() moves typed text out of the editors before a command uses the
 * metadata. A rip goes through confirmRip(), its questions and beginRip() to the track list, and
 * its errors come back through showStatusLog(). Sheets are asynchronous, so their callbacks
 * compare the disc again. What would open by itself becomes a note, waits or is dropped if it
 * would take the user's keys.
 */
#include "apps/ripper/windows/main_view.h"

#include "apps/ripper/state/metadata/clipboard_text.h"
#include "apps/ripper/state/tracks/rip_status.h"
#include "apps/ripper/windows/app_delegate.h"
#include "apps/ripper/windows/bottom_bar.h"
#include "apps/ripper/windows/drive_offset_sheets.h"
#include "apps/ripper/windows/main_toolbar.h"
#include "apps/ripper/windows/message.h"
#include "apps/ripper/windows/metadata/field_list.h"
#include "apps/ripper/windows/metadata/manual_search.h"
#include "apps/ripper/windows/metadata/metadata_boxes.h"
#include "apps/ripper/windows/metadata/provider_menus.h"
#include "apps/ripper/windows/metadata/review_sheet.h"
#include "apps/ripper/windows/options/options.h"
#include "apps/ripper/windows/rip_as_one/panel.h"
#include "apps/ripper/windows/settings_pane.h"
#include "apps/ripper/windows/tracks/track_list_view.h"
#include "core/app_log.h"
#include "core/application.h"
#include "core/files/paths.h"
#include "core/settings/global_options.h"
#include "engine/worker_status.h"
#include "ui/artwork/album_art_handler.h"
#include "ui/models/desktop_services.h"
#include "ui/models/formatters.h"
#include "ui/models/main_thread.h"
#include "ui/models/power_choices.h"
#include "ui/models/text.h"
#include "ui/naming/file_name_check.h"
#include "ui/panels/stored_log.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/menu_items.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/theme.h"

#include <QActionGroup>
#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QMenu>
#include <QScrollArea>
#include <QSplitter>
#include <QTimer>

CDRipperMainView::CDRipperMainView(XStr fixedDrive) : session_(*this, std::move(fixedDrive))
{
    // When a focused button is disabled, Qt moves the focus to the next control, where a key press could
    // change something. The track list gets the focus first, because keys do no harm there.
    connect(&session_, &RipperSession::changed, this, [this] {
        // Both widgets are created further below, so the signal may arrive only after that.
        if (!session_.canRip() && toolbar_->isAncestorOf(window()->focusWidget()))
            tracks_->setFocus();
    });
    // What is still being typed must not reach the next disc, or the Rip button. This runs before the fields
    // commit their texts, since the track list takes the focus from an editor that it closes.
    connect(&session_.disc, &ShownDisc::commitRequested, this, [this] {
        // Slots run in the order in which they were connected, so this connection has to stay
        // before connectCommands(), which connects further slots to the same signal.
        if (QWidget *const typed = window()->focusWidget(); typed && typed != tracks_ && isEditing())
            typed->clearFocus();
    });
    qApp->installEventFilter(this);
    QVBoxLayout *const column = columnLayout(this, 0, 0);
    column->addWidget(toolbar_ = new MainToolbar(session_));
    auto *const panes = new QSplitter(this);
    panes->setChildrenCollapsible(false);
    panes->addWidget(makeDiscPane());
    panes->addWidget(makeSidePane());
    panes->setStretchFactor(0, 1);
    // Further width goes to the disc pane, the only one with a stretch factor here. The side pane
    // starts with 344 scaled units.
    panes->setSizes({1, scaled(344)});
    rememberPaneSizes(panes, "Ripper : panes");
    column->addWidget(panes, 1);
    column->addWidget(hairline());
    column->addWidget(new BottomBar(session_));
    connectCommands();
    // The session exists before the connections do, so its present state is fetched once by hand.
    onTrackListChanged();
    refresh();
}

// On a full disk, all further tracks fail. A single entry names them.
static std::vector<STErrorInfo> joinFullDiskErrors(const CDDATrackList &disc)
{
    // The first error of a group adds the joined entry, and later ones find it and are passed
    // over, which keeps the order of the log. Errors that aren't about a full disk match nothing,
    // not even themselves, and are copied one by one. Each error needs at least one line, since
    // the first is read in any case.
    std::vector<STErrorInfo> joined;
    for (const STErrorInfo &error : disc.statusErrors) {
        const auto isSame = [&error](const STErrorInfo &other) {
            return error.Lines[0].StartsWith(FullDiskMessage) && other.Title == error.Title &&
                   other.Lines[0] == error.Lines[0];
        };
        if (std::ranges::any_of(joined, isSame))
            continue;
        // The numbers come from the disc, because an error names its track only in Source. With an
        // offset of 10, failures of tracks 3, 4 and 5 are listed as 13, 14 and 15.
        std::vector<int64_t> tracks;
        XStrList outputs;
        for (const STErrorInfo &other : disc.statusErrors)
            if (isSame(other))
                outputs.Add(other.Destination);
        for (const STCDTrack *track : disc.trackRecords())
            if (std::ranges::any_of(disc.statusErrors, [&](const STErrorInfo &other) {
                    return isSame(other) && other.Source == track->Name();
                }))
                tracks.push_back(track->TrackNumber + disc.trackNumberOffset);
        // A single failed track keeps its full entry. From two on, the entry gives up its own
        // destination, and the paths of the whole group go to Outputs.
        joined.push_back(error);
        if (tracks.size() > 1)
            joined.back() = {.Title = error.Title,
                             .Source = L"Tracks " + toX(formatNumbers(tracks)),
                             .Destination = {},
                             .Lines = {error.Lines[0].c_str()},
                             .Outputs = outputs};
    }
    return joined;
}

static ZKTStatusLogContext makeStatusLog(const CDDATrackList &disc,
                                         const std::vector<STErrorInfo> &furtherErrors = {})
{
    // The album is shown like the folder of a file. After a pile of discs, "Track 2" alone would say nothing.
    XStr album;
    // Takes the first album name that is not empty, as single tracks may lack it.
    for (const STCDTrack *track : disc.trackRecords())
        if (album.IsEmpty())
            album = track->MetaData.GetValue(L"Album");
    // The album becomes the folder part of a path below, where a slash of its own would look like
    // another level. "Rock / Pop" and track 3 give "Rock - Pop/Track 3".
    album.Replace(L"/", L"-");
    // A rip numbers the tracks as the disc does, without the offset that the track list and the tags have.
    const auto shownName = [&disc](const XStr &name) {
        // A name that matches no track, such as a file path or the joined "Tracks" entry, is
        // returned as it is.
        for (const STCDTrack *track : disc.trackRecords())
            if (track->Name() == name)
                return XStr::Printf(L"Track %d", track->TrackNumber + disc.trackNumberOffset);
        return name;
    };
    const auto entriesOf = [&](const std::vector<STErrorInfo> &list) {
        std::vector<ZKTStatusLogEntry> entries;
        for (const STErrorInfo &info : list) {
            // A source that begins with a slash is a file and already has its folder, so it gets
            // no album in front. Without an album, the track stands alone.
            const bool isTrack = !info.Source.IsEmpty() && !info.Source.StartsWith(L"/") && !album.IsEmpty();
            const XStr source = shownName(info.Source);
            entries.push_back({.source2 = QXConvertSource::withURL(isTrack ? album + L"/" + source : source),
                               .fnTo = info.Destination,
                               .encoderName = info.Title,
                               .entries = info.Lines,
                               .outputs = info.Outputs});
        }
        return entries;
    };
    ZKTStatusLogContext log{entriesOf(joinFullDiskErrors(disc)), entriesOf(disc.statusInfos), "Ripping",
                            true};
    // What earlier rips left behind comes after the errors of the last one.
    std::ranges::move(entriesOf(furtherErrors), std::back_inserter(log.errors));
    if (!disc.lookupFailure().IsEmpty()) {
        // A failed lookup concerns the whole disc, so it goes before the entries of single tracks.
        // "Audio CD" stands in while no album is known.
        const auto source = QXConvertSource::withURL(album.IsEmpty() ? L"Audio CD" : album);
        log.infos.insert(log.infos.begin(), {source, {}, {}, disc.lookupFailure()});
    }
    QStringList summary;
    // Each part appears only if its count isn't 0. Two skipped tracks and one renamed file give
    // two parts with a comma between them. With no part, the summary is empty, which
    // showStatusLog() takes as a sign that there is nothing to tell.
    if (const auto count = std::ranges::count_if(disc.statusInfos, &STErrorInfo::WasSkipped))
        summary << formatCount(count, "track") + " skipped";
    if (const auto count = std::ranges::count_if(disc.statusInfos, &STErrorInfo::HasOtherName))
        summary << formatCount(count, "file") + " saved under another name, to keep existing files";
    if (const auto count = std::ranges::count_if(disc.statusInfos, &STErrorInfo::KeptEarlierFile)) {
        summary << formatCount(count, "earlier file") +
                       " kept with the old tags, since the new rip may have faults";
        log.remarks =
            "To change the tags of earlier files, open them with \"Edit tags\" in the file manager.";
    }
    log.summary = summary.join(", ");
    return log;
}

// Returns an entry for each track that is marked as faulty, but without a fault in the log of the last rip,
// which may have been to another format. The marks are kept with the disc, the messages of earlier rips are
// not.
static std::vector<STErrorInfo> faultsOfEarlierRips(const std::vector<TrackInfo> &tracks,
                                                    const CDDATrackList &lastRip)
{
    std::vector<STErrorInfo> faults;
    for (const TrackInfo &track : tracks) {
        // This is the internal name, by which the entries of the last rip refer to the track.
        // Source keeps it too, because makeStatusLog() turns it into the shown number only later.
        const XStr name = track.record->theTrack.Name();
        const auto isAboutTrack = [&name](const STErrorInfo &entry) { return entry.Source == name; };
        const auto isAboutFault = [&](const STErrorInfo &entry) {
            return isAboutTrack(entry) && (entry.WasSkipped || entry.Kind == STErrorInfo::Inaccurate);
        };
        // Any error of the last rip is enough to leave the track out, but an information only if
        // it is about a fault. That a file was saved under another name, for example, doesn't
        // explain the mark.
        if (!track.record->ripInaccurate() || std::ranges::any_of(lastRip.statusErrors, isAboutTrack) ||
            std::ranges::any_of(lastRip.statusInfos, isAboutFault))
            continue;
        STErrorInfo &fault = faults.emplace_back();
        fault.Source = name;
        fault.Lines.Add(track.status == TrackStatus::Error ? L"An earlier rip of this track failed."
                                                           : toX(describeTrackStatus(track).description));
    }
    return faults;
}

// The tracks of earlier rips are idle again.
static XStrList filesOfLastRip(const CDDATrackList &disc)
{
    // The result goes to deleteErrorsOfReplacedFiles(), so it must not name files that failed:
    // their stored errors would go as well. Hence only complete tracks and outputs that were
    // written count.
    XStrList files;
    for (const STCDTrack *track : disc.trackRecords())
        for (const STTrackEncoder &output : track->lstTrackEncoders)
            if (track->Status == TrackStatus::Complete && output.WasWritten() &&
                WritesFile(output.OutputName))
                files.Add(output.OutputName);
    return files;
}

CDRipperMainView::~CDRipperMainView()
{
    // Reading a cover reports to the session and the disc, so it has to end while both are still
    // in place.
    albumArt_->finishReading();
    // The next start shows the errors of a rip that ends with the window.
    session_.close([stored = std::make_shared<ZKTStatusLogContext>()](const CDDATrackList &ripped) {
        if (ripped.statusErrors.empty())
            return;
        // The function may be called more than once. stored keeps the log of the previous call, so
        // that a later one with errors replaces the stored entry instead of adding a second. On
        // the first call, the earlier log is empty.
        const ZKTStatusLogContext earlier = std::exchange(*stored, makeStatusLog(ripped));
        if (earlier.errors.empty())
            storeStatusLog(*stored);
        else
            replaceStoredStatusLog(earlier, *stored, {});
    });
    // The child widgets refer to the session. It is destroyed before QWidget would delete them.
    while (QWidget *const child = findChild<QWidget *>({}, Qt::FindDirectChildrenOnly))
        delete child;
}

QWidget *CDRipperMainView::makeDiscPane()
{
    auto *const pane = new QWidget;
    QVBoxLayout *const column = columnLayout(pane, 0, 0);
    // The key is asked for through a function, so that the handler follows a change of the
    // profile. The handler is created before the boxes, which take a pointer to it.
    albumArt_ = new CDRipperAlbumArtHandler([this] { return session_.settings.profile().registryKey(); });
    boxes_ = new MetadataBoxes(session_.disc, session_.fields, albumArt_);
    boxes_->setContentsMargins(QMargins(1, 1, 1, 1) * scaled(Metrics::tableMargin));
    column->addWidget(scrollArea(boxes_, ScrollAreaHeight::FullContent));
    column->addWidget(hairline());
    column->addWidget(tracks_ = new TrackListView(session_), 1);
    column->addWidget(makeSearchNote());
    column->addWidget(makeBetterTitlesNote());
    column->addWidget(makeOldTagsNote());
    column->addWidget(makeRemainingFilesNote());
    column->addWidget(makeMessageNote());
    column->addStrut(scaled(404));   // the minimum width, except where the screen is too small
    return pane;
}

// The notes are below the track list, whose rows would otherwise move while the user clicks on the next
// title.
QWidget *CDRipperMainView::makeNote(const char *name, QWidget *text, QPushButton *button)
{
    // Builds a note from an icon, the given text and a button, which may be null. The layout makes
    // the note the parent of the text, and showNote() relies on that when it reaches the note
    // through message_.
    auto *const note = new QWidget;
    QVBoxLayout *const column = columnLayout(note, 0, 0);
    column->addWidget(hairline());
    QHBoxLayout *const row = rowLayout(nullptr, 0, Metrics::iconGap);
    row->setContentsMargins(QMargins(2, 1, 2, 1) * scaled(Metrics::gap));
    column->addLayout(row);
    row->addWidget(new IconLabel(icon("info-circle", Tone::Link)));
    row->addWidget(text, 1);
    if (button) {
        row->addWidget(button);
        // The note disappears. The focus would go to the formats, where the next key chooses another one.
        connect(button, &QPushButton::clicked, this, [this, button] {
            if (button->hasFocus())
                tracks_->setFocus();
        });
    }
    note->setObjectName(name);
    // The note can't grow beyond the height of its text, so spare height goes to the track list.
    note->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    return note;
}

// Replaces the search that would open by itself, if that would take the keys from the user.
QWidget *CDRipperMainView::makeSearchNote()
{
    QPushButton *const search = pushButton("search", "Search...");
    // searchFailures_ is read at the click, not when the note is made, so the search gets the text
    // of the latest request.
    connect(search, &QPushButton::clicked, this, [this] { onManualSearch(searchFailures_); });
    searchNote_ =
        makeNote("noTitles",
                 noteLabel("No titles were found for this disc. Press Rip to rip it without them."), search);
    connect(&session_.disc, &ShownDisc::metaChanged, this, &CDRipperMainView::refreshSearchNote);
    return searchNote_;
}

// Without this note, the user would think that the services know no more.
QWidget *CDRipperMainView::makeBetterTitlesNote()
{
    QPushButton *const ask = pushButton("askAgain", "Ask Again");
    Label *const text = noteLabel();
    QWidget *const note = makeNote("betterTitles", text, ask);
    connect(ask, &QPushButton::clicked, this, [this] {
        // Typed text has to be in the disc before new titles arrive for it.
        commitEdits();
        session_.lookup.getBetterTitles();
    });
    const auto refresh = [this, note, text] {
        const CDDATrackList::Pointer &disc = session_.disc.trackList();
        // The disc may be null, and is dereferenced only after canLookUp() has been true, so the
        // order of the conditions matters. Without internet access, asking again would be in vain,
        // and the note stays hidden.
        note->setVisible(session_.canLookUp() && (disc->lacksBestTitles || disc->lacksLookup) &&
                         QXGlobalOptions::allowInternetAccess());
        text->setText(disc && disc->isMetaBlank()
                          ? "Not all services have answered, so the titles are missing."
                          : "Not all services have answered, so the titles may be incomplete.");
    };
    connect(&session_.disc, &ShownDisc::metaChanged, note, refresh);
    connect(&session_, &RipperSession::changed, note, refresh);
    refresh();
    return note;
}

// Shows a message whose sheet would take the keys from a user who is typing, here or in another window. It
// stays until it is closed, as the sheet would.
QWidget *CDRipperMainView::makeMessageNote()
{
    QPushButton *const close = pushButton("closeMessage", "Close");
    QWidget *const note = makeNote("message", message_ = noteLabel(), close);
    // There is no text yet. showNote() fills and shows the note, and onTrackListChanged() hides it
    // again if the message was about the previous disc.
    note->hide();
    connect(close, &QPushButton::clicked, note, &QWidget::hide);
    return note;
}

// Without this note, the user would think that corrections reach the files that were ripped before.
QWidget *CDRipperMainView::makeOldTagsNote()
{
    Label *const text = noteLabel();
    QWidget *const note = makeNote("oldTags", text);
    const auto refresh = [this, note, text] {
        text->setText(session_.disc.canReplaceOldTags()
                          ? "The ripped files keep their old tags. Open them with \"Edit tags\" in the file "
                            "manager, or rip again. Files then stay beside the new ones if their names "
                            "change."
                          : "Better files of earlier rips were kept with their old tags. To change these, "
                            "open the files with \"Edit tags\" in the file manager.");
        note->setVisible(session_.disc.isNewerThanFiles() && !session_.isRipping());
    };
    // Both signals are needed, as each stands for one half of the condition: this one for the
    // state of the files, the next for the start and end of a rip.
    connect(&session_.disc, &ShownDisc::oldTagsFound, note, refresh);
    connect(&session_, &RipperSession::changed, note, refresh);
    refresh();
    return note;
}

// Players show these songs twice.
QWidget *CDRipperMainView::makeRemainingFilesNote()
{
    QWidget *const note =
        makeNote("remainingFiles", noteLabel("There are also files of this disc with another name, folder or "
                                             "format. A new rip doesn't replace them."));
    const auto refresh = [this, note] {
        note->setVisible(session_.disc.hasRemainingFiles() &&
                         !session_.disc.isNewerThanFiles());   // the other note says so
    };
    connect(&session_.disc, &ShownDisc::outputsChanged, note, refresh);
    connect(&session_.disc, &ShownDisc::oldTagsFound, note, refresh);
    refresh();
    return note;
}

QWidget *CDRipperMainView::makeSidePane()
{
    auto *const pane = new QSplitter(Qt::Vertical);
    pane->setChildrenCollapsible(false);
    pane->setMinimumWidth(scaled(322));
    pane->addWidget(scrollArea(settings_ = new SettingsPane(session_)));
    auto *const fields = new QWidget;
    columnLayout(fields, Metrics::tableMargin)
        ->addWidget(fields_ = new FieldList(session_.disc, session_.fields));
    pane->addWidget(fields);
    pane->setSizes({scaled(424), scaled(166)});
    rememberPaneSizes(pane, "Ripper : settings and metadata");
    return pane;
}

void CDRipperMainView::connectCommands()
{
    connect(toolbar_, &MainToolbar::ripRequested, this, &CDRipperMainView::onBeginRip);
    connect(toolbar_, &MainToolbar::optionsRequested, this, &CDRipperMainView::panelConfigure);
    connect(toolbar_, &MainToolbar::ejectRequested, this, [this] {
        AppLogWrite("Eject button pressed\n");
        commitEdits();
        // A keyboard shortcut clicks the button with a delay, and the disc may have been removed by then.
        if (const XStr drive = session_.driveToEject(); !drive.IsEmpty())
            session_.eject(drive);
    });
    connect(toolbar_, &MainToolbar::refreshRequested, this, [this] {
        commitEdits();
        // The question can stay open for a while, so the callback asks canLookUp() again.
        // hasTyped_ is cleared because the user has now asked for new metadata, and a review of it
        // may open.
        confirmLookup(session_.disc, this, [this] {
            hasTyped_ = false;
            if (session_.canLookUp())
                session_.lookup.getMetaRefresh();
        });
    });
    connect(toolbar_, &MainToolbar::menuRequested, this, [this](QWidget *below) {
        commitEdits();
        auto *const menu = new QMenu(this);
        fillMenu(*menu);
        popUpMenu(menu, below);
    });
    connect(tracks_, &TrackListView::ripRequested, this, &CDRipperMainView::confirmRip);
    connect(albumArt_, &CDRipperAlbumArtHandler::artworkEdited, &session_.disc, &ShownDisc::setPictures);
    // While a cover is read, the session knows it, and the bottom bar can name it as what a
    // pending rip waits for. The next connection ends the reading before the disc changes, so that
    // the picture reaches the disc it was chosen for.
    connect(albumArt_, &CDRipperAlbumArtHandler::readingChanged, &session_, &RipperSession::setReadingCover);
    connect(&session_.disc, &ShownDisc::commitRequested, albumArt_, &CDRipperAlbumArtHandler::finishReading);

    connect(&session_, &RipperSession::changed, this, &CDRipperMainView::refresh);
    // Stored errors about files that this rip has just written again no longer apply.
    connect(&session_.worker, &CDRipperWorker::ripped, this,
            [this] { deleteErrorsOfReplacedFiles(filesOfLastRip(*session_.worker.lastRippedDisc())); });
    // What another window has changed during a rip is shown only afterwards.
    connect(&session_.worker, &CDRipperWorker::rippingChanged, this,
            &CDRipperMainView::panelWindowDidBecomeKey, Qt::QueuedConnection);
    // The sheet appears only where it disturbs nobody: with this view in front, no other window
    // active and no typing. Otherwise the message is dropped, not postponed.
    connect(&session_, &RipperSession::offsetConfigured, this,
            [this](const CDDADrive &drive, int32_t offset) {
                if (isInFront() && !isOtherWindowActive(this) && !isTyping())
                    showOffsetConfigured(drive, offset, this);
            });
    // commitRequested comes while the old disc is still shown, so the folder and the review are
    // committed for that disc. trackListChanged comes with the next one, when onTrackListChanged()
    // only closes what is left open.
    connect(&session_.disc, &ShownDisc::commitRequested, settings_, &SettingsPane::commitFolder);
    connect(&session_.disc, &ShownDisc::commitRequested, this, &CDRipperMainView::commitReview);
    connect(&session_.disc, &ShownDisc::trackListChanged, this, &CDRipperMainView::onTrackListChanged);
    connect(&session_.disc, &ShownDisc::metaChanged, this,
            [this] { albumArt_->cdRipperArtworkChanged(session_.disc.firstTrackTags()); });
    // A review that would disturb is dropped, not postponed. The user can still open it from the
    // menu.
    connect(&session_.lookup, &MetadataLookup::reviewRequested, this, [this] {
        if (!hasTyped_ && !isOtherWindowActive(this))
            onReviewMetadata();
    });
    connect(&session_.lookup, &MetadataLookup::manualSearchRequested, this, [this](const QString &failures) {
        // Remembers the disc instead of a mere flag, because the request may have to wait, and the
        // disc can be exchanged meanwhile.
        discToSearch_ = session_.disc.trackList();
        searchFailures_ = failures;
        openRequestedSearch();
    });
}

// What opens by itself must not take the keys of a user who is typing, or on the way to the next field. Keys
// with Ctrl or Alt are commands, and change to another window.
bool CDRipperMainView::eventFilter(QObject *receiver, QEvent *event)
{
    // The filter sees the events of the whole application and consumes none of them. Keys in other
    // windows, or while the session is locked, don't count. The flag then lasts until another
    // disc, a rip or a refresh of the metadata clears it.
    if (event->type() == QEvent::KeyPress && receiver->isWidgetType() &&
        static_cast<QWidget *>(receiver)->window() == window() && !session_.isLocked() &&
        !(static_cast<QKeyEvent *>(event)->modifiers() &
          (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier)))
        hasTyped_ = true;
    return false;
}

bool CDRipperMainView::isTyping() const
{
    // Either one is enough here: a key typed earlier, or the mere focus in a text field.
    // wouldSheetTakeKeys() is stricter and needs both.
    return hasTyped_ || isTextField(window()->focusWidget());
}

QString CDRipperMainView::panelName() const
{
    const QString name = "Vellumsong CD Ripper";
    return session_.fixedDrive().IsEmpty() ? name : name + " - DRIVE: " + toQ(session_.fixedDrive());
}

// Not the Rip button: who goes on typing after the search was closed would start a rip.
QWidget *CDRipperMainView::panelInitialFirstResponder()
{
    return tracks_;
}

void CDRipperMainView::panelWillClose()
{
    // The order matters: text that is still in an editor must reach the disc before saveMeta()
    // runs.
    commitEdits();
    session_.preview.stop();
    session_.disc.saveMeta();
}

void CDRipperMainView::panelWindowDidBecomeKey()
{
    session_.settings.refreshVolumes();
    // During a rip, only the volumes are refreshed, since the rip uses the profile. At its end,
    // rippingChanged calls this method again, which makes up for the rest.
    if (!session_.isRipping()) {
        session_.settings.checkProfile();
        session_.disc.findOldTags();
        toolbar_->refreshProfiles();   // another window may have created some
        if (!session_.wholeDisc())
            session_.refreshDiscs();
    }
    // Queued, so that a search opens only after the current event has been handled, not in the
    // middle of the window's activation.
    QMetaObject::invokeMethod(this, &CDRipperMainView::openRequestedSearch, Qt::QueuedConnection);
}

void CDRipperMainView::commitEdits()
{
    // Moves text from open editors into the metadata and the settings. Commands call this before
    // they read or replace metadata. Otherwise the last text typed would be missing from what they
    // use, or would be written over their result later.
    boxes_->commitEdit();
    tracks_->commitEdit();
    fields_->commitEdit();
    settings_->commitFolder();
}

bool CDRipperMainView::hasSheet() const
{
    // Qt returns the top modal widget of the whole application, so the window of its parent
    // decides whether it belongs here. A modal window without a parent doesn't count as a sheet of
    // this one.
    const QWidget *const sheet = QApplication::activeModalWidget();
    return sheet && sheet->parentWidget() && sheet->parentWidget()->window() == window();
}

bool CDRipperMainView::isInFront() const
{
    // The view may have no host, or be covered by another panel such as the log. A sheet on its
    // window also means that it is not in front.
    return host() && host()->currentPanel().get() == this && !hasSheet();
}

void CDRipperMainView::refresh()
{
    // Boxes and fields follow isLocked(), but the cover follows canRip(), so the two can differ.
    boxes_->setLocked(session_.isLocked());
    fields_->setLocked(session_.isLocked());
    albumArt_->setEditable(session_.canRip());
    refreshSearchNote();
}

bool CDRipperMainView::isSearchRequested() const
{
    // The reference is weak, so a request doesn't keep a removed disc alive. The request also
    // lapses by itself, without a reset, when another disc is shown or titles have arrived.
    const CDDATrackList::Pointer disc = discToSearch_.lock();
    return disc && disc == session_.disc.trackList() && disc->isMetaBlank();
}

void CDRipperMainView::refreshSearchNote()
{
    // The note shows as long as the request stands. It is thus the way to the search if that was
    // held back by typing.
    searchNote_->setVisible(isSearchRequested() && !session_.isLocked());
}

// The search waits while the window shows another panel, such as the errors of the previous disc, or a sheet.
void CDRipperMainView::openRequestedSearch()
{
    // Called when a request arrives and again when the window becomes active. If the search
    // doesn't open, the request remains and the note shows it. If it opens, onManualSearch()
    // resets the request.
    if (isSearchRequested() && isInFront()) {
        hasTyped_ = isTyping();   // the search then stays closed when the user returns to the window
        // The titles of audio books are often unknown to all services, and nobody misses them.
        if (!hasTyped_ && !session_.disc.hasAlbumOrArtist())
            onManualSearch(searchFailures_);
    }
    refreshSearchNote();
}

// The window may have become active while it showed another panel. That panel also closes when the disc is
// removed, so the session must finish that first.
void CDRipperMainView::panelDidBecomeVisible()
{
    QMetaObject::invokeMethod(this, &CDRipperMainView::panelWindowDidBecomeKey, Qt::QueuedConnection);
}

// A disk that was removed during the rip may be back by the time the user has read the errors.
void CDRipperMainView::panelBeforeBacktraceFrom(ZKTPanel *panel)
{
    if (dynamic_cast<ZKTStatusLogDialog *>(panel))
        CDRipperAppDelegate::recoverInterruptedRips();
}

bool CDRipperMainView::isEditing() const
{
    // Tells whether the user is at work on this disc. The track list often has the focus without
    // being used, so there an open editor or an earlier key press is needed. An open review or a
    // panel for the disc counts as well.
    const QWidget *const focus = window()->focusWidget();
    return boxes_->isAncestorOf(focus) || fields_->isAncestorOf(focus) || tracks_->isEditing() ||
           (hasTyped_ && focus == tracks_) || review_ || isDiscPanelOpen();
}

bool CDRipperMainView::isDiscPanelOpen() const
{
    // No method here resets discPanel_ when its panel closes, so only the comparison with the
    // current panel tells whether it is open.
    return discPanel_ && host() && host()->currentPanel().get() == discPanel_;
}

// Closes the review and the panel for the previous disc, so that their results are not applied to the new
// one.
void CDRipperMainView::onTrackListChanged()
{
    hasTyped_ = false;
    // A message about the previous disc goes with it, while others stay until they are closed. The
    // exchange clears the mark in the same step.
    if (std::exchange(isMessageAboutDisc_, false))
        message_->parentWidget()->hide();
    if (review_)
        review_->reject();
    if (isDiscPanelOpen())
        discPanel_->panelCancel();
    // The handler gets a pointer to this local copy, which is valid only during the call. Null
    // tells it that there is no disc.
    const NTag firstTrack = session_.disc.firstTrackTags();
    albumArt_->cdRipperTrackListChanged(session_.disc.trackList() ? &firstTrack : nullptr);
}

void CDRipperMainView::onBeginRip()
{
    confirmRip(session_.disc.checkedTracks());
}

void CDRipperMainView::confirmRip(const std::vector<size_t> &tracks)
{
    commitEdits();
    // expectRip() is called before the first question, and its result lives as long as the
    // function that waits for the answers. Each question calls the next step only on consent, so a
    // cancelled one ends the chain, and the result is released with it.
    const auto begin = [this, tracks, request = session_.worker.expectRip()] { beginRip(tracks); };
    confirmYears(tracks, [=, this] { confirmPartialValues(tracks, [=, this] { confirmFolder(begin); }); });
}

void CDRipperMainView::beginRip(const std::vector<size_t> &tracks)
{
    // The questions don't block the program, so texts and the state of the session can have
    // changed since confirmRip(). Hence the second commit, and the check for a running rip only
    // now.
    commitEdits();
    hasTyped_ = false;
    // Who rips without titles has answered a waiting request, and the search must not open
    // afterwards.
    discToSearch_.reset();
    if (session_.isRipping() || !settings_->validate())
        return;
    tracks_->rip(tracks);
}

// Who has ripped some discs to MP3 for the car would otherwise also rip the next ones for the archive to that
// folder.
void CDRipperMainView::confirmFolder(std::function<void()> confirmed)
{
    // The rip goes on without a question if there is no earlier folder or the session is locked.
    const XStr earlier = session_.settings.profile().earlierFolderOfFormat();
    if (earlier.IsEmpty() || session_.isLocked())
        return confirmed();
    const auto inQuotes = [](const XStr &folder) { return '"' + toQ(folder) + '"'; };
    askChoice(
        this,
        QString("%1 files went to %2 before.")
            .arg(toQ(session_.settings.profile().encoderName()), inQuotes(earlier)),
        QString("You have chosen %1 for another format.")
            .arg(inQuotes(session_.settings.profile().targetPathURLPreview())),
        {"Rip to the Earlier Folder", "Rip to the New One", "Cancel"},
        [this, earlier, confirmed = std::move(confirmed), disc = session_.disc.trackList()](int choice) {
            // The disc was captured when the question opened. The comparison keeps a late answer
            // from starting a rip of a disc that was inserted meanwhile.
            if (choice == 2 || disc != session_.disc.trackList())
                return;
            if (choice == 0)
                session_.settings.setTargetPathString(earlier);
            confirmed();
        });
}

void CDRipperMainView::confirmYears(const std::vector<size_t> &tracks, std::function<void()> confirmed)
{
    // Without suspicious years, or with a locked session, this passes on at once. The callback
    // holds a copy of the list, so the years that are accepted are those that the user was shown.
    const XStrList years = session_.fields.mistypedYears(tracks);
    if (years.IsEmpty() || session_.isLocked())
        return confirmed();
    ask(this, "The year may be mistyped. Rip anyway?", firstLines(years), "Rip",
        [this, years, confirmed = std::move(confirmed), disc = session_.disc.trackList()](bool accepted) {
            if (!accepted || disc != session_.disc.trackList())
                return;
            session_.fields.keepYears(years);
            confirmed();
        });
}

static QString firstLetters(const XStr &text)
{
    // A text of 81 characters is cut to 80 and gets an ellipsis, while one of 80 stays whole.
    constexpr int64_t maxLength = 80;   // a comment can be long
    return toQ(text.Length() > maxLength ? text.Left(maxLength) + L"…" : text);
}

// A composer that is typed after the titles, for example, can reach only the last track.
void CDRipperMainView::confirmPartialValues(const std::vector<size_t> &tracks,
                                            std::function<void()> confirmed)
{
    // Asks about one value at a time. After an answer other than "Cancel", the method calls itself
    // for the next value, and calls the given function when none is found. So each answer has to
    // settle its value in the fields, or the same question would come back.
    const std::optional<MetadataFields::PartialValue> found = session_.fields.findPartialValue(tracks);
    if (!found || session_.isLocked())
        return confirmed();
    // The track numbers come as text. A blank in it selects the plural.
    const bool isSingle = !found->tracks.contains(' ');
    askChoice(this,
              QString(isSingle ? "Only track %1 has the %2 \"%3\"." : "Only tracks %1 have the %2 \"%3\".")
                  .arg(found->tracks, toQ(found->field).toLower(), firstLetters(found->value)),
              found->others.IsEmpty() ? QString("All others have none.")
                                      : "All others have \"" + firstLetters(found->others) + "\".",
              {"Rip", "Change All Tracks and Rip", "Cancel"},
              [this, tracks, found, confirmed = std::move(confirmed),
               disc = session_.disc.trackList()](int choice) {
                  if (choice == 2 || disc != session_.disc.trackList())
                      return;
                  if (choice == 1)
                      session_.fields.giveToAllTracks(*found);
                  else
                      session_.fields.keepPartialValue(*found);
                  confirmPartialValues(tracks, confirmed);
              });
}

void CDRipperMainView::onRipAsOne()
{
    if (!session_.canPlay())
        return;
    // The host gets shared ownership of the panel. discPanel_ only observes it, so that
    // onTrackListChanged() can cancel it when the disc changes.
    const auto panel = std::make_shared<CDRipperRipAsOne>(session_);
    discPanel_ = panel.get();
    host()->setCurrentPanel(panel);
}

// Another disc is about to be shown.
void CDRipperMainView::commitReview()
{
    if (!review_)
        return;
    // The track list is still the one that the review was opened for. The sheet stays open here,
    // and onTrackListChanged() rejects it afterwards.
    review_->commitEdit();
    DiscMetadata reviewed = session_.disc.trackList()->metadata();
    const TrackTags before = reviewed.Tracks;
    review_->applyChanges(reviewed);
    // Compares the tags before and after, so that a review without changes doesn't count as an
    // edit of the disc.
    if (!std::ranges::equal(reviewed.Tracks, before, {}, &NTag::Tags, &NTag::Tags))
        session_.disc.setEditedMetadata(std::move(reviewed));
}

void CDRipperMainView::onReviewMetadata()
{
    // The sheet gets its metadata when it is created, so typed text has to be committed before. A
    // second review is refused while one is open.
    commitEdits();
    if (!session_.canRip() || review_)
        return;
    const CDDATrackList::Pointer disc = session_.disc.trackList();
    auto *const sheet =
        new CDRipperReviewMeta(disc->metadata(), session_.disc.withoutExtraTracks(session_.disc.allTracks()),
                               session_.settings.profile().queryString(L"WriteTagElements"));
    review_ = sheet;
    runSheet(sheet, this, [this, sheet, disc](int result) {
        // Cleared first, whatever the result. If review_ stayed set, it would block the next
        // review and count as editing.
        review_.clear();
        if (result != QDialog::Accepted || disc != session_.disc.trackList())
            return;
        // The metadata is fetched again instead of being kept from the opening of the sheet, so
        // the changes are applied to the present state.
        DiscMetadata reviewed = disc->metadata();
        sheet->applyChanges(reviewed);
        session_.disc.setEditedMetadata(std::move(reviewed));
    });
}

void CDRipperMainView::onManualSearch(const std::optional<QString> &failures)
{
    commitEdits();
    if (!session_.canLookUp() || !session_.lookup.requireInternet())
        return;
    // The request is now met, so the note disappears. This comes after the checks above: if the
    // search can't open, the note stays.
    discToSearch_.reset();
    refreshSearchNote();
    const CDDATrackList::Pointer disc = session_.disc.trackList();
    const auto search = std::make_shared<CDRipperMetaManualSearch>(disc->discRecord(), disc->metadata(),
                                                                   session_.settings.profile().registryKey());
    // Without a value, the search was chosen in the menu. An empty text is still the result of a
    // lookup, and is passed on.
    if (failures)
        search->showLookupResult(*failures);
    discPanel_ = search.get();
    // The search starts with the album artist of the disc, or with the first of its artists.
    const auto keepTypedNames = [this, disc, search = search.get(), album = search->album(),
                                 artist = search->artist()] {
        // The captured album and artist are those with which the search started, so only names
        // that the user changed there are taken over. The artist is used only if no album artist
        // is shown. The disc is compared because the callback of the search can come after another
        // disc was inserted.
        if (disc != session_.disc.trackList())
            return;
        if (search->album() != album)
            session_.fields.fillFromSearch(L"Album", search->album());
        if (search->artist() != artist && session_.fields.shownValue(L"Album Artist").IsEmpty())
            session_.fields.fillFromSearch(L"Artist", search->artist());
    };
    // Keeps the typed names also if the disc changes while the search is open. With the panel as
    // the context, Qt ends the connection when the panel is destroyed.
    connect(&session_.disc, &ShownDisc::commitRequested, search.get(), keepTypedNames);
    search->beginIn(host(), [this, disc, keepTypedNames, search = search.get()](int result) {
        // There are three outcomes: the user wants the titles from the disc itself, has applied a
        // release, or has left the search. In the last case, only the typed names are kept.
        if (result == CDRipperMetaManualSearch::DiscTitlesWanted)
            return session_.lookup.retrieveFrom(MetaProvider::CDText, true);
        if (result != CDRipperMetaManualSearch::ReleaseApplied)
            return keepTypedNames();
        if (disc != session_.disc.trackList())
            return;
        DiscMetadata chosen = search->metadata();
        for (NTag &tag : chosen.Tracks)
            tag.SetValue(EditedMark(L"Release"), L"1");
        confirmLossOfEdits(
            session_.disc, this, "Replace",
            "The chosen release has other titles or names. No service brings back yours.",
            [this, chosen] {
                // An unfinished lookup is discarded before the release is set, so that its results
                // can't replace the user's choice.
                session_.lookup.discard();
                session_.disc.setEditedMetadata(chosen);
            },
            chosen.Tracks);
        keepTypedNames();   // for the case that the question is cancelled
    });
}

void CDRipperMainView::panelConfigure()
{
    if (!session_.canShowOptions())
        return;
    commitEdits();
    session_.preview.stop();
    // Runs when the options are closed. The settings are reloaded before the session leaves the
    // state of the sub-dialog, so that whatever reacts to that already finds the new ones.
    const auto onClosed = [this] {
        session_.settings.reload();
        session_.setInSubDialog(false);
    };
    // The state is set only if the options have opened, because it is onClosed that ends it.
    if (showRipperOptions(this, session_.settings.profile(), session_.driveForOptions(), onClosed))
        session_.setInSubDialog(true);
}

void CDRipperMainView::fillMenu(QMenu &menu)
{
    // The menu is filled for a single opening, so its entries are enabled according to this
    // moment. Commands such as onRipAsOne() and onReviewMetadata() ask the session again, as its
    // state can change while the menu is open.
    const CDDATrackList::Pointer disc = session_.disc.trackList();
    const bool hasChecked = !session_.disc.checkedTracks().empty();
    const auto add = [&](const QString &text, bool enabled, std::function<void()> command) {
        menu.addAction(text, this, std::move(command))->setEnabled(enabled);
    };
    add("Rip As &One...", session_.canPlay(), [this] { onRipAsOne(); });
    if (disc && disc->ripAsOne())
        add("&Back to Single Tracks", session_.canRip(), [this] { session_.showTracks(); });
    menu.addSeparator();
    add("&Review Metadata...", session_.canRip(), [this] { onReviewMetadata(); });
    add("&Manual Search...", session_.canLookUp(), [this] { onManualSearch(); });
    addProviderMenus(menu, session_, this);
    menu.addSeparator();
    add("&Copy Metadata", hasChecked, [this] { tracks_->copyDisc(); });
    add("P&aste Metadata", hasChecked && !session_.isLocked() && !QApplication::clipboard()->text().isEmpty(),
        [this] { onPasteMetadata(); });
    add("C&lear Metadata", disc && !session_.isLocked() && !session_.lookup.isReadingCache(),
        [this] { onClearMetadata(); });
    menu.addSeparator();
    // The log of the last rip stays available after the disc was taken out, so either disc is
    // enough.
    add("&Show Errors and Information", (disc || session_.worker.lastRippedDisc()) && !session_.isRipping(),
        [this] { onShowErrorsInfo(); });
    addAfterRippingMenu(*menu.addMenu("A&fter Ripping"));
    // The entries were enabled for the disc shown now, so the menu closes when that changes.
    connect(&session_.disc, &ShownDisc::trackListChanged, &menu, &QMenu::close);
}

void CDRipperMainView::onPasteMetadata()
{
    // An editor that is still open would otherwise write its own text over the pasted one later.
    commitEdits();
    tracks_->pasteDisc();
}

void CDRipperMainView::onClearMetadata()
{
    commitEdits();
    // The last argument is what the disc would have afterwards, here an empty set of tags for each
    // track. onManualSearch() passes the tags of the release in the same place.
    confirmLossOfEdits(
        session_.disc, this, "Clear", "No service knows it, so \"Refresh Metadata\" won't bring it back.",
        [this] {
            session_.lookup.discard();
            session_.disc.clearMeta();
        },
        TrackTags(session_.disc.tracks().size()));
}

void CDRipperMainView::addAfterRippingMenu(QMenu &menu)
{
    addSettingItem(menu, "Display &Error Log", CDRipperWorker::noErrorLogSetting, true);
    addSettingItem(menu, "Display &Information Log", CDRipperWorker::infoLogSetting, false);
    menu.addSeparator();
    // The entries write through this reference into the worker of the session, so the menu must
    // not outlive the view. The action group is exclusive, which leaves one choice checked at a
    // time.
    std::optional<PowerAction> &chosen = session_.worker.actionAfterRipping();
    auto *const oneOf = new QActionGroup(&menu);
    for (const PowerChoice &choice : PowerChoices)
        oneOf->addAction(addCheckItem(menu, choice.title, chosen == choice.action,
                                      [&chosen, choice](bool) { chosen = choice.action; }));
}

bool CDRipperMainView::wouldSheetTakeKeys() const
{
    // A key typed earlier counts only while the focus is still in a text field. After a click
    // elsewhere, the user can still be shown a sheet.
    return isOtherWindowActive(this) || (hasTyped_ && isTextField(window()->focusWidget()));
}

void CDRipperMainView::showNote(const QString &message, bool isAboutDisc)
{
    // There is room for a single message. A new one replaces the text and also decides anew
    // whether the note disappears with the disc.
    message_->setText(message);
    message_->parentWidget()->show();
    isMessageAboutDisc_ = isAboutDisc;
}

void CDRipperMainView::showMessage(const QString &message, int autoDismissSeconds)
{
    // A note stays until it is closed, so the number of seconds applies only to the sheet.
    if (wouldSheetTakeKeys())
        showNote(message, false);
    else
        showRipperMessage(host(), message, autoDismissSeconds);
}

void CDRipperMainView::showDiscMessage(const QString &message)
{
    if (wouldSheetTakeKeys())
        return showDiscNote(message);
    QDialog *const sheet = openMessage(host(), message);
    // Without this connection, the message would stay in front of the next disc.
    connect(&session_.disc, &ShownDisc::trackListChanged, sheet, &QDialog::reject);
}

static bool isAway()
{
    return QGuiApplication::applicationState() != Qt::ApplicationActive;
}

void CDRipperMainView::notifyIfAway(const QString &message)
{
    // Another program in front counts, and so does another window of this one. A user who is
    // looking at this window needs no notification.
    if (!isAway() && !isOtherWindowActive(this))
        return;
    postNotification(toQ(GetAppName()), message);
    QApplication::alert(window());
}

// Nobody types in a log, which may have opened by itself.
static bool isLogActive()
{
    // Both casts give null for what doesn't fit, so a window without a panel host, or no active
    // window at all, simply means no log.
    const auto *const active = qobject_cast<const ZKTPanelHostBase *>(QApplication::activeWindow());
    return active && dynamic_cast<const ZKTStatusLogDialog *>(active->currentPanel().get());
}

void CDRipperMainView::recoverInterruptedRips(std::function<void()> done)
{
    CDRipperAppDelegate::recoverInterruptedRips(std::move(done));
}

// Works through the warnings in the state, one question at a time, and ends with the check of the
// file names. After the questions about divided albums and the former folder, the field is cleared
// and the method starts again, so it also checks anew whether the user is busy elsewhere.
// Declining a question calls done(false).
void CDRipperMainView::askAboutExistingFiles(const std::shared_ptr<ZKTCheckFilenamesState> &state,
                                             std::function<void(bool)> done)
{
    const auto isBusy = [this] { return (isOtherWindowActive(this) && !isLogActive()) || hasSheet(); };
    if (isBusy() || (session_.hasRipWaited() && isAway())) {
        // Now it would take the keys from there, and a typed blank would answer it.
        notifyIfAway("The disc is not ripped yet. There is a question.");
        // The timer checks every 200 ms whether the question can be asked. It is a child of the
        // view, so it ends with it.
        auto *const waiting = new QTimer(this);
        connect(waiting, &QTimer::timeout, this, [=, this] {
            // If the rip has ended meanwhile, the timer stops without asking and without calling
            // done.
            const bool isCancelled = !session_.isRipping();
            if (!isCancelled && (isAway() || isBusy()))
                return;
            waiting->stop();
            waiting->deleteLater();
            if (!isCancelled)
                askAboutExistingFiles(state, done);
        });
        waiting->start(200);
        return;
    }
    // Another drive may ask the same at once.
    const auto nameDisc = [name = " - " + session_.shownDiscName()](QDialog *question) {
        // Null means that no dialog was opened, so there is no title to complete.
        if (question)
            question->setWindowTitle(question->windowTitle() + name);
    };
    if (!state->dividedAlbums.empty()) {
        const auto askFurther = [this, state, done](bool start) {
            if (!start)
                return done(false);
            // The list must be empty before the method starts again, or the same question would
            // come back.
            state->dividedAlbums.clear();
            askAboutExistingFiles(state, done);
        };
        return nameDisc(
            ask(host(), "The songs of an album would go to several folders.",
                "To keep them together, cancel, choose a naming that begins with [album artist], and fill in "
                "\"Album Artist\", such as \"Various Artists\".",
                "Rip", askFurther));
    }
    if (!state->formerFolder.IsEmpty()) {
        // The exchange empties the field while its text is taken, so that the next pass goes
        // beyond this question. The other fields about the folder are left as they are and read
        // below.
        const QString folder = toQ(HomeRelativeDisplayPath(std::exchange(state->formerFolder, {})));
        const auto askFurther = [this, state, done](bool start) {
            start ? askAboutExistingFiles(state, done) : done(false);
        };
        const bool isInUse = state->isFormerFolderInUse;
        const char *const question = isInUse ? "The disc's other songs are in another folder."
                                             : "The disc's other songs are no longer in their folder.";
        // There are three cases: the former folder is still in use, it is gone without a trace, or
        // it is gone and another folder was found that may be the renamed one.
        const QString advice =
            isInUse
                ? "since the folder's name, a text or the naming was changed. To keep all songs together, "
                  "cancel and undo that, or check all tracks."
            : state->existingFolder.IsEmpty()
                ? "If you renamed it, cancel, and give it this name again before you rip. Otherwise a new "
                  "folder gets only the checked tracks."
                : "If you renamed it to \"" + toQ(HomeRelativeDisplayPath(state->existingFolder)) +
                      "\", the checked tracks can be there twice afterwards, since the names of their files "
                      "have changed, too.";
        const QString place = (isInUse ? "They are in \"" : "They were in \"") + folder;
        return nameDisc(
            ask(host(), question, place + (isInUse ? "\", " : "\". ") + advice, "Rip", askFurther));
    }
    // The common last step after the two questions below. It is called directly if neither of them
    // is needed.
    const auto confirmNames = [this, state, done, nameDisc](bool start) {
        if (!start)
            return done(false);
        nameDisc(confirmFileNames(state, host(), done));   // a playlist or a cover may exist
    };
    // Consent leads straight to the file names, without the question about a repeated disc number.
    if (const std::set<size_t> &mixing = state->encodersMixingDiscs; !mixing.empty()) {
        QStringList extensions;
        for (const size_t encoder : mixing)
            extensions += toQ(state->encoders[encoder].outputExtension());
        // The extensions are named only if some of the formats are concerned and others aren't.
        // With MP3 and FLAC chosen and only MP3 mixing discs, only MP3 is named.
        const QString files = mixing.size() == state->encoders.size()
                                  ? ""
                                  : "This concerns the " + extensions.join(" and ") + " files. ";
        return nameDisc(ask(host(), "Songs from several discs would be mixed in one folder.",
                            files + missingDiscNumberAdvice, "Rip", confirmNames));
    }
    // 0 stands for no repetition. Otherwise the number replaces both occurrences of %1 in the
    // text.
    if (state->repeatedDiscNumber == 0)
        return confirmNames(true);
    const QString advice = "Both count as disc %1, so players would mix their tracks. If they belong to one "
                           "album, cancel and type the number of this disc in \"Disc\". If it really is %1, "
                           "correct the number in the tags of the other disc.\n\nIf they don't, such as a "
                           "single and its album, cancel and add to the name of this disc in \"Album\".";
    nameDisc(ask(host(), "The folder already holds another disc with this name.",
                 advice.arg(state->repeatedDiscNumber), "Rip", confirmNames));
}

// The action after the last rip may have been chosen in another window.
static bool hasActionAfterRipping()
{
    return std::ranges::any_of(ZKTPanelHostBase::allInstances(), [](const ZKTPanelHostBase *host) {
        // The root panel is asked, not the current one, since a log may cover the main view. The
        // cast gives null for windows of another kind, which are passed over.
        auto *const view = dynamic_cast<CDRipperMainView *>(host->rootPanel().get());
        return view && view->session().worker.optAfterRipping;
    });
}

void CDRipperMainView::onShowErrorsInfo()
{
    // The shown disc and the one that was ripped last can differ. The log of the last rip is used
    // if it is about the same disc or if no disc is shown. Otherwise the log is made from the
    // shown disc.
    const CDDATrackList::Pointer disc = session_.disc.trackList(), ripped = session_.worker.lastRippedDisc();
    // A disc that was taken out and inserted again has a new model, without a log.
    const bool wasRippedLast = ripped && (!disc || ripped->isSameDisc(*disc));
    // If there is neither disc, nothing opens. Without a shown disc, the log is opened as for an
    // ejected one and offers no eject command.
    if (const CDDATrackList::Pointer shown = wasRippedLast ? ripped : disc)
        openStatusLog(*shown, makeStatusLog(*shown, faultsOfEarlierRips(session_.disc.tracks(), *shown)),
                      !disc);
}

void CDRipperMainView::showStatusLog(const CDDATrackList &disc, bool isEjected)
{
    ZKTStatusLogContext context = makeStatusLog(disc);
    // The next start shows it if the user has not seen it.
    const bool hasNews = !disc.lookupFailure().IsEmpty() || !context.summary.isEmpty();
    // Errors are stored in any case. Mere information is stored only if an action after the rip,
    // chosen in this or another window, could come before the user has read it. This happens
    // before openStatusLog(), which takes over the context.
    const bool mayShutDown = CDRipperWorker::isActionRequested() || hasActionAfterRipping();
    if (!context.errors.empty() || (hasNews && mayShutDown))
        storeStatusLog(context);
    openStatusLog(disc, std::move(context), isEjected);
}

void CDRipperMainView::openStatusLog(const CDDATrackList &disc, ZKTStatusLogContext context, bool isEjected)
{
    // The function is kept with the log and outlives the reference to the disc, so it holds a
    // copy. For an ejected disc it stays empty.
    if (!isEjected)
        context.ejectDisc = [this, ripped = disc.copyForMetaOps()] {
            AppLogWrite("Disc eject requested from rip log\n");
            // The outer function looks for the disc in the background. The one that it returns
            // uses the session, so it runs on the main thread, and ejects only if that disc was
            // found.
            runInBackground(this, [this, ripped] {   // the disc may have been exchanged since then
                return [this, ripped, isPresent = ripped->isStillPresent()] {
                    if (isPresent)
                        session_.eject(ripped->driveName());
                };
            });
        };
    host()->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(std::move(context)));
}

// Goes through the open windows by their root panels, so that a main view is reached even while a
// log covers it. Windows of another kind are passed over.
void RefreshNamingInAllMainViews()
{
    for (const ZKTPanelHostBase *host : ZKTPanelHostBase::allInstances())
        if (auto *const view = dynamic_cast<CDRipperMainView *>(host->rootPanel().get()))
            view->session().settings.resetRemovedNaming();
}
