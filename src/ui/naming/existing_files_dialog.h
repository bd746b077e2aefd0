#pragma once

#include "conversion/file_name_check.h"
#include "ui/toolkit/sheets.h"

class ExistingFilesModel;
class ZKTTableView;

// Lists the entries whose destinations are taken, to be overwritten, renamed or left out. It changes the
// state itself; accepted means that the checked entries are to be made.
class ZKTFileAlreadyExistsDialog : public Sheet
{
    Q_OBJECT

public:
    explicit ZKTFileAlreadyExistsDialog(std::shared_ptr<ZKTCheckFilenamesState> state);
    void accept() override;

private:
    QWidget *makeMenuButton();
    void skipAll();
    void refresh();

    std::shared_ptr<ZKTCheckFilenamesState> state_;
    ExistingFilesModel *model_;
    ZKTTableView *table_;
    QPushButton *acceptButton_;
    std::optional<size_t> confirmedCount_;   // of files to overwrite, while accepting waits for the disk
};
