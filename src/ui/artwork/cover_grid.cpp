/*
 * Displays covers in a list widget in icon mode, with a delegate that paints each tile itself.
 * addCover stores the thumbnail and the texts under item roles, and the delegate reads them back
 * when it paints. The size constants are shared by the delegate, the thumbnail size and the
 * minimum size of the grid, so that these stay in step. An empty grid shows a message instead.
 */
#include "ui/artwork/cover_grid.h"

#include "ui/artwork/picture_view.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QGuiApplication>
#include <QPainter>
#include <QStyledItemDelegate>
#include <QTextDocument>

namespace
{

constexpr int CoverSize = 152, TilePadding = 8;

class TileDelegate : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    // Leaves room for the cover with its padding, a gap and two lines of text. Before scaling, the
    // side is 152 + 2 * 8 = 168. Changes to the layout in paint must be matched here, or the text
    // will be cut off.
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &) const override
    {
        const int side = scaled(CoverSize + 2 * TilePadding);
        return {side, side + scaled(Metrics::iconGap) + 2 * option.fontMetrics.height()};
    }

    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        painter->save();
        painter->setRenderHint(QPainter::Antialiasing);
        const bool hasFocus = option.state & QStyle::State_HasFocus;
        // The focus frame and the selection are independent: a tile can have the frame without the
        // fill. The rectangle is inset by 1 so that the pen, 2 wide, is not clipped.
        painter->setPen(hasFocus ? QPen(option.palette.highlight(), 2) : QPen(Qt::NoPen));
        painter->setBrush(option.state & QStyle::State_Selected ? QBrush(selectionColor(option.palette))
                                                                : QBrush());
        painter->drawRoundedRect(option.rect.adjusted(1, 1, -1, -1), scaled(Metrics::cardRadius),
                                 scaled(Metrics::cardRadius));

        const QRect cover(option.rect.topLeft() + QPoint(1, 1) * scaled(TilePadding),
                          QSize(1, 1) * scaled(CoverSize));
        PicturePainter picture;
        picture.setImage(index.data(Qt::DecorationRole).value<QImage>());
        picture.paint(*painter, cover, option.palette);

        QRect line(cover.left(), cover.bottom() + scaled(Metrics::iconGap), cover.width(),
                   option.fontMetrics.height());
        // The title and then the details are drawn with the same code, each on its own line. Text
        // that is too wide ends in an ellipsis, measured with the font just set.
        for (const auto &[role, tone, font] :
             {std::tuple<int, Tone, QFont>(Qt::DisplayRole, Tone::Normal, option.font),
              {DetailRole, Tone::Secondary, noteFont()}}) {
            painter->setFont(font);
            painter->setPen(toneColor(tone, option.palette));
            painter->drawText(
                line, Qt::AlignLeft | Qt::AlignVCenter,
                painter->fontMetrics().elidedText(index.data(role).toString(), Qt::ElideRight, line.width()));
            line.translate(0, line.height());
        }
        painter->restore();
    }
};

}   // namespace

CoverGrid::CoverGrid()
{
    setObjectName("covers");
    setAccessibleName("Covers");
    setFrameShape(NoFrame);
    setViewMode(IconMode);
    setMovement(Static);
    setResizeMode(Adjust);
    // Lets the view reuse one size hint for all items, which holds because sizeHint doesn't depend
    // on the index.
    setUniformItemSizes(true);
    setVerticalScrollMode(ScrollPerPixel);
    setSpacing(scaled(2));
    setItemDelegate(new TileDelegate(this));
    // Space for three tiles side by side. If scaling changes nothing, a tile takes 168 + 2 * 2 =
    // 172, so three take 516 plus the gap.
    const int tileSide = scaled(CoverSize + 2 * TilePadding) + 2 * spacing();
    setMinimumSize(3 * tileSide + scaled(Metrics::groupGap), tileSide + 3 * fontMetrics().height());
}

QSize CoverGrid::thumbnailSize()
{
    // At a device pixel ratio of 2 and without other scaling, this is 304 x 304, so thumbnails
    // stay sharp.
    return QSize(1, 1) * scaled(CoverSize) * qGuiApp->devicePixelRatio();
}

void CoverGrid::addCover(const QImage &thumbnail, const QString &title, const QString &details,
                         const QString &toolTip)
{
    auto *item = new QListWidgetItem(title);
    item->setData(Qt::DecorationRole, thumbnail);
    item->setData(DetailRole, details);
    item->setData(Qt::AccessibleTextRole, title + ", " + details);
    // Qt would interpret a tooltip that looks like HTML as markup. The conversion shows such
    // characters literally and keeps the line breaks.
    item->setToolTip(Qt::convertFromPlainText(toolTip));
    addItem(item);
}

void CoverGrid::setEmptyMessage(const QString &message, const QString &iconName)
{
    emptyIcon_ = iconName;
    emptyMessage_ = message;
    // The message is not part of the list's items, so changing it doesn't cause a repaint by
    // itself.
    viewport()->update();
}

void CoverGrid::paintEvent(QPaintEvent *event)
{
    QListWidget::paintEvent(event);
    if (count() == 0) {
        QPainter painter(viewport());
        paintEmptyState(painter, viewport()->rect(), palette(), emptyIcon_, emptyMessage_);
    }
}
