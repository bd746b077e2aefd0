#pragma once

#include "core/files/file.h"
#include "core/md5.h"
#include "formats/ape/frame.h"

// Writes a Monkey's Audio file that all decoders decode correctly. Failures throw a std::runtime_error.
class ApeWriter
{
public:
    // The file must be empty, and open for reading and writing. The number of blocks may be an estimate; if
    // it is too low, all frames must be moved to extend the seek table. sourceHeader, and sourceTail of
    // Finish, are the parts of a WAVE file before and after its samples. They let a decoder restore the
    // identical file.
    ApeWriter(XFile &file, const ApeFormat &format, uint64_t expectedBlocks = 0, XMem sourceHeader = {});

    // Adds samples in the layout of a WAVE file, in blocks of any size.
    void Add(const void *samples, size_t bytes);
    void Finish(const XMem &sourceTail = {});

private:
    void Begin();
    void Collect(const uint8_t *samples, size_t bytes);
    void WriteFrame();
    void WriteAudio();
    void End(const XMem &sourceTail);
    void RestartWithLowerLevel();
    void MoveToStart();
    void Append(const void *data, size_t bytes);

    XFile &file_;
    ApeFormat format_;
    uint64_t expectedBlocks_;
    XMem sourceHeader_;
    uint64_t sourceBytes_ = 0;

    int64_t start_ = 0;   // offset of the stream, after any that RestartWithLowerLevel replaces
    int64_t end_ = 0;
    MD5Context digest_;
    XMem samples_;   // of the current frame, until it is full
    XMem audio_;     // encoded bytes that do not fill a group of four yet
    uint64_t audioBytes_ = 0;
    std::vector<uint32_t> frameStarts_;
    size_t seekTableSize_ = 0;   // entries
    uint32_t lastFrameBlocks_ = 0;
};
