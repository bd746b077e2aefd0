// Enough to convert Wave files, and effects of both kinds.

#include "core/file.h"
#include "effects/resample.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"

#include <algorithm>

namespace
{

// Needs the whole audio at once.
class Reverse : public clDSP
{
    // Since this effect isn't live, it gets a file with all samples in PassNonLive() instead of
    // single blocks.
    bool IsLive(const XListElementValue &) const override { return false; }
    bool PassNonLive(const XStr &path, STQxAudioInfo &info, const XStr &, const XStr &) override
    {
        const size_t frameBytes = info.WFXEx.nBlockAlign;
        XMem samples, reversed;
        if (!XFile::LoadFile(path, samples) || samples.size() % frameBytes != 0)
            return Fail(L"No whole frames");
        // Moves whole frames, not bytes, so the channels keep their places: the stereo samples L1
        // R1 L2 R2 become L2 R2 L1 R1.
        for (auto frame = samples.end(); frame != samples.begin();) {
            frame -= static_cast<std::ptrdiff_t>(frameBytes);
            reversed.insert(reversed.end(), frame, frame + static_cast<std::ptrdiff_t>(frameBytes));
        }
        // The result takes the place of the input file.
        return XFile::WriteFileAtomic(path, reversed.data(), reversed.size());
    }
};

// Silences the first second.
class Mute : public clDSP
{
    bool BeginConversion(STQxEncoderFluid &fluid, const XStr &) override
    {
        // One second in bytes, whatever the format.
        left_ = fluid.Info->WFXEx.nAvgBytesPerSec;
        return true;
    }
    bool PassAudioBlock(STQxAudioBlock &block) override
    {
        // A block may reach past the end of the second; only its first left_ bytes are cleared.
        // Once left_ is 0, blocks pass unchanged.
        const uint32_t bytes = std::min(left_, block.Length);
        std::fill_n(block.Data, bytes, 0);
        left_ -= bytes;
        return true;
    }

    uint32_t left_ = 0;
};

}   // namespace

const ModuleTables &BuiltInModules()
{
    static constexpr STDecoderModule decoders[] = {Decoder<clDecoder_Wave>(L"Wave")};
    static constexpr STEncoderModule encoders[] = {Encoder<clEncoder_Wave>(L"Wave")};
    static constexpr STDSPModule effects[] = {Effect<Reverse>(L"Reverse"), Effect<Mute>(L"Mute"),
                                              Effect<clDSP_Resample>(L"Resample")};
    // The empty third table means no pseudo-encoders.
    static constexpr ModuleTables tables = {decoders, encoders, {}, effects};
    return tables;
}
