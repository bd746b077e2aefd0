/*
 * Makes a finished M4A file gapless in two steps. First it overwrites a few numbers in place, so
 * that the edit list gives the length of the audio in exact frames and no box changes its size.
 * Then it closes the file and adds the tags for players that ignore edit lists, along with the
 * volume adjustment. The order of these steps matters, as the second one works on the path and not
 * on the open file.
 */
#include "gapless_info.h"

#include "core/files/file.h"
#include "tags/mp4/boxes.h"
#include "tags/mp4/tag_writer.h"

#include <unistd.h>

using namespace lib4pm;

// The muxer writes the durations of the movie and of the edit in milliseconds. This class replaces them with
// values in the time scale of the audio.
class EditListCorrection
{
public:
    EditListCorrection(XFile &file, uint32_t sampleRate, uint32_t frames)
        : file_(file), reader_(file), sampleRate_(sampleRate), frames_(frames)
    {
        CorrectBoxes(0, reader_.size());
    }

private:
    void CorrectBoxes(uint64_t start, uint64_t end)
    {
        parse_with(reader_, start, end, [&](const Box &box) {
            // Skips the version and flags. The offsets below are those of version 0, whose times
            // and durations have 32 bits.
            const uint64_t fields = box.PayloadStart() + 4;
            if (box.Type == "moov"_box || box.Type == "trak"_box || box.Type == "edts"_box) {
                CorrectBoxes(box.PayloadStart(), box.End());
            } else if (box.Type == "mvhd"_box) {
                // Edits are measured in the time scale of the movie, so this must change together
                // with all three durations. At 44,100 Hz, 100,000 frames last 2,267.57 ms, which
                // whole milliseconds can't express.
                Write(fields + 8, sampleRate_);
                Write(fields + 12, frames_);
            } else if (box.Type == "tkhd"_box) {
                Write(fields + 16, frames_);
            } else if (box.Type == "elst"_box) {
                Write(fields + 4, frames_);
            }
        });
    }

    void Write(uint64_t offset, uint32_t value)
    {
        membuffer field;
        field.WriteU32BE(value);
        if (!file_.WriteAt(offset, field.Bytes.data(), field.Bytes.size()))
            throw exception("The output can't be written.");
    }

    XFile &file_;
    xfile_reader reader_;
    uint32_t sampleRate_;
    uint32_t frames_;
};

// Hexadecimal fields: 0, the frames of delay, of padding and of audio, then fields with unknown meaning.
static XStr GaplessText(const GaplessInfo &gapless)
{
    // For example, a delay of 2,048, a padding of 72 and 3,000 frames of audio become 800, 48 and
    // BB8.
    XStr text = L" 00000000 " + XStr::Hex32(gapless.Delay) + L" " + XStr::Hex32(gapless.Padding) + L" " +
                XStr::Hex(gapless.Audio, 16);
    for (int i = 0; i < 8; ++i)
        text += L" 00000000";
    return text;
}

void WriteGaplessInfo(std::wstring_view path, const GaplessInfo &gapless, uint32_t sampleRate,
                      const XStr &soundCheck)
{
    XFile file;
    if (!file.OpenUpdateMedia(path))
        throw exception("The output can't be opened again.");
    // The temporary object does all its work in the constructor.
    if (gapless.Audio <= UINT32_MAX)   // otherwise the values in milliseconds stay
        EditListCorrection(file, sampleRate, gapless.Audio);
    if (!file.Close())
        throw exception("The output can't be written.");

    NTag tags;
    if (!gapless.IsHE)
        tags.Add(L"iTunSMPB", GaplessText(gapless));
    if (!soundCheck.IsEmpty())
        tags.Add(L"iTunNORM", soundCheck);
    // This happens for HE-AAC without a volume adjustment. The file then keeps only the corrected
    // edit list.
    if (tags.Tags.empty())
        return;
    constexpr MP4TagOptions afterTheAudio = {.FileOrder = 1, .Padding = 1};
    if (!MergeFileTags(path, tags, afterTheAudio, {.hFileError = STDERR_FILENO}))
        throw exception("The output can't be tagged.");
}
