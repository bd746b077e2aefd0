/*
 * Lists the audio tracks of a disc, derives their lengths from its table of contents and compares
 * bar codes.
 */
#include "metadata/disc_record.h"

#include <algorithm>

std::vector<size_t> DiscRecord::AudioTracks() const
{
    std::vector<size_t> indexes;
    for (size_t index = 0; index < Tracks.size(); ++index)
        if (!Tracks[index].IsData && Tracks[index].Number > 0)
            indexes.push_back(index);
    return indexes;
}

static uint32_t AddressOf(const TOC &toc, int trackNumber)
{
    // A hidden track ends where track 1 would start. If the first track is 5, the index 1 - 5 = -4
    // becomes 0, the first entry.
    return toc.Tracks[std::clamp(trackNumber - toc.FirstTrack, 0, 99)].GetAddress();
}

int64_t DiscRecord::MillisecondsOf(size_t index) const
{
    const int number = Tracks[index].Number;
    const uint32_t start = number == 0 ? 0 : AddressOf(TOCs.CDTocCDExtraLBA, number);
    return static_cast<int64_t>(FramesToMS(AddressOf(TOCs.CDTocCDExtraLBA, number + 1) - start));
}

bool AreOtherEditions(const XStr &barCode, const XStr &otherBarCode)
{
    return !barCode.IsEmpty() && !otherBarCode.IsEmpty() && barCode != otherBarCode;
}
