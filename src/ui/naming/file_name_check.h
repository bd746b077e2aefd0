#pragma once

#include "conversion/file_name_check.h"
#include "ui/models/background_task.h"
#include "ui/toolkit/message_panels.h"

using CheckedFileNames = std::shared_ptr<ZKTCheckFilenamesState>;

// Runs CheckFileNames when it is shown, and then calls `done`, unless it was closed or replaced before. With
// `cancelled`, the user can cancel.
class ZKTCheckingFilenamesProgress : public QXPleaseWaitDialog
{
public:
    ZKTCheckingFilenamesProgress(std::vector<SourceToConvert> sources, std::vector<ZKTMultiEncEntry> encoders,
                                 std::function<void(CheckedFileNames)> done,
                                 std::function<void()> cancelled = {});

    void panelDidBecomeVisible() override;
    void panelWillClose() override;

protected:
    bool showCancel() const override { return cancelled_ != nullptr; }
    void onCancel() override;

private:
    const std::shared_ptr<const std::vector<SourceToConvert>> sources_;
    const std::vector<ZKTMultiEncEntry> encoders_;
    std::function<void(CheckedFileNames)> done_;
    std::function<void()> cancelled_;
    BackgroundTask check_;
};

// For questions about songs that would be mixed with those of another disc. With [disc]- alone, the names of
// discs without a number would start with a hyphen.
constexpr const char *missingDiscNumberAdvice =
    "The naming pattern lacks the number of the disc. Cancel, and add [IFVALUE]disc,[disc]-,[] before "
    "[track], or choose \"Default CD Ripper Naming\", which has it.";

// Reports sources without a name, or asks about destinations that exist, which the user can uncheck or
// rename. Calls `done` with whether to start, immediately if there is nothing to ask: then it returns null,
// otherwise the dialog.
QDialog *confirmFileNames(const CheckedFileNames &state, QWidget *parent,
                          std::function<void(bool start)> done);
