#pragma once

#include "artwork/scanner.h"
#include "core/threads/threads.h"

#include <QAction>
#include <QPointer>

#include <optional>

class QMenu;
class QMimeData;
class ReplaceableFiles;
class ZKTEditTagsCtx;
class ZKTTableView;

// Manages the picture rows of the tag editor's table, and the commands for pictures. The table owns it.
class ZKTEditArtworkHandler : public QObject
{
public:
    ZKTEditArtworkHandler(ZKTEditTagsCtx &context, ZKTTableView *table);

    void addCommandsTo(QMenu *menu);   // each enabled if it can be used now
    void addArtwork();
    void pasteArtworkFrom(const QMimeData *data);
    void showItemFullSize(int row);

private:
    void addCells(int firstRow, int lastRow);
    void addResizeCommandsTo(QMenu *menu);
    XStr startFolder() const;
    void chooseType(std::function<void(const XStr &type)> chosen);
    void addWithChosenType(XMem bytes);
    void addArtFromData(XMem bytes, const XStr &type);
    void searchArtworkOnline();
    void prepareScanCommand();
    void scanArtwork();
    void importFolderJPG();
    void exportFolderJPG(const ReplaceableFiles &replaceable);   // after asking about others
    void resizeArtToFitInPixels(int pixels, int kilobytes);

    ZKTEditTagsCtx &context_;
    ZKTTableView *table_;
    bool hasSearchedScanners_ = false;
    std::optional<std::vector<Scanner>> scanners_;   // nothing until the search has ended
    QPointer<QAction> scanCommand_;
    KL::thread scannerSearch_{"Scanner search", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};
