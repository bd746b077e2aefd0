#include "tags/id3/further_frames.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "tags/id3/field_table.h"

#include <algorithm>
#include <functional>

using namespace id3parser;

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

constexpr uint32_t IdentifierId = frameId("UFID");   // only those of one database have a field

bool HasField(const frame &frame)
{
    return id3fields::FindRule(frame.id) &&
           (frame.id != IdentifierId || !ReadFields({&frame, 1}, 4, {}).empty());
}

bool IsFurther(const frame &frame)
{
    return frame.id != 0 && !frame.data.empty() && !HasField(frame) && !IsOneOf(frame.id, Excluded);
}

// The element may also come from a file that another program has made, with any contents.
std::vector<frame> FramesIn(const NTag &tag)
try {
    const STInternalTag *const element = tag.Find(ElementName);
    std::vector<frame> frames = element ? parseTag(element->Data).frames : std::vector<frame>();
    std::erase_if(frames, std::not_fn(IsFurther));
    return frames;
} catch (const parseError &) {
    return {};
}

}   // namespace

void ReadFurtherFrames(const tag &parsed, NTag &tag)
{
    id3parser::tag further{parsed.version == 4 ? 4 : 3, {}, {}};
    std::ranges::copy_if(parsed.frames, std::back_inserter(further.frames), IsFurther);
    if (!further.frames.empty())
        tag.AddData(ElementName, writeTag(further, {}));
}

void MergeFurtherFrames(tag &parsed, const NTag &tag)
{
    const std::vector<frame> present = parsed.frames;
    for (frame &frame : FramesIn(tag)) {
        const auto isPresent = [&frame](const id3parser::frame &other) {
            return other.id == frame.id && (frame.id != IdentifierId || other.data == frame.data);
        };
        if (IsOneOf(frame.id, WithPositions) || std::ranges::any_of(present, isPresent))
            continue;
        // Older versions lack two of the four text encodings.
        const bool isText = frame.id >> 24 == 'T';
        if (isText && parsed.version < 4 && frame.data[0] > static_cast<uint8_t>(textEncoding::UTF16))
            frame = makeTextFrame(frame.id, textEncoding::Latin1, getTexts(frame));
        parsed.frames.push_back({frame.id, std::move(frame.data)});
    }
}

XStrList ListFurtherFrames(const NTag &tag)
{
    XStrList names;
    for (const frame &frame : FramesIn(tag)) {
        XMem letters;
        AppendBigEndian(letters, frame.id);
        names.Add(XStr::FromAnsi(AsText(letters)));
    }
    return names;
}
