#pragma once

#include "core/text/string_list.h"
#include "core/threads/descriptors.h"
#include "platform/descriptor_owners.h"

#include <initializer_list>
#include <span>

// A pipe that carries lines of text or other data between threads or processes. The object may have only one
// of its ends.
class XPipePair
{
public:
    XPipePair() = default;
    explicit XPipePair(clFD readEnd) : read_(std::move(readEnd)) {}

    bool Create();   // false with errno on failure

    int ReadFd() const { return read_.fd(); }   // -1 once the data has ended
    int WriteFd() const { return write_.fd(); }
    void CloseWriteFd() { write_.close(); }

    // Returns what the pipe holds now, without waiting. Closes the read end if no more can come.
    std::string ReadAvailable();
    // Returns the lines that are complete, without empty ones. At the end of the data, the last line needs no
    // line feed.
    XStrList ReadLines();

    // Waits while the pipe is full. Returns false if the reader has ended, or once one of the other
    // descriptors is readable.
    bool Write(std::span<const uint8_t> bytes, std::initializer_list<int> stopDescriptors);

private:
    clFD read_;
    clFD write_;
    std::string unfinishedLine_;
};
