#pragma once

#include "apps/converter/state/batch/file_entry.h"
#include "apps/converter/state/batch/gathering.h"
#include "ui/models/background_task.h"
#include "ui/toolkit/message_panels.h"

class BatchSession;

// Searches for the checked files of the session, and then calls back unless the panel was closed before.
// Cancel returns to the owner.
class ZKTBatchFileListGrabberDialog : public QXPleaseWaitDialog
{
public:
    // With justPaths, the result has the paths of the files. Otherwise the entries take their place, and the
    // list of paths is empty.
    using Done = std::function<void(const GatheredFiles &, const FileEntries &)>;
    ZKTBatchFileListGrabberDialog(BatchSession &session, bool justPaths, PanelPtr owner, Done done);

    void panelWillClose() override { gathering_.cancel(); }

protected:
    bool showCancel() const override { return true; }
    void onCancel() override;

private:
    const PanelPtr owner_;
    const Done done_;
    BackgroundTask gathering_;
};
