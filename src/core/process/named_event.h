#pragma once

#include "core/threads/events.h"

// An event that other processes can open by its name, for as long as this object exists. Those that have
// opened it keep it.
class NamedEvent : public XEvent
{
public:
    explicit NamedEvent(const XStr &prefix = {});   // a random id completes the name
    ~NamedEvent();
    NamedEvent(const NamedEvent &) = delete;
    NamedEvent &operator=(const NamedEvent &) = delete;

    const XStr &Name() const { return name_; }   // empty when the event could not be created

private:
    XStr name_;
};
