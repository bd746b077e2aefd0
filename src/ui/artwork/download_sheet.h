#pragma once

#include "core/memory.h"
#include "core/text/text.h"
#include "core/threads/threads.h"
#include "ui/toolkit/sheets.h"

class Label;
class QProgressBar;

// Downloads a link. Ends with 1 as soon as bytes have arrived, whatever they are; a failure stays on show
// until the user closes the sheet.
class CDRipperArtFromURL : public Sheet
{
public:
    CDRipperArtFromURL();

    void setUrlFrom(const XStr &link);   // starts the download
    const XMem &downloaded() const { return downloaded_; }

private:
    void showFailure(const QString &reason);

    Label *heading_;
    Label *link_;
    Label *failure_;
    QProgressBar *progress_;
    QPushButton *cancel_;
    XMem downloaded_;
    KL::thread thread_{"Artwork download", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};

void downloadPicture(QWidget *parent, const XStr &link, std::function<void(XMem)> arrived);   // in that sheet
