#pragma once

#include "core/threads/abort.h"
#include "engine/worker/report_channel.h"
#include "engine/worker_command.h"

#include <optional>

// Whether the worker may go on. It ends early when the quit event is set, when it is told to by a signal, and
// when the parent that reads its status is gone; and it rests while the pause event is clear.
class RunControl
{
public:
    // From now on signals stop the run in good order.
    explicit RunControl(const ReportChannel &channel);
    // And no wait of this thread goes on when the run is to end.
    void OpenEvents(const WorkerCommand &command);

    bool ShouldQuit() const { return !WaitFor(-1, 0); }
    bool FailsAfterwards() const { return failAfterwards_.IsSet(); }
    // Rests while the worker is paused. False when the run shall end.
    bool MayContinue() const { return WaitFor(pause_.Descriptor()); }
    // Waits until the descriptor can be read. False when the run shall end.
    bool WaitFor(int descriptor, uint32_t timeoutMs = WaitForever) const;

private:
    const ReportChannel &channel_;
    XEvent pause_;   // set while the worker may run
    XEvent quit_;
    XEvent failAfterwards_;
    std::optional<KL::aborter> aborter_;
    std::optional<KL::abortScope> abortScope_;
};
