/*
 * Walks the boxes of a file or of a parent box and decides whether the layout is sound enough to
 * work with. ScanStructure collects everything worth reporting, and separately the obstacles that
 * make CheckStructure throw. CheckChildren applies stricter rules to boxes in memory and throws at
 * the first problem.
 */
#include "tags/mp4/structure.h"

#include <algorithm>

namespace lib4pm
{

// Returns true for no bytes, which CheckChildren needs when the boxes fill their parent
// completely.
bool HoldsOnlyZeros(ByteView bytes)
{
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

// An ID3v1 tag has exactly 128 bytes and starts with "TAG".
static bool IsID3v1(file_reader &reader, uint64_t at)
{
    return reader.size() - at == 128 && AsText(reader.Load(at, 3)) == "TAG";
}

// Reads to the end of the file in blocks of 64 KiB. Also returns true if nothing follows, so a
// file that ends with its last box passes.
static bool EndsInZeros(file_reader &reader, uint64_t at)
{
    XMem block(65536);
    for (size_t size; (size = reader.read(at, block.data(), block.size())) > 0; at += size)
        if (!HoldsOnlyZeros(ByteView(block).first(size)))
            return false;
    return true;
}

// Describes what follows the last box, if it is not another one.
static void CheckEnd(file_reader &reader, uint64_t end, FileStructure &structure)
{
    // A tag is only a finding and doesn't prevent updates, unlike other data that isn't zero.
    // Fewer than 8 bytes can't hold a box header, so they get a message of their own.
    if (IsID3v1(reader, end)) {
        structure.Findings.push_back(L"File is corrupted, apparent ID3 tag found at the end.");
    } else if (!EndsInZeros(reader, end)) {
        structure.Obstacles.push_back(
            reader.size() - end < 8
                ? XStr(L"File is corrupted, garbage found at the end.")
                : XStr::Printf(L"Invalid box header found at %llu bytes, giving up.", end));
    }
}

FileStructure ScanStructure(file_reader &reader)
{
    FileStructure structure;
    std::vector<XStr> &obstacles = structure.Obstacles;
    BoxWalker walker(reader, 0, reader.size());
    for (Box box; walker.Next(box);) {
        structure.Boxes.push_back(box);
        if (!box.Truncated)
            continue;
        obstacles.push_back(
            XStr::Printf(L"Object \"%s\" at %llu bytes is truncated.", AtomTypeToText(box.Type), box.Start));
        if (box.Type == "mdat"_box)
            obstacles.push_back(L"Media data is truncated, the file may not be playable completely.");
    }
    // The walker stops where no further box can be read, and the check continues from there.
    CheckEnd(reader, walker.Position(), structure);
    const auto count = [&](uint32_t type) { return std::ranges::count(structure.Boxes, type, &Box::Type); };
    if (count("moov"_box) == 0)
        obstacles.push_back(L"No MOOV boxes found, the file is unplayable.");
    if (count("moov"_box) > 1)
        obstacles.push_back(L"Invalid file, multiple MOOV boxes found.");
    // All obstacles are findings too. The messages below are added to the findings alone, so
    // CheckStructure accepts files without "mdat" or "ftyp".
    structure.Findings.insert(structure.Findings.end(), obstacles.begin(), obstacles.end());
    if (count("mdat"_box) == 0)
        structure.Findings.push_back(
            L"No MDAT box found, the file does not contain valid media data to play.");
    if (count("ftyp"_box) == 0)
        structure.Findings.push_back(L"No FTYP atom found, the file is invalid.");
    return structure;
}

// Throws only the first obstacle. If it returns, there is exactly one "moov" box and none of the
// boxes is truncated.
std::vector<Box> CheckStructure(file_reader &reader)
{
    FileStructure structure = ScanStructure(reader);
    if (!structure.Obstacles.empty())
        throw exception(structure.Obstacles.front().ToUTF8());
    return std::move(structure.Boxes);
}

std::vector<Box> CheckChildren(ByteView bytes)
{
    std::vector<Box> boxes;
    memory_reader reader(bytes);
    BoxWalker walker(reader, 0, bytes.size());
    for (Box box; walker.Next(box);) {
        // Unlike in ScanStructure, a box that runs to an unstated end is refused as well as a
        // truncated one.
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
