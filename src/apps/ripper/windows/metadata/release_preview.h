#pragma once

#include "metadata/providers/musicbrainz.h"
#include "ui/toolkit/layouts.h"

class PictureView;
class QStandardItemModel;

// A release's cover, names and tracks. Lengths that differ from the disc's are marked.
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
