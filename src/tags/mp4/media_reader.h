#pragma once

#include "net/media_file.h"
#include "tags/mp4/readers.h"

namespace lib4pm
{

// Reads ahead in the input of a decoder, so that not every box header and packet needs its own access. The
// input must support seeking.
class media_reader : public file_reader
{
public:
    explicit media_reader(XMediaFile &file);
    uint64_t size() override { return size_; }
    size_t read(uint64_t offset, void *buffer, size_t length) override;

private:
    bool ReadAhead(uint64_t offset);

    XMediaFile &file_;
    uint64_t size_;
    XMem ahead_;
    uint64_t start_ = 0;   // file offset of ahead_
};

}   // namespace lib4pm
