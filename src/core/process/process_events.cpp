#include "core/process/process_events.h"

#include "core/files/files.h"
#include "core/random.h"

ZKTProcessEvents::ZKTProcessEvents()
{
    goOn_.Set();
}

// The files can be deleted while workers still use them.
ZKTProcessEvents::~ZKTProcessEvents()
{
    for (const XStr &name : {quitName_, pauseName_})
        if (!name.IsEmpty())
            DeleteFile(XEvent::MakeFifoPath(name));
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
