// Two modules that naming uses: an effect that changes tags, and an encoder that reports its output size.

#include "core/text/options.h"
#include "engine/bases/effect.h"
#include "engine/bases/encoder.h"
#include "engine/module_tables.h"
#include "tags/tag.h"

namespace
{

class TagProcessing : public clDSP
{
public:
    // Adds a tag, and another one with the other options that it received.
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) override
    {
        NTag tags;
        tags.FromRaw(conversion.TagData);
        const XListElementValue asked(options);
        tags.SetValue(L"mood", asked.Value(L"mood"));
        tags.SetValue(L"asked", options);
        conversion.TagData = tags.ToRaw();
        return true;
    }
};

class SteadyEncoder : public clEncoder
{
    const EncoderDescription &Describe() const override
    {
        static constexpr EncoderDescription about = {L".steady"};
        return about;
    }
    bool Begin(STQxEncoderFluid &) override { return false; }
    bool Encode(XAudioBlock &, STQxAudioBlock &) override { return false; }
    bool End(STQxEncoderFluid &) override { return false; }
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &, int64_t ms) override
    {
        return options.IntValue(L"k") * ms / 8;
    }
};

}   // namespace

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = {
        {}, {Encoder<SteadyEncoder>(L"Steady")}, {}, {Effect<TagProcessing>(L"ID Tag Processing")}};
    return tables;
}
