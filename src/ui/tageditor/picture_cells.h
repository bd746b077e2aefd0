#pragma once

#include "artwork/artwork_elem.h"

#include <QWidget>

class Label;

// Widgets for the two cells of a picture's row in the tag editor.

class PictureThumbnail : public QWidget
{
public:
    explicit PictureThumbnail(const QXArtworkElem &picture);   // decodes it in the background
};

class PictureDetails : public QWidget
{
    Q_OBJECT

public:
    explicit PictureDetails(const QXArtworkElem &picture);
    void setNote(const QString &note);   // says which files get the picture, or lose another one

Q_SIGNALS:
    void typeChosen(const XStr &type);
    void showRequested();
    void saveRequested();

private:
    QString info_;
    Label *lines_;
};

// Replaces the details if the files have different pictures.
QWidget *differentPicturesNote(const QXArtworkElem &marker);

int pictureRowHeight();
