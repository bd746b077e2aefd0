// The modules of the converter, and some that do what a test needs.

#include "apps/converter/module_list.h"
#include "core/file.h"
#include "core/files.h"
#include "engine/effect.h"
#include "engine/encoder.h"
#include "tags/tag.h"

#include <csignal>

#include <unistd.h>

namespace
{

class DeleteSource : public clDSP
{
public:
    bool AfterConversion(STQxEncoderFluid &fluid) override { return fluid.Error || DeleteFile(fluid.Source); }
};

// Writes what it hears at the end of the batch into the file that its options name.
class ListBatch : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override
    {
        if (name != L"BatchEndConversion")
            return false;
        NTag files;
        files.FromRaw(value.Data, value.Number);
        const std::string text = PathToOS(files.ToDebugText());
        const XStr path = XListElementValue(value.Text1).Value(L"to");
        return XFile::WriteFileAtomic(path, text.data(), text.size()) || Fail(L"No list: " + path);
    }
};

// Breaks finished outputs of that name.
class Spoil : public clDSP
{
public:
    bool AfterConversion(STQxEncoderFluid &fluid) override
    {
        XFile file;
        return !fluid.Destination.Contains(L"spoilt") ||
               (file.OpenAlways(fluid.Destination) && file.WriteAt(file.GetSize() / 2, "broken", 6));
    }
};

class Crash : public clDSP
{
public:
    bool PassAudioBlock(STQxAudioBlock &) override { return raise(SIGKILL) == 0; }
};

// Measures the loudness of outputs, so far as the batch knows.
class MeasureOutputs : public clEncoder
{
    const EncoderDescription &Describe() const override
    {
        static constexpr EncoderDescription About = {L".IGNORE"};
        return About;
    }
    bool Begin(STQxEncoderFluid &fluid) override
    {
        // Each output is measured before it is verified.
        return XFile().Create(fluid.Source + L".measured");
    }
    bool Encode(XAudioBlock &, STQxAudioBlock &) override { return true; }
    bool End(STQxEncoderFluid &) override { return true; }
};

class LossyWave : public clEncoder_Wave
{
    const EncoderDescription &Describe() const override
    {
        static constexpr EncoderDescription About = {L".wav"};
        return About;
    }
};

constexpr auto AllEncoders = [] {
    std::array<STEncoderModule, std::size(Encoders) + 2> all = {Encoder<MeasureOutputs>(L"[ReplayGain]"),
                                                                Encoder<LossyWave>(L"Lossy Wave")};
    std::copy(std::begin(Encoders), std::end(Encoders), all.begin() + 2);
    return all;
}();

constexpr STDSPModule TestEffects[] = {
    Effect<clDSP_IDTagProcessing>(L"ID Tag Processing"),
    Effect<clDSP>(L"ReplayGain"),
    Effect<clDSP>(L"Verify Output Integrity"),
    Effect<DeleteSource>(L"Delete Source File"),
    Effect<ListBatch>(L"List Batch"),
    Effect<Spoil>(L"Spoil"),
    Effect<Crash>(L"Crash"),
};

}   // namespace

const ModuleTables &BuiltInModules()
{
    static constexpr ModuleTables Tables = {Decoders, AllEncoders, PseudoEncoders, TestEffects};
    return Tables;
}
