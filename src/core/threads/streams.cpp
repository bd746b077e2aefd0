/*
 * Builds the other stream calls on read and write, which derived classes supply, and adds helpers
 * that gather data up to a length or a limit. A short count travels up as the normal end of the
 * data, while readExact and skipExact turn it into invalid_input.
 */
#include "core/threads/streams.h"

#include "core/threads/abort.h"

#include <algorithm>

namespace KL
{

void streamIn::readExact(void *buffer, size_t length)
{
    if (read(buffer, length) != length)
        throw invalid_input();
}

size_t streamIn::skip(size_t length)
{
    char scratch[4096];
    size_t skipped = 0;
    while (skipped < length) {
        const size_t blockSize = std::min(length - skipped, sizeof scratch);
        const size_t count = read(scratch, blockSize);
        skipped += count;
        if (count < blockSize)
            break;
    }
    return skipped;
}

void streamIn::skipExact(size_t length)
{
    if (skip(length) != length)
        throw invalid_input();
}

size_t streamIn::readSome(void *buffer, size_t length)
{
    waitRead();
    return readNow(buffer, length);
}

size_t streamOut::writeSome(const void *buffer, size_t length)
{
    write(buffer, length);
    return length;
}

size_t readFully(streamIn &stream, void *buffer, size_t length)
{
    size_t done = 0;
    while (done < length) {
        // readSome may deliver less than requested, so this can take many rounds, and its default
        // version has no wait of its own that an abort could interrupt.
        checkAbort();
        const size_t count = stream.readSome(static_cast<char *>(buffer) + done, length - done);
        if (count == 0)
            break;
        done += count;
    }
    return done;
}

XMem readAll(streamIn &stream, size_t limit)
{
    XMem bytes;
    // Each round reads only into the added part: a limit of 3000 gives sizes of 1024, 2048 and
    // 3000. Data of exactly 1024 bytes needs a second read, which returns 0 and trims the result.
    for (size_t capacity = 1024; bytes.size() < limit; capacity *= 2) {
        const size_t used = bytes.size();
        bytes.resize(std::min(capacity, limit));
        const size_t count = stream.read(bytes.data() + used, bytes.size() - used);
        if (used + count < bytes.size()) {
            bytes.resize(used + count);
            break;
        }
    }
    return bytes;
}

uint64_t fileSizeChecked(fileIn &file)
{
    const uint64_t size = file.size();
    if (size == fileIn::UnknownSize)
        throw invalid_input();
    return size;
}

}   // namespace KL
