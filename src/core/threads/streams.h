#pragma once

#include "core/exceptions.h"
#include "core/memory.h"

#include <cstddef>
#include <string>

// Streams of bytes whose source or target may be slow, such as a network connection. Fewer bytes than
// requested mean the end of the data. Every error is an exception, and an abort of the thread interrupts each
// wait. Derived classes implement read or write, and override other functions where they can be faster.

namespace KL
{

class streamIn
{
public:
    virtual ~streamIn() = default;

    virtual size_t read(void *buffer, size_t length) = 0;   // returns less only at the end
    virtual void readExact(void *buffer, size_t length);
    virtual size_t skip(size_t length);
    virtual void skipExact(size_t length);
    virtual size_t readSome(void *buffer, size_t length);   // at least one byte unless the data has ended
    virtual size_t readNow(void *buffer, size_t length) { return read(buffer, length); }   // doesn't wait
    virtual void waitRead() {}
    virtual bool canReadNow() { return true; }
};

class fileIn : public streamIn
{
public:
    static constexpr uint64_t UnknownSize = ~uint64_t{0};

    virtual bool canSeek() = 0;
    virtual void seek(uint64_t position) = 0;
    virtual uint64_t tell() = 0;
    virtual uint64_t size() = 0;
    // Returns information that came with the data, such as an HTTP header.
    virtual bool getHeader(const char *name, std::string &value) = 0;
};

class streamOut
{
public:
    virtual ~streamOut() = default;

    virtual void write(const void *buffer, size_t length) = 0;
    virtual size_t writeSome(const void *buffer, size_t length);
    virtual void waitWrite() {}
    virtual bool canWriteNow() { return true; }
};

size_t readFully(streamIn &stream, void *buffer, size_t length);   // until the buffer is full or data ends
XMem readAll(streamIn &stream, size_t limit);                      // stops reading at the limit
uint64_t fileSizeChecked(fileIn &file);                            // throws if the size is unknown

}   // namespace KL
