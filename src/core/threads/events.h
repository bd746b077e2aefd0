#pragma once

#include "core/text/text.h"
#include "core/threads/descriptors.h"
#include "platform/descriptor_owners.h"

// A signal for threads that can be waited for together with other descriptors. It is set while its pipe has
// data. Without a pipe, it is never set.
class clSignal
{
public:
    clSignal() : clSignal(clPipe::newPipe()) {}   // not open if the system can't create a pipe
    explicit clSignal(clPipe pipe);               // without the write end, only others can set it

    bool isOpen() const { return waitHandle() >= 0; }
    int waitHandle() const { return pipe_.fdRead(); }   // readable while the signal is set
    bool state() const { return isOpen() && IsReadableNow(waitHandle()); }
    void setState(bool set);
    bool wait(uint32_t timeoutMs = WaitForever) const;
    clSignal duplicate() const;

private:
    clPipe pipe_;
};

// An event for threads and processes. A named event is a FIFO in the temporary folder, which all processes
// with the same temporary folder can open. An event that could not be opened is never set.
class XEvent
{
public:
    bool ExistsBefore = false;   // true if another process had already created the named event

    XEvent() = default;
    XEvent(const XEvent &other) : signal_(other.signal_.duplicate()) {}   // the same event
    XEvent(XEvent &&) = default;
    XEvent &operator=(XEvent &&) = default;

    bool Open(std::wstring_view name = {});   // without a name, only this process and its children can use it
    bool CreateNew(std::wstring_view name);   // fails if the name exists
    void Attach(clPipe pipe);
    void Close() { Attach({}); }
    bool IsOpen() const { return signal_.isOpen(); }
    int Descriptor() const { return signal_.waitHandle(); }   // readable while the event is set

    void Set() { signal_.setState(true); }
    void Reset() { signal_.setState(false); }
    bool IsSet() const { return signal_.state(); }
    bool Wait(uint32_t timeoutMs = WaitForever) const { return signal_.wait(timeoutMs); }

    static XStr MakeFifoPath(std::wstring_view name);

private:
    bool OpenFifo(const std::string &path);

    clSignal signal_{clPipe()};
};

// Returns 1 or 2 for the event that is set (1 if both are), 0 after the timeout, -1 on error.
int WaitForEvents(const XEvent &first, const XEvent &second, uint32_t timeoutMs);
