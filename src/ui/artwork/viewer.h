#pragma once

#include "artwork/artwork_elem.h"
#include "ui/toolkit/sheets.h"

// A window that shows one picture with its information lines.
class ZKTShowArtwork : public Sheet
{
public:
    // Opens a viewer, which is not modal. It closes with the parent's window at the latest.
    static ZKTShowArtwork *show(const QXArtworkElem &picture, QWidget *parent);

private:
    explicit ZKTShowArtwork(const QXArtworkElem &picture);
};
