#pragma once

#include "core/process/named_event.h"

// The two events of a run of conversions: quit, and the one that is set while the run may go on. Every worker
// opens them by their names. An event that could not be created has no name, and the run continues without
// it. To end a paused run, set quit first and then let it go on.
class ZKTProcessEvents
{
public:
    ZKTProcessEvents() { goOn_.Set(); }

    const XStr &quitName() const { return quit_.Name(); }
    const XStr &pauseName() const { return goOn_.Name(); }
    int quitDescriptor() const { return quit_.Descriptor(); }   // readable once the run is to end

    bool bEvtQuit() const { return quit_.IsSet(); }
    void setBEvtQuit(bool quit) { Turn(quit_, quit); }
    bool bPause() const { return goOn_.IsOpen() && !goOn_.IsSet(); }
    void setBPause(bool pause) { Turn(goOn_, !pause); }
    void waitWhilePaused() const;   // or until the run is to end

private:
    static void Turn(XEvent &event, bool on);

    NamedEvent quit_;
    NamedEvent goOn_;
};
