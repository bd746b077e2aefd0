#pragma once

#include "core/memory.h"
#include "core/text/text.h"
#include "core/threads/threads.h"
#include "ui/toolkit/sheets.h"

class Label;
class QProgressBar;

// Downloads a picture from a URL. The result is 1 when data was received, which may be no picture. If the
// download fails, the sheet shows the reason until the user closes it.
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

// Shows that sheet, and passes on the downloaded data.
void downloadPicture(QWidget *parent, const XStr &link, std::function<void(XMem)> onDownloaded);
