/*
 * Supplies the Wave-specific parts of the shared chunk reader: the layout, the description with
 * its options, and the handling of tags. Tags inside the file go through WaveTagChunks, which is
 * created anew for each operation on the chunks at hand. Tags outside the chunks are handled by
 * separate helpers, after the chunks when reading and in a second callback when editing.
 */
#include "formats/wave/decoder.h"

#include "engine/bases/tags_around.h"
#include "formats/wave/layout.h"
#include "formats/wave/tag_chunks.h"

clDecoder_Wave::clDecoder_Wave() : clWaveReader(WaveLayout) {}

const DecoderDescription &clDecoder_Wave::Describe() const
{
    static constexpr FileType decodes[] = {{L".wav", L"Wave"}, {L".bwf", L"Broadcast Wave Format"}};
    static constexpr const wchar_t *streams[] = {
        L"audio/wav",  L"application/wav",  L"audio/x-wav",  L"application/x-wav",
        L"audio/wave", L"application/wave", L"audio/x-wave", L"application/x-wave",
    };
    static constexpr ModuleOption tagOptions[] = {
        {L"Tag Creation",
         L"Tagging\\WaveTagDefault",
         {L"(default - LIST & ID3)", L"LIST", L"(none)", L"ID3"}},
        {L"LIST Chunk Position",
         L"Tagging\\WaveLISTPos",
         {L"[data]  [LIST]", L"[LIST]  [optional padding]  [data]"}},
        {L"LIST Album Tag", L"Tagging\\WaveLISTAlbum", {L"IPRD", L"ISRC"}},
        {L"LIST Track Tag", L"Tagging\\WaveLISTTrack", {L"ITRK", L"TRCK", L"itrk"}},
        {L"LIST Padding Type", L"Tagging\\WaveLISTPadding", {L"'JUNK' Chunk", L"'PAD ' Chunk", L"(none)"}},
        {L"LIST Padding Size",
         L"Tagging\\WaveLISTPaddingSize",
         {L"2 KB", L"1 KB", L"4 KB", L"8 KB", L"16 KB"}},
    };
    // The description is returned by reference and refers to the arrays above, so all of them must
    // be static.
    static constexpr DecoderDescription description = {
        .Description = L"Wave Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements = PropertyElements,
        .DefaultPropertyElements = DefaultPropertyElements,
        .IDTagOptions = tagOptions,
        .Options = {},
    };
    return description;
}

void clDecoder_Wave::ReadTags(NTag &tags, XStr &kinds)
{
    const WaveTagChunks tagChunks(chunks_, id3Overrides_);
    // Unreadable ID3 data is only reported. The tags of the other chunks, the carried chunks and
    // the tags around them are still processed.
    if (!tagChunks.Read(tags, kinds))
        ReportUnreadableID3();
    if (tagChunks.HasDamagedList())
        ReportDamage(L"Error LIST sub chunk is corrupted", "InitFrom");
    // The predicate tells which chunks the tag reader holds itself, as opposed to those of other
    // programs.
    AddCarriedChunks(tags, [&](const Chunk &chunk) { return tagChunks.Holds(chunk); });
    AddTagsAround(tags, kinds);
}

bool clDecoder_Wave::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return EditFile(
        path,
        [&](ChunkFile &chunks) {
            // This must be set before the change, since larger tags can push a file past 4 GiB.
            // The encoder reads the same option.
            chunks.MayGrowLarge = ChosenOption(L"CodecOptions\\WaveSupportRIFF64") != 0;
            // Fail runs only if Change returns false, and its result then becomes that of the
            // callback.
            return WaveTagChunks(chunks, id3Overrides_).Change(tags, removed) ||
                   Fail(L"Error writing the tags.", "IDTagWriter");
        },
        [&](PendingEdit &edit) { return ChangeTagsAfter(edit, tags, removed); });
}

bool clDecoder_Wave::RemoveTags(const XStr &path)
{
    return EditFile(
        path,
        [&](ChunkFile &chunks) {
            WaveTagChunks(chunks, id3Overrides_).Remove();
            // The result of the callback doesn't depend on whether there were tags to remove.
            return true;
        },
        RemoveTagsAround);
}
