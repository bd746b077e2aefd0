/*
 * Shows one release on a card: a head with cover, names and details, above a list of tracks that
 * is compared with the disc. Disc and release are matched purely by index. The release is shown
 * first and its cover afterwards, because showing a release clears the cover of the one before.
 */
#include "apps/ripper/windows/metadata/release_preview.h"

#include "core/text/number_format.h"
#include "ui/artwork/images.h"
#include "ui/artwork/picture_view.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QHeaderView>
#include <QStandardItemModel>

static QString lengthText(int64_t milliseconds)
{
    return toQ(FormatDuration(milliseconds, 1));
}

// The same index is used for the tracks of the disc, the tracks of the release and its lengths, so
// all three must be in the same order. The order of the items in the row must match the column
// widths set in the constructor.
static QList<QStandardItem *> trackRow(const DiscRecord &disc, const Release &release, size_t index)
{
    const NTag &tag = release.Tracks[index];
    auto *number = new QStandardItem(QString::number(disc.Tracks[index].Number));
    auto *title = new QStandardItem(toQ(tag.GetValue(L"Title")));
    // The artist appears below the title only where it differs from the album artist, as on a
    // sampler. Elsewhere it would repeat the head in each row.
    if (tag.GetValue(L"Artist") != tag.GetValue(L"Album Artist"))
        title->setData(toQ(tag.GetValue(L"Artist")), DetailRole);

    // A listed length of zero or less counts as unknown: the cell stays empty and no warning
    // appears.
    const int64_t listed = release.LengthsMs[index], onDisc = disc.MillisecondsOf(index);
    auto *length = new QStandardItem(listed > 0 ? lengthText(listed) : QString());
    for (QStandardItem *item : {number, length}) {
        item->setTextAlignment(Qt::AlignRight | Qt::AlignVCenter);
        item->setData(static_cast<int>(Tone::Secondary), ToneRole);
    }
    // A difference of exactly the tolerance, in either direction, is not marked. This must follow
    // the loop above, whose secondary tone it replaces.
    if (listed > 0 && std::abs(listed - onDisc) > TrackLengthToleranceMs) {
        length->setData(static_cast<int>(Tone::Warning), ToneRole);
        length->setData("exclamation-triangle-fill", IconNameRole);
        length->setToolTip("On the disc this track lasts " + lengthText(onDisc));
        length->setAccessibleText(length->text() + ". " + length->toolTip());
    }
    const QList<QStandardItem *> row{number, title, length};
    for (QStandardItem *item : row)
        item->setEditable(false);
    return row;
}

ReleasePreview::ReleasePreview()
    : Card(4), head_(new QWidget), cover_(new PictureView("Cover")), album_(headingLabel()),
      artist_(new Label), details_(new Label({}, Tone::Secondary)),
      tracks_(new QStandardItemModel(0, 3, this))
{
    cover_->setFixedSize(scaled(88), scaled(88));
    QVBoxLayout *names = columnLayout(nullptr, 0, 2);
    names->addStretch();
    for (Label *label : {album_, artist_, details_}) {
        label->setElideMode(Qt::ElideRight);
        names->addWidget(label);
    }
    names->addStretch();
    QHBoxLayout *head = rowLayout(head_, Metrics::gap, Metrics::groupGap);
    head->addWidget(cover_);
    head->addLayout(names, 1);

    auto *list = new ZKTTableView("tracks", "Tracks of the release");
    list->setModel(tracks_);
    list->horizontalHeader()->hide();
    list->setColumnWidth(0, scaled(36));
    list->setColumnWidth(2, scaled(84));
    list->setStretchColumn(1);
    list->setEmptyMessage("disc", "The tracks of the selected release appear here");
    body()->addWidget(head_);
    body()->addWidget(list, 1);
    clear();
}

void ReleasePreview::clear()
{
    head_->hide();
    cover_->setImage({});
    // Removing only the rows keeps the three columns, and with them the widths set in the
    // constructor.
    tracks_->setRowCount(0);
}

void ReleasePreview::showRelease(const DiscRecord &disc, const Release &release)
{
    clear();
    // The names in the head come from the first track, so the release must have one.
    const NTag &album = release.Tracks.front();
    XStrList details;
    for (const wchar_t *field : {L"Year", L"Label", L"Catalog #"})
        details.Add(album.GetValue(field));
    // Empty fields would leave stray separators. With the year 1994, no label and the catalog
    // number AB 1, the line becomes "1994  ·  AB 1".
    details.RemoveAll(L"");
    album_->setText(toQ(album.GetValue(L"Album")));
    artist_->setText(toQ(album.GetValue(L"Album Artist")));
    details_->setText(toQ(details.Join(L"  ·  ")));
    head_->show();
    // The disc sets the number of steps, so the release needs an entry for each of its tracks,
    // even for data tracks, which are left out of the list. Tracks without a title are left out
    // too.
    for (size_t index = 0; index < disc.Tracks.size(); ++index)
        if (!disc.Tracks[index].IsData && release.Tracks[index].Contains(L"Title"))
            tracks_->appendRow(trackRow(disc, release, index));
}

void ReleasePreview::showCover(const XMem &bytes)
{
    // The image is fitted to twice the size of the view in device pixels. A view of 88 by 88 with
    // a pixel ratio of 1.5 gives 264 by 264.
    cover_->setImage(KLLoadImageFitting(bytes, cover_->size() * 2 * devicePixelRatio()));
}
