#pragma once

#include "artwork/artwork_elem.h"

#include <QWidget>

// The two cells of a picture's row in the tag editor.

class PictureThumbnail : public QWidget
{
public:
    explicit PictureThumbnail(const QXArtworkElem &picture);   // which is decoded in the background
};

class PictureDetails : public QWidget
{
    Q_OBJECT

public:
    explicit PictureDetails(const QXArtworkElem &picture);

Q_SIGNALS:
    void typeChosen(const XStr &type);
    void showRequested();
    void saveRequested();
};

// In place of the details, when the files do not have the same pictures.
QWidget *differentPicturesNote(const QXArtworkElem &marker);

int pictureRowHeight();
