/*
 * Gives bounds-checked access to a span of bytes that it doesn't own, so the data must outlive
 * each view. Reads and cuts go through Part, which throws past the end, so format code can follow
 * offsets from a file without checking them first.
 */
#pragma once

#include "core/exceptions.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

// Accesses the bytes of a picture file. Reading past the end throws KL::invalid_input.
class FileBytes
{
public:
    explicit FileBytes(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    size_t Size() const { return bytes_.size(); }
    auto begin() const { return bytes_.begin(); }
    auto end() const { return bytes_.end(); }
    uint8_t operator[](size_t at) const { return *Part(at, 1).begin(); }
    // Past the end, the count becomes 0 instead of wrapping around, and Part throws because of the
    // offset.
    FileBytes From(size_t at) const { return Part(at, std::max(at, Size()) - at); }

    FileBytes Part(size_t at, size_t count) const
    {
        // Subtracting after the first test avoids an overflow of at + count.
        if (at > Size() || count > Size() - at)
            throw KL::invalid_input();
        return FileBytes(bytes_.subspan(at, count));
    }

    // Returns false instead of throwing if the text would reach past the end.
    bool Has(std::string_view text, size_t at = 0) const
    {
        return at + text.size() <= Size() &&
               std::equal(text.begin(), text.end(), begin() + static_cast<ptrdiff_t>(at),
                          [](char c, uint8_t byte) { return static_cast<uint8_t>(c) == byte; });
    }

    uint32_t Big(size_t at, size_t count) const
    {
        uint32_t value = 0;
        for (const uint8_t byte : Part(at, count))
            value = value << 8 | byte;
        return value;
    }

    uint32_t Little(size_t at, size_t count) const
    {
        uint32_t value = 0;
        for (size_t i = count; i-- > 0;)
            value = value << 8 | (*this)[at + i];
        return value;
    }

private:
    std::span<const uint8_t> bytes_;
};
