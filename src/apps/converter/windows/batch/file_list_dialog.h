#pragma once

#include "apps/converter/state/batch/gathered_files_model.h"
#include "ui/toolkit/panel.h"

class FileTable;
class Label;
class QPushButton;
class ZKTBatchConvertDialog;

// Lists all files that the batch converter would convert. A file that is unchecked here is also unchecked in
// the batch converter.
class ZKTBatchFileListDialog : public ZKTPanel
{
    Q_OBJECT

public:
    ZKTBatchFileListDialog(FileEntries files, std::shared_ptr<ZKTBatchConvertDialog> owner);

    QString panelName() const override { return "Audio Files Converting"; }
    QString panelHelpURL() const override { return "batches"; }
    QString panelSizeClass() const override { return "Batch Converter"; }
    QSize panelMinSize() const override { return {500, 500}; }
    bool panelSizeToHost() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelWillClose() override;
    void panelCancel() override;
    void panelWindowDidBecomeKey() override { model_.refreshFiles(); }   // the user may have edited tags

private:
    void refreshStatus();
    void convert();

    const std::shared_ptr<ZKTBatchConvertDialog> owner_;
    GatheredFilesModel model_;
    FileTable *table_;
    Label *status_;
    QPushButton *convert_;
};
