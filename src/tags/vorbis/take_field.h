#pragma once

#include "core/byte_order.h"

#include <bit>
#include <cstdint>
#include <span>

// Functions that read the next field and remove it from the bytes. They return false if the bytes end before.

template <std::endian Order>
bool TakeNumber(std::span<const uint8_t> &bytes, uint32_t &number)
{
    if (bytes.size() < 4)
        return false;
    number = Order == std::endian::little ? ReadLittleEndian(bytes.data()) : ReadBigEndian(bytes.data());
    bytes = bytes.subspan(4);
    return true;
}

// Reads a text or other bytes, which follow their size.
template <std::endian Order, class Field>
bool TakeField(std::span<const uint8_t> &bytes, Field &field)
{
    uint32_t size;
    if (!TakeNumber<Order>(bytes, size) || size > bytes.size())
        return false;
    field.assign(bytes.begin(), bytes.begin() + size);
    bytes = bytes.subspan(size);
    return true;
}
