/*
 * Switches the events of a run and holds callers while it is paused.
 */
#include "core/process/process_events.h"

void ZKTProcessEvents::waitWhilePaused() const
{
    if (bPause())
        WaitForEvents(goOn_, quit_, WaitForever);
}

void ZKTProcessEvents::turn(XEvent &event, bool on)
{
    if (on)
        event.Set();
    else
        event.Reset();
}
