#include "engine/lost_fields.h"

#include "core/text/text_tools.h"
#include "engine/module_lookup.h"
#include "images/image_info.h"
#include "tags/common_names.h"
#include "tags/dates.h"
#include "tags/id3/further_frames.h"
#include "tags/id3/id3v2.h"
#include "tags/qx_tag.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cmath>

static int64_t CountPictures(const NTag &tags)
{
    return std::ranges::count_if(tags.Tags,
                                 [](const STInternalTag &element) { return IsAlbumArtName(element.Name); });
}

// Returns whether the picture was stored unchanged. Only JPEG and PNG are compared, since some audio formats
// convert other images to JPEG.
static bool HasPicture(const NTag &stored, const XMem &picture)
{
    const XImageInfo::Format type = XImageInfo(picture).Type;
    return (type != XImageInfo::JPEG && type != XImageInfo::PNG) ||
           std::ranges::any_of(stored.Tags, [&picture](const STInternalTag &element) {
               return IsAlbumArtName(element.Name) && element.Data == picture;
           });
}

// Formats have different separators for values and lines, and different ways to write numbers.
static bool HaveSameMeaning(const XStr &name, const XStr &written, const XStr &stored)
{
    if (name.StartsWith(L"replaygain_", true))
        return std::abs(ParseDouble(written) - ParseDouble(stored)) <= 0.05;
    if (name.Equals(L"Track", true) || name.Equals(L"Disc", true)) {
        int64_t number, total, storedNumber, storedTotal;
        ParseNumberAndTotal(written, number, total);
        ParseNumberAndTotal(stored, storedNumber, storedTotal);
        if (number != 0 && !HasMoreThanNumber(written))
            return number == storedNumber && (total == 0 || total == storedTotal);
    }
    if (name.Equals(L"Year", true)) {
        constexpr int64_t withMinutes = 16;   // some formats store no seconds
        const XStr date = ToTimestamp(written);
        if (date == ToTimestamp(stored) || (stored.Length() >= withMinutes && date.StartsWith(stored)))
            return true;
    }
    if (IsTempoField(name) && MatchesPattern(written.Left(1), L"#") && SplitValues(written).Count() == 1)
        return written.ToInt64() == stored.ToInt64();
    if (IsYes(written) && IsYes(stored))
        return true;
    XStr a = QXTag::multiValToDisplay(written), b = QXTag::multiValToDisplay(stored);
    a.Trim();
    b.Trim();
    return a.Equals(b, true);
}

// Fields can be read back under another name: "TRACKNUMBER" as "Track", and "MEDIA" from ID3v2 tags as
// "Source".
static const STInternalTag *FindStored(const NTag &stored, const XStr &name)
{
    XStrList names;
    names.Add(name);
    names.Add(FieldOfCommonName(name));
    names.Add(TagID3v2::FieldOfName(name));
    for (const XStr &known : names)
        if (const STInternalTag *const found = stored.Find(known))
            return found;
    return nullptr;
}

static bool IsStored(const NTag &stored, const STInternalTag &element)
{
    if (const STInternalTag *const found = FindStored(stored, element.Name))
        return HaveSameMeaning(found->Name, element.Value, found->Value);
    // The format may store a total together with its number: "TRACKTOTAL" 12 as "Track" 3/12.
    int64_t number, total;
    ParseNumberAndTotal(stored.GetValue(FieldWithTotal(element.Name)), number, total);
    return total != 0 && total == element.Value.ToInt64();
}

XStrList FindLostFields(const NTag &written, const NTag &stored)
{
    XStrList lost;
    const NTag objects = FieldsOfObjects(stored);
    for (const STInternalTag &element : written.Tags) {
        const bool isLost =
            IsAlbumArtName(element.Name)
                ? CountPictures(stored) < CountPictures(written) || !HasPicture(stored, element.Data)
                : !element.Value.IsEmpty() && !element.Name.StartsWith(L"_") && !IsStored(stored, element) &&
                      !(HoldsObject(element) && objects.Contains(element.Name));
        const XStr name = TagElementDisplayName(element.Name);
        if (isLost && !lost.Find(name))
            lost.Add(name);
    }
    return lost;
}

std::optional<NTag> ReadFileTags(const XStr &path)
{
    clQxDecoder format;
    return LoadDecoderForFile(path, format, {}) ? format.ReadTags(path) : std::nullopt;
}

// Adds the ID3v2 frames without a field that are not stored, except for what programs can write again: play
// counters and the data of players. Decoders list chapters and timed lyrics as further contents.
static void AddLostFrames(const NTag &written, const NTag &stored, LostFields wanted, XStrList &lost)
{
    XStrList kept = ListFurtherFrames(stored);
    kept.Append(XStrList(L"CHAP,SYLT,PCNT,PRIV", L","));
    for (const XStr &name : ListFurtherFrames(written))
        if (!kept.Find(name) && !lost.Find(L"ID3 " + name) &&
            (wanted == LostFields::All || name == ForeignCuePoints))
            lost.Add(L"ID3 " + name);
}

// Some formats split "Folk;Rock" and "Lennon / McCartney" into two values.
static void UnifySeparators(NTag &tags)
{
    for (STInternalTag &element : tags.Tags)
        if (!IsOneOfNoCase(element.Name, {L"Track", L"Disc", L"Year"}))
            for (const wchar_t *separator : {L" / ", L"/", L"; ", L";"})
                element.Value.Replace(separator, L"\r");
}

// Formats may store a value in another form, such as only the year of a date. Nobody misses a number, date or
// flag that is 0, nor data of other programs.
static bool WouldBeMissed(const STInternalTag &element, const NTag &stored)
{
    if (element.Name.StartsWith(L"_"))   // pictures and ID3v2 frames
        return true;
    const bool isZero = element.Value.Text().find_first_not_of(L"0/-") == std::wstring::npos ||
                        (IsTempoField(element.Name) && element.Value.ToInt64() == 0);
    const bool isGain =
        element.Name.StartsWith(L"replaygain_", true) && element.Name.EndsWith(L"_gain", true);
    const bool isKnown =
        IsCommonField(element.Name) || element.Name.Equals(L"Rating", true) || isGain || HoldsObject(element);
    return !isZero && isKnown && !FindStored(stored, element.Name);
}

XStrList FindLostUserFields(const XStr &path, const XStr &encoder, NTag written, LostFields wanted)
{
    constexpr const wchar_t *generated[] = {L"Encoder",       L"Encoder Settings", L"Encoded By",
                                            L"Encoding Tool", L"Source",           L"Length",
                                            L"iTunNORM",      L"Comment iTunNORM"};
    clQxDecoder format;
    NTag stored =
        LoadDecoderForOutput(path, encoder, format) ? format.ReadTags(path).value_or(NTag()) : NTag();
    written.MergeFrom(FieldsOfObjects(written), false);
    UnifySeparators(stored);
    UnifySeparators(written);
    NTag renamed = stored;   // formats have their own names for some fields
    std::erase_if(renamed.Tags, [&](const STInternalTag &other) { return written.Contains(other.Name); });
    const auto isPresentOrGenerated = [&](const STInternalTag &element) {
        const auto is = [&element](const wchar_t *name) { return element.Name.Equals(name, true); };
        const auto isNewName = [&element](const STInternalTag &other) {
            return HaveSameMeaning(element.Name, element.Value, other.Value);
        };
        return (wanted == LostFields::All && element.Name.StartsWith(L"replaygain_", true)) ||
               std::ranges::any_of(generated, is) ||
               (element.Data.empty() && std::ranges::any_of(renamed.Tags, isNewName));
    };
    std::erase_if(written.Tags, isPresentOrGenerated);
    if (wanted == LostFields::OnlyMissed)
        std::erase_if(written.Tags,
                      [&stored](const auto &element) { return !WouldBeMissed(element, stored); });
    XStrList lost = FindLostFields(written, stored);
    AddLostFrames(written, stored, wanted, lost);
    return lost;
}
