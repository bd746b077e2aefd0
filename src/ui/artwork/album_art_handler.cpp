/*
 * Shows the cover of a disc and lets the user replace, view, save or remove it. Dropped, pasted,
 * chosen, downloaded and found pictures all go through a function from coverSetter, which converts
 * and shrinks them in the background and delivers the result through the future reading_. Two
 * counters tell whether a late result still counts: discNumber_ changes with the disc,
 * pictureNumber_ with each new picture or discarded reading. Edits are made on a copy of the list,
 * which goes to setPictures and then out with artworkEdited.
 */
#include "ui/artwork/album_art_handler.h"

#include "artwork/tag_artwork.h"
#include "core/application.h"
#include "core/threads/threads.h"
#include "metadata/disc_metadata.h"
#include "tags/qx_tag.h"
#include "ui/artwork/cover_search.h"
#include "ui/artwork/download_sheet.h"
#include "ui/artwork/images.h"
#include "ui/artwork/picture_files.h"
#include "ui/artwork/viewer.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/drop_target.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QPainter>

constexpr int CoverSize = 144;

CDRipperAlbumArtControl::CDRipperAlbumArtControl()
{
    setObjectName("albumArt");
    setAccessibleName("Album art");
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::TabFocus);
    setFixedSize(scaled(CoverSize), scaled(CoverSize));
    setCover({});
}

void CDRipperAlbumArtControl::setCover(const XMem &bytes)
{
    QSize pixels;
    // The requested size is twice that of the control, in device pixels: a side of 144 at a pixel
    // ratio of 2 asks for 576. Empty bytes leave no image, which selects the inviting tooltip
    // below.
    picture_.setImage(KLLoadImageFitting(bytes, size() * 2 * devicePixelRatio(), &pixels));
    setToolTip(picture_.hasImage() ? QString("Album art, %1 x %2").arg(pixels.width()).arg(pixels.height())
                                   : "Click to add album art, or drop a picture here");
    update();
}

void CDRipperAlbumArtControl::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    // The returned rectangle is used for the outline below, so the outline follows the picture and
    // not the whole control.
    const QRect covered = picture_.paint(painter, rect(), palette());
    if (!isEnabled())
        return;
    if (!picture_.hasImage()) {
        painter.setFont(noteFont());
        painter.setPen(toneColor(Tone::Secondary, palette()));
        painter.drawText(rect().adjusted(0, height() * 2 / 3, 0, 0), Qt::AlignCenter, "Add album art");
    }
    // Focus takes precedence over hovering in the choice of color. The inset of 1 keeps the pen,
    // which is 2 wide and centered on the line, inside the covered area.
    if (hasFocus() || underMouse()) {
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(hasFocus() ? palette().color(QPalette::Highlight) : borderColor(palette()), 2));
        painter.drawRoundedRect(covered.adjusted(1, 1, -1, -1), scaled(Metrics::cardRadius) - 1,
                                scaled(Metrics::cardRadius) - 1);
    }
}

CDRipperAlbumArtHandler::CDRipperAlbumArtHandler(std::function<XStr()> profileKey, QWidget *parent)
    : QWidget(parent), profileKey_(std::move(profileKey)), control_(new CDRipperAlbumArtControl)
{
    columnLayout(this)->addWidget(control_);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    control_->setEnabled(false);
    control_->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(control_, &QAbstractButton::clicked, this, &CDRipperAlbumArtHandler::showMenu);
    connect(control_, &QWidget::customContextMenuRequested, this, &CDRipperAlbumArtHandler::showMenu);
    new QXDropTarget(
        control_, [this](const QMimeData *data) { return albumArtCanDropNow() && hasPictureOrLink(data); },
        [this](const QMimeData *data, const QPoint &) { albumArtImageDropped(data); });
}

void CDRipperAlbumArtHandler::cdRipperTrackListChanged(const NTag *firstTrack)
{
    // Functions from coverSetter that were made for the previous disc compare this number and then
    // do nothing. The running reading is dropped before the new pictures are set, so that an old
    // cover can't end up on the new disc.
    ++discNumber_;
    discardReading();
    hasDisc_ = firstTrack != nullptr;
    control_->setEnabled(hasDisc_);
    cdRipperArtworkChanged(firstTrack ? *firstTrack : NTag());
}

void CDRipperAlbumArtHandler::cdRipperArtworkChanged(const NTag &firstTrack)
{
    // This comes before setPictures, which returns early if the pictures are the same, because the
    // artist or album may have changed alone.
    searchTag_ = QXTag(firstTrack).subsetTextOnly();
    setPictures(artWorkElems(firstTrack));
}

void CDRipperAlbumArtHandler::setEditable(bool editable)
{
    editable_ = editable;
}

bool CDRipperAlbumArtHandler::albumArtImageDropped(const QMimeData *data)
{
    if (!albumArtCanDropNow())
        return false;
    // Picture data is preferred to a link, which has to be downloaded first. True means only that
    // the work was started; the cover is set later and can still fail.
    if (XMem bytes = kl_albumArtGetData(data); !bytes.empty())
        coverSetter()(std::move(bytes));
    else if (const XStr link = kl_albumArtGetWebLink(data); !link.IsEmpty())
        downloadPicture(this, link, coverSetter());
    else
        return false;
    return true;
}

void CDRipperAlbumArtHandler::showMenu()
{
    auto *menu = new QMenu(this);
    const auto add = [&](const char *name, const QString &text, const char *iconName, bool enabled,
                         auto command) {
        QAction *action = menu->addAction(icon(iconName), text, this, command);
        action->setObjectName(name);
        action->setEnabled(enabled);
    };
    const bool canEdit = albumArtCanDropNow(), hasCover = !pictures_.empty();
    // View and Save get a copy of the cover, so they act on the picture that was there when the
    // menu was built, even if pictures_ changes meanwhile.
    const QXArtworkElem cover = hasCover ? *findCover(pictures_) : QXArtworkElem();
    const XStr folder = GetKnownFolder(KnownFolder::Pictures);
    // The clipboard is read once to enable Paste and again when it is chosen, as its content can
    // change while the menu is open.
    const auto clipboard = [] { return QGuiApplication::clipboard()->mimeData(); };

    add("searchArt", "&Search Online…", "search", canEdit && CDRipperChooseAlbumArt::dialogAvailable(),
        [this] { searchOnline(); });
    add("chooseArt", "Choose &File…", "folder2-open", canEdit,
        [this] { choosePictureFile(this, {}, coverSetter()); });
    add("pasteArt", "&Paste", "clipboard", canEdit && hasPictureOrLink(clipboard()),
        [this, clipboard] { albumArtImageDropped(clipboard()); });
    menu->addSeparator();
    add("viewArt", "&View", "eye", hasCover, [this, cover] { ZKTShowArtwork::show(cover, this); });
    add("saveArt", "Save &As…", "download", hasCover,
        [this, cover, folder] { savePictureAs(this, cover, folder); });
    add("removeArt", "&Remove", "trash", canEdit && hasCover, [this] { removeCover(); });
    popUpMenu(menu, control_);
}

void CDRipperAlbumArtHandler::searchOnline()
{
    // The tag and the existing cover must be set before the sheet begins, because it starts to
    // search at once. The setter is created now and not on completion, so it is tied to the disc
    // for which the sheet was opened.
    auto *search = new CDRipperChooseAlbumArt;
    search->setSearchTag(searchTag_);
    if (const QXArtworkElem *cover = findCover(pictures_))
        search->setForcedItems({{cover->content(), "Existing"}});
    search->beginWithCompletionHandler(this, [search, setCover = coverSetter()](int result) {
        if (result == 1 && search->selected())
            setCover(search->selected()->data);
    });
}

void CDRipperAlbumArtHandler::removeCover()
{
    if (!albumArtCanDropNow() || pictures_.empty())
        return;
    // Otherwise a picture that is still being read would bring a cover back after the removal.
    discardReading();
    ArtworkList pictures = pictures_;
    // findCover points into pictures_, so subtracting its start gives an index that is also valid
    // in the copy. A pointer to the third picture gives 2.
    pictures.erase(pictures.begin() + (findCover(pictures_) - pictures_.data()));
    setPictures(pictures);
    Q_EMIT artworkEdited(pictures);
}

// Returns nothing if the picture can't be used.
static std::optional<XMem> makeCover(const XMem &picture, const XStr &profile)
{
    std::optional<XMem> cover;
    RunGuarded([&] {
        std::optional<XMem> converted = pictureForTag(picture);
        if (!converted)
            return;
        // ShrinkDiscArtwork works on a list of tracks, so the picture is wrapped in a list of one
        // track and taken out again. The result is assigned last and stays empty if an earlier
        // step ends the work.
        TrackTags shrunk(1);
        shrunk[0].AddAlbumArt(0, {}, std::move(*converted));
        ShrinkDiscArtwork(shrunk, profile);
        cover = std::move(shrunk[0].Tags[0].Data);
    });
    return cover;
}

// Returns a function that sets the cover only if the disc is still the same, since a dialog can stay open
// after the disc was changed.
std::function<void(XMem)> CDRipperAlbumArtHandler::coverSetter()
{
    return [this, disc = discNumber_](XMem bytes) {
        if (disc != discNumber_ || !albumArtCanDropNow())
            return;
        Q_EMIT readingChanged(true);
        const auto cover = std::make_shared<std::promise<std::optional<XMem>>>();
        // This replaces the future of a picture chosen earlier. If picture 2 is chosen while 1 is
        // being read, the follow-up of 1 finds a different number and stops, so only that of 2
        // sets a cover and reports the end.
        reading_ = cover->get_future();
        // The profile key is fetched here, before the background work starts, and the work gets
        // copies of all it needs. It doesn't touch the members of the widget.
        runInBackground(this, [this, picture = ++pictureNumber_, cover, bytes = std::move(bytes),
                               profile = profileKey_()] {
            cover->set_value(makeCover(bytes, profile));
            return [this, picture] {
                if (picture != pictureNumber_)
                    return;
                // If finishReading was already called from elsewhere, the future is no longer
                // valid and this call returns true, so the cover is not set a second time.
                if (!finishReading())
                    showImageLoadError(this);
                Q_EMIT readingChanged(false);
            };
        });
    };
}

bool CDRipperAlbumArtHandler::finishReading()
{
    if (!reading_.valid())
        return true;
    // get() blocks until the background work has stored its result, and then makes the future
    // invalid. A later call therefore takes the early return above.
    const std::optional<XMem> cover = reading_.get();
    if (cover)
        replaceCover(*cover);
    return cover.has_value();
}

void CDRipperAlbumArtHandler::discardReading()
{
    // The new number silences the follow-up of a running reading. That follow-up would have
    // reported the end, so it is reported here instead, even if nothing was being read.
    ++pictureNumber_;
    reading_ = {};
    Q_EMIT readingChanged(false);
}

void CDRipperAlbumArtHandler::replaceCover(const XMem &cover)
{
    // The change is made on a copy because setPictures compares its argument with pictures_. If
    // pictures_ itself were changed, it would see no difference and leave the old cover on
    // display.
    ArtworkList pictures = pictures_;
    setFrontCover(pictures, cover);
    setPictures(pictures);
    Q_EMIT artworkEdited(pictures);
}

void CDRipperAlbumArtHandler::setPictures(ArtworkList pictures)
{
    // Avoids decoding the cover again when only other metadata changed.
    if (pictures == pictures_)
        return;
    pictures_ = std::move(pictures);
    control_->setCover(pictures_.empty() ? XMem() : findCover(pictures_)->content());
}
