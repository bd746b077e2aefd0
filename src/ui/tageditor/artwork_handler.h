#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <QObject>

class QMenu;
class QMimeData;
class ZKTEditTagsCtx;
class ZKTTableView;

// The picture rows of the tag editor's table, and the commands for pictures. Belongs to the table.
class ZKTEditArtworkHandler : public QObject
{
public:
    ZKTEditArtworkHandler(ZKTEditTagsCtx &context, ZKTTableView *table);

    void addCommandsTo(QMenu *menu);   // enabled as things stand now
    void addArtwork();
    void pasteArtworkFrom(const QMimeData *data);
    void showItemFullSize(int row);

private:
    void addCells(int firstRow, int lastRow);
    void addResizeCommandsTo(QMenu *menu);
    XStr startFolder() const;
    void addWithChosenType(XMem bytes);
    void addArtFromData(XMem bytes, const XStr &type);
    void getFromInternet();
    void importFolderJPG();
    void exportFolderJPG();
    void resizeArtToFitInPixels(int pixels, int kilobytes);

    ZKTEditTagsCtx &context_;
    ZKTTableView *table_;
};
