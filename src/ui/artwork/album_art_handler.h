#pragma once

#include "artwork/artwork_elem.h"
#include "ui/artwork/picture_view.h"

#include <QAbstractButton>

#include <functional>
#include <future>
#include <optional>

class QMimeData;

// The button that shows the cover.
class CDRipperAlbumArtControl : public QAbstractButton
{
public:
    CDRipperAlbumArtControl();
    void setCover(const XMem &bytes);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    PicturePainter picture_;
};

// The cover of the disc in the ripper's main window, 144 square. A click opens the menu of its commands;
// pictures and links to pictures can be dropped on it.
class CDRipperAlbumArtHandler : public QWidget
{
    Q_OBJECT

public:
    // `profileKey` returns the settings key of the current ripper profile, for ShrinkDiscArtwork.
    explicit CDRipperAlbumArtHandler(std::function<XStr()> profileKey, QWidget *parent = nullptr);

    // Both take the tags of the first audio track. Call the first function after a disc was inserted or
    // removed (null). It also discards the results of dialogs that are still open for the previous disc.
    void cdRipperTrackListChanged(const NTag *firstTrack);
    void cdRipperArtworkChanged(const NTag &firstTrack);   // also when other metadata changed
    // False during a rip or while the titles are looked up, when the cover can only be viewed and saved.
    void setEditable(bool editable);
    // Sets a chosen picture that is still being read, for which it waits. Call it before the disc disappears.
    // Returns false if the picture can't be used.
    bool finishReading();

    bool albumArtCanDropNow() const { return hasDisc_ && editable_; }
    bool albumArtImageDropped(const QMimeData *data);

Q_SIGNALS:
    // The user changed the pictures. Store them in every track with setArtworks.
    void artworkEdited(const ArtworkList &pictures);
    // A chosen picture is read and shrunk in the background. A rip must wait until it is set.
    void readingChanged(bool isReading);

private:
    void showMenu();
    void searchOnline();
    void removeCover();
    std::function<void(XMem)> coverSetter();
    void discardReading();
    void replaceCover(const XMem &cover);
    void setPictures(ArtworkList pictures);

    std::function<XStr()> profileKey_;
    CDRipperAlbumArtControl *control_;
    NTag searchTag_;
    ArtworkList pictures_;
    bool hasDisc_ = false;
    bool editable_ = true;
    int discNumber_ = 0;
    int pictureNumber_ = 0;                      // of the picture that was chosen last
    std::future<std::optional<XMem>> reading_;   // its cover, until that is set
};
