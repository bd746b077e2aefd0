/*
 * Keeps all bytes in one buffer, with one position that reading and writing share. The position
 * never exceeds the size, so the unsigned subtractions below can't wrap around.
 */
#include "core/files/memory_file.h"

#include "core/text/text_lines.h"

#include <algorithm>

size_t XMemFile::Read(void *buffer, size_t length, Where where)
{
    if (where != Where::Current)
        Seek(0, where);
    const size_t count = std::min(length, bytes_.size() - position_);
    std::copy_n(bytes_.data() + position_, count, static_cast<uint8_t *>(buffer));
    position_ += count;
    return count;
}

bool XMemFile::Write(const void *buffer, size_t length, Where where)
{
    if (where != Where::Current)
        Seek(0, where);
    // Writing 5 bytes at position 8 of 10 enlarges the buffer to 13. Within the buffer, existing
    // bytes are overwritten and the size stays.
    if (length > bytes_.size() - position_)
        bytes_.resize(position_ + length);
    std::copy_n(static_cast<const uint8_t *>(buffer), length, bytes_.data() + position_);
    position_ += length;
    return true;
}

bool XMemFile::Seek(int64_t offset, Where origin)
{
    const int64_t start = origin == Where::End ? GetSize() : origin == Where::Current ? Tell() : 0;
    position_ = static_cast<size_t>(std::max<int64_t>(start + offset, 0));
    if (position_ > bytes_.size())
        bytes_.resize(position_);
    return true;
}

bool XMemFile::ReadLine(XStr &line, bool utf16, bool utf8)
{
    std::string_view rest(reinterpret_cast<const char *>(bytes_.data()) + position_,
                          bytes_.size() - position_);
    const bool found = TakeTextLine(rest, utf16, utf8, line);
    // The line is taken from the front of rest, so the size of what remains gives the new
    // position.
    position_ = bytes_.size() - rest.size();
    return found;
}
