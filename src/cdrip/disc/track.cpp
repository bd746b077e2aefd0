#include "cdrip/disc/track.h"

#include "metadata/disc_metadata.h"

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
        std::erase_if(tags.Tags, [](const STInternalTag &element) { return IsRipResult(element.Name); });
    });
}

void STCDTrack::MarkLeftOut(const wchar_t *reason)
{
    MetaData.SetValue(L"_RipError", reason);
}

bool STCDTrack::WasLeftOut() const
{
    const XStr error = MetaData.GetValue(L"_RipError");
    return error == Skipped || error == Cancelled;
}

void STCDTrack::SetRipError(const XStr &error)
{
    MetaData.Edit([&](NTag &tags) {
        tags.RemoveByName(L"CorrivexResult");
        tags.RemoveByName(L"_RipError");
        if (!error.IsEmpty())
            tags.Add(L"_RipError", error);
    });
    if (error.IsEmpty() && std::ranges::any_of(lstTrackEncoders, &STTrackEncoder::WasWritten))
        Status = TrackStatus::Complete;
    else
        Status = error.IsEmpty() || WasLeftOut() ? TrackStatus::Idle : TrackStatus::Error;
    RippingOrRipped = true;
    StatusChanged = true;
}

void STCDTrack::AddStatusToTags()
{
    if (Status == TrackStatus::Error)
        MetaData.SetValue(L"_RipError", L"1");
    if (LastRipCRC != 0)
        MetaData.SetValue(L"_LastRipCRC", XStr::Hex32(LastRipCRC));
}

void STCDTrack::RestoreRipResults(const NTag &cached)
{
    const bool hadError = cached.Contains(L"_RipError");
    if (!hadError && !ParseRipResultText(cached.GetValue(L"CorrivexResult")).IsUnreliable())
        return;
    MetaData.Edit([&](NTag &tags) {
        for (const STInternalTag &element : cached.Tags)
            if (IsRipResult(element.Name))
                tags.Put(element);
    });
    if (hadError && !WasLeftOut())
        Status = TrackStatus::Error;
    RippingOrRipped = true;
    LastRipCRC = static_cast<uint32_t>(cached.GetValue(L"_LastRipCRC").HexToUInt64());
    StatusChanged = true;
}
