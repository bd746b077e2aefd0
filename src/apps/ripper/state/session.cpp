#include "apps/ripper/state/session.h"

#include "apps/ripper/state/metadata/tag_changes.h"
#include "artwork/tag_artwork.h"
#include "cdrip/drive/cdda.h"
#include "cdrip/encoding/rip_journal.h"
#include "cdrip/verification/drive_offsets.h"
#include "core/threads/threads.h"
#include "ui/models/formatters.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

// The drives whose discs the windows show. Only the main thread uses it.
static std::map<const RipperSession *, XStr> shownDrives;

RipperSession::RipperSession(RipperPrompts &prompts, XStr fixedDrive)
    : lookup(disc, settings, prompts), worker(disc, prompts), prompts_(prompts),
      fixedDrive_(std::move(fixedDrive))
{
    connect(&drives_, &WatchedDrives::changed, this, &RipperSession::refreshDiscs);
    connect(&disc, &ShownDisc::trackListChanged, this, &RipperSession::changed);
    connect(&lookup, &MetadataLookup::runningChanged, this, [this] {
        // Without titles, the search opens instead, so that no disc gets the name "Track 1" unseen.
        if (!lookup.isRunning() && isRipPending() && lookup.shouldSearchManually()) {
            pendingRip_ = {};
            prompts_.notifyIfAway("The disc is not ripped yet, since no titles were found.");
        }
        Q_EMIT changed();
        startPendingRip();
    });
    const auto markFaultyFiles = [this] {
        if (!isRipping() && !isClosed_)   // after closing, a cancelled rip may still be ending
            disc.markFaultyFiles();
    };
    connect(&worker, &CDRipperWorker::ripped, this, [this] { lastRip_ = describeLastRip(); });
    connect(&disc, &ShownDisc::oldNamesFound, this, [this](const CDDATrackList::Pointer &ripped) {
        if (ripped != worker.lastRippedDisc())
            return;
        lastRip_ += "Files with other names or in another folder stay beside the new ones.\n";
        Q_EMIT changed();
    });
    connect(&worker, &CDRipperWorker::rippingChanged, this, [this, markFaultyFiles] {
        markFaultyFiles();   // another format may have been chosen meanwhile
        drives_.setBusyDrive(isRipping() ? drive()->name() : XStr());
        Q_EMIT changed();
        QMetaObject::invokeMethod(this, &RipperSession::refreshDiscs, Qt::QueuedConnection);
    });
    connect(&settings, &ProfileSettings::changed, this, markFaultyFiles);
    connect(&disc, &ShownDisc::metaReplaced, this, markFaultyFiles);
    connect(&settings, &ProfileSettings::storingFailed, this,
            [this] { prompts_.showMessage("The settings could not be stored.", 0); });
    connect(&settings, &ProfileSettings::profileWasDeleted, this, [this](const QString &name) {
        pendingRip_ = {};   // the user has not seen the other profile's settings
        Q_EMIT changed();
        prompts_.showMessage(QString("The profile '%1' was deleted in another window. This window now uses "
                                     "'%2'. Check its settings, then press Rip.")
                                 .arg(name, toQ(settings.profile().profileName())),
                             0);
    });
    connect(&preview, &RangePreview::failed, this,
            [this](const QString &reason) { prompts_.showMessage(reason, 0); });
}

XStrList RipperSession::driveNames() const
{
    XStrList names;
    for (const auto &[name, found] : discs_)
        names.Add(name);
    return names;
}

std::optional<CDDADrive> RipperSession::drive() const
{
    return wholeDisc_ ? std::optional(wholeDisc_->drive()) : std::nullopt;
}

std::optional<CDDADrive> RipperSession::driveForOptions() const
{
    return wholeDisc_ || chosenDrive_.IsEmpty() ? drive() : std::optional(CDDADrive(chosenDrive_));
}

XStr RipperSession::driveToEject() const
{
    if (wholeDisc_)
        return wholeDisc_->driveName();
    for (const XStr &name : drives_.nodesWithOtherDiscs())
        if (fixedDrive_.IsEmpty() || name.ToUTF8() == CDDADrive(fixedDrive_).node())
            return name;
    return {};
}

QString RipperSession::noDiscMessage() const
{
    if (isLookingForDisc())
        return "Reading the disc...";
    if (drives_.isAccessDenied())
        return "You may not open the drive. Join the group \"cdrom\", then log in again.";
    if (!drives_.hasDrive())
        return "No CD drive was found. Connect one, or check its cable.";
    return driveToEject().IsEmpty() ? lastRipMessage() + "Insert an audio CD to rip it."
                                    : "This disc is no audio CD, or can't be read.";
}

constexpr qsizetype maxNamedTracks = 5;

static QString nameTracks(const QStringList &numbers)
{
    if (numbers.size() > maxNamedTracks)
        return formatCount(numbers.size(), "track");
    return (numbers.size() == 1 ? "Track " : "Tracks ") + numbers.join(", ");
}

// Returns the album with the number of the disc in its set, or an empty text.
static QString nameOf(const CDDATrackList &shown)
{
    XStr album, disc;
    for (const STCDTrack *track : shown.trackRecords())
        if (album.IsEmpty()) {
            album = track->MetaData.GetValue(L"Album");
            disc = track->MetaData.GetValue(L"Disc");
        }
    int64_t number = 0, total = 0;
    ParseNumberAndTotal(disc, number, total);
    const bool isOfSet = !album.IsEmpty() && number > 0 && std::max(number, total) > 1;
    return toQ(album) + (isOfSet ? QString(", disc %1").arg(number) : QString());
}

QString RipperSession::shownDiscName() const
{
    const CDDATrackList::Pointer shown = disc.trackList();
    const QString name = shown ? nameOf(*shown) : QString();
    const QString node = shown ? QString::fromStdString(shown->drive().node()) : QString();
    return name.isEmpty() ? node : name + " (" + node + ')';
}

// With a pile of discs, the user would otherwise not know whether the one that was ejected is done.
QString RipperSession::lastRipMessage() const
{
    const CDDATrackList::Pointer ripped = worker.lastRippedDisc();
    if (!ripped || !removedDisc_ || !ripped->isSameDisc(*removedDisc_))
        return {};
    const QString name = nameOf(*ripped);
    return (name.isEmpty() ? "The last disc" : name) + ": " + lastRip_;
}

// Call it at the end of the rip, since the marks of the tracks change with the chosen format.
QString RipperSession::describeLastRip() const
{
    const CDDATrackList::Pointer ripped = worker.lastRippedDisc();
    int64_t done = 0, tested = 0, incomplete = 0, count = 0, otherFiles = 0;
    bool wasReadOnce = false;
    std::set<XFileName> keptFiles;   // all tracks can be in one image
    QStringList missing, unreliable, different, failedAgain;
    for (const STCDTrack *track : ripped->trackRecords()) {
        const QString number = QString::number(track->TrackNumber + ripped->trackNumberOffset);
        const auto &earlier = track->lstEarlierOutputs;
        const int64_t others = std::ranges::count_if(
            earlier, [&](const STEarlierOutput &file) { return ripped->isOtherTrack(file); });
        const bool hasFailed = track->Status == TrackStatus::Error;
        // The other tracks may have files of the same profile from an earlier rip.
        const bool isDone =
            track->Status == TrackStatus::Complete || others < std::ssize(earlier) ||
            (hasFailed && std::ranges::any_of(track->lstTrackEncoders, &STTrackEncoder::WasWritten));
        bool isIncomplete = false, hasFailedAgain = false;
        const RipResult result = track->GetRipResult();
        bool isUnreliable = isDone && result.IsUnreliable();
        for (const STTrackEncoder &output : track->lstTrackEncoders) {
            if (!isDone || !hasFailed || output.WasWritten())
                continue;
            isUnreliable |= output.IsEarlierFileFaulty();
            if (output.KeepsEarlierFile)
                continue;
            const bool hasFile = std::ranges::any_of(earlier, [&](const STEarlierOutput &file) {
                return file.EncoderIndex == output.EncoderIndex && !ripped->isOtherTrack(file);
            });
            (hasFile ? hasFailedAgain : isIncomplete) = true;
        }
        const bool isUnwanted = !isDone && track->Status == TrackStatus::Idle && !track->WasLeftOut();
        if (track->TrackNumber == 0 && isUnwanted)   // mostly silence
            continue;
        const bool hasOtherFile =   // in another folder or format
            std::ranges::count(ripped->rippedFiles, track->TrackNumber, &RippedFile::TrackNumber) > 0;
        done += isDone;
        tested += track->WasOnlyTested();
        incomplete += isIncomplete;
        if (hasFailedAgain)
            failedAgain += number;
        wasReadOnce |= track->Status == TrackStatus::Complete && result.Secure == SecureStatus::None &&
                       !result.IsVerified() && !result.IsDoubtful();
        if (isUnreliable)
            unreliable += number;
        else if (isDone && result.IsDoubtful())
            different += number;
        count += track->TrackType == STCDTrack::Audio;
        for (const STTrackEncoder &output : track->lstTrackEncoders)
            if (output.KeepsEarlierFile)
                keptFiles.insert(output.EarlierPath());
        otherFiles += others;
        if (!isDone && !(isUnwanted && hasOtherFile) && track->TrackType == STCDTrack::Audio)
            missing += number;
    }
    const bool isTest = tested > 0 && tested == done;
    const char *const action = isTest ? "tested" : "ripped";
    QString text =
        QString("%1 of %2 tracks were %3").arg(isTest ? done : done - tested).arg(count).arg(action);
    if (ripped->ripAsOne()) {   // so that nobody forgets the rest of the disc
        const auto format = [](uint32_t frames) {
            return CDTimeFormatter::format(frames / CDFramesPerSecond);
        };
        text = QString("%1 of %2 were %3 as one track")
                   .arg(format(done ? ripped->lbaMax() - ripped->lbaMin() : 0),
                        format(wholeDisc_->lbaMax() - wholeDisc_->lbaMin()), action);
    }
    if (done && !ripped->ripAsOne() && !missing.isEmpty() &&
        missing.size() <= maxNamedTracks)   // the user has left out many others
        text += ", but not " + nameTracks(missing).toLower();
    if (incomplete)
        text += QString(", %1 with missing files").arg(incomplete);
    if (tested && !isTest)
        text += QString(", %1 only tested").arg(tested);
    text += isTest ? ". Nothing was saved.\n" : ".\n";
    if (!failedAgain.isEmpty())
        text +=
            (ripped->ripAsOne() ? "It" : nameTracks(failedAgain)) + " failed this time. " +
            (failedAgain.size() == 1 ? "Its earlier file was kept.\n" : "Their earlier files were kept.\n");
    if (!unreliable.isEmpty())
        text += (ripped->ripAsOne() ? "It" : nameTracks(unreliable)) + " may have audible faults.\n";
    if (!different.isEmpty())
        text += (ripped->ripAsOne() ? "It" : nameTracks(different)) +
                " may be from another pressing: the rips in Corrivex differ.\n";
    if (wasReadOnce)
        text += "Some faults may have gone unnoticed, since the drive read the tracks only once. The method "
                "\"Secure\" finds more (Options).\n";
    if (!keptFiles.empty())
        text += QString("Better files of earlier rips were kept with their old tags: %1.\n")
                    .arg(keptFiles.size());
    if (otherFiles)
        text += QString("Existing files that may hold other songs were kept: %1.\n").arg(otherFiles);
    if (ripped->lacksBestTitles)
        text += "Not all services have answered, so the titles may be incomplete.\n";
    return text;
}

void RipperSession::setInSubDialog(bool open)
{
    inSubDialog_ = open;
    refreshDiscs();
}

void RipperSession::refreshDiscs()
{
    if (isRipping() || inSubDialog_ || isClosed_)
        return;
    discs_ = drives_.discs();
    std::erase_if(discs_,
                  [this](const auto &entry) { return !fixedDrive_.IsEmpty() && entry.first != fixedDrive_; });
    const auto found = chooseDisc();
    show(found != discs_.end() ? found->second.get() : nullptr);
    Q_EMIT changed();
    startPendingRip();
}

// Returns the disc in the drive that the window has used. While that is empty, it is one in a drive that no
// other window uses. As soon as the user works on that one, the window stays with it. If there is only a disc
// of another window, both show it until there is one more.
RipperSession::FoundDisc RipperSession::chooseDisc()
{
    updateChosenDrive();
    const FoundDisc none = discs_.end();
    FoundDisc found = findOwnDisc();
    if (found == none && !(isAwaitingDisc() && isLookingForDisc()))
        found = std::ranges::find_if(discs_, [this](const auto &entry) { return isUnused(entry.first); });
    if (found == none)
        found = findSharedDisc();
    // With its own disc present, the window has left that one to another window.
    const bool mayChoose = chosenDrive_.IsEmpty() ? !isAwaitingDisc() : findChosenDisc() != none;
    if (found != none && mayChoose && isUnused(found->first))
        chosenDrive_ = found->first;
    return found;
}

// Chooses the drive of a disc that the user works on, or else the awaited one as soon as it has a disc.
void RipperSession::updateChosenDrive()
{
    if (wholeDisc_ &&
        (disc.wasEdited() || prompts_.isEditing() || isRipPending() || disc.trackList() != wholeDisc_)) {
        chosenDrive_ = wholeDisc_->driveName();
        isWorkedOn_ = true;
    }
    if (isAwaitingDisc())
        for (const XStr &name : driveNames())
            if (CDDADrive(name).node() == awaitedNode_)
                chosenDrive_ = name;
}

// Returns the disc in the chosen drive, or else the one that is shown, unless another window has a better
// claim to it.
RipperSession::FoundDisc RipperSession::findOwnDisc() const
{
    const FoundDisc none = discs_.end(), chosen = findChosenDisc(), shown = findShownDisc();
    const bool stays = isWorkedOn_ || std::ranges::any_of(disc.tracks(), [](const TrackInfo &track) {
                           return track.isAudio && track.number != 0 && !track.checked;
                       });
    if (chosen != none && (!isChosenElsewhere(chosenDrive_) || (chosen == shown && stays)))
        return chosen;
    return shown != none && (stays || isUnused(shown->first)) ? shown : none;
}

// Returns a disc that another window shows, too.
RipperSession::FoundDisc RipperSession::findSharedDisc() const
{
    if (const FoundDisc chosen = findChosenDisc(); chosen != discs_.end())
        return chosen;
    const FoundDisc shown = findShownDisc();
    return shown == discs_.end() && chosenDrive_.IsEmpty() && !isAwaitingDisc() ? discs_.begin() : shown;
}

RipperSession::FoundDisc RipperSession::findChosenDisc() const
{
    return discs_.find(chosenDrive_);
}

RipperSession::FoundDisc RipperSession::findShownDisc() const
{
    return wholeDisc_ ? discs_.find(wholeDisc_->driveName()) : discs_.end();
}

bool RipperSession::isChosenElsewhere(const XStr &driveName) const
{
    return std::ranges::any_of(shownDrives, [&](const auto &window) {
        return window.first != this && window.first->chosenDrive_ == driveName;
    });
}

// Whether no other window has chosen the drive or shows its disc.
bool RipperSession::isUnused(const XStr &driveName) const
{
    return !isChosenElsewhere(driveName) && std::ranges::none_of(shownDrives, [&](const auto &window) {
        return window.first != this && window.second == driveName;
    });
}

void RipperSession::selectDrive(const XStr &name)
{
    if (isRipping() || !discs_.contains(name))
        return;
    chosenDrive_ = name;
    show(discs_[name].get());
    isWorkedOn_ = true;
}

void RipperSession::awaitDisc(const std::string &node)
{
    awaitedNode_ = node;
    chosenDrive_.Clear();
    refreshDiscs();
}

bool RipperSession::usesDrive(const std::string &node) const
{
    const std::optional<CDDADrive> drive = driveForOptions();
    return isAwaitingDisc() ? awaitedNode_ == node : drive && drive->node() == node;
}

void RipperSession::show(const CDDATrackList *found)
{
    shownDrives[this] = found ? found->driveName() : XStr();
    // The list has the hidden track only if a setting allows it and the drive could read it.
    if (found && wholeDisc_ && found->drive() == wholeDisc_->drive() && found->isSameDisc(*wholeDisc_) &&
        found->tracks().size() == wholeDisc_->tracks().size()) {
        if (isReadingDisc() && found->isTechnicalComplete()) {
            wholeDisc_->copyTechnicalFrom(*found);
            disc.updateFixedMetaValues();
        }
        return;
    }
    isWorkedOn_ = false;
    leaveRange();
    const auto inOldDrive = findShownDisc();
    const bool replacesRemoved =
        wholeDisc_ && (inOldDrive == discs_.end() || !inOldDrive->second->isSameDisc(*wholeDisc_));
    if (wholeDisc_)
        removedDisc_ = wholeDisc_;
    wholeDisc_ = found ? found->copyForMetaOps() : nullptr;
    if (found)
        disc.bumpDiscUnique();
    disc.setTrackList(wholeDisc_);
    pendingRip_ = {};   // that of the previous disc
    if (!found)
        return;
    // This disc was already in another drive, so the window was never empty, and could not say it there.
    if (const QString result = replacesRemoved ? lastRipMessage().trimmed() : QString(); !result.isEmpty())
        prompts_.showDiscNote(result);
    askCorrivex();
    lookup.getMeta();
}

// Asks for the read offset of a new drive, and whether the database contains the disc. A rip waits for this,
// since it needs the offset, and would only ask the same server again.
void RipperSession::askCorrivex()
{
    isAskingCorrivex_ = true;
    runInBackground(this, [this, shown = std::weak_ptr(wholeDisc_), copy = wholeDisc_->copyForMetaOps()] {
        std::optional<int32_t> offset;
        RunGuarded([&] {
            offset = ConfigureNewDrive(copy->driveName());
            copy->checkIfInCV();
        });
        return [this, shown, offset, drive = copy->drive(), status = copy->CVDiscStatus.load()] {
            if (!wholeDisc_ || shown.lock() != wholeDisc_)
                return;
            isAskingCorrivex_ = false;
            wholeDisc_->CVDiscStatus = status;
            if (offset && !isRipPending())
                Q_EMIT offsetConfigured(drive, *offset);
            Q_EMIT changed();
            startPendingRip();
        };
    });
}

void RipperSession::eject(const XStr &driveName)
{
    if (isRipping())
        return;
    if (drives_.isBusy(driveName))
        return prompts_.showMessage("Another window is ripping this disc.", 0);
    preview.stop();
    drives_.eject(driveName);
}

void RipperSession::beginRip()
{
    if (disc.trackList() && !isRipping() && disc.checkedTracks().empty())
        return prompts_.showMessage("No tracks selected for ripping.", 2);
    if (!disc.trackList() || isLocked() || !settings.checkProfile())
        return;
    if (!settings.wereShown())
        return prompts_.showMessage("Another window has changed the settings. Check them, then rip.", 0);
    // Without a network, the offset could not be looked up when the disc was inserted.
    if (wholeDisc_ && !isAskingCorrivex_ && DriveOffsetNeedsConfiguring(wholeDisc_->driveName()))
        askCorrivex();
    hasWaited_ = isPreparing();
    if (!hasWaited_)
        return startRip();
    pendingRip_ = {disc.trackList(), worker.expectRip()};
    Q_EMIT changed();
}

void RipperSession::startRip()
{
    if (wholeDisc_ && drives_.isBusy(wholeDisc_->driveName()))
        return prompts_.showMessage("Another window is ripping this disc.", 0);
    preview.stop();
    if (wholeDisc_)
        chosenDrive_ = wholeDisc_->driveName();
    isWorkedOn_ = true;
    settings.rememberTargetPath();
    settings.profile().noteFolderOfFormat();
    fields.completeArtists();
    disc.updateFixedMetaValues();
    disc.saveMeta();
    worker.beginRipping(settings.profile());
}

void RipperSession::startPendingRip()
{
    if (!isRipPending() || isPreparing())
        return;
    const PendingRip pending = std::exchange(pendingRip_, {});   // until the rip has begun
    // Settings that were changed in another window since the rip was requested are what the user wants now.
    if (settings.checkProfile())
        startRip();
    Q_EMIT changed();   // now, since the track list may change the checks then
}

void RipperSession::setReadingCover(bool isReading)
{
    if (std::exchange(isReadingCover_, isReading) == isReading)
        return;
    Q_EMIT changed();
    startPendingRip();
}

void RipperSession::cancelLookup()
{
    if (!lookup.isRunning() || lookup.isFindingTitles())
        pendingRip_ = {};
    lookup.cancel();
    Q_EMIT changed();
}

// Returns the tags of the shown range before and after the user has edited them. Both are empty if the whole
// disc is shown.
std::pair<NTag, NTag> RipperSession::rangeEdits() const
{
    const CDDATrackList::Pointer &range = disc.trackList();
    if (!range->ripAsOne())
        return {};
    const auto tagsOf = [](const CDDATrackList &list) {
        NTag tags = list.trackRecords()[0]->MetaData.Get();
        std::erase_if(tags.Tags, [](const STInternalTag &tag) { return IsMeasuredField(tag.Name); });
        return tags;
    };
    return {tagsOf(*wholeDisc_->initRipAsOne(range->lbaMin(), range->lbaMax())), tagsOf(*range)};
}

void RipperSession::showRange(uint32_t startLBA, uint32_t endLBA)
{
    if (!canRip())
        return;
    // What was typed for a range stays while its ends are only corrected: it has no file yet, or most of it
    // is in the new one, too.
    const CDDATrackList::Pointer &shown = disc.trackList();
    const int64_t common = int64_t{std::min(endLBA, shown->lbaMax())} - std::max(startLBA, shown->lbaMin());
    if (shown->trackRecords()[0]->Status != TrackStatus::Idle &&
        common * 2 <= std::max(endLBA, shown->lbaMax()) - std::min(startLBA, shown->lbaMin()))
        leaveRange();
    const auto [before, after] = rangeEdits();
    const CDDATrackList::Pointer range = wholeDisc_->initRipAsOne(startLBA, endLBA);
    range->trackRecords()[0]->MetaData.Edit([&](NTag &tags) { applyTagChanges(before, after, tags); });
    disc.setTrackList(range);
}

void RipperSession::showTracks()
{
    if (canRip())
        leaveRange();
}

// What was edited about the album applies to all tracks, and the rest to those of the range. Its title and
// the like were meant for the range alone.
void RipperSession::leaveRange()
{
    const CDDATrackList::Pointer range = disc.trackList();
    if (!range || !range->ripAsOne())
        return;
    Q_EMIT disc.commitRequested();   // what is still being typed for the range
    const auto [before, after] = rangeEdits();
    disc.setTrackList(wholeDisc_);
    XStrList albumFields = {L"Album", L"Album Artist", L"Genre", L"Year", L"Disc"};
    XStrList ownFields = {L"Title", L"Track", L"Rating", L"ISRC", L"Profile", L"Compilation"};
    if (disc.hasSeveralArtists())
        ownFields.Append({L"Artist", L"Artist Sort"});
    else
        albumFields.Add(L"Artist");
    XStrList typed;
    for (const STInternalTag &element : after.Tags)
        if (!element.Name.StartsWith(L"_") && !ownFields.Find(element.Name, true) &&
            !after.GetValue(element.Name).IsEmpty() &&
            after.GetValue(element.Name) != before.GetValue(element.Name))
            typed.Add(element.Name);
    const auto isInRange = [&](const CDDATrack &track) {
        return track.startLBA() < range->lbaMax() && track.endLBA() > range->lbaMin();
    };
    if (!typed.IsEmpty())
        disc.editTags([&](TrackTags &tags) {
            const TrackTags beforeRange = tags;
            for (const XStr &field : typed)
                for (size_t index = 0; index < tags.size(); ++index)
                    if (tags[index].GetValue(field) == before.GetValue(field) &&
                        (albumFields.Find(field, true) || isInRange(*disc.tracks()[index].record)))
                        tags[index].SetValue(field, after.GetValue(field));
            markTypedTexts(beforeRange, tags);
        });
    // As with the texts, what was only removed stays on the disc.
    if (after.IsCompilation() && !before.IsCompilation())
        fields.setCompilation(true);
    if (const ArtworkList pictures = artWorkElems(after);
        !pictures.empty() && pictures != artWorkElems(before))
        disc.setPictures(pictures);
}

void RipperSession::addRecoveredFiles(const RecoveredRips &rips)
{
    for (const auto &[tocs, barCode, files] : rips.Discs) {
        if (!wholeDisc_ || !IsSameTOC(tocs.CDTocRawLBA, wholeDisc_->metaCDTOCs().CDTocRawLBA) ||
            AreOtherEditions(barCode, wholeDisc_->discRecord().UPC))
            continue;
        wholeDisc_->addRecoveredFiles(files);
        if (!isRipping())
            disc.markFaultyFiles();
        disc.refreshOutputs();
    }
}

void RipperSession::close(const std::function<void(const CDDATrackList &)> &storeMessages)
{
    isClosed_ = true;
    shownDrives.erase(this);
    pendingRip_ = {};
    lookup.cancel();
    preview.stop();
    if (!isRipping())
        leaveRange();
    disc.saveMeta();
    worker.onClose(storeMessages);
}
