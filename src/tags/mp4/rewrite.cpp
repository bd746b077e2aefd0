/*
 * Moves a new "moov" box and its padding to another place in an MP4 file and corrects the stored
 * positions that this changes. RewriteFile first refuses files whose offsets can't be corrected.
 * It then decides which boxes stay, and computes their new positions together with the "moov" box,
 * since each depends on the size of the other. Only after that is anything written: CopyBox
 * streams the boxes into the output that ReplaceFile hands to the callback. The positions hold
 * only if each copied box keeps its old size.
 */
#include "tags/mp4/rewrite.h"

#include "core/files/files.h"
#include "core/files/placement.h"
#include "tags/mp4/relocation.h"

#include <algorithm>

namespace lib4pm
{

// A "moof" box is held in memory as a whole, so larger ones are refused.
constexpr uint64_t MaxFragmentSize = 8388608;

XMem MakeMoovBox(ByteView payload)
{
    membuffer box;
    box.WriteBox("moov"_box, [&] { box.WriteBytes(payload); });
    return std::move(box.Bytes);
}

// The size includes the 8 bytes of the header, so it must be 0 or at least 8. A size of 100 gives
// 92 zeros after the header.
XMem MakeFreeBox(uint64_t size)
{
    membuffer box;
    if (size > 0)
        box.WriteBox("free"_box, [&] { box.WriteZeros(size - 8); });
    return std::move(box.Bytes);
}

namespace
{

struct NewOrder {
    std::vector<Box> Boxes;
    size_t MoovPlace = 0;   // the index of the box before which the new "moov" is written
};

}   // namespace

// boxAfterMoov counts in the old list, MoovPlace in the list of kept boxes. With ftyp, free, moov,
// mdat and boxAfterMoov = 3, ftyp and mdat are kept and MoovPlace is 1.
static NewOrder OrderBoxes(const std::vector<Box> &boxes, size_t boxAfterMoov)
{
    NewOrder order;
    const bool fragmented = std::ranges::find(boxes, "moof"_box, &Box::Type) != boxes.end();
    bool inMedia = false;
    for (size_t index = 0; index < boxes.size(); ++index) {
        if (index == boxAfterMoov)
            order.MoovPlace = order.Boxes.size();
        inMedia |= IsMedia(boxes[index]);
        // Fragmented files keep even "free" and "moov" boxes from the first media box on, because
        // removing them would change distances. CopyBox turns such an old "moov" into free space.
        if (!HasRoomForMoov(boxes[index]) || (fragmented && inMedia))
            order.Boxes.push_back(boxes[index]);
    }
    return order;
}

// Packs the boxes without gaps, except for newSize bytes before MoovPlace. With an ftyp of 32
// bytes, MoovPlace 1 and newSize 500, the second box starts at 532.
static Relocation Arrange(const NewOrder &order, uint64_t newSize)
{
    Relocation relocation;
    uint64_t at = 0;
    for (size_t index = 0; index < order.Boxes.size(); ++index) {
        if (index == order.MoovPlace)
            at += newSize;
        relocation.Add(order.Boxes[index].Start, order.Boxes[index].End(), at);
        at += order.Boxes[index].Size;
    }
    return relocation;
}

// The type follows the four bytes of the size. It must have four characters, so that only the type
// changes.
static void SetType(XMem &box, std::string_view type)
{
    std::ranges::copy(type, box.begin() + 4);
}

static XMem LoadFragment(file_reader &reader, const Box &box, const Relocation &relocation)
{
    if (box.Size > MaxFragmentSize)
        throw exception_cannot_relocate();
    XMem moof = reader.Load(box.Start, box.Size);
    relocation.RelocateMoof(moof);
    return moof;
}

// If the update fails, the box becomes free space of the same size, so the boxes after it still
// land where Arrange put them.
static XMem LoadFragmentIndex(file_reader &reader, const Box &box, const Relocation &relocation)
{
    XMem mfra = reader.Load(box.Start, box.Size);
    try {
        relocation.RelocateFragmentIndex(mfra);
    } catch (const exception &) {
        SetType(mfra, "free");   // players can work without an index, but not with a wrong one
    }
    return mfra;
}

// The first block is loaded before the loop because it may need changes; the rest is copied in
// blocks of up to 1 MiB. A box of 2.5 MiB takes three writes. Returns false if a write fails.
static bool CopyBox(file_reader &reader, const Box &box, const Relocation &relocation, XFile &out)
{
    XMem block;
    if (box.Type == "moof"_box)
        block = LoadFragment(reader, box, relocation);
    else if (box.Type == "mfra"_box)
        block = LoadFragmentIndex(reader, box, relocation);
    else
        block = reader.Load(box.Start, std::min<uint64_t>(box.Size, 1048576));
    if (box.Type == "moov"_box)
        SetType(block, "free");

    uint64_t done = 0;
    while (out.Write(block.data(), block.size())) {
        done += block.size();
        if (done == box.Size)
            return true;
        block.resize(std::min<uint64_t>(box.Size - done, block.size()));
        reader.read_exact(box.Start + done, block.data(), block.size());
    }
    return false;
}

// The "moov" payload is a list of boxes already, while each top-level "meta" is passed as a
// complete box.
static void RequireKnownOffsets(file_reader &reader, const std::vector<Box> &boxes, ByteView moovPayload)
{
    bool holdsOthers = HoldsOtherOffsets(moovPayload);
    for (const Box &box : boxes)
        holdsOthers |= box.Type == "meta"_box && HoldsOtherOffsets(reader.Load(box.Start, box.Size));
    if (holdsOthers)
        throw exception_cannot_relocate();
}

void RewriteFile(const XFile &file, file_reader &reader, const std::vector<Box> &boxes, size_t boxAfterMoov,
                 ByteView moovPayload, uint64_t padding)
{
    RequireKnownOffsets(reader, boxes, moovPayload);
    const NewOrder order = OrderBoxes(boxes, boxAfterMoov);
    const XMem free = MakeFreeBox(padding);
    XMem moov;
    Relocation relocation;
    // Larger offsets can enlarge the "moov" box, which in turn moves the media. Repeat until the size is
    // stable.
    for (size_t size = 0, next = HeaderSize + moovPayload.size(); size != next; next = moov.size()) {
        // The loop ends after a pass whose result has the size that it was arranged for, so
        // relocation and moov agree. If a size of 1000 grows to 1200, a second pass arranges for
        // 1200. Each pass starts from the unchanged moovPayload, as offsets must be mapped only
        // once.
        size = next;
        relocation = Arrange(order, size + free.size());
        moov = MakeMoovBox(relocation.RelocateMoov(moovPayload));
    }

    uint64_t total = moov.size() + free.size();
    for (const Box &box : order.Boxes)
        total += box.Size;
    // Set as soon as the callback runs, to tell a failed rewrite from a temporary file that
    // couldn't be created.
    bool isCreated = false;
    const auto write = [&](XFile &out) {
        isCreated = true;
        if (!out.Reserve(static_cast<int64_t>(total)))
            return false;
        for (size_t index = 0; index < order.Boxes.size(); ++index) {
            if (index == order.MoovPlace &&
                !(out.Write(moov.data(), moov.size()) && out.Write(free.data(), free.size())))
                return false;
            if (!CopyBox(reader, order.Boxes[index], relocation, out))
                return false;
        }
        return true;
    };
    if (!ReplaceFile(file.Path(), write))
        throw exception((isCreated ? "Unable to rewrite file: " : "Error creating temporary file: ") +
                        GetLastErrorText().ToUTF8());
}

}   // namespace lib4pm
