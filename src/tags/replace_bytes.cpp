/*
 * Replaces byte ranges of an open file in one of three ways, chosen by how much data has to move
 * and by the kind of file. If little moves, the changed end is built in memory and written in
 * place. Otherwise a file with a path is written anew and takes the place of the old one.
 * Temporary files, and larger moves in files without a path, shift the data within the file for
 * one replacement after another.
 */
#include "tags/replace_bytes.h"

#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "tags/in_place_edit.h"

#include <algorithm>

using Replacements = std::span<const ByteReplacement>;

static bool AppendRange(XFile &file, int64_t begin, int64_t end, XMem &bytes)
{
    // Resizing keeps the bytes gathered so far, and the range is read in behind them. The end must
    // not lie before the beginning, so replacements may not overlap.
    const size_t size = bytes.size();
    bytes.resize(size + (end - begin));
    return file.ReadAt(begin, bytes.data() + size, end - begin);
}

// The replacements in head don't change the length. From the first one in tail on, the rest of the file is
// rewritten.
static bool ReplaceInPlace(XFile &file, int64_t size, Replacements head, Replacements tail)
{
    // Without a tail this is the end of the file, so nothing is read and Commit gets the old size.
    const int64_t tailStart = tail.empty() ? size : tail.front().Offset;
    int64_t at = tailStart;
    XMem newTail;
    for (const ByteReplacement &replacement : tail) {
        if (!AppendRange(file, at, replacement.Offset, newTail))
            return false;
        newTail.insert(newTail.end(), replacement.Bytes.begin(), replacement.Bytes.end());
        at = replacement.End();
    }
    if (!AppendRange(file, at, size, newTail))
        return false;
    InPlaceEdit edit(file);
    edit.Write(tailStart, newTail);
    for (auto replacement = head.rbegin(); replacement != head.rend(); ++replacement)
        edit.Write(replacement->Offset, replacement->Bytes);
    return edit.Commit(tailStart + std::ssize(newTail));
}

static bool ReplaceByShifting(XFile &file, const ByteReplacement &replacement)
{
    // The data behind must move first, since longer bytes would overwrite its beginning. If 8
    // bytes replace 5, it moves by 3.
    return file.ShiftData(replacement.End(), replacement.Growth(), false) &&
           file.WriteAt(replacement.Offset, replacement.Bytes.data(), replacement.Bytes.size());
}

static bool ReplaceInNewFile(XFile &file, Replacements replacements)
{
    XFile newFile;
    const auto write = [&](XFile &output) {
        // The duplicate keeps the new file open after output is closed, so that the file object
        // can be redirected to it below.
        if (!output.Lock(true, true) || !newFile.AttachDup(output.Descriptor()))
            return false;
        int64_t at = 0;
        for (const auto &[offset, length, bytes] : replacements) {
            if (!CopyRange(file, at, offset, output) || !output.Write(bytes.data(), bytes.size()))
                return false;
            at = offset + length;
        }
        return file.Seek(at) && CopyBytes(file, output);
    };
    return ReplaceFile(file.Path(), write) && (file.IsWritable() ? file.RedirectTo(newFile) : file.Reopen());
}

bool ReplaceBytes(XFile &file, Replacements replacements)
{
    constexpr int64_t maxMovedBytes = 65536;
    const int64_t size = file.GetSize();
    // The replacements are sorted, so checking the end of the last one is enough.
    if (size < 0 || (!replacements.empty() && replacements.back().End() > size))
        return false;
    // A growth other than 0 counts as true, so this finds the first replacement that changes the
    // length.
    const auto firstResized = std::ranges::find_if(replacements, &ByteReplacement::Growth);
    const Replacements head(replacements.begin(), firstResized), tail(firstResized, replacements.end());
    // Counts the old bytes that stay but change their place. If 30 bytes replace 20 at offset 10
    // of a file of 100000, these are 99970, too many for a change in place.
    int64_t moved = tail.empty() ? 0 : size - tail.front().Offset;
    for (const ByteReplacement &replacement : tail)
        moved -= replacement.Length;
    if (moved <= maxMovedBytes && !file.IsTemporary)
        return ReplaceInPlace(file, size, head, tail);
    if (!file.IsTemporary && !file.Path().IsEmpty())
        return ReplaceInNewFile(file, replacements);
    // Going from the last to the first keeps the offsets of the remaining ones valid, because only
    // data behind a replacement moves.
    return std::all_of(replacements.rbegin(), replacements.rend(),
                       [&file](const ByteReplacement &one) { return ReplaceByShifting(file, one); });
}

bool ReplaceBytes(XFile &file, int64_t offset, int64_t length, XMem bytes)
{
    const ByteReplacement replacement = {offset, length, std::move(bytes)};
    return ReplaceBytes(file, {&replacement, 1});
}
