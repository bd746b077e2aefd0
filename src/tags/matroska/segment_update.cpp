#include "tags/matroska/segment_update.h"

#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "tags/in_place_edit.h"
#include "tags/matroska/segment_layout.h"

#include <algorithm>

using EBML::Element;

namespace Matroska
{

namespace
{

constexpr int64_t SegmentIdLength = 4;
constexpr int64_t MinVoidSize = 2;

void Check(bool isWritten)
{
    if (!isWritten)
        throw std::runtime_error(GetLastErrorText().ToUTF8());
}

size_t SizeFieldLengthOf(const Element &segment)
{
    return segment.DataStart - segment.Start - SegmentIdLength;
}

void WriteSegmentEnd(InPlaceEdit &edit, const Element &segment, int64_t end)
{
    const XMem field = EBML::EncodeSize(end - segment.DataStart, SizeFieldLengthOf(segment));
    edit.Write(segment.Start + SegmentIdLength, field);
    edit.Sync();
}

// Writes the new element over the old one, and fills the space up to end with a Void element. If this space
// was a Void before, only its header is written.
void Overwrite(InPlaceEdit &edit, const Element &old, int64_t end, XMem element)
{
    EBML::AppendVoidHeader(element, end - old.Start - std::ssize(element));
    element.resize(std::max(std::ssize(element), old.Size()));
    edit.Write(old.Start, element);
    edit.Sync();
}

// Replaces the last element, whose size may change. The file is valid after each step: first a Void is
// appended and included in the Segment, then the element is written, and finally the Void after it is
// excluded from the Segment and cut off.
void OverwriteLast(XFile &file, const Element &segment, const Element &old, const XMem &element)
{
    const int64_t newEnd = old.Start + std::ssize(element);
    int64_t end = segment.End;
    InPlaceEdit edit(file);
    if (newEnd != end && newEnd + MinVoidSize > end) {
        end = std::max(newEnd, end) + MinVoidSize;
        XMem padding;
        EBML::AppendVoid(padding, end - segment.End);
        edit.Write(segment.End, padding);
        edit.Sync();
        WriteSegmentEnd(edit, segment, end);
    }
    Overwrite(edit, old, end, element);
    WriteSegmentEnd(edit, segment, newEnd);
    Check(edit.Commit(newEnd));
}

// Readers can't find elements after the audio unless a SeekHead lists them.
bool IsFoundByReaders(XFile &file, const Element &element)
{
    return std::ranges::count(Segment(file, Segment::Purpose::Read).Children(), element.Start,
                              &Element::Start) > 0;
}

// Changes the file if a single small write is sufficient.
bool TryWriteInPlace(XFile &file, const Segment &segment, EBML::ID id, const XMem &data)
{
    constexpr int64_t maxWriteSize = 256 << 10;
    const std::vector<Element> children = segment.Children();
    if (std::ranges::count(children, id, &Element::Id) != 1)
        return false;
    const auto old = std::ranges::find(children, id, &Element::Id);
    if (std::max(old->Size(), std::ssize(data)) > maxWriteSize || !IsFoundByReaders(file, *old))
        return false;
    const auto next = old + 1;
    const int64_t end = next != children.end() && next->Id == EBML::Void ? next->End : old->End;
    XMem element;
    EBML::AppendElement(element, id, data);

    const Element &outline = segment.Outline();
    const int64_t largestEnd = std::max(old->Start + std::ssize(element), end) + MinVoidSize;
    if (end == outline.End &&
        EBML::SizeFieldLength(largestEnd - outline.DataStart) <= SizeFieldLengthOf(outline)) {
        OverwriteLast(file, outline, *old, element);
        return true;
    }
    const int64_t spare = end - old->Start - std::ssize(element);
    if (spare < 0)
        return false;
    if (spare == 1) {
        element.clear();
        EBML::AppendElement(element, id, data, 1);
    }
    InPlaceEdit edit(file);
    Overwrite(edit, *old, end, element);
    Check(edit.Commit(file.GetSize()));
    return true;
}

// The data before and after the audio can't be changed in one step. Therefore a new file replaces the old
// one.
void Rewrite(XFile &file, const Segment &segment, const Replacements &replacements)
{
    const Element &outline = segment.Outline();
    const SegmentLayout layout = LayOutSegment(segment, replacements);
    const uint64_t size = layout.AudioEnd - outline.DataStart + layout.Tail.size();
    const XMem sizeField =
        EBML::EncodeSize(size, std::max(SizeFieldLengthOf(outline), EBML::SizeFieldLength(size)));
    Check(ReplaceFile(file.Path(), [&](XFile &output) {
        const auto write = [&output](const XMem &bytes) { return output.Write(bytes.data(), bytes.size()); };
        return CopyRange(file, 0, outline.Start + SegmentIdLength, output) && write(sizeField) &&
               write(layout.Head) && CopyRange(file, layout.AudioStart, layout.AudioEnd, output) &&
               write(layout.Tail);
    }));
}

}   // namespace

void UpdateSegment(XFile &file, const Segment &segment, const Replacements &replacements)
{
    if (replacements.empty())
        return;
    const auto &[id, data] = *replacements.begin();
    if (replacements.size() > 1 || !data || !TryWriteInPlace(file, segment, id, *data))
        Rewrite(file, segment, replacements);
    Check(file.Close());
}

}   // namespace Matroska
