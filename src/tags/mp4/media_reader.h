#pragma once

#include "net/media_file.h"
#include "tags/mp4/readers.h"

namespace lib4pm
{

// Reads the input of a decoder ahead, so that box headers and packets cost no access each. It has to be able
// to seek.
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
    uint64_t start_ = 0;   // where the bytes read ahead lie in the file
};

}   // namespace lib4pm
