/*
 * Connects the summary list of a Wave64 file to the chunk handling inherited from clWaveReader,
 * which gets the layout of the format in the constructor. Reading works on chunks_, while the two
 * editing methods hand EditFile one function that changes the chunks and another for tags outside
 * them. The texts inside a list are left to the functions of summary_list.h, and the user's
 * choices come from Wave64ListOptions.
 */
#include "formats/wave64/decoder.h"

#include "engine/bases/tags_around.h"
#include "formats/wave64/layout.h"
#include "formats/wave64/summary_list.h"

namespace
{

// If there are several lists, fields of earlier ones take precedence.
NTag ReadLists(const ChunkFile &chunks, const ListNames &names, const STNStdReport &report)
{
    NTag tags;
    for (const Chunk &chunk : chunks.Chunks) {
        XMem contents;
        NTag fields;
        // A damaged list still counts if fields were found in it, since ReadSummaryList then
        // reports the damage but returns true.
        if (chunks.Is(chunk, SummaryList) && chunks.Read(chunk, contents) &&
            ReadSummaryList(contents, names, fields, report))
            tags.MergeMoveFrom(fields, false);
    }
    return tags;
}

void RemoveLists(ChunkFile &chunks, const ChunkPadding &padding, int64_t from = 0)
{
    // Goes from back to front, so that removing a chunk doesn't shift those still to be checked.
    for (int64_t index = std::ssize(chunks.Chunks); index-- > from;)
        if (chunks.Is(chunks.Chunks[index], SummaryList))
            chunks.Remove(index, padding);
}

}   // namespace

clDecoder_Wave64::clDecoder_Wave64() : clWaveReader(Wave64Layout) {}

const DecoderDescription &clDecoder_Wave64::Describe() const
{
    static constexpr FileType decodes[] = {{L".w64", L"Wave64"}};
    // The index of a choice is what counts, so their order matters: 2 for "Tag Creation" is
    // "(none)", which ChangeTags tests as noTags, and InitialListPosition, 1, puts the list before
    // the audio.
    static constexpr ModuleOption tagOptions[] = {
        {L"Tag Creation", L"Tagging\\Wave64TagDefault", {L"(default)", L"LIST", L"(none)"}},
        {L"LIST Chunk Position",
         L"Tagging\\Wave64LISTPos",
         {L"[data]  [LIST]", L"[LIST]  [optional padding]  [data]"},
         InitialListPosition},
        {L"LIST Album Tag", L"Tagging\\Wave64LISTAlbum", {L"IPRD", L"ISRC"}},
        {L"LIST Track Tag", L"Tagging\\Wave64LISTTrack", {L"itrk", L"TRCK"}},
        {L"LIST Padding Type", L"Tagging\\Wave64LISTPadding", {L"'JUNK' Chunk", L"'PAD ' Chunk", L"(none)"}},
        {L"LIST Padding Size",
         L"Tagging\\Wave64LISTPaddingSize",
         {L"2 KB", L"1 KB", L"4 KB", L"8 KB", L"16 KB"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"Wave64 Decoder",
        .Decodes = decodes,
        .StreamingDecodes = {},
        .PropertyElements = PropertyElements,
        .DefaultPropertyElements = DefaultPropertyElements,
        .IDTagOptions = tagOptions,
        .Options = {},
    };
    return description;
}

XStr clDecoder_Wave64::ShowName(const Chunk &chunk) const
{
    return chunks_.Is(chunk, SummaryList) ? L"SUMMARYLIST" : clWaveReader::ShowName(chunk);
}

void clDecoder_Wave64::ReadTags(NTag &tags, XStr &kinds)
{
    tags = ReadLists(chunks_, Wave64ListOptions().Names, report_);
    // An assignment, so it has to come before AddTagsAround, which gets the same string.
    if (!tags.Tags.empty())
        kinds = L"SUMMARYLIST";
    AddCarriedChunks(tags, [&](const Chunk &chunk) { return chunks_.Is(chunk, SummaryList); });
    AddTagsAround(tags, kinds);
}

bool clDecoder_Wave64::RemoveTags(const XStr &path)
{
    return EditFile(
        path,
        [&](ChunkFile &chunks) {
            RemoveLists(chunks, Wave64ListOptions().Padding);
            return true;
        },
        RemoveTagsAround);
}

bool clDecoder_Wave64::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return EditFile(
        path,
        [&](ChunkFile &chunks) {
            constexpr uint32_t noTags = 2;
            const ListOptions options = Wave64ListOptions();
            const int64_t index = chunks.IndexOf(SummaryList);
            // Without a list, the choice "(none)" leaves the chunks as they are. A list that
            // exists is edited whatever the choice is.
            if (index < 0 && options.TagDefault == noTags)
                return true;
            std::vector<XMem> oldLists;
            for (const Chunk &chunk : chunks.Chunks)
                if (chunks.Is(chunk, SummaryList)) {
                    if (!chunks.Read(chunk, oldLists.emplace_back()))
                        return false;
                    if (!IsWholeSummaryList(oldLists.back()))   // what can't be read would be lost
                        throw std::runtime_error("The LIST chunk is damaged. The file was left as it was.");
                }
            // Only if the user wants it there does a list stay after the audio.
            const bool moves = options.BeforeAudio && index > chunks.IndexOf("data");
            // With lists at 2 and 5 and the audio at 3, the list at 5 goes and Put gets index 2
            // for the merged one. With the audio at 1 and BeforeAudio set, both go and Put gets
            // -1, as it does if there was no list.
            if (index >= 0)
                RemoveLists(chunks, options.Padding, moves ? index : index + 1);
            options.Put(chunks, moves ? -1 : index, SummaryList,
                        EditSummaryList(oldLists, tags, removed, options.Names));
            return true;
        },
        [&](PendingEdit &edit) { return ChangeTagsAfter(edit, tags, removed); });
}
