#pragma once

#include "artwork/artwork_elem.h"
#include "ui/artwork/picture_view.h"

#include <QAbstractButton>

#include <functional>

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
    // The function gives the settings key of the current ripper profile, which limits the size of pictures.
    explicit CDRipperAlbumArtHandler(std::function<XStr()> profileKey, QWidget *parent = nullptr);

    // Both take the tags of the first audio track. Another disc, or null for none, also drops the outcome of
    // a dialog that is open for the old one.
    void cdRipperTrackListChanged(const NTag *firstTrack);
    void cdRipperArtworkChanged(const NTag &firstTrack);   // also when other metadata changed
    void
    setEditable(bool editable);   // not during a rip or a lookup; the cover can still be viewed and saved

    bool albumArtCanDropNow() const { return hasDisc_ && editable_; }
    bool albumArtImageDropped(const QMimeData *data);

Q_SIGNALS:
    // The user changed the pictures, which are shrunk already: give them to every track with setArtworks.
    void artworkEdited(const ArtworkList &pictures);

private:
    void showMenu();
    void searchOnline();
    void removeCover();
    std::function<void(XMem)> coverSetter();
    void setPictures(ArtworkList pictures);

    std::function<XStr()> profileKey_;
    CDRipperAlbumArtControl *control_;
    NTag searchTag_;
    ArtworkList pictures_;
    bool hasDisc_ = false;
    bool editable_ = true;
    int discNumber_ = 0;
};
