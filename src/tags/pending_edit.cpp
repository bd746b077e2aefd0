/*
 * Lets callers read and change a file as if earlier changes were already made. Replace records
 * each change as new bytes for a range of the unchanged file, ReadAt and GetSize combine these
 * with the file, and Commit hands them all to ReplaceBytes. The ranges stay sorted and neither
 * overlap nor touch.
 */
#include "tags/pending_edit.h"

#include "core/files/files.h"

#include <algorithm>
#include <stdexcept>

int64_t PendingEdit::GetSize() const
{
    int64_t size = file_.GetSize();
    if (size < 0)
        return size;
    for (const ByteReplacement &replacement : replacements_)
        size += replacement.Growth();
    return size;
}

// Alternates between file bytes and replacements. If C in ABCDEF was replaced by xyz, reading 5
// bytes at offset 1 takes B from the file, copies xyz, then reads D at file offset 5 - 2 = 3.
bool PendingEdit::ReadAt(int64_t offset, void *buffer, size_t length) const
{
    auto *out = static_cast<uint8_t *>(buffer);
    const int64_t end = offset + static_cast<int64_t>(length);
    int64_t shift = 0;   // number of bytes that the previous replacements have added
    for (const ByteReplacement &replacement : replacements_) {
        const int64_t start = replacement.Offset + shift;
        // Clamping leaves nothing to copy from a replacement outside the requested range, but one
        // before it still adds to shift.
        const int64_t from = std::clamp(start, offset, end);
        const int64_t to = std::clamp(start + std::ssize(replacement.Bytes), offset, end);
        if (!file_.ReadAt(offset - shift, out, from - offset))
            return false;
        if (from < to)
            std::copy_n(&replacement.Bytes[from - start], to - from, out + (from - offset));
        out += to - offset;
        offset = to;
        shift += replacement.Growth();
    }
    return file_.ReadAt(offset - shift, out, end - offset);
}

// Earlier replacements that overlap with the new one are combined with it.
bool PendingEdit::Replace(int64_t offset, int64_t length, XMem bytes)
{
    int64_t begin = offset, end = offset + length, shiftBefore = 0;
    if (begin < 0 || end > GetSize())
        return false;
    auto first = replacements_.begin();
    // One that ends exactly at begin isn't skipped, so touching replacements are merged too.
    for (; first != replacements_.end() && first->End() + shiftBefore + first->Growth() < begin; ++first)
        shiftBefore += first->Growth();
    auto last = first;
    int64_t shift = shiftBefore;
    for (; last != replacements_.end() && last->Offset + shift <= end; ++last) {
        begin = std::min(begin, last->Offset + shift);
        shift += last->Growth();
        end = std::max(end, last->End() + shift);
    }
    if (first != last) {
        XMem joined(end - begin);
        // Needs the old list, which therefore changes only afterwards. A failed read leaves it as
        // it was.
        if (!ReadAt(begin, joined.data(), joined.size()))
            return false;
        const auto replaced = joined.begin() + (offset - begin);
        joined.insert(joined.erase(replaced, replaced + length), bytes.begin(), bytes.end());
        bytes = std::move(joined);
    }
    // Converts back to offsets in the unchanged file. If 2 bytes at 10 became 5, and 4 bytes at 12
    // now become 1, begin is 10, end 16 and shift 3: 3 file bytes at 10 get 3 new ones.
    replacements_.insert(replacements_.erase(first, last),
                         {begin - shiftBefore, end - shift - (begin - shiftBefore), std::move(bytes)});
    return true;
}

void PendingEdit::Commit(bool succeeded)
{
    // After a read error, an existing tag may have been taken for a missing one.
    if (watch_.SawError())
        throw std::runtime_error("Error reading the tags of the file.");
    if (!succeeded)
        throw std::runtime_error("The tags of the file could not be changed.");
    if (!ReplaceBytes(file_, replacements_))
        throw std::runtime_error("Error writing to the file. " + GetLastErrorText().ToUTF8());
}
