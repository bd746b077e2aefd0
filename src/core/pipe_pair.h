#pragma once

#include "core/memory.h"
#include "core/string_list.h"

// A pipe between processes: one end or both, made here or lent by somebody.
class XPipePair
{
public:
    XPipePair() = default;
    ~XPipePair() { Close(); }
    XPipePair(const XPipePair &) = delete;
    XPipePair &operator=(const XPipePair &) = delete;

    bool Create(bool inheritable = false);
    void Attach(int readEnd, int writeEnd);   // they stay the caller's; -1 is none
    void Close();
    void CloseRead();
    void CloseWrite();   // the reader sees the end of the data
    int ReadFd() const { return readEnd_; }
    int WriteFd() const { return writeEnd_; }
    int ReleaseReadFd();   // from now on the caller closes it
    int ReleaseWriteFd();

    // What can be read without waiting. After the last byte, ended is set.
    XMem ReadAvailable(bool *ended = nullptr);
    // Adds the lines that are complete by now; the last one may end with the data. False when nothing came.
    bool ReadLines(XStrList &lines, bool *ended = nullptr);
    // All of it, or false. Gives up when the thread is aborted or the descriptor becomes readable.
    bool Write(const void *bytes, size_t count, int abortDescriptor = -1);

private:
    int readEnd_ = -1;
    int writeEnd_ = -1;
    bool owned_ = false;
    std::string unfinishedLine_;
};
