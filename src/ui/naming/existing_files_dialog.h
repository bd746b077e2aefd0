#pragma once

#include "conversion/file_name_check.h"
#include "ui/toolkit/sheets.h"

#include <QTimer>

#include <optional>

class ExistingFilesModel;
class ZKTTableView;

// Lists the outputs whose files already exist, and lets the user overwrite, rename or skip them. It changes
// the state directly. When it is accepted, the checked entries are to be written.
class ZKTFileAlreadyExistsDialog : public Sheet
{
    Q_OBJECT

public:
    explicit ZKTFileAlreadyExistsDialog(std::shared_ptr<ZKTCheckFilenamesState> state);
    void accept() override;

private:
    QWidget *makeMenuButton();
    bool hasWork() const;   // if the conversion starts with the present choice
    void enableAcceptButton();
    void skipAll();
    void refresh();

    std::shared_ptr<ZKTCheckFilenamesState> state_;
    ExistingFilesModel *model_;
    ZKTTableView *table_;
    QPushButton *acceptButton_;
    QAction *replaceSongs_ = nullptr;
    std::optional<size_t> confirmedCount_;   // of the checked files, while accept() waits for a check
    std::set<XFileName> seenFiles_;          // which the user had the time to see in the list
    QTimer seeingTimer_;
};
