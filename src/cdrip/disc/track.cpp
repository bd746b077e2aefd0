#include "cdrip/disc/track.h"

bool IsBeingRead(TrackStatus status)
{
    return status == TrackStatus::Ripping ||
           (status >= TrackStatus::FirstPass && status <= TrackStatus::ReReading);
}

void STCDTrack::Advance(TrackStatus status)
{
    for (TrackStatus current = Status; current != status && current != TrackStatus::Cancelling;) {
        if (Status.compare_exchange_weak(current, status)) {
            StatusChanged = true;
            return;
        }
    }
}

bool TracksHaveDifferentArtists(const std::vector<STCDTrack *> &tracks)
{
    XStr previous;
    for (const STCDTrack *track : tracks) {
        if (track->TrackType != STCDTrack::Audio)
            continue;
        XStr artist = track->MetaData.Read([](const NTag &tags) { return tags.GetFirstValue(L"artist"); });
        if (!previous.IsEmpty() && artist != previous)
            return true;
        previous = std::move(artist);
    }
    return false;
}
