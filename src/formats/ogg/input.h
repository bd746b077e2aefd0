#pragma once

#include "net/media_file.h"

#include <array>
#include <vector>

// Whether a page that is not empty begins at the offset or soon after it, and before the end.
bool HasOggPage(XMediaFile &file, int64_t offset, int64_t end);
// Whether a local file has several interleaved streams, usually audio and video.
bool HasInterleavedStreams(XMediaFile &file);

// The file access for the callbacks of the codec libraries.
class OggInput
{
public:
    OggInput() = default;
    explicit OggInput(XMediaFile &file) : file_(&file) {}

    // The libraries distinguish the streams of a file by their serial numbers. If files with the same number
    // were concatenated, they would decode only a part. This function reads the whole file; after that, Read
    // returns a different number for each stream.
    void MakeSerialsUnique();
    bool IsStartMissing = false;   // set by MakeSerialsUnique: pages are missing before the first audio

    size_t Read(void *buffer, size_t length);
    bool HasFailed = false;   // whether the last Read has; the libraries can't distinguish that from the end
    bool CanSeek() const { return file_->CanSeek(); }
    int Seek(int64_t offset, int origin);   // as fseek
    int64_t Tell() const { return file_->Tell(); }

private:
    struct Patch {
        int64_t Offset;
        std::array<uint8_t, 12> Bytes;   // of a page's header: serial number, sequence number, checksum
    };

    XMediaFile *file_ = nullptr;
    std::vector<Patch> patches_;   // by offset
};
