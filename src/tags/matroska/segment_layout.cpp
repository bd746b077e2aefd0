/*
 * Plans the bytes before and after the audio so that no Cluster has to move. The space before the
 * first Cluster is filled exactly with a SeekHead, padding and the elements that fit; the others
 * follow the last Cluster. LayOutSegment first measures and sorts everything, then fixes the
 * offsets, and builds the bytes last, because the SeekHead contains those offsets.
 */
#include "tags/matroska/segment_layout.h"

#include <algorithm>

using EBML::Element;

namespace Matroska
{

namespace
{

// Head is before the first Cluster and Tail behind the last one. Elements between Clusters stay
// where they are and are only listed in the SeekHead.
enum class Place { Head, AmongClusters, Tail };

struct Entry {
    EBML::ID Id = 0;
    Place Where = Place::Tail;
    XMem Bytes;           // the complete element; empty if it stays between the Clusters
    int64_t Offset = 0;   // from the start of the Segment's data
};
using Entries = std::vector<Entry>;

// A lower rank gets its place before the audio earlier. LayOutSegment relies on Info and Tracks
// having the ranks 0 and 1.
int Rank(const Entry &entry)
{
    switch (entry.Id) {
    case Id::Info:
        return 0;
    case Id::Tracks:
        return 1;
    case Id::Cues:
        return 2;
    case Id::Tags:
        return 4;
    default:
        return 3;
    }
}

// The audio reaches from the first Cluster to the end of the last one, including everything in
// between. An AudioEnd of 0 means that no Cluster has been found yet.
void FindAudio(const Segment &segment, SegmentLayout &layout)
{
    for (const Element &child : segment.Children()) {
        if (child.Id != Id::Cluster)
            continue;
        if (layout.AudioEnd == 0)
            layout.AudioStart = child.Start;
        layout.AudioEnd = child.End;
    }
    if (layout.AudioEnd == 0)
        throw FileNotTaggable();
}

Entries CollectEntries(const Segment &segment, const SegmentLayout &layout, const Replacements &replacements)
{
    Entries entries;
    for (const Element &child : segment.Children()) {
        // Voids are dropped, so that their space before the audio can be used again.
        if (child.Id == Id::Cluster || child.Id == EBML::Void)
            continue;
        // The old SeekHead is left out because a new one is built. Removing an element between
        // Clusters would leave a gap, so that is refused.
        const bool goes = child.Id == Id::SeekHead || replacements.contains(child.Id);
        const bool isAmongClusters = child.Start > layout.AudioStart && child.Start < layout.AudioEnd;
        if (goes && isAmongClusters)
            throw FileNotTaggable();
        if (isAmongClusters)
            entries.push_back(
                {child.Id, Place::AmongClusters, {}, child.Start - segment.Outline().DataStart});
        else if (!goes)
            entries.push_back({child.Id, Place::Tail, segment.Reader().ReadElement(child), 0});
    }
    // A replacement without data has already removed the old element above and adds nothing here.
    for (const auto &[id, data] : replacements)
        if (data)
            EBML::AppendElement(entries.emplace_back(Entry{id, Place::Tail, {}, 0}).Bytes, id, *data);
    // Elements of equal rank keep their file order.
    std::ranges::stable_sort(entries, {}, Rank);
    return entries;
}

// All positions are stored with the same length, so that the size of the SeekHead doesn't depend on them.
XMem BuildSeekHead(const Entries &entries, size_t positionLength, size_t extraSizeBytes = 0)
{
    XMem seeks, seekHead;
    for (const Entry &entry : entries) {
        XMem seek;
        EBML::AppendUInt(seek, Id::SeekID, entry.Id);
        EBML::AppendUInt(seek, Id::SeekPosition, entry.Offset, positionLength);
        EBML::AppendElement(seeks, Id::Seek, seek);
    }
    // The extra bytes lengthen the size field of the SeekHead itself, which takes up space without
    // changing its content.
    EBML::AppendElement(seekHead, Id::SeekHead, seeks, extraSizeBytes);
    return seekHead;
}

// Elements between Clusters count as 0, because their bytes aren't kept.
int64_t SizeOf(const Entries &entries, int lastRank = INT32_MAX)
{
    int64_t size = 0;
    for (const Entry &entry : entries)
        size += Rank(entry) <= lastRank ? std::ssize(entry.Bytes) : 0;
    return size;
}

// Returns the remaining space.
int64_t MoveIntoHead(Entries &entries, int64_t space)
{
    // An element that is too large is passed over, but smaller ones after it are still tried. With
    // a space of 1000 and sizes of 200, 300, 700 and 400, the third goes behind the audio and 100
    // bytes remain. Tags stay behind the audio even if they would fit.
    for (Entry &entry : entries) {
        if (entry.Where == Place::Tail && entry.Id != Id::Tags && std::ssize(entry.Bytes) <= space) {
            entry.Where = Place::Head;
            space -= std::ssize(entry.Bytes);
        }
    }
    return space;
}

// Must go through the entries in the same order as AppendEntries, or the SeekHead would point to
// the wrong places.
void AssignOffsets(Entries &entries, Place place, int64_t offset)
{
    for (Entry &entry : entries) {
        if (entry.Where == place) {
            entry.Offset = offset;
            offset += std::ssize(entry.Bytes);
        }
    }
}

void AppendEntries(XMem &out, const Entries &entries, Place place)
{
    for (const Entry &entry : entries)
        if (entry.Where == place)
            EBML::AppendBytes(out, entry.Bytes);
}

}   // namespace

SegmentLayout LayOutSegment(const Segment &segment, const Replacements &replacements)
{
    constexpr int tracksRank = 1;
    SegmentLayout layout;
    FindAudio(segment, layout);
    Entries entries = CollectEntries(segment, layout, replacements);
    const int64_t space = layout.AudioStart - segment.Outline().DataStart;
    const int64_t tailOffset = layout.AudioEnd - segment.Outline().DataStart;
    // An upper limit for every offset: the end of the audio plus all elements plus a SeekHead with
    // positions of 8 bytes. The length that this sum needs is therefore enough for each position.
    const size_t positionLength =
        EBML::UIntLength(tailOffset + SizeOf(entries) + BuildSeekHead(entries, sizeof(uint64_t)).size());

    // If the complete SeekHead would not fit before the audio, or would leave no space there for Info and
    // Tracks, it is the first element after the audio. The SeekHead before the audio then points only to that
    // one.
    const Entries pointer = {{Id::SeekHead, Place::Tail, {}, tailOffset}};
    const int64_t wholeSize = std::ssize(BuildSeekHead(entries, positionLength));
    const int64_t pointerSize = std::ssize(BuildSeekHead(pointer, positionLength));
    // Negative if Info and Tracks alone are larger than the space. Then the second condition below
    // is false.
    const int64_t spaceBesideTracks = space - SizeOf(entries, tracksRank);
    // With a space of 500 and 420 bytes of Info and Tracks, 80 remain. A complete SeekHead of 120
    // bytes would displace one of them, but a pointer of 30 bytes fits, so the complete one goes
    // behind the audio.
    const bool isInTail =
        wholeSize > space || (wholeSize > spaceBesideTracks && pointerSize <= spaceBesideTracks);
    const int64_t firstSize = isInTail ? pointerSize : wholeSize;
    if (firstSize > space)
        throw FileNotTaggable();

    // With a space of 1000, a SeekHead of 100 and elements of 700 bytes, 200 are spare. The Void
    // fills 100 to 300, and the elements end exactly at the first Cluster.
    const int64_t spare = MoveIntoHead(entries, space - firstSize);
    AssignOffsets(entries, Place::Head, firstSize + spare);
    AssignOffsets(entries, Place::Tail, tailOffset + (isInTail ? wholeSize : 0));

    // A Void needs at least two bytes, one for its ID and one for its size. A single spare byte
    // therefore goes into the SeekHead.
    layout.Head = BuildSeekHead(isInTail ? pointer : entries, positionLength, spare == 1);
    EBML::AppendVoid(layout.Head, spare == 1 ? 0 : spare);
    AppendEntries(layout.Head, entries, Place::Head);
    if (isInTail)
        layout.Tail = BuildSeekHead(entries, positionLength);
    AppendEntries(layout.Tail, entries, Place::Tail);
    return layout;
}

}   // namespace Matroska
