#pragma once

#include "core/threads/abort.h"
#include "engine/worker/report_channel.h"
#include "engine/worker_command.h"

#include <optional>

// Pauses and cancels the worker. It is cancelled by the quit event, by a signal, and when the parent process
// that reads its status has ended. It is paused while the pause event is not set.
class RunControl
{
public:
    // Installs handlers, so that signals cancel the run in an orderly way.
    explicit RunControl(const ReportChannel &channel);
    // Also lets the quit event interrupt all abortable waits of this thread.
    void OpenEvents(const WorkerCommand &command);

    bool ShouldQuit() const { return !WaitFor(-1, 0); }
    bool MustFail() const { return failEvent_.IsSet(); }   // WorkerCommand::FailEvent
    // Waits while the worker is paused. Returns false if it was cancelled.
    bool WaitWhilePaused() const { return WaitFor(goOn_.Descriptor()); }
    int GoOnDescriptor() const { return goOn_.Descriptor(); }   // readable while the worker may run
    // Waits until the descriptor is readable. Returns false if the worker was cancelled.
    bool WaitFor(int descriptor, uint32_t timeoutMs = WaitForever) const;

private:
    const ReportChannel &channel_;
    XEvent goOn_;   // set while the worker may run
    XEvent quit_;
    XEvent failEvent_;
    std::optional<KL::aborter> aborter_;
    std::optional<KL::abortScope> abortScope_;
};
