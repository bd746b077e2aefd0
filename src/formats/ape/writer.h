#pragma once

#include "core/files/file.h"
#include "core/md5.h"
#include "formats/ape/frame.h"

// Writes a Monkey's Audio file that every decoder reads alike. Everything throws std::runtime_error.
class ApeWriter
{
public:
    // The file is empty, and open for reading and writing. The number of blocks may be a guess: a good one
    // saves moving all frames for a larger seek table. The header of a WAVE source and what follows its
    // samples can be kept for those who want the very same file back.
    ApeWriter(XFile &file, const ApeFormat &format, uint64_t expectedBlocks = 0, XMem sourceHeader = {});

    // Samples as they stand in a WAVE file, in portions of any size.
    void Add(const void *samples, size_t bytes);
    void Finish(const XMem &sourceTail = {});

private:
    void Begin();
    void Collect(const uint8_t *samples, size_t bytes);
    void WriteFrame();
    void WriteAudio();
    void End(const XMem &sourceTail);
    void StartAgainOneLevelLower();
    void MoveToStart();
    void Append(const void *data, size_t bytes);

    XFile &file_;
    ApeFormat format_;
    uint64_t expectedBlocks_;
    XMem sourceHeader_;
    uint64_t sourceBytes_ = 0;

    int64_t start_ = 0;   // behind a stream that was given up
    int64_t end_ = 0;
    MD5Context digest_;
    XMem samples_;   // of the frame that is not full yet
    XMem audio_;     // coded, and less than a group of four bytes
    uint64_t audioBytes_ = 0;
    std::vector<uint32_t> frameStarts_;
    size_t seekTableRoom_ = 0;
    uint32_t lastFrameBlocks_ = 0;
};
