/*
 * Lays out the metadata boxes and the cover at many widths and measures whether they have room,
 * stay apart and are reached by Tab in the order in which they are seen. Helpers set a width, with
 * the height that belongs to it, and translate positions into the coordinates of the boxes. A few
 * chosen widths check the arrangement, then a loop tries each width from the minimum up.
 */
#include "apps/ripper/windows/metadata/metadata_boxes.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "ui/artwork/album_art_handler.h"
#include "ui/toolkit/theme.h"

#include <QComboBox>
#include <QFontInfo>
#include <QLineEdit>

TEST(MetadataBoxes, HaveRoomForTheirTextAtEveryWidth)
{
    const SettingsFolder folder;
    ProfileSettings settings;
    ShownDisc disc(settings);
    MetadataFields fields(disc, settings);
    auto *const cover = new CDRipperAlbumArtHandler([] { return XStr(); });
    QWidget window;   // the desktop may change its size, but not that of the boxes in it
    // Declared after its parent so that it is destroyed first; otherwise the window would delete
    // an object on the stack.
    const QLineEdit other(&window);
    auto *const boxes = new MetadataBoxes(disc, fields, cover);
    boxes->setParent(&window);
    QWidget *const classical = find(boxes, "classical");
    // The classical fields are among the measured ones, so they have to be shown.
    classical->show();
    window.show();

    const auto place = [&](const QWidget *widget) {
        return QRect(widget->mapTo(boxes, QPoint()), widget->size());
    };
    const auto setWidth = [&](int width) { boxes->resize(width, boxes->heightForWidth(width)); };
    const auto expectRoomIn = [&](const char *name, const QString &text) {
        const auto *const box = find<QLineEdit>(boxes, name);
        // The edit field of a combo box counts with its full width, while one on its own loses two
        // gaps of padding.
        const int padding = qobject_cast<QComboBox *>(box->parent()) ? 0 : scaled(2 * Metrics::gap);
        EXPECT_GE(box->width() - padding, box->fontMetrics().horizontalAdvance(text)) << name;
    };
    const auto expectRoomFor = [&](const QString &text) {
        for (const char *name : {"Album Artist", "Composer", "Genre", "Comment", "Work", "Movement Name"})
            expectRoomIn(name, text);
    };

    // These widths are for the font size 13.
    const int fontSize = QFontInfo(window.font()).pixelSize();
    const auto isCommentBesideArtist = [&] {
        return place(find(boxes, "Comment")).top() == place(find(boxes, "Album Artist")).top();
    };
    // Multiplying first keeps the fraction: a font size of 20 gives 15200 / 13 = 1169, while 20 /
    // 13 alone would be cut to 1.
    setWidth(760 * fontSize / 13);
    EXPECT_TRUE(isCommentBesideArtist());
    setWidth(400 * fontSize / 13);   // as in a window of 1280 pixels with the font size 23
    EXPECT_GT(place(find(boxes, "Comment")).top(), place(cover).bottom());
    expectRoomFor("Lantern Ferries");
    // Going back to the first width shows that the narrow arrangement leaves nothing behind.
    setWidth(760 * fontSize / 13);
    EXPECT_TRUE(isCommentBesideArtist());
    setWidth(623 * fontSize / 13);   // in the smallest window
    for (const char *name : {"Album", "Artist"})
        expectRoomIn(name, "Letters from Lisbon");
    // Tab reaches the cover where the eye does.
    const auto isCoverAfterBoxes = [&] {
        const QWidget *next = find(boxes, "Album");
        // The focus chain is a ring, so the other field marks its end. If the cover comes before
        // the album, the walk meets that field first.
        while (next->objectName() != "albumArt" && next != &other)
            next = next->nextInFocusChain();
        return next != &other;
    };
    EXPECT_FALSE(isCoverAfterBoxes());
    setWidth(boxes->minimumSizeHint().width());
    EXPECT_GT(place(cover).top(), place(find(boxes, "Comment")).bottom());
    EXPECT_TRUE(isCoverAfterBoxes());
    setWidth(623 * fontSize / 13);
    EXPECT_FALSE(isCoverAfterBoxes());
    // As in a window of 1280 pixels with the font size 27. What does not fit there can't be reached.
    EXPECT_LE(boxes->minimumSizeHint().width(), 274 * fontSize / 13);

    // Stops at the first width that fails, instead of repeating the same failure for hundreds of
    // others.
    for (int width = boxes->minimumSizeHint().width(); width < 70 * fontSize && !HasFailure(); ++width) {
        SCOPED_TRACE(width);
        setWidth(width);
        expectRoomFor("Tide Tables");
        expectRoomIn("Year", "1997-05-21");
        QRegion covered;
        for (const QWidget *parent : {static_cast<QWidget *>(boxes), classical})
            for (const QWidget *child :
                 parent->findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly)) {
                // It surrounds its own fields, which are checked one by one, and would seem to
                // overlap each of them.
                if (child == classical)
                    continue;
                // Each widget is compared with the area of those before it, so every pair is
                // checked once.
                EXPECT_TRUE(boxes->rect().contains(place(child)) && !covered.intersects(place(child)))
                    << child->objectName().toStdString();
                covered += place(child);
            }
    }
}
