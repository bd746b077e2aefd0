#pragma once

#include "net/media_file.h"

#include <array>
#include <vector>

// Whether a page with contents begins at the offset or soon behind it, and before the end.
bool HasOggPage(XMediaFile &file, int64_t offset, int64_t end);

// An Ogg file as the codec libraries read it.
class OggInput
{
public:
    OggInput() = default;
    explicit OggInput(XMediaFile &file) : file_(&file) {}

    // The libraries tell the streams of a file apart by their serial numbers. Where files with the same
    // number were joined, they play a part and take it for the whole. This reads all of the file, and gives
    // each stream a number of its own in what is read from now on.
    void MakeSerialsUnique();
    bool IsStartMissing = false;   // of the audio, as far as the former saw

    size_t Read(void *buffer, size_t length);
    bool HasFailed = false;   // the last Read
    bool CanSeek() const { return file_->CanSeek(); }
    int Seek(int64_t offset, int origin);   // as fseek
    int64_t Tell() const { return file_->Tell(); }

private:
    struct Patch {
        int64_t Offset;
        std::array<uint8_t, 12> Bytes;   // of a page's header: serial number, sequence number, checksum
    };

    XMediaFile *file_ = nullptr;
    std::vector<Patch> patches_;   // in the order of the file
};
