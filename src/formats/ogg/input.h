#pragma once

#include "formats/ogg/file_check.h"

#include <vector>

// Whether a page that is not empty begins at the offset or soon after it, and before the end.
bool HasOggPage(XMediaFile &file, int64_t offset, int64_t end);
// Whether a local file has several interleaved streams, usually audio and video.
bool HasInterleavedStreams(XMediaFile &file);

// The file access for the callbacks of the codec libraries. For them, the file begins with its first page:
// they search only a few kilobytes for that, and ID3v2 tags before it can be longer.
class OggInput
{
public:
    OggInput() = default;
    explicit OggInput(XMediaFile &file);   // moves to the first page if the file can seek

    // Reads the whole file, and finds out whether it has all of its pages. After that, Read returns
    // - pages in which one bit is wrong without that error,
    // - a different serial number for each stream. The libraries distinguish the streams by these numbers, so
    //   if files with the same number were concatenated, they would decode only a part.
    void Examine();
    OggFileCheck Check;   // set by Examine

    size_t Read(void *buffer, size_t length);
    bool HasFailed = false;   // whether the last Read has; the libraries can't distinguish that from the end
    bool CanSeek() const { return file_->CanSeek(); }
    bool IsRemote() const { return file_->IsRemote(); }
    int Seek(int64_t offset, int origin);   // as fseek
    int64_t Tell() const { return file_->Tell() - start_; }

private:
    struct Patch {
        int64_t Offset;   // in the file
        XMem Bytes;
    };

    XMediaFile *file_ = nullptr;
    int64_t start_ = 0;
    std::vector<Patch> patches_;   // by offset
};
