#pragma once

#include "core/text/text.h"
#include "core/threads/descriptors.h"

// A signal between threads or processes that can be waited for together with other descriptors: a pipe that
// is "set" while its read end is readable. Under a name it is a FIFO in the temporary folder, which every
// process that inherits the folder can open. An event that could not be opened is never set.
class XEvent
{
public:
    bool ExistsBefore = false;   // another process had made the named event already

    XEvent() = default;
    XEvent(const XEvent &other);   // the same signal through descriptors of its own
    XEvent(XEvent &&other) noexcept { *this = std::move(other); }
    XEvent &operator=(XEvent &&other) noexcept;
    ~XEvent() { Close(); }

    bool Open(std::wstring_view name = {});   // without a name only this process and its children know it
    bool CreateNew(std::wstring_view name);   // refuses a name that exists
    void Attach(int readEnd, int writeEnd);   // takes them over
    bool AttachDup(int readEnd, int writeEnd);
    void Detach();   // gives them back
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

// 1 or 2 for the event that is set (the first wins), 0 when the time is over, -1 after an error.
int WaitForEvents(const XEvent &first, const XEvent &second, uint32_t timeoutMs);
