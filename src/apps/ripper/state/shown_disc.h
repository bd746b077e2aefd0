#pragma once

#include "apps/ripper/state/profile_settings.h"
#include "apps/ripper/state/tracks/track_info.h"
#include "artwork/artwork_elem.h"

#include <functional>
#include <memory>

// The disc that a window shows. The disc model is shared with the threads that rip and play it; all that the
// window reads of it is the snapshot in tracks(), and all that it changes goes through here. Tracks are named
// by their index in disc order.
class ShownDisc : public QObject
{
    Q_OBJECT

public:
    explicit ShownDisc(const ProfileSettings &settings);

    const CDDATrackList::Pointer &trackList() const { return trackList_; }   // null without a disc
    void setTrackList(CDDATrackList::Pointer trackList);   // stores the metadata of the old one
    // A number that no other disc has had, for the naming variables "unique" and "discunique".
    uint64_t discUnique() const { return discUnique_; }
    void bumpDiscUnique();

    const std::vector<TrackInfo> &tracks() const { return tracks_; }
    std::vector<size_t> allTracks() const;
    std::vector<size_t> audioTracks() const;
    std::vector<size_t> checkedTracks() const;
    const std::vector<size_t> &selectedTracks() const { return selected_; }   // ascending
    std::vector<size_t> selectedOrAll() const { return selected_.empty() ? allTracks() : selected_; }
    // Those of them that stand for the album: lookups know nothing of data tracks and of a hidden track.
    std::vector<size_t> withoutExtraTracks(std::vector<size_t> tracks) const;
    void setSelectedTracks(std::vector<size_t> tracks);
    void setChecks(const std::function<bool(size_t index, const TrackInfo &)> &isChecked);

    bool isCompilation() const;
    int trackNumberOffset() const;
    void setTrackNumberOffset(int offset);
    void editTags(const std::function<void(TrackTags &)> &edit);   // the function gets no pictures
    NTag firstTrackTags() const;                     // of the album's first track, with the pictures
    void setPictures(const ArtworkList &pictures);   // of every track
    void updateFixedMetaValues();                    // track numbers, default titles, the profile's name
    void stampCustomTags();                          // of the profile
    void clearMeta();
    void saveMeta();   // into the cache, in the background

    // These two need a disc.
    void replaceMetadata(DiscMetadata metadata, bool needsSaving);   // by what a lookup found
    void importEdited(DiscMetadata metadata);                        // from a review or a search

    // What the names of a track's files are made from.
    QXMediaFileInfo infoForNaming(size_t index) const;
    void refreshOutputs();   // file names and estimated sizes

    CVStatus corrivexStatus() const
    {
        return trackList_ ? trackList_->CVDiscStatus.load() : CVStatus::Unknown;
    }
    void refreshRipState();   // reads the progress that other threads have written
    // The progress is packed as PCRipDone; nothing when the track plays no longer.
    void showPlaying(size_t index, std::optional<int32_t> progress);

Q_SIGNALS:
    void trackListAboutToChange();
    void trackListChanged();
    void metaChanged();
    void metaReplaced();   // as a whole; after metaChanged
    void checksChanged();
    void selectionAboutToChange();
    void selectionChanged();
    void outputsChanged();
    void ripStateChanged(size_t index);

private:
    std::vector<size_t> tracksWhere(bool (*test)(const TrackInfo &)) const;
    void announceMeta();
    void nameFiles(ZKTMultiEncEntry output, const std::vector<QXMediaFileInfo> &infos);

    const ProfileSettings &settings_;
    CDDATrackList::Pointer trackList_;
    std::vector<TrackInfo> tracks_;
    std::vector<size_t> selected_;
    uint64_t discUnique_ = 0;
    XStr stampedTags_;   // the custom tags that the disc has been given
    bool isUnsaved_ = false;
    std::weak_ptr<CDDATrackList> lastSaved_;
    std::shared_ptr<std::atomic<bool>> lastSaveSuperseded_;
    unsigned outputsGeneration_ = 0;   // tells the newest look at the disk from earlier ones
};
