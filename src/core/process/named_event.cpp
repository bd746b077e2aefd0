/*
 * Creates an event under a random name and deletes its FIFO with the object.
 */
#include "core/process/named_event.h"

#include "core/files/files.h"
#include "core/random.h"

NamedEvent::NamedEvent(const XStr &prefix)
{
    if (const XStr name = prefix + MakeRandomHexId(); CreateNew(name))
        name_ = name;
}

NamedEvent::~NamedEvent()
{
    if (!name_.IsEmpty())
        DeleteFile(MakeFifoPath(name_));
}
