#include "metadata/disc_record.h"

#include <algorithm>

std::vector<size_t> DiscRecord::AudioTracks() const
{
    std::vector<size_t> places;
    for (size_t place = 0; place < Tracks.size(); ++place)
        if (!Tracks[place].IsData && Tracks[place].Number > 0)
            places.push_back(place);
    return places;
}

static uint32_t AddressOf(const TOC &toc, int trackNumber)
{
    return toc.Tracks[std::clamp(trackNumber - toc.FirstTrack, 0, 99)].GetAddress();
}

int64_t DiscRecord::MillisecondsOf(size_t place) const
{
    const int number = Tracks[place].Number;
    const uint32_t start = number == 0 ? 0 : AddressOf(TOCs.CDTocCDExtraLBA, number);
    return static_cast<int64_t>(FramesToMS(AddressOf(TOCs.CDTocCDExtraLBA, number + 1) - start));
}
