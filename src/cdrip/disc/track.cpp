#include "cdrip/disc/track.h"

bool IsBeingRead(TrackStatus status)
{
    return status == TrackStatus::Ripping ||
           (status >= TrackStatus::FirstPass && status <= TrackStatus::ReReading);
}

void STCDTrack::AdvanceStatus(TrackStatus status)
{
    for (TrackStatus current = Status; current != status && current != TrackStatus::Cancelling;) {
        if (Status.compare_exchange_weak(current, status)) {
            StatusChanged = true;
            return;
        }
    }
}

void STCDTrack::RemoveRipResults()
{
    RippingOrRipped = false;
    MetaData.Edit([](NTag &tags) {
        for (const wchar_t *name : {L"CorrivexDiscID", L"CorrivexResult", L"_CRC", L"_HDCD"})
            tags.RemoveByName(name);
    });
}
