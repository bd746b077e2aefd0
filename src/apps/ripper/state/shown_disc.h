#pragma once

#include "apps/ripper/state/profile_settings.h"
#include "apps/ripper/state/tracks/track_info.h"
#include "artwork/artwork_elem.h"
#include "core/threads/kill_switch.h"

#include <QTimer>

#include <functional>
#include <memory>

// The disc that a window shows. The threads that rip and play the disc use the same disc model. The window
// therefore reads only the snapshot in tracks(), and makes all changes through this class. Tracks are
// identified by their index in disc order.
class ShownDisc : public QObject
{
    Q_OBJECT

public:
    explicit ShownDisc(const ProfileSettings &settings);
    ~ShownDisc() override;

    const CDDATrackList::Pointer &trackList() const { return trackList_; }   // null if there is no disc
    void setTrackList(CDDATrackList::Pointer trackList);   // saves the metadata of the previous disc
    // A unique number for each inserted disc, for the naming variables "unique" and "discunique".
    uint64_t discUnique() const { return discUnique_; }
    void bumpDiscUnique();

    const std::vector<TrackInfo> &tracks() const { return tracks_; }
    TrackTags tags() const;   // of all tracks, without pictures
    std::vector<size_t> allTracks() const;
    std::vector<size_t> audioTracks() const;
    std::vector<size_t> checkedTracks() const;
    // In ascending order. Data tracks only count together with others.
    const std::vector<size_t> &selectedTracks() const { return selected_; }
    std::vector<size_t> selectedOrAll() const { return selected_.empty() ? allTracks() : selected_; }
    // Removes data tracks and the hidden track, whose titles lookups rarely know. If there are no others, all
    // are kept.
    std::vector<size_t> withoutExtraTracks(std::vector<size_t> tracks) const;
    void setSelectedTracks(std::vector<size_t> tracks);
    void setChecks(const std::function<bool(size_t index, const TrackInfo &)> &isChecked);

    bool isCompilation() const;
    bool hasSeveralArtists() const;
    bool wasEdited() const { return wasEdited_; }   // by the user, since it is shown
    // Whether the metadata of a track has changed since it was ripped. The files keep their old tags.
    bool isNewerThanFiles() const { return isNewerThanFiles_; }
    // Whether a new rip would replace such files. It keeps those that are better.
    bool canReplaceOldTags() const { return canReplaceOldTags_; }
    void findOldTags();   // updates it; call it when the user may have changed the files
    // Call it after each rip, even if it was cancelled.
    void onRipped(const std::vector<ZKTMultiEncEntry> &outputs);
    // Updates the marks of faulty tracks, which are those of the files in the chosen folders and formats if
    // there are any. Don't call it during a rip.
    void markFaultyFiles();
    int trackNumberOffset() const;
    void setTrackNumberOffset(int offset);
    void editTags(const std::function<void(TrackTags &)> &edit);   // the tags contain no pictures
    // For edits that can replace many titles by mistake: until the next edit, or the end of the disc, the
    // cache keeps the old ones, so that they can be retrieved.
    void replaceTags(const std::function<void(TrackTags &)> &edit);
    // Returns the tags of the first regular track, including pictures.
    NTag firstTrackTags() const;
    void setPictures(const ArtworkList &pictures);   // sets the pictures of all tracks
    // Updates track numbers, default titles and the name of the profile.
    void updateFixedMetaValues();
    void stampCustomTags();   // writes the custom tags of the profile
    void clearMeta();
    // Writes to the cache, in the background. Who is still typing isn't told of a failure: it is tried again.
    void saveMeta(bool isStillTyping = false);
    void saveFaults();   // during a rip, so that the faulty tracks are known if it is killed
    // Until the second call, the window lacks the metadata that the cache has of a new disc. What is saved
    // meanwhile only adds the differences to those that the disc had first.
    void beginReadingCache(std::shared_ptr<const DiscMetadata> first) { beforeCache_ = std::move(first); }
    void endReadingCache() { beforeCache_.reset(); }
    // For a rip that ends after its window was closed. Writes on the calling thread.
    static void saveRipped(CDDATrackList &disc, const std::vector<ZKTMultiEncEntry> &outputs);

    // Call these functions only if there is a disc.
    void replaceMetadata(DiscMetadata metadata, bool needsSaving);   // uses the result of a lookup
    // Uses only the pictures, when the titles are already shown.
    void addFoundPictures(const DiscMetadata &found);
    void onUnknown();   // no provider knows the disc, so that what the user types for it is all there is
    // Uses the result of a review or a manual search.
    void setEditedMetadata(DiscMetadata metadata);

    // The tags and the length that the file names of a track are made from. They include what only the names
    // need: a disc without album and artist gets a folder of its own, since its titles are those of every
    // such disc ("Track 1"), and an album without an album artist gets one folder, that of the tracks'
    // artist.
    QXMediaFileInfo infoForNaming(size_t index, bool isForName = true) const;
    bool hasAlbumOrArtist() const;
    void refreshOutputs();   // updates file names and estimated sizes
    // Files of an earlier rip beside which new ones would be written, since their names differ.
    bool hasRemainingFiles() const { return hasRemainingFiles_ || hasOldNames_; }

    CVStatus corrivexStatus() const
    {
        return trackList_ ? trackList_->CVDiscStatus.load() : CVStatus::Unknown;
    }
    void refreshRipState();   // reads the progress from the ripping thread
    // The progress has the format of PCRipDone. Pass nothing when the track has stopped playing.
    void showPlaying(size_t index, std::optional<int32_t> progress);

Q_SIGNALS:
    void commitRequested();   // views now have to write what the user is still typing for this disc
    void trackListAboutToChange();
    void trackListChanged();
    void metaChanged();
    void metaReplaced();   // all metadata was replaced; emitted after metaChanged
    void checksChanged();
    void selectionAboutToChange();
    void selectionChanged();
    void outputsChanged();
    // A rip of this disc, which may have been ejected since then, has left earlier files beside the new ones.
    void oldNamesFound(const CDDATrackList::Pointer &ripped);
    void oldTagsFound();   // one of the functions about existing files has a new result
    void ripStateChanged(size_t index);

private:
    std::vector<size_t> tracksWhere(bool (*test)(const TrackInfo &)) const;
    void onUserEdited();
    void reloadTags();
    bool hasCurrentCustomTags() const;
    bool lacksArtists() const;
    XStr artistForNaming() const;
    void findOldNames(const std::vector<ZKTMultiEncEntry> &outputs);
    void updateFileNames(ZKTMultiEncEntry output, const std::vector<QXMediaFileInfo> &infos);

    const ProfileSettings &settings_;
    CDDATrackList::Pointer trackList_;
    std::vector<TrackInfo> tracks_;
    std::vector<size_t> selected_;
    uint64_t discUnique_ = 0;
    bool hasUnsavedMetadata_ = false;
    std::shared_ptr<const DiscMetadata> beforeCache_;   // null unless the cache is being read
    QTimer saveTimer_;   // runs while there are new edits, which a power cut must not destroy
    bool wasEdited_ = false;
    std::weak_ptr<CDDATrackList> lastSaved_;
    std::shared_ptr<KillSwitch> lastSaveKillSwitch_;
    unsigned outputsGeneration_ = 0;   // number of the latest check for existing files
    unsigned oldTagsGeneration_ = 0;   // and for files with old tags
    bool isNewerThanFiles_ = false;
    bool canReplaceOldTags_ = false;
    bool hasRemainingFiles_ = false;
    bool hasOldNames_ = false;   // the last rip has left earlier files beside the new ones
};
