#pragma once

#include "tags/matroska/element_ids.h"

#include <map>
#include <vector>

namespace Matroska
{

VELLUMSONG_EXCEPTION(FileNotTaggable, EBML::ParseError,
                     "File can't be retagged, please re-mux it with up-to-date Matroska tools");

// The outline of a Matroska or WebM file: where the children of its one Segment stand.
class Segment
{
public:
    // For reading, the elements before the audio and those that the SeekHeads name are enough. For an update
    // every child is visited, and a file that is not understood to its last byte is refused.
    enum class Purpose { Read, Update };

    Segment(XFile &file, Purpose purpose);

    const EBML::Reader &Reader() const { return reader_; }
    const EBML::Element &Outline() const { return segment_; }
    // In the order of the file. Clusters that follow each other count as one, and so do Voids.
    std::vector<EBML::Element> Children() const;
    // Visits the children of all elements with that ID.
    void ForEachChildOf(EBML::ID id, const std::function<void(const EBML::Element &)> &visit) const;

private:
    int64_t FindHeader() const;
    void CheckHeader(const EBML::Element &header) const;
    void FindSegment();
    void CheckBehindSegment() const;
    void ScanChildren();
    void FollowSeekHeads();
    std::optional<EBML::Element> FollowSeek(const EBML::Element &seek) const;

    EBML::Reader reader_;
    Purpose purpose_;
    EBML::Element segment_;
    std::map<int64_t, EBML::Element> children_;   // by their starts
};

}   // namespace Matroska
