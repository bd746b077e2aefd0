#pragma once

#include "core/process/named_event.h"

// The two events that control the workers of a conversion run: quit, and one that is set unless the run is
// paused. Workers open them by name. If an event could not be created, its name is empty and the run works
// without it. To cancel a paused run, set quit first and then end the pause.
class ZKTProcessEvents
{
public:
    ZKTProcessEvents() { goOn_.Set(); }

    const XStr &quitName() const { return quit_.Name(); }
    const XStr &pauseName() const { return goOn_.Name(); }
    int quitDescriptor() const { return quit_.Descriptor(); }   // readable after the run was cancelled

    bool bEvtQuit() const { return quit_.IsSet(); }
    void setBEvtQuit(bool quit) { turn(quit_, quit); }
    bool bPause() const { return goOn_.IsOpen() && !goOn_.IsSet(); }
    void setBPause(bool pause) { turn(goOn_, !pause); }
    void waitWhilePaused() const;   // also returns when the run is cancelled

private:
    static void turn(XEvent &event, bool on);

    NamedEvent quit_;
    NamedEvent goOn_;
};
