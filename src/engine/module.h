#pragma once

#include "audio/wave_format.h"
#include "core/files/placement.h"
#include "core/memory.h"
#include "core/report.h"
#include "core/text/string_list.h"
#include "engine/properties.h"

#include <map>
#include <memory>
#include <set>

// The contract between the engine and its modules: decoders, encoders and effects. The engine reaches a
// module only through these classes and finds it only in the tables of module_tables.h.

// The argument and result of Get and Set. The caller clears it before each call; properties.h says which
// members a property uses.
struct STModuleValue {
    uint32_t Index = 0;    // position in a list property, such as "Options"
    uint32_t Number = 0;   // a small number: batch id, byte count of Data, choice of an option
    int64_t InValue = 0;
    int64_t OutValue = 0;
    XStr Text1;
    XStr Text2;
    XStr Text3;
    void *Data = nullptr;
};

// The flags say what Open is for. PrepareDecode: to decode the file. ExternalPackets: to decode packets that
// the caller passes in the blocks, without a file. AudioInfo, IDTags, AudioProps: to fill Info, TagData and
// PropsData. Excerpt: only some seconds are decoded, so that the whole file need not be searched for damage.
struct STDecoderOpenRequest {
    enum { PrepareDecode = 1, ExternalPackets = 2, AudioInfo = 4, IDTags = 8, AudioProps = 16, Excerpt = 32 };

    XStr FileName;
    uint32_t Flags = 0;
    STQxAudioInfo Info{};
    XMem TagData;     // the tags, as a blob of NTag::ToRaw
    XMem PropsData;   // the same for properties of the file that are shown to the user
};

// One block of interleaved samples, passed from the decoder through the effects to the encoder. Data is owned
// by the module that filled the block last, and stays valid until the next call of that module.
struct STQxAudioBlock {
    uint8_t *Data = nullptr;   // null while no data has arrived yet, as with internet radio
    uint32_t Length = 0;       // bytes; whole frames, except perhaps in the last block
    STQxAudioInfo Info{};
    int64_t PositionMs = 0;
    bool Last = false;
    XStr ActionText;   // a status text for the user, from the decoder or encoder
};

// The running conversion, as the encoder and the effects see it.
struct STQxEncoderFluid {
    XStr Source;
    XStr Destination;   // the path to write to: a temporary one until the file is complete
    XStr FinalDestination;
    XStr Args;   // the encoder's option string
    // Format and length of the audio that will arrive. Effects that change these replace the pointer.
    STQxAudioInfo *Info = nullptr;
    // The sample type that the audio gets after effects for which the worker has it in floating point. It is
    // empty if the audio is not.
    XWaveFormat NarrowFormat;
    XMem TagData;
    XMem PropsData;
    // Set by an effect in EndConversion if the output is not wanted: it is discarded, and an existing file at
    // the destination stays. Encoders that name their output files themselves check this in their
    // EndConversion.
    bool DropsOutput = false;
    bool Error = false;
    bool MovesAudio = false;        // an effect moves the audio, so positions from the source are wrong
    bool KeepsSource = false;       // set in AfterConversion by an effect that should have deleted the source
    ReplaceableFiles Replaceable;   // existing files that the conversion may replace

    // Files that an encoder wrote besides the destination. All are moved into place together, or all removed.
    struct Companion {
        XStr Written;   // empty: there is none this time, and an older one is removed
        XStr Final;
    };
    std::vector<Companion> Companions;
};

// The argument of Property::PlannedOutputs.
struct STPlannedOutputs {
    STQxEncoderFluid Conversion;      // as far as it is known: Info may be null, tags and lengths missing
    XStrList Files;                   // the module adds its files here
    std::map<XStr, XStr> Originals;   // for those that are copies of other files than the source
    XStr NewPath;                     // of the source, if the module moves it
    // An encoder is asked again about its own files when it was asked about all sources.
    bool KnowsAllSources = false;
};

// What an effect has written at the end of a batch, as flags.
namespace BatchOutput
{
constexpr int64_t Playlist = 1;
constexpr int64_t Covers = 2;
constexpr int64_t OtherFiles = 4;
constexpr int64_t ReplayGain = 8;   // for files of an earlier run
}   // namespace BatchOutput

// The argument of Property::BatchFileName.
struct STBatchFileName {
    XStr Path;              // as in PlannedOutputs; the effect adds the number
    XStrList Outputs;       // of the batch
    std::set<XStr> Taken;   // by other batches of the run
};

// The properties that every module has. Names are case-sensitive. Get returns false for an unknown property;
// properties.h says what the result of Set means.
class Module
{
public:
    virtual ~Module() = default;
    virtual bool Get(std::wstring_view name, STModuleValue &value) = 0;
    virtual bool Set(std::wstring_view name, STModuleValue &value) = 0;
};

class DecoderModule : public Module
{
public:
    virtual bool Open(STDecoderOpenRequest &request) = 0;
    virtual bool Close(STQxEncoderFluid *conversion) = 0;   // null if nothing was converted
    virtual bool DecodeBlock(STQxAudioBlock &block) = 0;
    virtual bool SetPosition(int64_t frame) = 0;   // from the start of the decode range
    // Removes the named fields from the tags of a file, or with no names all tags.
    virtual bool DeleteATag(const XStr &path, const XStrList &names) = 0;
};

class EncoderModule : public Module
{
public:
    virtual bool BeginConversion(STQxEncoderFluid &conversion) = 0;
    virtual bool EncodeBlock(STQxAudioBlock &block) = 0;
    // Sets writeTags if the worker is to write the tags into the finished file.
    virtual bool EndConversion(STQxEncoderFluid &conversion, bool &writeTags) = 0;
};

// A live effect (Property::IsLive) gets the audio in blocks, between BeginConversion and EndConversion. Other
// effects get all of it at once, by PassNonLive.
class DSPModule : public Module
{
public:
    virtual bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) = 0;
    virtual bool PassAudioBlock(STQxAudioBlock &block) = 0;
    virtual bool EndConversion(STQxEncoderFluid &conversion) = 0;
    // Called once for each output file after the block loop, with Error set if the conversion failed. It is
    // not called if the conversion failed before that loop or was cancelled, or if the output was discarded.
    virtual bool AfterConversion(STQxEncoderFluid &conversion) = 0;
    // The file holds raw samples, which the effect changes in place.
    virtual bool PassNonLive(const XStr &renderedFile, STQxAudioInfo &info, const XStr &options,
                             const XStr &quitEvent) = 0;
};

// An entry of a module table, as Decoder<clDecoder_FLAC>(L"FLAC") creates it.
template <class Contract>
struct ModuleRecord {
    const wchar_t *Name;
    std::unique_ptr<Contract> (*Create)(const STNStdReport &report);
};
using STDecoderModule = ModuleRecord<DecoderModule>;
using STEncoderModule = ModuleRecord<EncoderModule>;
using STDSPModule = ModuleRecord<DSPModule>;

template <class Contract, class Class>
constexpr ModuleRecord<Contract> MakeRecord(const wchar_t *name)
{
    return {name, [](const STNStdReport &report) -> std::unique_ptr<Contract> {
                auto module = std::make_unique<Class>();
                module->SetReport(report);
                return module;
            }};
}
template <class Class>
constexpr STDecoderModule Decoder(const wchar_t *name)
{
    return MakeRecord<DecoderModule, Class>(name);
}
template <class Class>
constexpr STEncoderModule Encoder(const wchar_t *name)
{
    return MakeRecord<EncoderModule, Class>(name);
}
template <class Class>
constexpr STDSPModule Effect(const wchar_t *name)
{
    return MakeRecord<DSPModule, Class>(name);
}
