/*
 * Adapts the C interface of VST 2 to VSTPlugin. LoadVST2 finds the entry function and checks the
 * effect it returns; calls then go through the effect's dispatcher and function pointers. In the
 * other direction, the plug-in asks HostCallback, which answers from the global transport and
 * editor window. Start sets the sample rate and creates the buffers, so it must precede Process,
 * which also advances the transport.
 */
#include "channel_buffers.h"
#include "editor_window.h"
#include "vst_plugin.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include <dlfcn.h>
#include <pluginterfaces/fst/fst.h>

namespace
{

// The first byte of a state specifies the format of the rest.
constexpr char ChunkState = 'C';       // the plug-in's own data
constexpr char ParameterState = 'P';   // a float for each parameter

// These variables are global, because plug-ins call the host before their instance exists.
VstTimeInfo transport = [] {
    VstTimeInfo time = {};
    time.sampleRate = 44100;
    time.tempo = 120;
    time.timeSigNumerator = time.timeSigDenominator = 4;
    time.flags = kVstTransportPlaying | kVstTempoValid | kVstTimeSigValid | kVstPpqPosValid;
    return time;
}();
// Null unless an editor has been opened, which also tells HostCallback whether the processing is
// offline.
EditorWindow *editorWindow = nullptr;

VstIntPtr HostCallback(AEffect *, int opcode, int index, VstIntPtr value, void *data, float)
{
    switch (opcode) {
    case audioMasterVersion:
        return kVstVersion;
    case audioMasterGetSampleRate:
        return static_cast<VstIntPtr>(transport.sampleRate);
    case audioMasterGetBlockSize:
        return Plugin::BlockFrames;
    case audioMasterGetTime:
        return reinterpret_cast<VstIntPtr>(&transport);
    case audioMasterGetCurrentProcessLevel:
        return editorWindow ? kVstProcessLevelUnknown : kVstProcessLevelOffline;
    case audioMasterCanDo:
        // Resizing the window is the only ability that the host confirms.
        return data && std::string_view(static_cast<const char *>(data)) == "sizeWindow";
    case audioMasterSizeWindow:
        if (editorWindow)
            editorWindow->Resize(index, static_cast<int>(value));
        return editorWindow != nullptr;
    default:
        return 0;
    }
}

class VST2Plugin : public VSTPlugin
{
public:
    explicit VST2Plugin(AEffect *effect) : effect_(effect) { Dispatch(effOpen); }

    std::string GetState() override;
    void SetState(const std::string &state) override;
    Channels Start(uint32_t sampleRate, uint32_t channels) override;
    float *Input(uint32_t channel) override { return inputs_.Channels()[channel]; }
    const float *Output(uint32_t channel) override { return outputs_.Channels()[channel]; }
    void Process() override;
    double Latency() const override { return effect_->initialDelay; }
    bool HasEditor() override { return effect_->flags & effFlagsHasEditor; }
    void OpenEditor(EditorWindow &window) override;
    void Idle() override { Dispatch(effEditIdle); }

private:
    VstIntPtr Dispatch(int opcode, VstIntPtr value = 0, void *data = nullptr, float number = 0)
    {
        return effect_->dispatcher(effect_, opcode, 0, value, data, number);
    }

    AEffect *const effect_;
    ChannelBuffers inputs_, outputs_;
};

// The result has at least the format byte, so it is never empty. A plug-in that announces chunks
// but returns none is saved by its parameters instead.
std::string VST2Plugin::GetState()
{
    if (effect_->flags & effFlagsProgramChunks) {
        char *chunk = nullptr;
        // The chunk is memory of the plug-in, so it is copied into the string.
        if (const VstIntPtr size = Dispatch(effGetChunk, 0, &chunk); chunk && size > 0)
            return ChunkState + std::string(chunk, static_cast<size_t>(size));
    }
    // Three parameters give 1 + 3 * 4 = 13 bytes.
    std::string state(1, ParameterState);
    for (int i = 0; i < effect_->numParams; ++i) {
        const float value = effect_->getParameter(effect_, i);
        state.append(reinterpret_cast<const char *>(&value), sizeof value);
    }
    return state;
}

void VST2Plugin::SetState(const std::string &state)
{
    // Requires a state that is not empty, since the first byte selects the format.
    std::string data = state.substr(1);
    if (state[0] == ChunkState) {
        Dispatch(effSetChunk, static_cast<VstIntPtr>(data.size()), data.data());
        return;
    }
    if (state[0] != ParameterState || data.size() % sizeof(float) != 0)
        Fail("The settings are not those of a VST 2 plug-in");
    // The number of parameters may differ from the saved one: surplus values are ignored, and
    // parameters without a value stay as they are.
    for (int i = 0; i < std::min(effect_->numParams, static_cast<int>(data.size() / sizeof(float))); ++i) {
        float value;
        std::memcpy(&value, &data[static_cast<size_t>(i) * sizeof value], sizeof value);
        effect_->setParameter(effect_, i, value);
    }
}

Plugin::Channels VST2Plugin::Start(uint32_t sampleRate, uint32_t)
{
    // The callback may be asked for the sample rate during the calls below, so transport is
    // updated first. Rate and block size are set before the effect is switched on, as VST 2
    // expects.
    transport.sampleRate = sampleRate;
    Dispatch(effSetSampleRate, 0, nullptr, static_cast<float>(sampleRate));
    Dispatch(effSetBlockSize, BlockFrames);
    Dispatch(effMainsChanged, 1);
    Dispatch(effStartProcess);
    // The buffers cover every channel that the effect declares, because processReplacing gets no
    // count. With 4 inputs and 2 outputs, Start reports 2 and 2, and the last two input buffers
    // are never filled.
    inputs_ = ChannelBuffers(effect_->numInputs);
    outputs_ = ChannelBuffers(effect_->numOutputs);
    // Additional inputs are side chains, which stay silent.
    return {std::min(inputs_.Count(), outputs_.Count()), outputs_.Count()};
}

void VST2Plugin::Process()
{
    effect_->processReplacing(effect_, inputs_.Channels(), outputs_.Channels(), BlockFrames);
    transport.samplePos += BlockFrames;
    // The position in quarter notes: at 44100 Hz and a tempo of 120, a block of 1024 samples
    // advances it by 1024 / 44100 * 120 / 60, or about 0.046.
    transport.ppqPos = transport.samplePos / transport.sampleRate * transport.tempo / 60;
}

void VST2Plugin::OpenEditor(EditorWindow &window)
{
    if (!HasEditor())
        Fail("The plug-in has no editor");
    // Set before the editor opens, so that a request to resize the window during the call is
    // already served.
    editorWindow = &window;
    Dispatch(effEditOpen, reinterpret_cast<VstIntPtr>(window.Connection()), window.Handle());
    ERect *area = nullptr;
    Dispatch(effEditGetRect, 0, &area);
    // The pointer stays null if the plug-in gives no size; the window then keeps its current one.
    if (area)
        window.Resize(area->right - area->left, area->bottom - area->top);
}

}   // namespace

std::unique_ptr<VSTPlugin> LoadVST2(const std::string &path)
{
    void *const library = LoadLibrary(path);
    // The entry function can have either name, so the second is tried when the first is absent.
    void *entry = dlsym(library, "VSTPluginMain");
    if (!entry)
        entry = dlsym(library, "main");
    AEffect *const effect =
        entry ? reinterpret_cast<AEffect *(*)(audioMasterCallback)>(entry)(HostCallback) : nullptr;
    // Checked before the object is created, because its constructor already calls the dispatcher,
    // and Process calls processReplacing without a test.
    if (!effect || effect->magic != kEffectMagic || !effect->dispatcher || !effect->processReplacing)
        Fail("This is no VST 2 plug-in: " + path);
    return std::make_unique<VST2Plugin>(effect);
}
