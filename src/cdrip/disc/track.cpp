/*
 * Keeps the status of a track record in step with the result fields in its tags. SetMark writes
 * the fields in one locked edit, and ShowMissing, ShowFile and HideMark each add the status that
 * fits. RestoreRipResults goes the other way and rebuilds the record from cached tags. Several
 * threads share the record, so each change of Status here also raises StatusChanged.
 */
#include "cdrip/disc/track.h"

#include "metadata/disc_metadata.h"

bool IsBeingRead(TrackStatus status)
{
    return status == TrackStatus::Ripping ||
           (status >= TrackStatus::FirstPass && status <= TrackStatus::ReReading);
}

void STCDTrack::AdvanceStatus(TrackStatus status)
{
    // A failed exchange reloads the current status, so the loop notices a cancellation that
    // another thread has set meanwhile. A plain store could overwrite it.
    for (TrackStatus current = Status; current != status && current != TrackStatus::Cancelling;) {
        if (Status.compare_exchange_weak(current, status)) {
            StatusChanged = true;
            return;
        }
    }
}

XStr STCDTrack::WrittenFields() const
{
    const auto isCompared = [](const STInternalTag &element) {
        const bool isInternal = element.Name.StartsWith(L"_") && !IsAlbumArtName(element.Name);
        return !isInternal && !IsMeasuredField(element.Name) && !element.Name.Equals(L"Profile", true) &&
               !(element.Value.IsEmpty() && element.Data.empty());
    };
    // A field "Title" with the value "Dawn" gives TITLE=Dawn, and a picture of 5000 bytes gives
    // its name with =5000. Upper case and sorting keep the order of the tags and the case of their
    // names out of a comparison.
    return MetaData.Read([&](const NTag &tags) {
        XStrList fields;
        for (const STInternalTag &element : tags.Tags)
            if (isCompared(element))
                fields.Add(element.Name.Upper() + L"=" +
                           (element.Data.empty() ? element.Value : XStr::FromUInt64(element.Data.size())));
        fields.Sort();
        return fields.Join(L"\n");
    });
}

void STCDTrack::RemoveRipResults()
{
    RippingOrRipped = IsMarkHidden = false;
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

static void SetMark(STCDTrack &track, const XStr &error, const XStr &result, const XStr &crc)
{
    track.MetaData.Edit([&](NTag &tags) {
        for (const auto &[name, value] :
             {std::pair(L"_RipError", error), {L"CorrivexResult", result}, {L"_CRC", crc}}) {
            tags.RemoveByName(name);
            if (!value.IsEmpty())
                tags.Add(name, value);
        }
    });
    track.RippingOrRipped = true;
    track.IsMarkHidden = false;
    track.StatusChanged = true;
}

void STCDTrack::ShowMissing(const XStr &error)
{
    // WasLeftOut reads the "_RipError" that SetMark has just written, so the mark has to come
    // first.
    SetMark(*this, error, {}, {});
    Status = WasLeftOut() ? TrackStatus::Idle : TrackStatus::Error;
}

void STCDTrack::ShowFile(const RippedFile &file)
{
    SetMark(*this, {}, file.Result.value_or(XStr()), file.Audio.CRC ? XStr::Hex32(file.Audio.CRC) : XStr());
    Status = TrackStatus::Complete;
}

void STCDTrack::HideMark()
{
    SetMark(*this, {}, {}, {});
    Status = TrackStatus::Idle;
    // SetMark sets both flags the other way for every mark, so these lines have to follow it.
    RippingOrRipped = false;
    IsMarkHidden = true;
}

void STCDTrack::AddLastCRCToTags()
{
    if (LastRipCRC != 0)
        MetaData.SetValue(L"_LastRipCRC", XStr::Hex32(LastRipCRC));
}

void STCDTrack::RestoreRipResults(const NTag &cached)
{
    const bool hadError = cached.Contains(L"_RipError");
    if (!hadError && !ParseRipResultText(cached.GetValue(L"CorrivexResult")).IsDoubtful())
        return;
    MetaData.Edit([&](NTag &tags) {
        for (const STInternalTag &element : cached.Tags)
            if (IsRipResult(element.Name))
                tags.Put(element);
    });
    // WasLeftOut sees the fields restored above. A skipped or cancelled track is no error and
    // keeps its status.
    if (hadError && !WasLeftOut())
        Status = TrackStatus::Error;
    RippingOrRipped = true;
    LastRipCRC = static_cast<uint32_t>(cached.GetValue(L"_LastRipCRC").HexToUInt64());
    StatusChanged = true;
}
