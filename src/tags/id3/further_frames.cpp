#include "tags/id3/further_frames.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "tags/id3/field_table.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <functional>
#include <optional>

using namespace id3parser;
using namespace std::string_view_literals;

namespace
{

constexpr wchar_t ElementName[] = L"_id3frames";   // see NTag::KeepID3Frames

template <size_t count>
bool IsOneOf(uint32_t id, const char (&names)[count][5])
{
    return std::ranges::any_of(names, [id](const char *name) { return frameId(name) == id; });
}

// These frames either have an element of their own, or describe the encoding or the position of the audio in
// the file.
constexpr char Excluded[][5] = {"APIC", "MCDI", "AENC", "ASPI", "CTOC", "ENCR", "EQU2", "EQUA",
                                "ETCO", "GRID", "MLLT", "POSS", "RBUF", "RVA2", "RVAD", "RVRB",
                                "SEEK", "SIGN", "SYTC", "TDEN", "TDLY", "TDTG", "TFLT", "TSIZ"};
constexpr char WithPositions[][5] = {"CHAP", "SYLT"};   // in the audio

constexpr uint32_t IdentifierId = frameId("UFID");   // binary ones have no field

bool HasField(const frame &item)
{
    return id3fields::FindRule(item.id) &&
           (item.id != IdentifierId || !ReadFields({&item, 1}, 4, {}).empty());
}

bool IsFurther(const frame &item)
{
    return !item.data.empty() && !HasField(item) && !IsOneOf(item.id, Excluded);
}

bool IsTextWithLanguage(const frame &item)
{
    return hasLanguage(item.id) && getTexts(item).size() > 1;
}

bool IsInOtherLanguage(const frame &item)
{
    return IsTextWithLanguage(item) && AsText(item.data).substr(1, 3) != "eng";
}

constexpr uint32_t RatingId = frameId("POPM");   // the player, a zero, the rating, and the play count

bool IsRating(const frame &item)
{
    const std::string_view data = AsText(item.data);
    return item.id == RatingId && !item.opaque && data.find('\0') < data.size() - 1;
}

bool HasPlayCount(const frame &item)
{
    const std::string_view data = AsText(item.data);
    return IsRating(item) && data.find_first_not_of('\0', data.find('\0') + 2) != data.npos;
}

// Older versions lack two of the four text encodings.
void UseEncodingOfVersion(frame &item, int version)
{
    const bool isText = item.id >> 24 == 'T' || hasLanguage(item.id);
    if (!isText || version == 4 || item.data[0] <= static_cast<uint8_t>(textEncoding::UTF16))
        return;
    frame made = makeTextFrame(item.id, textEncoding::Latin1, getTexts(item));
    if (hasLanguage(item.id))
        std::copy_n(&item.data[1], 3, &made.data[1]);
    item = std::move(made);
}

// A DJ program stores cue points and beat grids in these objects. In tags of other formats, it has the same
// bytes as base64 in a text field, without the first one, which is the text encoding.
constexpr uint32_t ObjectId = frameId("GEOB");
constexpr struct ObjectField {
    std::string_view Start;   // encoding, MIME type, file name and description
    const wchar_t *Field;
} ObjectFields[] = {{"\0application/octet-stream\0\0Serato Markers2\0"sv, L"SERATO_MARKERS_V2"},
                    {"\0application/octet-stream\0\0Serato BeatGrid\0"sv, L"SERATO_BEATGRID"}};

// Returns nothing for other frames.
XStr FieldOfObject(const frame &item)
{
    for (const auto &[start, field] : ObjectFields)
        if (item.id == ObjectId && AsText(item.data).starts_with(start))
            return field;
    return {};
}

// The program writes lines of this length, and no "=" at the end.
XStr ToFieldValue(const frame &object)
{
    constexpr size_t lineLength = 72;
    std::string text = Base64Encode(&object.data[1], object.data.size() - 1);
    text.erase(text.find_last_not_of('=') + 1);
    for (size_t at = lineLength; at < text.size(); at += lineLength + 1)
        text.insert(at, 1, '\n');
    return XStr::FromAnsi(text);
}

// Returns nothing if the field contains something else.
std::optional<frame> ToObject(const STInternalTag &element)
{
    if (!element.Name.StartsWith(L"SERATO_", true))
        return {};
    std::string bytes;
    (void)Base64Decode(element.Value.ToUTF8(), bytes);   // the program may have added a character
    frame made{ObjectId, {static_cast<uint8_t>(textEncoding::Latin1)}};
    made.data.insert(made.data.end(), bytes.begin(), bytes.end());
    return FieldOfObject(made).Equals(element.Name, true) ? std::optional(std::move(made)) : std::nullopt;
}

// Cue points that only their own program can read.
bool HasForeignCuePoints(const frame &item)
{
    const std::string_view start = AsText(item.data).substr(0, 100);
    return (item.id == ObjectId &&
            (start.find("Cue") != start.npos || start.find("Markers") != start.npos)) ||
           (item.id == frameId("PRIV") && start.starts_with("TRAKTOR"));
}

// The program with the fields makes its other objects again, or has them only for its older versions.
bool IsObjectOfSameProgram(const frame &item)
{
    return item.id == ObjectId && AsText(item.data).find("\0Serato "sv) != std::string_view::npos;
}

// The element may also come from a file that another program has made, with any contents.
std::vector<frame> FramesIn(const NTag &source, bool (*isWanted)(const frame &) = IsFurther)
try {
    const STInternalTag *const element = source.Find(ElementName);
    std::vector<frame> frames = element ? parseTag(element->Data).frames : std::vector<frame>();
    std::erase_if(frames, std::not_fn(isWanted));
    return frames;
} catch (const parseError &) {
    return {};
}

}   // namespace

void ReadFurtherFrames(const tag &parsed, NTag &result)
{
    tag further{parsed.version == 4 ? 4 : 3, {}, {}};
    std::ranges::copy_if(parsed.frames, std::back_inserter(further.frames), IsFurther);
    if (std::ranges::any_of(parsed.frames, IsInOtherLanguage))
        std::ranges::copy_if(parsed.frames, std::back_inserter(further.frames), IsTextWithLanguage);
    // The field holds only the last rating. Each player has its own.
    if (std::ranges::any_of(parsed.frames, HasPlayCount) ||
        std::ranges::count_if(parsed.frames, IsRating) > 1)
        std::ranges::copy_if(parsed.frames, std::back_inserter(further.frames), IsRating);
    if (!further.frames.empty())
        result.AddData(ElementName, writeTag(further, {}));
}

void MergeFurtherFrames(tag &parsed, const NTag &changes)
{
    const std::vector<frame> present = parsed.frames;
    for (frame &item : FramesIn(changes)) {
        const auto isPresent = [&item](const frame &other) {
            return other.id == item.id && (item.id != IdentifierId || other.data == item.data);
        };
        if (IsOneOf(item.id, WithPositions) || std::ranges::any_of(present, isPresent))
            continue;
        UseEncodingOfVersion(item, parsed.version);
        parsed.frames.push_back({item.id, std::move(item.data)});
    }
    for (const STInternalTag &element : changes.Tags) {
        const auto isPresent = [&element](const frame &item) {
            return FieldOfObject(item).Equals(element.Name, true);
        };
        if (auto object = ToObject(element); object && std::ranges::none_of(parsed.frames, isPresent))
            parsed.frames.push_back(std::move(*object));
    }
}

NTag FieldsOfObjects(const NTag &source)
{
    NTag fields;
    for (const frame &item : FramesIn(source))
        if (const XStr field = FieldOfObject(item); !field.IsEmpty() && !fields.Contains(field))
            fields.Add(field, ToFieldValue(item));
    return fields;
}

bool HoldsObject(const STInternalTag &element)
{
    return ToObject(element).has_value();
}

bool RemoveCuePoints(NTag &tags)
{
    const bool hadFields = std::erase_if(tags.Tags, HoldsObject) > 0;
    const auto hasPositions = [](const frame &item) {
        return HasForeignCuePoints(item) || IsObjectOfSameProgram(item);
    };
    if (FramesIn(tags, hasPositions).empty())
        return hadFields;
    STInternalTag *const element = tags.Find(ElementName);
    tag further = parseTag(element->Data);
    std::erase_if(further.frames, hasPositions);
    element->Data = writeTag(further, {});
    return true;
}

void AddFramesWithLanguages(tag &parsed, const NTag &changes)
{
    if (std::ranges::any_of(parsed.frames, IsTextWithLanguage))
        return;
    for (frame &item : FramesIn(changes, IsTextWithLanguage)) {
        UseEncodingOfVersion(item, parsed.version);
        if (const ID3FieldMap own = ReadFields({&item, 1}, parsed.version, {});
            !own.empty() && changes.Contains(own.begin()->first))
            parsed.frames.push_back({item.id, std::move(item.data)});
    }
}

void AddFramesOfPlayers(tag &parsed, const NTag &changes)
{
    if (std::ranges::count(parsed.frames, RatingId, &frame::id) > 0)
        return;
    const bool isRated = changes.Contains(L"Rating");
    for (frame &item : FramesIn(changes, isRated ? IsRating : HasPlayCount)) {
        if (!isRated)
            *(std::ranges::find(item.data, 0) + 1) = 0;
        parsed.frames.push_back({item.id, std::move(item.data)});
    }
}

XStrList ListFurtherFrames(const NTag &source)
{
    XStrList names;
    const std::vector<frame> frames = FramesIn(source);
    const bool hasFields =
        std::ranges::any_of(frames, [](const frame &item) { return !FieldOfObject(item).IsEmpty(); });
    for (const frame &item : frames) {
        if (hasFields && IsObjectOfSameProgram(item))
            continue;
        if (HasForeignCuePoints(item)) {
            names.Add(ForeignCuePoints);
            continue;
        }
        XMem letters;
        AppendBigEndian(letters, item.id);
        names.Add(DecodeTagText(AsText(letters)));   // without the zero after a name of version 2.2
    }
    return names;
}
