#include "tags/mp4/structure.h"

#include <algorithm>

namespace lib4pm
{

bool HoldsOnlyZeros(ByteView bytes)
{
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

static bool IsID3v1(file_reader &reader, uint64_t at)
{
    return reader.size() - at == 128 && AsText(reader.Load(at, 3)) == "TAG";
}

static bool EndsInZeros(file_reader &reader, uint64_t at)
{
    XMem block(65536);
    for (size_t size; (size = reader.read(at, block.data(), block.size())) > 0; at += size)
        if (!HoldsOnlyZeros(ByteView(block).first(size)))
            return false;
    return true;
}

std::vector<Box> CheckStructure(file_reader &reader)
{
    std::vector<Box> boxes;
    BoxWalker walker(reader, 0, reader.size());
    for (Box box; walker.Next(box);) {
        if (box.Truncated)
            throw exception(XStr::Printf(L"Object \"%s\" at %llu bytes is truncated.",
                                         AtomTypeToText(box.Type), box.Start)
                                .ToUTF8());
        boxes.push_back(box);
    }
    const uint64_t end = walker.Position();
    if (!IsID3v1(reader, end) && !EndsInZeros(reader, end))
        throw exception(XStr::Printf(L"Invalid box header found at %llu bytes, giving up.", end).ToUTF8());
    const auto moovs = std::ranges::count(boxes, "moov"_box, &Box::Type);
    if (moovs == 0)
        throw exception("No MOOV boxes found, the file is unplayable.");
    if (moovs > 1)
        throw exception("Invalid file, multiple MOOV boxes found.");
    return boxes;
}

std::vector<Box> CheckChildren(ByteView bytes)
{
    std::vector<Box> boxes;
    memory_reader reader(bytes);
    BoxWalker walker(reader, 0, bytes.size());
    for (Box box; walker.Next(box);) {
        if (box.Truncated || box.OpenEnded)
            throw exception("malformed file, cannot update tags");
        boxes.push_back(box);
    }
    // Some lists end with four zeros.
    if (!walker.IsAtEnd() || !HoldsOnlyZeros(bytes.subspan(walker.Position())))
        throw exception("malformed file, cannot update tags");
    return boxes;
}

}   // namespace lib4pm
