#pragma once

#include "artwork/artwork_elem.h"
#include "ui/toolkit/sheets.h"

class QComboBox;

// Asks for the type of a new picture, such as the front cover.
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

// Offers the types that no existing picture has, or reports that all types are used. Suggests one that
// is not in `replacing`, the types that would replace other pictures. Calls `chosen` only on OK.
void pickAlbumArtType(QWidget *parent, const ArtworkList &existing, const XStrList &replacing,
                      std::function<void(const XStr &type)> chosen);
