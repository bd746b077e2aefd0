#pragma once

#include "core/text/text.h"
#include "core/threads/descriptors.h"

// An event for threads and processes that can be waited for together with other descriptors. It is a pipe,
// and the event is set while the pipe has data. A named event is a FIFO in the temporary folder, which all
// processes with the same temporary folder can open. An event that could not be opened is never set.
class XEvent
{
public:
    bool ExistsBefore = false;   // true if another process had already created the named event

    XEvent() = default;
    XEvent(const XEvent &other);   // the same event, with duplicated descriptors
    XEvent(XEvent &&other) noexcept { *this = std::move(other); }
    XEvent &operator=(XEvent &&other) noexcept;
    ~XEvent() { Close(); }

    bool Open(std::wstring_view name = {});   // without a name, only this process and its children can use it
    bool CreateNew(std::wstring_view name);   // fails if the name exists
    void Attach(int readEnd, int writeEnd);   // takes ownership of the descriptors
    bool AttachDup(int readEnd, int writeEnd);
    void Detach();   // returns the ownership to the caller
    void Close();
    bool IsOpen() const { return readEnd_ >= 0; }
    int Descriptor() const { return readEnd_; }   // readable while the event is set

    void Set();
    void Reset();
    bool IsSet() const;
    bool Wait(uint32_t timeoutMs = WaitForever) const;

    static XStr MakeFifoPath(std::wstring_view name);

private:
    bool OpenFifo(const std::string &path);

    int readEnd_ = -1;
    int writeEnd_ = -1;
};

// Returns 1 or 2 for the event that is set (1 if both are), 0 after the timeout, -1 on error.
int WaitForEvents(const XEvent &first, const XEvent &second, uint32_t timeoutMs);
