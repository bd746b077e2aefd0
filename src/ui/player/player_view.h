#pragma once

#include "playback/audio_player.h"
#include "ui/player/playlist_entry.h"
#include "ui/toolkit/panel.h"

#include <QTimer>

class PictureView;
class Label;
class QSlider;
class QToolButton;
class ZKTTableView;

// Plays the files of a list. When it is shown, it opens the first file without playing it.
class FWPlayerView : public ZKTPanel
{
    Q_OBJECT

public:
    explicit FWPlayerView(std::vector<FWPlaylistEntry> playlist);
    static std::shared_ptr<FWPlayerView> newWithURL(const XStr &url);   // null when the file can't be opened

    PanelPtr panelReturnTo;   // if null, leaving the player closes the window
    bool playing() const { return player_.IsPlaying(); }

    QString panelName() const override { return "Player"; }
    QString panelSizeClass() const override { return "Fablewick Player"; }
    QSize panelMinSize() const override { return {440, 360}; }
    QSize panelPreferredSize() const override { return {600, 440}; }
    QWidget *panelInitialFirstResponder() override;
    void panelDidBecomeVisible() override;
    void panelWillClose() override;
    void panelCancel() override;

private:
    QLayout *makeNowPlaying();
    QWidget *makePlaylist();
    void showContextMenu(const QPoint &position);
    void openTrack(int row);
    void refresh();

    std::vector<FWPlaylistEntry> playlist_;
    const FWPlaylistEntry *current_ = nullptr;
    clAudioPlayer player_;
    QTimer timer_;

    PictureView *cover_ = nullptr;
    Label *title_ = nullptr, *subtitle_ = nullptr, *time_ = nullptr;
    QToolButton *play_ = nullptr;
    QSlider *slider_ = nullptr;   // milliseconds
    ZKTTableView *table_ = nullptr;
};
