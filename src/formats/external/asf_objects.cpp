/*
 * Walks the objects in an ASF header by adding the size of each one to its offset.
 */
#include "formats/external/asf_objects.h"

#include "core/byte_order.h"

#include <algorithm>

int64_t ASF::ForEachObject(XMediaFile &file, int64_t start,
                           const std::function<void(std::string_view id, int64_t offset)> &visit)
{
    constexpr int64_t countSize = 6;   // with two reserved bytes
    uint8_t object[ObjectHeaderSize];
    // A view of the buffer, so each read changes it, and visit must copy what it keeps.
    const std::string_view id(reinterpret_cast<const char *>(object), GUIDSize);
    if (!file.ReadAt(start, object, sizeof object) || id != Header)
        return 0;
    const int64_t end = start + ReadLittleEndian(&object[GUIDSize]);
    for (int64_t at = start + ObjectHeaderSize + countSize;
         at < end && file.ReadAt(at, object, sizeof object);) {
        visit(id, at);
        // A stated size below 24 still moves on by 24, which prevents an endless loop.
        at += std::max<int64_t>(ReadLittleEndian(&object[GUIDSize]), sizeof object);
    }
    return end;
}
