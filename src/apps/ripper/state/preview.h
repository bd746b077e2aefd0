#pragma once

#include "apps/ripper/state/shown_disc.h"

#include <QElapsedTimer>
#include <QTimer>

// Plays a range of a disc and reports the position. No function waits for the drive.
class RangePreview : public QObject
{
    Q_OBJECT

public:
    RangePreview();
    ~RangePreview() override;

    void play(const CDDATrackList &disc, uint32_t startLBA, uint32_t endLBA);
    void stop();
    void setPaused(bool paused);
    void seek(int percent);
    void setVolume(int percent);

    bool isPlaying() const { return range_ != nullptr; }   // also true while paused
    bool isPaused() const { return paused_; }
    virtual bool hasNewSelection() const { return false; }   // since it started to play
    bool isSeeking() const;     // the reported position may still be the one before seeking
    int32_t progress() const;   // in the format of PCRipDone
    int64_t elapsedMS() const { return static_cast<uint32_t>(progress()) / 256; }
    int64_t lengthMS() const { return range_ ? FramesToMS(range_->Frames()) : 0; }
    int volume() const { return volume_; }

Q_SIGNALS:
    void changed();
    void failed(const QString &reason);

private:
    void stopPlayer();
    void poll();

    std::shared_ptr<STCDTrack> range_;
    bool paused_ = false;
    static inline int volume_ = 100;   // of all windows, since only one plays at a time
    QElapsedTimer sinceSeek_;
    QTimer timer_;
};

// Plays single tracks of the shown disc.
class TrackPreview : public RangePreview
{
    Q_OBJECT

public:
    explicit TrackPreview(ShownDisc &disc);

    void playSelected();       // the first selected audio track, or the first one of the disc
    void playNext(int step);   // 1 or -1; after the last track comes the first
    bool hasNewSelection() const override { return disc_.selectedTracks() != selection_; }

private:
    void playTrack(size_t index);
    void showProgress();

    ShownDisc &disc_;
    std::optional<size_t> track_;     // the track that was played last
    std::vector<size_t> selection_;   // when it started
};
