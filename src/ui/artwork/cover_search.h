#pragma once

#include "core/threads/threads.h"
#include "tags/tag.h"
#include "ui/toolkit/sheets.h"

#include <QImage>

class AlbumSearchBar;
class CoverGrid;
class Label;
class QProgressBar;

struct CDRipperChooseAlbumArtData {
    XMem data;
    QString label;
    QImage image = {};   // a thumbnail; if null, it is created from the data
};

// Searches for covers online. Create it with new; it deletes itself when it has closed.
class CDRipperChooseAlbumArt : public Sheet
{
public:
    using Candidate = CDRipperChooseAlbumArtData;

    static bool dialogAvailable();   // whether internet access is allowed in the settings
    CDRipperChooseAlbumArt();

    void setSearchTag(const NTag &tag);                  // its artist and album
    void setForcedItems(std::vector<Candidate> items);   // shown before the results of every search
    // Opens the sheet and starts searching. If the result is 1, selected() is the user's choice. If internet
    // access is off, the sheet doesn't open and the handler is not called.
    void beginWithCompletionHandler(QWidget *parent, std::function<void(int result)> handler);
    const Candidate *selected() const;

private:
    void search();
    void addCandidate(Candidate candidate, const QString &source);
    void onSearchEnded(const XStrList &failures);

    AlbumSearchBar *bar_;
    CoverGrid *grid_;
    Label *status_;
    QProgressBar *progress_;
    QPushButton *choose_;
    std::vector<Candidate> candidates_;   // in the order of the grid
    size_t forcedCount_ = 0;
    int searchNumber_ = 0;   // identifies the current search, so that results of earlier ones are ignored
    KL::thread thread_{"Cover search", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};
