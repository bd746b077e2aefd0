#include "tags/replace_bytes.h"

#include "core/files/files.h"

#include <algorithm>
#include <span>

// Writes the part of the new bytes that differs from the old ones of the same place.
static bool Overwrite(XFile &file, int64_t offset, std::span<const uint8_t> old,
                      std::span<const uint8_t> bytes)
{
    const auto first = std::ranges::mismatch(old, bytes).in1 - old.begin();
    auto end = std::ssize(bytes);
    while (end > first && old[end - 1] == bytes[end - 1])
        end--;
    if (first == end || file.WriteAt(offset + first, &bytes[first], end - first))
        return true;
    (void)file.WriteAt(offset + first, &old[first], end - first);
    return false;
}

static bool Lengthen(XFile &file, int64_t offset, const XMem &old, const XMem &bytes)
{
    const int64_t delta = std::ssize(bytes) - std::ssize(old);
    if (!file.ShiftData(offset + std::ssize(old), delta, false))
        return false;
    if (file.WriteAt(offset, bytes.data(), bytes.size()))
        return true;
    (void)file.WriteAt(offset, old.data(), old.size());
    (void)file.ShiftData(offset + std::ssize(bytes), -delta, false);
    return false;
}

static bool CopyFront(XFile &file, XFile &output, int64_t length)
{
    XMem buffer;
    for (file.Seek(0); length > 0; length -= std::ssize(buffer)) {
        buffer.resize(std::min<int64_t>(length, 1 << 20));
        if (!file.ReadExactly(buffer.data(), buffer.size()) || !output.Write(buffer.data(), buffer.size()))
            return false;
    }
    return true;
}

static bool ReplaceInNewFile(XFile &file, int64_t offset, int64_t length, const XMem &bytes)
{
    XFile replacement;
    return ReplaceFile(file,
                       [&](XFile &output) {
                           return output.Lock(true, true) && replacement.AttachDup(output.Descriptor()) &&
                                  CopyFront(file, output, offset) &&
                                  output.Write(bytes.data(), bytes.size()) && file.Seek(offset + length) &&
                                  CopyBytes(file, output);
                       }) &&
           file.RedirectTo(replacement);
}

bool ReplaceBytes(XFile &file, int64_t offset, int64_t length, const XMem &bytes)
{
    constexpr int64_t mostMoved = 65536;   // in one piece
    const bool moves = std::ssize(bytes) != length && file.GetSize() - offset - length > mostMoved;
    if (moves && !file.IsTemporary && file.HasPath())
        return ReplaceInNewFile(file, offset, length, bytes);
    XMem old(length);
    if (!file.ReadAt(offset, old.data(), old.size()))
        return false;
    if (bytes.size() > old.size())
        return Lengthen(file, offset, old, bytes);
    const auto replaced = std::span(old).first(bytes.size());
    if (!Overwrite(file, offset, replaced, bytes))
        return false;
    if (bytes.size() == old.size() || file.ShiftData(offset + length, std::ssize(bytes) - length, false))
        return true;
    (void)file.WriteAt(offset, replaced.data(), replaced.size());
    return false;
}
