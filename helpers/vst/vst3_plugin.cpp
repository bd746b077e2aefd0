/*
 * Hosts a VST 3 effect for offline processing. LoadVST3 opens the library and gets its factory,
 * from which VST3Plugin creates the component and its controller. Start must come before Process,
 * as it negotiates channels and allocates the buffers that Input and Output expose; each Process
 * then handles one block of BlockFrames. OpenEditor must come before Idle, which runs the editor's
 * events. Edits from the editor gather in edits_ and reach the component with the next Process,
 * whether the caller or Idle starts it.
 */
#include "channel_buffers.h"
#include "vst3_host_objects.h"
#include "vst_plugin.h"

#include <cstring>
#include <filesystem>
#include <optional>
#include <string_view>

#include <dlfcn.h>
#include <pluginterfaces/vst/ivstprocesscontext.h>
#include <sys/utsname.h>

using namespace vst3;

namespace
{

// The audio buses of one direction. The first is the main bus. Other inputs get silence, and other outputs
// are ignored.
struct Buses {
    // Both vectors have one entry per bus in the same order. Those in BusBuffers hold channel
    // pointers taken from Buffers, so the two must be kept together.
    std::vector<ChannelBuffers> Buffers;
    std::vector<AudioBusBuffers> BusBuffers;

    uint32_t MainChannels() const { return Buffers.empty() ? 0 : Buffers[0].Count(); }
};

class VST3Plugin : public VSTPlugin
{
public:
    explicit VST3Plugin(IPluginFactory &factory);

    std::string GetState() override;
    void SetState(const std::string &state) override;
    Channels Start(uint32_t sampleRate, uint32_t channels) override;
    // Valid only after Start, and only if the plug-in has a main bus in this direction, as
    // Buffers[0] is not checked.
    float *Input(uint32_t channel) override { return inputs_.Buffers[0].Channels()[channel]; }
    const float *Output(uint32_t channel) override { return outputs_.Buffers[0].Channels()[channel]; }
    void Process() override;
    double Latency() const override { return processor_->getLatencySamples(); }
    bool HasEditor() override;
    void OpenEditor(EditorWindow &window) override;
    void Idle() override;

private:
    void CreateController(IPluginFactory &factory);
    void RequestChannels(uint32_t channels);
    Buses ActivateBuses(BusDirection direction);

    HostApplication host_;
    // The plug-in's controller writes to edits_ as its component handler, and the component reads
    // the same object as its input changes.
    ParameterChanges edits_, outputChanges_;
    IComponent *component_ = nullptr;
    // Another interface of the same object as component_.
    FUnknownPtr<IAudioProcessor> processor_;
    IEditController *controller_ = nullptr;
    IPlugView *view_ = nullptr;
    // Optional because the frame needs a window, which is first known in OpenEditor.
    std::optional<EditorFrame> frame_;
    Buses inputs_, outputs_;
    // The position in it advances by one block with each successful Process.
    ProcessContext transport_ = {};
};

// Returns null if the factory can't create the class with this interface. Otherwise the caller
// owns the reference.
template <class Interface>
Interface *Create(IPluginFactory &factory, const TUID classId)
{
    void *object = nullptr;
    return factory.createInstance(classId, Interface::iid, &object) == kResultOk
               ? static_cast<Interface *>(object)
               : nullptr;
}

VST3Plugin::VST3Plugin(IPluginFactory &factory)
{
    // The context is set before the first object is created, so that the plug-in already knows its
    // host then. Older factories lack this interface and are used without it.
    if (const FUnknownPtr<IPluginFactory3> newer(&factory); newer)
        newer->setHostContext(&host_);
    // Takes the first class of the effect category that can be created; the others are not tried.
    for (int32 i = 0; i < factory.countClasses() && !component_; ++i) {
        PClassInfo info;
        if (factory.getClassInfo(i, &info) == kResultOk &&
            std::string_view(info.category) == kVstAudioEffectClass)
            component_ = Create<IComponent>(factory, info.cid);
    }
    // The order matters: the component is initialized before it is asked for its audio processor.
    // An effect without that interface is refused.
    if (!component_ || component_->initialize(&host_) != kResultOk || !(processor_ = component_))
        Fail("Could not create the plug-in's effect");
    CreateController(factory);
}

// The controller is either the component itself, or a separate object that is connected to it.
void VST3Plugin::CreateController(IPluginFactory &factory)
{
    TUID classId;
    // Stays null if the class can't be created, which leads to the else branch below.
    if (component_->getControllerClassId(classId) == kResultOk)
        controller_ = Create<IEditController>(factory, classId);
    if (controller_ && controller_->initialize(&host_) == kResultOk) {
        const FUnknownPtr<IConnectionPoint> component(component_), controller(controller_);
        if (component && controller) {
            // Messages go both ways, so each side has to be told about the other.
            component->connect(controller);
            controller->connect(component);
        }
    } else {
        // Asks the component itself for the controller interface, and gives null if it has none.
        // take hands the reference over to controller_, otherwise the temporary would release it.
        controller_ = FUnknownPtr<IEditController>(component_).take();
    }
    if (controller_)
        controller_->setComponentHandler(&edits_);
}

// A state consists of the length of the component's state, that state, and the controller's state.
std::string VST3Plugin::GetState()
{
    // The streams can be local variables: they start with a reference of their own, so the
    // plug-in's releases don't destroy them.
    MemoryStream component, controller;
    if (component_->getState(&component) != kResultOk)
        Fail("The plug-in does not give its settings");
    // A controller's failure is tolerated. Whatever it had written is dropped, and SetState takes
    // an empty part as no controller state.
    if (controller_ && controller_->getState(&controller) != kResultOk)
        controller.Bytes.clear();
    // Without the length SetState could not separate the two parts. States of 300 and 20 bytes
    // give 4 + 300 + 20 = 324 bytes.
    const auto length = static_cast<uint32_t>(component.Bytes.size());
    return std::string(reinterpret_cast<const char *>(&length), sizeof length) + component.Bytes +
           controller.Bytes;
}

void VST3Plugin::SetState(const std::string &state)
{
    uint32_t length = 0;
    // Copies fewer than 4 bytes if the text is shorter. The next check then fails whatever the
    // length became, since it demands at least 4 bytes.
    state.copy(reinterpret_cast<char *>(&length), sizeof length);
    if (state.size() < sizeof length + length)
        Fail("The settings are not those of a VST 3 plug-in");
    MemoryStream component(state.substr(sizeof length, length));
    MemoryStream controller(state.substr(sizeof length + length));
    if (length && component_->setState(&component) != kResultOk)
        Fail("The plug-in refuses its settings");
    if (!controller_)
        return;
    // The component has read from this stream, so it is rewound before the controller reads the
    // same bytes.
    component.seek(0, IBStream::kIBSeekSet, nullptr);
    // Brings the controller's parameters in line with the component, before the controller's own
    // state is applied on top.
    controller_->setComponentState(&component);
    if (!controller.Bytes.empty())
        controller_->setState(&controller);
}

// If the plug-in refuses this number of channels, it uses its own.
void VST3Plugin::RequestChannels(uint32_t channels)
{
    // Indexed by direction. The arrangements of all buses are collected, as setBusArrangements
    // takes the complete lists even though only the main buses change.
    std::vector<SpeakerArrangement> speakers[2];
    for (const BusDirection direction : {kInput, kOutput}) {
        for (int32 bus = 0; bus < component_->getBusCount(kAudio, direction); ++bus)
            processor_->getBusArrangement(direction, bus, speakers[direction].emplace_back());
        // Without a main bus on both sides there is nothing to match. From 64 channels on, the
        // shift below would exceed the 64 bits of an arrangement.
        if (speakers[direction].empty() || channels >= 64)
            return;
    }
    if (SpeakerArr::getChannelCount(speakers[kInput][0]) == static_cast<int32>(channels))
        return;
    // Each bit is one speaker, so the lowest bits are set: 2 channels give binary 11, left and
    // right, and 6 give 111111, which is 5.1. Mono has a speaker bit of its own.
    speakers[kInput][0] = speakers[kOutput][0] =
        channels == 1 ? SpeakerArr::kMono : (SpeakerArrangement{1} << channels) - 1;
    processor_->setBusArrangements(speakers[kInput].data(), static_cast<int32>(speakers[kInput].size()),
                                   speakers[kOutput].data(), static_cast<int32>(speakers[kOutput].size()));
}

Buses VST3Plugin::ActivateBuses(BusDirection direction)
{
    Buses buses;
    for (int32 bus = 0; bus < component_->getBusCount(kAudio, direction); ++bus) {
        BusInfo info = {};
        component_->getBusInfo(kAudio, direction, bus, info);
        // Activates the main bus and deactivates the others. Those still get buffers below,
        // because Process passes every bus to the plug-in.
        component_->activateBus(kAudio, direction, bus, bus == 0);
        AudioBusBuffers &busBuffers = buses.BusBuffers.emplace_back();
        // This is the plug-in's actual channel count, which can differ from the requested one.
        busBuffers.numChannels = info.channelCount;
        busBuffers.channelBuffers32 = buses.Buffers.emplace_back(info.channelCount).Channels();
    }
    return buses;
}

Plugin::Channels VST3Plugin::Start(uint32_t sampleRate, uint32_t channels)
{
    // The flags tell the plug-in which fields of the context it may use. Tempo and time signature
    // are fixed at 120 and 4/4.
    transport_.state = ProcessContext::kPlaying | ProcessContext::kTempoValid |
                       ProcessContext::kTimeSigValid | ProcessContext::kProjectTimeMusicValid;
    transport_.sampleRate = sampleRate;
    transport_.tempo = 120;
    transport_.timeSigNumerator = transport_.timeSigDenominator = 4;

    // Arrangement and setup can be changed only while the plug-in is inactive, so both come before
    // setActive. The buses are read after the request, when their channel counts are settled.
    RequestChannels(channels);
    ProcessSetup setup = {kOffline, kSample32, BlockFrames, transport_.sampleRate};
    if (processor_->setupProcessing(setup) != kResultOk)
        Fail("The plug-in refuses the sample rate or format");
    inputs_ = ActivateBuses(kInput);
    outputs_ = ActivateBuses(kOutput);
    if (component_->setActive(true) != kResultOk)
        Fail("Could not activate the plug-in");
    processor_->setProcessing(true);
    // The caller must go by these counts instead of the number it asked for. A direction without
    // buses gives 0.
    return {inputs_.MainChannels(), outputs_.MainChannels()};
}

void VST3Plugin::Process()
{
    ProcessData data;
    data.processMode = kOffline;
    data.symbolicSampleSize = kSample32;
    data.numSamples = BlockFrames;
    data.numInputs = static_cast<int32>(inputs_.BusBuffers.size());
    data.numOutputs = static_cast<int32>(outputs_.BusBuffers.size());
    data.inputs = inputs_.BusBuffers.data();
    data.outputs = outputs_.BusBuffers.data();
    data.inputParameterChanges = &edits_;
    data.outputParameterChanges = &outputChanges_;
    data.processContext = &transport_;
    if (processor_->process(data) != kResultOk)
        Fail("The plug-in could not process the audio");
    // Cleared after the call so that each edit is delivered once. What the plug-in reports as
    // output changes is discarded.
    edits_.Clear();
    outputChanges_.Clear();
    transport_.projectTimeSamples += BlockFrames;
    // Musical time counts quarter notes: at 48000 Hz, 96000 samples are 2 seconds, which at tempo
    // 120 gives 4. It is computed anew from the sample count, so rounding errors don't add up.
    transport_.projectTimeMusic =
        static_cast<double>(transport_.projectTimeSamples) / transport_.sampleRate * transport_.tempo / 60;
}

bool VST3Plugin::HasEditor()
{
    // The view is created once and kept, so OpenEditor uses the same view that was checked here.
    if (controller_ && !view_)
        view_ = controller_->createView(ViewType::kEditor);
    return view_ && view_->isPlatformTypeSupported(kPlatformTypeX11EmbedWindowID) == kResultTrue;
}

void VST3Plugin::OpenEditor(EditorWindow &window)
{
    if (!HasEditor())
        Fail("The plug-in has no editor");
    // The frame must be set before attached, because a plug-in may register its descriptors and
    // timers while it attaches.
    view_->setFrame(&frame_.emplace(window));
    if (view_->attached(window.Handle(), kPlatformTypeX11EmbedWindowID) != kResultOk)
        Fail("Could not open the plug-in's editor");
    if (ViewRect size; view_->getSize(&size) == kResultOk)
        window.Resize(size.getWidth(), size.getHeight());
}

void VST3Plugin::Idle()
{
    // Requires OpenEditor, since frame_ is empty before. Handlers that run here may call
    // performEdit, so their edits are already seen by the check below.
    frame_->Dispatch();
    // The component, whose state is saved, gets edits only together with audio.
    if (edits_.getParameterCount() > 0)
        Process();
}

std::string FindLibrary(const std::filesystem::path &bundle)
{
    // With an error code the check doesn't throw. A path that is missing or a plain file is
    // returned as it is, and loading it decides.
    std::error_code error;
    if (!std::filesystem::is_directory(bundle, error))
        return bundle;
    utsname system;
    uname(&system);
    // On a 64-bit PC, Name.vst3 gives Name.vst3/Contents/x86_64-linux/Name.so.
    return bundle / "Contents" / (std::string(system.machine) + "-linux") / (bundle.stem() += ".so");
}

}   // namespace

std::unique_ptr<VSTPlugin> LoadVST3(const std::string &bundle)
{
    void *const library = LoadLibrary(FindLibrary(bundle));
    const auto enter = reinterpret_cast<bool (*)(void *)>(dlsym(library, "ModuleEntry"));
    const auto getFactory = reinterpret_cast<IPluginFactory *(*)()>(dlsym(library, "GetPluginFactory"));
    // ModuleEntry is optional, but if present it must succeed before the factory is requested.
    IPluginFactory *const factory = getFactory && (!enter || enter(library)) ? getFactory() : nullptr;
    if (!factory)
        Fail("This is no VST 3 plug-in: " + bundle);
    return std::make_unique<VST3Plugin>(*factory);
}
