/*
 * Shows one picture in a window of its own, sized to the picture within limits, with a line of
 * information below it. The static show function creates the viewer, attaches it to the parent's
 * window and leaves its deletion to Qt, so callers must not use the pointer after the window has
 * closed.
 */
#include "ui/artwork/viewer.h"

#include "ui/artwork/images.h"
#include "ui/artwork/picture_view.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QScreen>

ZKTShowArtwork::ZKTShowArtwork(const QXArtworkElem &picture)
    : Sheet(picture.artDescription.IsEmpty() ? "Artwork" : toQ(picture.artDescription), Metrics::tableMargin)
{
    // The limit is in device pixels: 1920 x 1080 at ratio 2 allows 3840 x 2160.
    const QImage image =
        KLLoadImageFitting(picture.content(), screen()->availableSize() * screen()->devicePixelRatio());
    auto *view = new PictureView(windowTitle());
    view->setImage(image);
    view->setMinimumSize(scaled(360), scaled(240));
    body()->addWidget(view, 1);

    const auto [pixels, file] = picture.artworkInfoLines();
    XStrList lines{pixels.c_str(), file.c_str(), picture.subDescription.c_str()};
    // Empty lines would leave stray separators in the joined text.
    lines.RemoveAll(L"");
    auto *information = new Label(toQ(lines.Join(L"  ·  ")), Tone::Secondary);
    information->setObjectName("information");
    information->setElideMode(Qt::ElideRight);
    footer()->addLeading(information, 1);
    addCancelButton("Close");

    // An image of 1000 x 1000 on a screen with 1920 x 1080 available exceeds 1440 x 810, so it
    // starts at 810 x 810.
    const QSize maxSize = screen()->availableSize() * 0.75;
    const QSize natural = image.size().boundedTo(maxSize) == image.size()
                              ? image.size()
                              : image.size().scaled(maxSize, Qt::KeepAspectRatio);
    const QSize margins(2 * scaled(Metrics::tableMargin),
                        2 * scaled(Metrics::tableMargin) + footer()->sizeHint().height());
    resize(natural.expandedTo(view->minimumSize()) + margins);
}

ZKTShowArtwork *ZKTShowArtwork::show(const QXArtworkElem &picture, QWidget *parent)
{
    auto *viewer = new ZKTShowArtwork(picture);
    viewer->setParent(parent ? parent->window() : nullptr, Qt::Dialog);
    viewer->setAttribute(Qt::WA_DeleteOnClose);
    // Qualified, because the static function hides the inherited one.
    viewer->QDialog::show();
    return viewer;
}
