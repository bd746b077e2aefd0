#pragma once

#include "core/exceptions.h"
#include "core/memory.h"

#include <cstddef>
#include <string>

// Bytes from and to somewhere that may be slow. The end of the data shows as a short count, every failure is
// an exception, and what waits can be aborted. A class supplies read or write, and replaces what it does
// better.

namespace KL
{

class streamIn
{
public:
    virtual ~streamIn() = default;

    virtual size_t read(void *buffer, size_t length) = 0;   // less only at the end
    virtual void readExact(void *buffer, size_t length);
    virtual size_t skip(size_t length);
    virtual void skipExact(size_t length);
    virtual size_t readSome(void *buffer, size_t length);   // at least a byte, unless at the end
    virtual size_t readNow(void *buffer, size_t length) { return read(buffer, length); }   // without waiting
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
    // What the source says about itself, such as the lines that come with a file from the web.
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

size_t readFully(streamIn &stream, void *buffer, size_t length);   // read, made of readSome
XMem readAll(streamIn &stream, size_t limit);                      // what lies behind the limit stays unread
uint64_t fileSizeChecked(fileIn &file);                            // throws when it is unknown

}   // namespace KL
