#include "cdrip/disc/track.h"

static constexpr const wchar_t *ResultFields[] = {L"CorrivexDiscID", L"CorrivexResult", L"_CRC", L"_HDCD"};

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
        for (const wchar_t *name : ResultFields)
            tags.RemoveByName(name);
    });
}

void STCDTrack::CopyRipResults(const STCDTrack &other)
{
    Status = other.Status.load();
    RippingOrRipped = other.RippingOrRipped.load();
    LastRipCRC = other.LastRipCRC.load();
    for (const wchar_t *name : ResultFields)
        if (const XStr value = other.MetaData.GetValue(name); !value.IsEmpty())
            MetaData.SetValue(name, value);
}
