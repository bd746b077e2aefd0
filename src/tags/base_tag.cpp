#include "tags/base_tag.h"

#include "core/text/text_tools.h"
#include "net/media_file.h"
#include "tags/pending_edit.h"

#include <algorithm>
#include <charconv>
#include <cstring>

BaseTag::BaseTag(std::wstring_view path, bool writable)
{
    (void)(writable ? file_.OpenUpdateMedia(path) : file_.OpenRead(path));   // reading then fails
}

int64_t BaseTag::FileSize() const
{
    return pending_ ? pending_->GetSize() : source_ ? source_->GetSize() : file_.GetSize();
}

bool BaseTag::ReadAt(int64_t offset, void *buffer, size_t length)
{
    if (pending_)
        return pending_->ReadAt(offset, buffer, length);
    return source_ ? source_->ReadAt(offset, buffer, length) : file_.ReadAt(offset, buffer, length);
}

// Whether this is the first part of an ID3v1 tag. Audio may contain "TAG", too, but hardly before text.
static bool IsTruncatedID3v1Tag(std::string_view bytes)
{
    constexpr size_t titleEnd = 33;
    return bytes.size() >= titleEnd && bytes.substr(3).find_first_not_of('\0') != bytes.npos &&
           std::ranges::all_of(bytes, [](char c) { return c == 0 || static_cast<uint8_t>(c) >= ' '; });
}

bool BaseTag::ReadID3v1Block(XMem &block, bool *isTruncated)
{
    // The end of an APE tag may look like the start of an ID3v1 tag, because of its "APETAGEX". So may the
    // remains of an older ID3v1 tag.
    uint8_t tail[3 + 128];
    const uint8_t *const footer = std::end(tail) - 32;
    const int64_t size = FileSize();
    if (size < std::ssize(tail))
        return size >= 0;
    if (!ReadAt(size - std::ssize(tail), tail, sizeof tail))
        return false;
    if (std::memcmp(tail, "APETAG", 6) != 0 && std::memcmp(footer, "APETAGEX", 8) != 0 &&
        std::memcmp(tail + 3, "TAG", 3) == 0)
        block.assign(tail + 3, std::end(tail));
    else if (const std::string_view end = AsText(tail); isTruncated)
        *isTruncated = IsTruncatedID3v1Tag(end.substr(std::min(end.rfind("TAG"), end.size())));
    return true;
}

// Version 2 has its size before its signature at the end. Version 1 has none, and some programs write a wrong
// one.
int64_t BaseTag::GetLyrics3Size(int64_t end)
{
    constexpr std::string_view start = "LYRICSBEGIN";
    constexpr int64_t digits = 6, signature = 9, maxSearched = 1 << 16;
    char tail[digits + signature];
    const std::string_view text(tail, sizeof tail);
    if (end < std::ssize(start) + std::ssize(tail) || !ReadAt(end - std::ssize(tail), tail, sizeof tail) ||
        !(text.ends_with("LYRICS200") || text.ends_with("LYRICSEND")))
        return 0;
    int64_t size = 0;
    std::from_chars(tail, tail + digits, size);
    size += std::ssize(tail);
    std::string bytes(start.size(), 0);
    if (text.ends_with("LYRICS200") && size <= end && ReadAt(end - size, bytes.data(), bytes.size()) &&
        bytes == start)
        return size;
    bytes.resize(static_cast<size_t>(std::min(end, maxSearched)));
    const size_t found =
        ReadAt(end - std::ssize(bytes), bytes.data(), bytes.size()) ? bytes.rfind(start) : bytes.npos;
    return found == bytes.npos ? 0 : static_cast<int64_t>(bytes.size() - found);
}

bool BaseTag::Replace(int64_t offset, int64_t length, XMem bytes)
{
    return pending_ ? pending_->Replace(offset, length, std::move(bytes))
                    : ReplaceBytes(file_, offset, length, std::move(bytes));
}

bool BaseTag::Change(const NTag &tag, const XStrList &removed)
{
    return (removed.IsEmpty() || RemoveFields(removed)) && (tag.Tags.empty() || Merge(tag));
}
