/*
 * Looks past the point where a format's own data ends and tells tags and padding from further
 * audio. Both checks subtract the result of SizeOfTagsAtEnd from the file size and then read the
 * bytes that remain after the offset. They answer with a warning or a yes or no.
 */
#include "engine/bases/trailing_audio.h"

#include "core/text/text_tools.h"
#include "tags/ape/apev2.h"
#include "tags/id3/id3v2.h"

#include <algorithm>

void WarnAudioAfterEnd(const STNStdReport &report)
{
    StdReportDamage(L"Warning: the file is longer than it says, what follows its end is left out.", report);
}

bool WarnIfConcatenated(XMediaFile &file, int64_t offset, std::string_view signature,
                        const STNStdReport &report)
{
    constexpr int64_t step = 65536;
    if (!file.CanSeek())
        return false;
    const int64_t position = file.Tell();
    const int64_t end = file.GetSize() - SizeOfTagsAtEnd(file);
    file.Seek(position);
    for (std::string bytes; offset < end; offset += step) {
        // Blocks overlap by the length of the signature, so that one crossing a border is found:
        // with 4 bytes, the first block ends 65540 bytes after the offset and the second starts at
        // 65536.
        bytes.resize(static_cast<size_t>(std::min(step + std::ssize(signature), end - offset)));
        if (!file.ReadAt(offset, bytes.data(), bytes.size()))
            return false;
        if (bytes.find(signature) != bytes.npos) {
            WarnAudioAfterEnd(report);
            return true;
        }
    }
    return false;
}

int64_t SizeOfTagsAtEnd(XMediaFile &file)
{
    int64_t total = 0;
    // Stops after a round that adds nothing. An APE tag in front of an ID3v2 tag is found in the
    // second round.
    for (int64_t before = -1; total != before;) {   // they may have any order
        before = total;
        total += TagAPEv2(file).TrailingTagSize(total);
        total += TagID3v2(file).FindAtEnd(total);
    }
    return total;
}

bool HasOnlyTagsAfter(XMediaFile &file, int64_t offset)
{
    constexpr int64_t maxZeros = 65536;
    const int64_t size = file.GetSize() - SizeOfTagsAtEnd(file) - offset;
    XMem bytes(static_cast<size_t>(std::clamp<int64_t>(size, 0, maxZeros)));
    return size <= maxZeros && file.ReadAt(offset, bytes.data(), bytes.size()) &&
           (std::ranges::count(bytes, 0) == std::ssize(bytes) || AsText(bytes) == "\r\n" ||
            AsText(bytes) == "\n");
}
