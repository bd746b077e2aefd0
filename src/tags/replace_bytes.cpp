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

static bool CopyUpTo(XFile &file, XFile &output, int64_t end)
{
    XMem buffer;
    for (int64_t length = end - file.Tell(); length > 0; length -= std::ssize(buffer)) {
        buffer.resize(std::min<int64_t>(length, 1 << 20));
        if (!file.ReadExactly(buffer.data(), buffer.size()) || !output.Write(buffer.data(), buffer.size()))
            return false;
    }
    return true;
}

bool ReplaceInNewFile(XFile &file, std::span<const ByteReplacement> replacements)
{
    XFile newFile;
    const auto write = [&](XFile &output) {
        if (!output.Lock(true, true) || !newFile.AttachDup(output.Descriptor()) || !file.Seek(0))
            return false;
        for (const auto &[offset, length, bytes] : replacements)
            if (!CopyUpTo(file, output, offset) || !output.Write(bytes.data(), bytes.size()) ||
                !file.Seek(offset + length))
                return false;
        return CopyBytes(file, output);
    };
    return ReplaceFile(file, write) && file.RedirectTo(newFile);
}

// Changes the length of a file that must survive a crash: by one write, by one truncation, or in a new file.
static bool ResizeAtomically(XFile &file, int64_t offset, int64_t length, const XMem &bytes)
{
    constexpr int64_t mostMoved = 65536;
    const int64_t size = file.GetSize(), behind = size - offset - length;
    if (behind < 0)
        return false;
    if (behind <= mostMoved) {
        XMem oldEnd(length + behind), newEnd = bytes;
        if (!file.ReadAt(offset, oldEnd.data(), oldEnd.size()))
            return false;
        newEnd.insert(newEnd.end(), oldEnd.begin() + length, oldEnd.end());
        const int64_t newSize = offset + std::ssize(newEnd);
        const int64_t same = std::ranges::mismatch(oldEnd, newEnd).in1 - oldEnd.begin();
        if (same == std::ssize(newEnd))
            return file.SetSize(newSize);
        if (newSize > size) {
            if (!file.Reserve(newSize, offset))
                return false;
            if (file.WriteAt(offset + same, &newEnd[same], newEnd.size() - same))
                return true;
            (void)file.WriteAt(offset, oldEnd.data(), oldEnd.size());
            (void)file.SetSize(size);
            return false;
        }
    }
    const ByteReplacement replacement = {offset, length, bytes};
    return ReplaceInNewFile(file, {&replacement, 1});
}

bool ReplaceBytes(XFile &file, int64_t offset, int64_t length, const XMem &bytes)
{
    if (std::ssize(bytes) != length && !file.IsTemporary && file.HasPath())
        return ResizeAtomically(file, offset, length, bytes);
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
