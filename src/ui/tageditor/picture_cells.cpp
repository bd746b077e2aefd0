/*
 * Builds the cells of a picture row: a thumbnail, the details with type and buttons, and a note
 * that stands in for pictures that differ between files. The thumbnail appears empty at first and
 * gets its image from background work, so large pictures don't hold up the table. The details
 * change nothing themselves but send signals for a chosen type and for the two buttons. All cells
 * share the same margins, so their contents line up.
 */
#include "ui/tageditor/picture_cells.h"

#include "artwork/tag_artwork.h"
#include "tags/artwork.h"
#include "ui/artwork/images.h"
#include "ui/artwork/picture_view.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QComboBox>
#include <QPushButton>
#include <QWheelEvent>

namespace
{

constexpr int RowHeight = 150, VerticalMargin = 12;

// Scrolling the table with the pointer over this list must not change the type.
class TypeList : public QComboBox
{
    // An ignored wheel event goes on to the parent widget, so the table scrolls instead.
    void wheelEvent(QWheelEvent *event) override { event->ignore(); }
};

QVBoxLayout *cellLayout(QWidget *cell)
{
    QVBoxLayout *const column = columnLayout(cell);
    column->setContentsMargins(scaled(Metrics::gap), scaled(VerticalMargin), scaled(Metrics::gap),
                               scaled(VerticalMargin));
    return column;
}

}   // namespace

int pictureRowHeight()
{
    return scaled(RowHeight);
}

PictureThumbnail::PictureThumbnail(const QXArtworkElem &picture)
{
    auto *const view = new PictureView("Artwork");
    // The row height includes both margins: 150 - 2 * 12 leaves a square of 126 before scaling.
    const QSize size = QSize(1, 1) * scaled(RowHeight - 2 * VerticalMargin);
    view->setFixedSize(size);
    cellLayout(this)->addWidget(view, 0, Qt::AlignLeft);
    // Without content there is nothing to load, and the empty view keeps its place.
    if (!picture.hasContent())
        return;
    const auto showImage = [this, view, description = toQ(picture.subDescription)](const QImage &image) {
        view->setImage(image);
        // If the image can't be loaded, the description takes the place of the view. Without a
        // description, the empty view stays.
        if (image.isNull() && !description.isEmpty()) {
            view->hide();
            layout()->addWidget(noteLabel(description));
        }
    };
    // The outer function only loads the image. The function it returns touches widgets, which Qt
    // allows only on the main thread. The size is in device pixels: 126 at a ratio of 2 asks for
    // 252, which keeps the picture sharp.
    runInBackground(view, [showImage, picture, pixels = size * devicePixelRatio()] {
        return [showImage, image = KLLoadImageFitting(picture.content(), pixels)] { showImage(image); };
    });
}

PictureDetails::PictureDetails(const QXArtworkElem &picture)
{
    auto *const types = new TypeList;
    types->setObjectName("pictureType");
    types->setAccessibleName("Artwork type");
    types->setFocusPolicy(Qt::StrongFocus);
    types->setMinimumWidth(scaled(220));
    for (const wchar_t *type : artworkTypes())
        types->addItem(toQ(type));
    // Pictures of formats without types, and names such as "Front Cover 2", are shown as front covers.
    const QString type = toQ(picture.artDescription);
    const bool isShownAsCover = type.isEmpty() || CoverPriority(picture.artDescription) > 1;
    // A type missing from the standard list is added for this picture, as the list would otherwise
    // show a wrong one.
    if (!isShownAsCover && types->findText(type) < 0)
        types->addItem(type);
    // findText() gives -1 for a name that isn't listed, which becomes item 0. The change signal is
    // connected further down, so this selection isn't taken for a choice of the user.
    types->setCurrentIndex(std::max(types->findText(type), 0));
    const auto [pixels, bytes] = picture.artworkInfoLines();
    info_ = toQ(pixels + L"\n" + bytes);
    lines_ = new Label(info_, Tone::Secondary);
    lines_->setObjectName("pictureInfo");
    QPushButton *const show = pushButton("showPicture", "Show", "eye");
    QPushButton *const save = pushButton("savePicture", "Save…", "download");

    QVBoxLayout *const column = cellLayout(this);
    column->addWidget(types, 0, Qt::AlignLeft);
    column->addWidget(lines_);
    column->addStretch();
    QHBoxLayout *const buttons = rowLayout();
    buttons->addWidget(show);
    buttons->addWidget(save);
    buttons->addStretch();
    column->addLayout(buttons);

    // Unlike activated, this signal isn't sent if the user chooses the type that is already shown.
    connect(types, &QComboBox::currentTextChanged, this,
            [this](const QString &chosen) { Q_EMIT typeChosen(toX(chosen)); });
    connect(show, &QPushButton::clicked, this, &PictureDetails::showRequested);
    connect(save, &QPushButton::clicked, this, &PictureDetails::saveRequested);
}

void PictureDetails::setNote(const QString &note)
{
    // Starts from the stored lines each time, so a new note replaces the old one and an empty note
    // removes it.
    lines_->setText(note.isEmpty() ? info_ : info_ + "\n" + note);
}

// The marker isn't shown as a picture; its two descriptions supply the text. The widget has no
// parent yet, so the caller must place or delete it.
QWidget *differentPicturesNote(const QXArtworkElem &marker)
{
    auto *const note = new QWidget;
    QVBoxLayout *const column = cellLayout(note);
    column->addStretch();
    column->addWidget(new Label(toQ(marker.artDescription)));
    column->addWidget(noteLabel(toQ(marker.subDescription)));
    column->addStretch();
    return note;
}
