#pragma once

#include "artwork/artwork_elem.h"
#include "ui/toolkit/sheets.h"

class QComboBox;

// Asks what a new picture shows.
class ZKTChooseArtworkType : public Sheet
{
public:
    ZKTChooseArtworkType();

    void setAvailableTypes(const XStrList &types);   // selects the first
    void setSelectedEntry(const XStr &type);
    XStr selectedEntry() const;

private:
    QComboBox *types_;
};

// Offers the types that none of the pictures has, or tells the user that none is left. Calls back only on OK.
void pickAlbumArtType(QWidget *parent, const ArtworkList &existing,
                      std::function<void(const XStr &type)> chosen);
