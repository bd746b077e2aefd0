#pragma once

#include "artwork/scanner.h"
#include "ui/toolkit/sheets.h"

#include <QTimer>

#include <atomic>
#include <memory>

class CropView;
class Label;
class QComboBox;
class QProgressBar;

// Scans a picture and lets the user choose the part to use. The result is 1 when a picture was taken.
class QXScanPictureDialog2 : public Sheet
{
public:
    explicit QXScanPictureDialog2(std::vector<Scanner> scanners);
    ~QXScanPictureDialog2() override;

    XMem currentImageData() const;   // the chosen part, as JPEG

private:
    struct Scan {
        XEvent stop;
        std::atomic<int> percent = 0;
    };

    void startScan();
    void onScanEnded(const QImage &image, const QString &failure);
    void refresh();

    std::vector<Scanner> scanners_;
    QComboBox *scanner_;
    CropView *picture_;
    Label *status_;
    QProgressBar *progress_;
    QPushButton *scanButton_;
    QPushButton *accept_;
    QTimer progressTimer_;
    std::shared_ptr<Scan> scan_;   // null if none is running
};
