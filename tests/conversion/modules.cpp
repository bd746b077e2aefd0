// The modules of the converter, and additional ones for the tests.

#include "apps/shared/modules.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "engine/bases/effect.h"
#include "engine/bases/encoder.h"
#include "formats/concatenate/decoder.h"
#include "formats/wave/encoder.h"
#include "support/eventually.h"
#include "tags/tag.h"

#include <csignal>

#include <unistd.h>

namespace
{

// Writes the list of files that it gets at the end of a batch to the file that its options name.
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

// Damages finished outputs with "spoilt" in their paths.
class Spoil : public clDSP
{
public:
    bool AfterConversion(STQxEncoderFluid &conversion) override
    {
        XFile file;
        return !conversion.Destination.Contains(L"spoilt") ||
               (file.OpenAlways(conversion.Destination) && file.WriteAt(file.GetSize() / 2, "broken", 6));
    }
};

class Crash : public clDSP
{
public:
    bool PassAudioBlock(STQxAudioBlock &) override { return raise(SIGKILL) == 0; }
};

// Waits in the middle of a conversion while there is a file "hold" beside the source.
class Hold : public clDSP
{
public:
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &) override
    {
        file_ = GetParentFolder(conversion.Source) + L"hold";
        return true;
    }
    bool PassAudioBlock(STQxAudioBlock &) override
    {
        return Eventually([this] { return !FileExists(file_); });
    }

private:
    XStr file_;
};

class LossyWave : public clEncoder_Wave
{
    const EncoderDescription &Describe() const override
    {
        static constexpr EncoderDescription about = {L".wav"};
        return about;
    }
};

}   // namespace

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = [] {
        ModuleTables modules = SharedModules();
        modules.Encoders.push_back(Encoder<LossyWave>(L"Lossy Wave"));
        modules.Decoders.push_back(Decoder<clDecoder_Concat>(L"Concat"));
        modules.Effects.insert(modules.Effects.begin(), {
                                                            Effect<ListBatch>(L"List Batch"),
                                                            Effect<Spoil>(L"Spoil"),
                                                            Effect<Crash>(L"Crash"),
                                                            Effect<Hold>(L"Hold"),
                                                        });
        return modules;
    }();
    return tables;
}
