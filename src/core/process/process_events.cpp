#include "core/process/process_events.h"

#include "core/random.h"

ZKTProcessEvents::ZKTProcessEvents()
{
    goOn_.Set();
}

void ZKTProcessEvents::waitWhilePaused() const
{
    if (bPause())
        WaitForEvents(goOn_, quit_, WaitForever);
}

XStr ZKTProcessEvents::OpenNew(XEvent &event)
{
    const XStr name = MakeRandomHexId();
    return event.CreateNew(name) ? name : XStr();
}

void ZKTProcessEvents::Turn(XEvent &event, bool on)
{
    if (on)
        event.Set();
    else
        event.Reset();
}
