#pragma once

#include "naming/file_naming.h"
#include "ui/toolkit/sheets.h"

class QStandardItemModel;
class ZKTTableView;

// Lists the ripper's saved patterns or the converter's recent locations, and lets the user delete them.
// Deletions are stored before runSheet calls back, even if the dialog is cancelled.
class QXViewNamings : public Sheet
{
    Q_OBJECT

public:
    explicit QXViewNamings(bool forRipper);
    void done(int result) override;

private:
    void addRow(const XStr &folder, const XStr &pattern);
    void deleteRow(int row);

    bool forRipper_;
    XStrList patterns_;                   // of the ripper
    std::vector<ZKTFileNaming> recent_;   // of the converter
    bool changed_ = false;
    QStandardItemModel *model_;
    ZKTTableView *table_;
};
