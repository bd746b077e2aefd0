#pragma once

#include "apps/converter/state/background_task.h"
#include "apps/converter/state/batch/file_entry.h"
#include "apps/converter/state/batch/gathering.h"
#include "ui/toolkit/message_panels.h"

class BatchSession;

// Gathers the session's checked files, and then calls back unless it was left before. Cancel leads back to
// the owner.
class ZKTBatchFileListGrabberDialog : public QXPleaseWaitDialog
{
public:
    // Unless just the paths are wanted, the entries come in their place.
    using Done = std::function<void(const GatheredFiles &, const FileEntries &)>;
    ZKTBatchFileListGrabberDialog(const BatchSession &session, bool justPaths, PanelPtr owner, Done done);

    void panelWillClose() override { gathering_.cancel(); }

protected:
    bool showCancel() const override { return true; }
    void onCancel() override;

private:
    const PanelPtr owner_;
    const Done done_;
    BackgroundTask gathering_;
};
