// The modules of the converter, and some that do what a test needs.

#include "apps/shared/modules.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "engine/bases/effect.h"
#include "engine/bases/encoder.h"
#include "formats/wave/encoder.h"
#include "tags/tag.h"

#include <csignal>

#include <unistd.h>

namespace
{

class DeleteSource : public clDSP
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::DeletesSource || clDSP::Get(name, value);
    }
    bool AfterConversion(STQxEncoderFluid &fluid) override { return fluid.Error || DeleteFile(fluid.Source); }
};

// Writes what it hears at the end of the batch into the file that its options name.
class ListBatch : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override
    {
        if (name != Property::BatchEndConversion)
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

// An effect that does nothing but ask for a pass of that encoder.
template <const Property::Name &Pass, const wchar_t *EncoderName>
class AsksForPass : public clDSP
{
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        value.Text2 = EncoderName;
        return name == Pass || clDSP::Get(name, value);
    }
};
constexpr wchar_t Measuring[] = L"[ReplayGain]";
constexpr wchar_t Verifying[] = L"Test Conversion";

}   // namespace

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = [] {
        ModuleTables modules = SharedModules();
        modules.Encoders.insert(modules.Encoders.begin(),
                                {Encoder<MeasureOutputs>(Measuring), Encoder<LossyWave>(L"Lossy Wave")});
        modules.Effects.insert(
            modules.Effects.begin(),
            {
                Effect<AsksForPass<Property::MeasuringPass, Measuring>>(L"ReplayGain"),
                Effect<AsksForPass<Property::VerifyingPass, Verifying>>(L"Verify Output Integrity"),
                Effect<DeleteSource>(L"Delete Source File"),
                Effect<ListBatch>(L"List Batch"),
                Effect<Spoil>(L"Spoil"),
                Effect<Crash>(L"Crash"),
            });
        return modules;
    }();
    return tables;
}
