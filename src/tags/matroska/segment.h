#pragma once

#include "tags/matroska/element_ids.h"

#include <map>
#include <vector>

namespace Matroska
{

VELLUMSONG_EXCEPTION(FileNotTaggable, EBML::ParseError,
                     "File can't be retagged, please re-mux it with up-to-date Matroska tools");

// The positions of the Segment's children in a Matroska or WebM file.
class Segment
{
public:
    // To read tags, it finds only the elements before the audio and those listed in SeekHeads, if there are
    // any. For an update, it reads all children and refuses files that it doesn't understand completely.
    enum class Purpose { Read, Update };

    Segment(XFile &file, Purpose purpose);

    const EBML::Reader &Reader() const { return reader_; }
    const EBML::Element &Outline() const { return segment_; }
    // Returns the children in file order. Consecutive Clusters are combined into one element, and so are
    // Voids.
    std::vector<EBML::Element> Children() const;
    // Calls visit for the children of all elements with this ID.
    void ForEachChildOf(EBML::ID id, const std::function<void(const EBML::Element &)> &visit) const;

private:
    int64_t FindHeader() const;
    void CheckHeader(const EBML::Element &header) const;
    void CheckAfterSegment() const;
    void ScanChildren();
    void FollowSeekHeads();
    std::optional<EBML::Element> FollowSeek(const EBML::Element &seek) const;

    EBML::Reader reader_;
    Purpose purpose_;
    EBML::Element segment_;
    std::map<int64_t, EBML::Element> children_;   // by offset
};

// Returns the first Segment from this position on, where an element must start. Throws ParseError if there is
// none.
EBML::Element FindSegment(const EBML::Reader &reader, int64_t start = 0);

}   // namespace Matroska
