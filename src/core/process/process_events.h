#pragma once

#include "core/threads/events.h"

// The two events of a run of conversions: quit, and the one that is set while the run may go on. Every worker
// opens them by their names. An event that could not be made has no name, and the run goes on without it.
// To end a paused run, set quit first and then let it go on.
class ZKTProcessEvents
{
public:
    ZKTProcessEvents();
    ~ZKTProcessEvents();
    ZKTProcessEvents(const ZKTProcessEvents &) = delete;
    ZKTProcessEvents &operator=(const ZKTProcessEvents &) = delete;

    const XStr &quitName() const { return quitName_; }
    const XStr &pauseName() const { return pauseName_; }
    int quitDescriptor() const { return quit_.Descriptor(); }   // readable once the run is to end

    bool bEvtQuit() const { return quit_.IsSet(); }
    void setBEvtQuit(bool quit) { Turn(quit_, quit); }
    bool bPause() const { return goOn_.IsOpen() && !goOn_.IsSet(); }
    void setBPause(bool pause) { Turn(goOn_, !pause); }
    void waitWhilePaused() const;   // or until the run is to end

private:
    static XStr OpenNew(XEvent &event);
    static void Turn(XEvent &event, bool on);

    XEvent quit_;
    XEvent goOn_;
    XStr quitName_ = OpenNew(quit_);
    XStr pauseName_ = OpenNew(goOn_);
};
