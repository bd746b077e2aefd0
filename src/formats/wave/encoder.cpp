/*
 * Adapts the shared Wave writer to RIFF files by giving it a layout, a description and, if the
 * user allows RF64, a reserved place near the start of the file. The place has to be reserved
 * early because the final size is not yet known.
 */
#include "formats/wave/encoder.h"

#include "formats/wave/layout.h"

#include <algorithm>

static constexpr wchar_t SupportLargeFiles[] = L"CodecOptions\\WaveSupportRIFF64";

clEncoder_Wave::clEncoder_Wave() : clWaveWriter(WaveLayout) {}

const EncoderDescription &clEncoder_Wave::Describe() const
{
    static constexpr ModuleOption options[] = {
        {L"Write Extensible Header",
         L"CodecOptions\\WaveEncNoExtensible",
         {L"When source has Extensible", L"Never"}},
        {L"Enable RIFF64 Support",
         SupportLargeFiles,
         {L"No", L"Yes: RIFF64 will be used for files larger than 4GB"}},
    };
    static constexpr EncoderDescription description = {
        .Extension = L".wav", .IsLossless = true, .Options = options};
    return description;
}

// Adds a filler chunk that a ds64 chunk with 64-bit sizes will replace if the file exceeds 4 GiB.
void clEncoder_Wave::AddFiller(std::vector<Chunk> &chunks)
{
    chunks_.MayGrowLarge = ChosenOption(SupportLargeFiles) != 0;
    if (!chunks_.MayGrowLarge)
        return;
    const int64_t format = chunks_.IndexOf("fmt ");
    // The index is found in chunks_ but used in the passed list, so both must agree up to the
    // format chunk.
    chunks.insert(chunks.begin() + format + 1, chunks_.Make("JUNK", XMem(28)));
}
