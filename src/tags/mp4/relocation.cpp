/*
 * Translates the file offsets stored in boxes when parts of a file move. A Relocation holds ranges
 * of old positions with their new starts, and its methods for "moov", "moof" and "mfra" find the
 * offsets and pass them through RemapOffset. The contents of "moov" are copied to a new buffer,
 * while the other two are patched in place. A position outside the known ranges throws.
 * HoldsOtherOffsets looks for boxes with references that these methods don't handle.
 */
#include "tags/mp4/relocation.h"

#include <algorithm>
#include <optional>

namespace lib4pm
{

// The binary search needs moves_ sorted by OldStart and finds the last range that starts at or
// before the offset. If 1000 to 5000 moves to 3000, offset 1200 becomes 3200. Offset 5000 becomes
// 7000, unless another range starts there, which then takes precedence.
uint64_t Relocation::RemapOffset(uint64_t offset) const
{
    const auto next = std::ranges::upper_bound(moves_, offset, {}, &Move::OldStart);
    if (next != moves_.begin() && offset <= next[-1].OldEnd)   // an empty chunk may be at the very end
        return offset - next[-1].OldStart + next[-1].NewStart;
    throw exception_cannot_relocate("could not remap stco entry");
}

// Takes and returns the payload without the box header, and leaves the input unchanged.
// ProtectSamples discards the result and calls this only for the exception.
XMem Relocation::RelocateMoov(ByteView payload) const
{
    constexpr uint32_t pathToOffsets[] = {"trak"_box, "mdia"_box, "minf"_box, "stbl"_box};
    membuffer out;
    CopyTables(out, payload, pathToOffsets);
    return std::move(out.Bytes);
}

// Follows the path of box types. The last box contains the offset tables.
void Relocation::CopyTables(membuffer &out, ByteView boxes, std::span<const uint32_t> path) const
{
    for (const Box &box : CheckChildren(boxes)) {
        const ByteView payload = PayloadOf(boxes, box);
        if (!path.empty() && box.Type == path.front())
            out.WriteBox(box.Type, [&] { CopyTables(out, payload, path.subspan(1)); });
        else if (path.empty() && (box.Type == "stco"_box || box.Type == "co64"_box))
            CopyChunkOffsets(out, payload, box.Type == "stco"_box ? 4 : 8);
        else if (path.empty() && box.Type == "saio"_box)
            throw exception_cannot_relocate();   // offsets to auxiliary data of encrypted samples
        else
            out.WriteBytes(BytesOf(boxes, box));
    }
}

void Relocation::CopyChunkOffsets(membuffer &out, ByteView payload, size_t width) const
{
    stream_reader_mem fields(payload);
    const uint32_t versionAndFlags = fields.ReadU32BE();
    const uint32_t count = fields.ReadU32BE();
    // Must come before the allocation, so that a false count can't request more memory than the
    // payload justifies.
    fields.need(uint64_t{count} * width);
    std::vector<uint64_t> offsets(count);
    for (uint64_t &offset : offsets) {
        offset = RemapOffset(fields.ReadNumber(width));
        if (offset > UINT32_MAX)
            width = 8;
    }
    out.WriteBox(width == 4 ? "stco"_box : "co64"_box, [&] {
        out.WriteU32BE(versionAndFlags);
        out.WriteU32BE(count);
        for (const uint64_t offset : offsets)
            out.WriteNumber(offset, width);
    });
}

// Overwrites exactly width bytes. The size of the buffer stays the same, so views of it and box
// positions remain valid while offsets are patched.
static void StoreNumber(XMem &bytes, size_t at, uint64_t value, size_t width)
{
    membuffer number;
    number.WriteNumber(value, width);
    std::ranges::copy(number.Bytes, bytes.begin() + static_cast<std::ptrdiff_t>(at));
}

void Relocation::RelocateMoof(XMem &moof) const
{
    memory_reader reader(moof);
    Box whole;
    BoxWalker(reader, 0, moof.size()).Next(whole);
    parse_with(reader, whole, [&](const Box &traf) {
        if (traf.Type == "traf"_box)
            RelocateTraf(moof, traf);
    });
}

void Relocation::RelocateTraf(XMem &moof, const Box &traf) const
{
    // Without a base offset, the offsets of a track fragment count from the position of the "moof" box.
    std::optional<uint64_t> oldBase;
    uint64_t newBase = 0;
    // The data may be in another box than the base of its offset, and may therefore have moved by a different
    // distance.
    const auto correct = [&](uint64_t at, size_t width) {
        // A distance of 32 bits is signed, as data may lie before its base. With a base moved from
        // 1000 to 3000 and a distance of 500, the data was at 1500. If that is now at 4000, the
        // new distance is 1000; if it moved along with the base to 3500, the distance stays 500.
        const auto number = ReadBigEndian<uint64_t>(&moof[at], width);
        const uint64_t distance = width == 4 ? int64_t{static_cast<int32_t>(number)} : number;
        const auto corrected = static_cast<int64_t>(RemapOffset(*oldBase + distance) - newBase);
        if (width == 4 && corrected != static_cast<int32_t>(corrected))
            throw exception_cannot_relocate();
        StoreNumber(moof, at, static_cast<uint64_t>(corrected), width);
    };

    memory_reader reader(moof);
    parse_with(reader, traf, [&](const Box &child) {
        if (child.Type != "tfhd"_box && child.Type != "trun"_box && child.Type != "saio"_box)
            return;
        stream_reader_mem fields(PayloadOf(moof, child));
        const uint8_t version = fields.ReadU8();
        const bool isFlagged = fields.ReadU24BE() & 1;
        if (child.Type == "saio"_box) {   // position of the decryption data
            if (isFlagged)
                fields.Skip(8);
            const size_t width = version == 0 ? 4 : 8;
            // Without a base, nothing is corrected. The base is known only once "tfhd" has been
            // read, so that box must come before those that depend on it.
            for (uint32_t count = fields.ReadU32BE(); oldBase && count > 0; --count) {
                const uint64_t at = child.End() - fields.Left();
                fields.Skip(width);
                correct(at, width);
            }
        } else if (isFlagged && child.Type == "tfhd"_box) {
            fields.Skip(4);
            oldBase = fields.ReadU64BE();
            newBase = RemapOffset(*oldBase);
            StoreNumber(moof, child.PayloadStart() + 8, newBase, 8);
        } else if (isFlagged && oldBase) {
            // Passes the sample count and the data offset, which throws if the box is too short,
            // before the offset is accessed directly.
            fields.Skip(8);
            correct(child.PayloadStart() + 8, 4);
        }
    });
}

void Relocation::RelocateFragmentIndex(XMem &mfra) const
{
    memory_reader reader(mfra);
    Box whole;
    BoxWalker(reader, 0, mfra.size()).Next(whole);
    parse_with(reader, whole, [&](const Box &tfra) {
        if (tfra.Type != "tfra"_box)
            return;
        const ByteView payload = PayloadOf(mfra, tfra);
        stream_reader_mem fields(payload);
        const size_t width = fields.ReadU8() == 1 ? 8 : 4;
        fields.Skip(7);
        const uint32_t lengths = fields.ReadU32BE();   // lengths of the three numbers after each offset
        // Each length is stored as two bits, less one. Zero bits therefore mean three bytes in
        // all, and the largest lengths give twelve.
        const size_t rest = 3 + (lengths >> 4 & 3) + (lengths >> 2 & 3) + (lengths & 3);
        for (uint32_t count = fields.ReadU32BE(); count > 0; --count) {
            fields.Skip(width);   // the time
            const size_t at = tfra.PayloadStart() + payload.size() - fields.Left();
            const uint64_t offset = RemapOffset(fields.ReadNumber(width));
            // The entry is patched in place and has no room for a wider number.
            if (width == 4 && offset > UINT32_MAX)
                throw exception_cannot_relocate();
            StoreNumber(mfra, at, offset, width);
            fields.Skip(rest);
        }
    });
}

// Returns true as soon as it finds one such box. Nesting beyond the limit also counts as a find,
// which ends the recursion on the cautious side. A media location whose lowest flag is set refers
// to the same file and is accepted.
bool HoldsOtherOffsets(ByteView boxes, int depth)
{
    constexpr int deepest = 8;
    if (depth > deepest)   // valid files are never nested that deeply
        return true;
    memory_reader reader(boxes);
    BoxWalker walker(reader, 0, boxes.size());
    for (Box box; walker.Next(box);) {
        const ByteView payload = PayloadOf(boxes, box);
        switch (box.Type) {
        case "trak"_box:
        case "mdia"_box:
        case "minf"_box:
        case "dinf"_box:
            if (HoldsOtherOffsets(payload, depth + 1))
                return true;
            break;
        case "dref"_box:   // skips version, flags and count; the children are the locations of the media
            if (payload.size() > 8 && HoldsOtherOffsets(payload.subspan(8), depth + 1))
                return true;
            break;
        case "url "_box:
        case "urn "_box:
        case "alis"_box:
            if (payload.size() > 4 && !(payload[3] & 1))   // the media is in another file
                return true;
            break;
        case "imdt"_box:
        case "snim"_box:   // their offsets are relative to the media box
        case "iloc"_box:
            return true;
        case "meta"_box:   // some programs omit its version and flags
            // Tries both layouts, since the box itself doesn't tell which one it has, and a find
            // in either is enough.
            if (HoldsOtherOffsets(payload, depth + 1) ||
                (payload.size() > 4 && HoldsOtherOffsets(payload.subspan(4), depth + 1)))
                return true;
            break;
        }
    }
    return false;
}

}   // namespace lib4pm
