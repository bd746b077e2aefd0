#pragma once

#include "metadata/providers/musicbrainz.h"
#include "ui/toolkit/layouts.h"

class PictureView;
class QStandardItemModel;

// Shows the cover, the names and the tracks of a release. Track lengths that differ from those of the disc
// are highlighted.
class ReleasePreview : public Card
{
public:
    ReleasePreview();

    void clear();
    void showRelease(const DiscRecord &disc, const Release &release);
    void showCover(const XMem &bytes);

private:
    QWidget *head_;
    PictureView *cover_;
    Label *album_;
    Label *artist_;
    Label *details_;
    QStandardItemModel *tracks_;
};
