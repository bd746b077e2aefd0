/*
 * Locates the Segment of a Matroska or WebM file and records where its children are, without
 * loading their contents. The constructor does all the work: it checks the EBML header, finds the
 * Segment, scans its children and then follows the SeekHeads to those that the scan didn't reach.
 * When reading, it accepts a truncated file and may stop at the audio. For an update, it scans to
 * the end and throws if the structure can't be rewritten.
 */
#include "tags/matroska/segment.h"

#include <algorithm>

using EBML::Element;
using EBML::ParseError;

namespace Matroska
{

// The order of the steps is fixed: the checks after the Segment need its end, and FollowSeekHeads
// starts from the children that ScanChildren has found.
Segment::Segment(XFile &file, Purpose purpose)
    : reader_(file, purpose == Purpose::Read ? EBML::Reader::TruncatedChildren::Accept
                                             : EBML::Reader::TruncatedChildren::Refuse),
      purpose_(purpose)
{
    const int64_t header = FindHeader();
    CheckHeader(reader_.ElementAt(header, reader_.FileSize()));
    segment_ = FindSegment(reader_, header);
    CheckAfterSegment();
    ScanChildren();
    FollowSeekHeads();
}

// There may be other data before the EBML header.
int64_t Segment::FindHeader() const
{
    // Only the first byte of the ID is searched for, so a match can't be split between two blocks.
    // CheckHeader then tests the complete ID.
    constexpr int64_t blockSize = 1024;
    const int64_t size = reader_.FileSize();
    for (int64_t start = 0; start < size; start += blockSize) {
        const XMem bytes = reader_.ReadBytes(start, std::min(start + blockSize, size));
        if (const auto found = std::ranges::find(bytes, Id::Header >> 24); found != bytes.end())
            return start + (found - bytes.begin());
    }
    throw ParseError();
}

void Segment::CheckHeader(const Element &header) const
{
    if (header.Id != Id::Header)
        throw ParseError();
    // Remains empty if the header has no document type, and is then refused below as unsupported.
    std::string type;
    reader_.ForEachChild(header, [&](const Element &child) {
        if (child.Id == Id::DocType)
            type = reader_.ReadUTF8(child);
        else if ((child.Id == Id::DocTypeReadVersion && reader_.ReadUInt(child) > 2) ||
                 (child.Id == Id::EBMLReadVersion && reader_.ReadUInt(child) > 1))
            throw ParseError();
    });
    // The type becomes part of the error message below, so anything but printable ASCII is refused
    // before that.
    if (!std::ranges::all_of(type, [](char c) { return c >= ' ' && c <= '~'; }))
        throw ParseError();
    if (type != "matroska" && type != "webm")
        throw ParseError("Unsupported document type: \"" + type + "\"");
}

// Steps over whole elements, such as the EBML header, until the Segment comes. If there is none,
// ElementAt ends the loop with an exception.
Element FindSegment(const EBML::Reader &reader, int64_t start)
{
    const int64_t size = reader.FileSize();
    Element element = reader.ElementAt(start, size);
    while (element.Id != Id::Segment)
        element = reader.ElementAt(element.End, size);
    return element;
}

// An interrupted update leaves a Void element, or the start of one, after the segment.
void Segment::CheckAfterSegment() const
{
    const int64_t size = reader_.FileSize();
    if (segment_.End == size)
        return;
    // Bytes that form no element are replaced with a default Element. They don't matter for
    // reading, but an update accepts only a Void that reaches exactly to the end of the file.
    const Element next = reader_.TryElementAt(segment_.End, size).value_or(Element());
    // A second header or Segment means that several files were joined, which is refused for both
    // purposes.
    if (next.Id == Id::Header || next.Id == Id::Segment)
        throw ParseError();
    if (purpose_ == Purpose::Update && (next.Id != EBML::Void || next.End != size))
        throw FileNotTaggable();
}

void Segment::ScanChildren()
{
    // Limits the memory for a file with countless tiny elements. Combined Clusters and Voids count
    // once.
    constexpr size_t maxChildren = 100000;
    const bool isUpdate = purpose_ == Purpose::Update;
    bool hasSeekHead = false;
    // Points into the map, whose elements keep their addresses when others are inserted. After
    // each round it is the element that was just read or extended, so its end is the next
    // position.
    Element *previous = nullptr;
    for (int64_t position = segment_.DataStart; position < segment_.End; position = previous->End) {
        // In a truncated Segment, an unreadable child is just the place where the file was cut
        // off.
        if (segment_.IsTruncated && !reader_.TryElementAt(position, segment_.End))
            return;
        const Element child = reader_.ElementAt(position, segment_.End);
        // The checksum of the whole Segment could only be updated by reading all of the audio.
        if (isUpdate && (child.IsSizeUnknown || child.Id == EBML::CRC32))
            throw FileNotTaggable();
        // The elements behind the audio are then found through the SeekHead. Without one, the scan
        // has to go on past the Clusters.
        if (!isUpdate && hasSeekHead && child.Id == Id::Cluster)
            return;
        hasSeekHead = hasSeekHead || child.Id == Id::SeekHead;
        // Two Clusters from 1000 to 5000 and from 5000 to 9000 become one entry from 1000 to 9000,
        // so that long audio doesn't fill the map.
        if (previous && previous->Id == child.Id && (child.Id == Id::Cluster || child.Id == EBML::Void))
            previous->End = child.End;
        else if (children_.size() < maxChildren)
            previous = &(children_[position] = child);
        else
            throw ParseError();
    }
}

void Segment::FollowSeekHeads()
{
    // A work list, because a SeekHead can point to another one, which is then added here.
    std::vector<Element> unread = Children();
    while (!unread.empty()) {
        const Element seekHead = unread.back();
        unread.pop_back();
        if (seekHead.Id != Id::SeekHead)
            continue;
        reader_.ForEachChild(seekHead, [&](const Element &seek) {
            const std::optional<Element> target = seek.Id == Id::Seek ? FollowSeek(seek) : std::nullopt;
            // Inserting fails for a known position. This also ends the search if SeekHeads point
            // to each other.
            if (!target || !children_.emplace(target->Start, *target).second)
                return;
            if (purpose_ == Purpose::Update)
                throw FileNotTaggable();   // the position is inside another element
            unread.push_back(*target);
        });
    }
}

// Returns nothing if the element is not needed, or is missing because the file is truncated.
std::optional<Element> Segment::FollowSeek(const Element &seek) const
{
    uint64_t id = 0;
    std::optional<uint64_t> offset;
    reader_.ForEachChild(seek, [&](const Element &child) {
        if (child.Id == Id::SeekID)
            id = reader_.ReadUInt(child);
        else if (child.Id == Id::SeekPosition)
            offset = reader_.ReadUInt(child);
    });
    if (id == 0 || !offset)
        throw ParseError();
    // The offset counts from the start of the Segment's data. It is compared as an unsigned
    // number, so that a huge value can't become negative in the cast below.
    if (*offset >= static_cast<uint64_t>(segment_.DataSize())) {
        if (!segment_.IsTruncated)
            throw ParseError();
        return std::nullopt;
    }
    const bool holdsTags = id == Id::SeekHead || id == Id::Info || id == Id::Tags ||
                           id == Id::Attachments;   // Info has the title
    // Clusters have to be skipped for updates, too: only the first one of a combined run is in the
    // map, so a reference to a later one would look like a position inside another element.
    if (id == Id::Cluster || (purpose_ == Purpose::Read && !holdsTags))
        return std::nullopt;
    const Element target =
        reader_.ElementAt(segment_.DataStart + static_cast<int64_t>(*offset), segment_.End);
    // An entry that leads to a different element shows that the index doesn't fit the file.
    if (target.Id != id)
        throw ParseError();
    return target;
}

std::vector<Element> Segment::Children() const
{
    std::vector<Element> children;
    for (const auto &[start, child] : children_)
        children.push_back(child);
    return children;
}

// Several elements with the same ID are visited in file order, as if they were one.
void Segment::ForEachChildOf(EBML::ID id, const std::function<void(const Element &)> &visit) const
{
    for (const auto &[start, child] : children_)
        if (child.Id == id)
            reader_.ForEachChild(child, visit);
}

}   // namespace Matroska
