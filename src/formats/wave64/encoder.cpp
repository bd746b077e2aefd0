/*
 * Gives clWaveWriter the layout and description of Wave64, and reserves room before the audio
 * according to the same settings that the decoder uses for its edits.
 */
#include "formats/wave64/encoder.h"

#include "formats/wave64/layout.h"
#include "formats/wave64/summary_list.h"

clEncoder_Wave64::clEncoder_Wave64() : clWaveWriter(Wave64Layout) {}

const EncoderDescription &clEncoder_Wave64::Describe() const
{
    static constexpr ModuleOption options[] = {{L"Write Extensible Header",
                                                L"CodecOptions\\WaveEncNoExtensible",
                                                {L"When source has Extensible", L"Never"}}};
    static constexpr EncoderDescription description = {
        .Extension = L".w64", .IsLossless = true, .Options = options};
    return description;
}

void clEncoder_Wave64::AddFiller(std::vector<Chunk> &chunks)
{
    constexpr uint32_t noTags = 2;
    const ListOptions options = Wave64ListOptions();
    // Index 2 is "(none)" in the decoder's option "Tag Creation". Unless all three conditions
    // hold, the chunks stay unchanged.
    if (options.BeforeAudio && options.TagDefault != noTags && !options.Padding.Filler.empty())
        chunks.push_back(chunks_.Make(options.Padding.Filler, XMem(options.Padding.Bytes - 8)));
}
