#include "tags/mp4/moov_update.h"

#include "core/files/files.h"
#include "tags/in_place_edit.h"
#include "tags/mp4/mp4file.h"
#include "tags/mp4/relocation.h"
#include "tags/mp4/rewrite.h"

#include <algorithm>

namespace lib4pm
{

namespace
{

// The free space before a box, up to the last box that must stay.
struct Gap {
    size_t NextBox = 0;
    uint64_t Start = 0;
    uint64_t Size = 0;
};

struct Padding {
    uint64_t Minimum;
    uint64_t Maximum;
};

}   // namespace

static const Box &FindMoov(const std::vector<Box> &boxes)
{
    return *std::ranges::find(boxes, "moov"_box, &Box::Type);
}

// Copies a track with the new contents of its "udta" box.
static void CopyTrack(membuffer &out, ByteView moov, const Box &track, const Box &old, ByteView udta)
{
    out.WriteBox(track.Type, [&] {
        out.WriteBytes(moov.subspan(track.PayloadStart(), old.Start - track.PayloadStart()));
        if (!udta.empty())
            out.WriteBox("udta"_box, [&] { out.WriteBytes(udta); });
        out.WriteBytes(moov.subspan(old.End(), track.End() - old.End()));
    });
}

// Returns the payload of the new "moov" box: the old children, with the new "udta" as the last one.
static XMem makeNewMoov(file_reader &reader, const Box &moov, ByteView udta, ByteView movieMeta,
                        ByteView trackUdta)
{
    const XMem old = reader.Load(moov.PayloadStart(), moov.PayloadSize());
    memory_reader children(old);
    const std::optional<Box> oldTrackUdta = FindTrackUdta(children, 0, old.size());
    membuffer payload;
    for (const Box &child : CheckChildren(old)) {
        if (child.Type == "cmov"_box)   // compressed, so that the offsets can't be updated
            throw exception_cannot_relocate();
        if (oldTrackUdta && child.Start < oldTrackUdta->Start && oldTrackUdta->Start < child.End())
            CopyTrack(payload, old, child, *oldTrackUdta, trackUdta);
        else if (child.Type != "udta"_box && child.Type != "meta"_box)
            payload.WriteBytes(BytesOf(old, child));
    }
    payload.WriteBytes(movieMeta);
    payload.WriteBox("udta"_box, [&] { payload.WriteBytes(udta); });
    return std::move(payload.Bytes);
}

static void StoreType(InPlaceEdit &edit, uint64_t boxStart, uint32_t type)
{
    membuffer bytes;
    bytes.WriteU32BE(type);
    edit.Write(boxStart + 4, bytes.Bytes);
}

// In some files, samples are stored in boxes marked as free space. Throws if the bytes to be overwritten or
// removed contain any.
static void ProtectSamples(ByteView moovPayload, uint64_t start, uint64_t end, uint64_t newSize,
                           uint64_t oldSize)
{
    Relocation rest;
    rest.Add(0, start, 0);
    rest.Add(end, newSize, end);
    rest.Add(std::max(newSize, oldSize), UINT64_MAX, 0);
    rest.RelocateMoov(moovPayload);
}

// Writes the new "moov" box and the free space next to it. If the box before it has no stated size, it gets
// one; otherwise it would include the new data.
static void PlaceMoov(XFile &file, const Box &old, uint64_t start, XMem boxes, uint64_t fileEnd,
                      const Box *openEnded)
{
    ProtectSamples(PayloadOf(boxes, CheckChildren(boxes).front()), start, start + boxes.size(), fileEnd,
                   xfile_reader(file).size());
    InPlaceEdit edit(file);
    if (old.Start < start + boxes.size() && start < old.End()) {
        edit.Write(start, boxes);
    } else {
        // First the new box is written as free space, so that readers use the old one. Its type is changed
        // only after the data is synced.
        std::ranges::copy(std::string_view("free"), boxes.begin() + 4);
        edit.Write(start, boxes);
        edit.Sync();
        if (openEnded) {
            membuffer size;
            size.WriteU32BE(static_cast<uint32_t>(openEnded->Size));
            edit.Write(openEnded->Start, size.Bytes);
        }
        StoreType(edit, start, "moov"_box);
        edit.Sync();
        StoreType(edit, old.Start, "free"_box);
    }
    edit.Sync();   // data that is cut off can't be restored
    if (!edit.Commit(static_cast<int64_t>(fileEnd)))
        throw exception("I/O error: " + GetLastErrorText().ToUTF8());
}

void UpdateUdtaInPlace(XFile &file, ByteView udta, ByteView movieMeta, ByteView trackUdta)
{
    xfile_reader reader(file);
    const std::vector<Box> boxes = CheckStructure(reader);
    const Box *last = nullptr;
    for (const Box &box : boxes) {
        if (box.Type == "moof"_box)
            throw exception_cannot_relocate();
        if (box.Type != "free"_box && box.Type != "skip"_box && box.Type != "moov"_box)
            last = &box;
    }
    if (!last)
        throw exception("cannot update tag, would rewrite entire file");
    if (last->OpenEnded && last->Size > UINT32_MAX)
        throw exception_cannot_relocate();

    const Box &old = FindMoov(boxes);
    XMem moov = MakeMoovBox(makeNewMoov(reader, old, udta, movieMeta, trackUdta));
    const uint64_t end = last->End() + moov.size();
    PlaceMoov(file, old, last->End(), std::move(moov), end, last->OpenEnded ? last : nullptr);
}

static Gap FindLargestGap(const std::vector<Box> &boxes)
{
    const bool hasFtyp = std::ranges::find(boxes, "ftyp"_box, &Box::Type) != boxes.end();
    bool allowed = !hasFtyp;   // "ftyp" must stay the first box
    bool found = false;
    Gap largest;
    uint64_t start = 0;
    for (size_t index = 0; index < boxes.size(); ++index) {
        const Box &box = boxes[index];
        if (HasRoomForMoov(box))
            continue;
        if (allowed && (!found || box.Start - start > largest.Size)) {
            largest = {index, start, box.Start - start};
            found = true;
        }
        if (IsMedia(box))
            break;
        allowed |= box.Type == "ftyp"_box;
        start = box.End();
    }
    if (!found)
        throw exception("malformed file, cannot update tags");
    return largest;
}

static uint64_t FreeSpaceBeforeMedia(const std::vector<Box> &boxes)
{
    uint64_t total = 0;
    for (const Box &box : boxes) {
        if (IsMedia(box))
            break;
        if (HasRoomForMoov(box))
            total += box.Size;
    }
    return total;
}

static Padding ChoosePadding(uint64_t fileSize, uint64_t minimum)
{
    constexpr uint64_t largeFile = 134217728;
    Padding padding{4096, 65536};
    if (fileSize > largeFile) {
        padding.Maximum = std::min<uint64_t>(fileSize / 2048, 67108864);
        padding.Minimum = padding.Maximum / 16;
    }
    if (minimum)
        padding.Minimum = std::max(minimum, HeaderSize);
    padding.Maximum = std::max(padding.Maximum, 2 * padding.Minimum);
    return padding;
}

void UpdateUdtaWithRelocation(XFile &file, ByteView udta, ByteView movieMeta, ByteView trackUdta,
                              uint64_t minimumPadding)
{
    xfile_reader reader(file);
    const std::vector<Box> boxes = CheckStructure(reader);
    const Box &old = FindMoov(boxes);
    const XMem payload = makeNewMoov(reader, old, udta, movieMeta, trackUdta);
    const Padding padding = ChoosePadding(reader.size(), minimumPadding);
    const Gap gap = FindLargestGap(boxes);

    const uint64_t moovSize = HeaderSize + payload.size();
    const bool fits = gap.Size == moovSize || gap.Size >= moovSize + HeaderSize;
    const bool wastes = FreeSpaceBeforeMedia(boxes) > moovSize + padding.Maximum;
    if (!fits || wastes)
        return RewriteFile(file, reader, boxes, gap.NextBox, payload, padding.Minimum);

    XMem moov = MakeMoovBox(payload);
    const XMem rest = MakeFreeBox(gap.Size - moovSize);
    moov.insert(moov.end(), rest.begin(), rest.end());
    const auto last = std::find_if_not(boxes.rbegin(), boxes.rend(), HasRoomForMoov);
    PlaceMoov(file, old, gap.Start, std::move(moov), last->End(), nullptr);
}

}   // namespace lib4pm
