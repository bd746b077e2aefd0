#pragma once

#include "core/memory.h"

#include <bit>
#include <cstring>

// The range coder, a form of arithmetic coding: a number with the probability width / total needs log2(total
// / width) bits. The range has 31 bits and is shifted by whole bytes.

// Returns the number of bytes by which the range must be shifted, so that it has more than 23 bits.
inline int FinishedBytes(uint32_t range)
{
    return (std::countl_zero(range - 1) - 1) >> 3;
}

class RangeEncoder
{
public:
    // Reserve must be called before Put with the number of calls. Each writes at most four bytes.
    explicit RangeEncoder(XMem &out) : out_(&out), size_(out.size())
    {
        Reserve(1);
        (*out_)[size_++] = 0;
    }

    void Reserve(size_t puts) { out_->resize(size_ + 4 * puts + 8); }

    void Put(uint32_t start, uint32_t width, uint32_t total)
    {
        Normalise();
        const uint32_t part = range_ / total;
        low_ += part * start;
        range_ = part * width;
    }

    void Finish()
    {
        Normalise();
        const uint32_t last = (low_ >> 23) + 1;
        if (last > 255)
            Carry();
        const uint8_t end[4] = {static_cast<uint8_t>(last)};
        Reserve(1);
        memcpy(out_->data() + size_, end, sizeof end);
        out_->resize(size_ + sizeof end);
    }

private:
    void Normalise()
    {
        if (low_ >> 31)
            Carry();
        const int bytes = FinishedBytes(range_);
        const uint32_t next = __builtin_bswap32(low_ << 1);
        memcpy(out_->data() + size_, &next, sizeof next);
        size_ += bytes;
        low_ = (low_ << (8 * bytes)) & 0x7fffffff;
        range_ <<= 8 * bytes;
    }

    // Adds an overflow of low_ to the bytes that were already written.
    void Carry()
    {
        size_t at = size_;
        while (++(*out_)[--at] == 0)
            ;
        low_ &= 0x7fffffff;
    }

    XMem *out_;
    size_t size_;
    uint32_t low_ = 0;
    uint32_t range_ = 1u << 31;
};

// Decodes the output of RangeEncoder. Damaged data may result in numbers above their total, but never in
// reads beyond the end.
class RangeDecoder
{
public:
    RangeDecoder(const uint8_t *data, size_t size) : data_(data), size_(size)
    {
        low_ = static_cast<uint32_t>(Load() >> 25);   // 31 bits after the first byte, which is always 0
        at_ = 4;
    }

    // Returns the next number. The caller must then call Take with the interval to which it belongs.
    uint32_t Peek(uint32_t total)
    {
        const int bytes = FinishedBytes(range_);
        range_ <<= 8 * bytes;
        low_ = (low_ << (8 * bytes)) | static_cast<uint32_t>((Load() << 7 >> 1) >> (63 - 8 * bytes));
        at_ += bytes;
        part_ = range_ / total;
        return low_ / part_;
    }

    void Take(uint32_t start, uint32_t width)
    {
        low_ -= part_ * start;
        range_ = part_ * width;
    }

    // Intact frames have more bytes than the decoder needs, so reading beyond the end means that the frame is
    // damaged.
    bool HasOverrun() const { return at_ > size_; }

private:
    uint64_t Load() const
    {
        uint64_t next = 0;
        if (at_ + sizeof next <= size_)
            memcpy(&next, data_ + at_, sizeof next);
        else if (at_ < size_)
            memcpy(&next, data_ + at_, size_ - at_);
        return __builtin_bswap64(next);
    }

    const uint8_t *data_;
    size_t size_;
    size_t at_ = 0;
    uint32_t low_;
    uint32_t range_ = 1u << 31;
    uint32_t part_ = 0;
};
