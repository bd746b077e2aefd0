// An effect for tests, as VST 2 and as LV2. It converts mono to stereo: the left channel is the input, and
// the right one is its echo after 100 frames. It prints text, has a latency, and works only with blocks of
// the size that the host announced. Its state, or its only control, selects a fault to simulate.

#include <cmath>
#include <csignal>
#include <cstdio>
#include <deque>
#include <string>

#include <lv2/core/lv2.h>
#include <pluginterfaces/fst/fst.h>
#include <unistd.h>

static std::string fault;
constexpr size_t latency = 5000, echoDelay = 100;
static std::deque<float> history(latency + echoDelay);
static int blockSize = 0;   // set by the host, or else the size of the first block

static void Process(AEffect *, float **inputs, float **outputs, int frames)
{
    std::puts("chatter");
    std::fflush(stdout);
    if (fault == "crash")
        std::raise(SIGKILL);
    // Shortens the host's time limit to one second. If the host has set no limit, the plug-in crashes.
    while (fault == "hang")
        alarm(1) ? pause() : std::raise(SIGKILL);
    if (!blockSize)
        blockSize = frames;
    for (int i = 0; i < frames; ++i) {
        history.push_back(frames == blockSize ? inputs[0][i] : 0);
        outputs[0][i] = fault == "rubbish" ? NAN : fault == "hum" ? 0.1F : history[echoDelay];
        outputs[1][i] = history.front();
        history.pop_front();
    }
}

static VstIntPtr Dispatch(AEffect *, int opcode, int, VstIntPtr size, void *data, float)
{
    if (opcode == effSetBlockSize)
        blockSize = static_cast<int>(size);
    if (opcode == effSetChunk)
        fault.assign(static_cast<const char *>(data), static_cast<size_t>(size));
    return 0;
}

extern "C" AEffect *VSTPluginMain(audioMasterCallback)
{
    static AEffect effect;
    effect.magic = kEffectMagic;
    effect.dispatcher = Dispatch;
    effect.processReplacing = Process;
    effect.flags = effFlagsCanReplacing | effFlagsProgramChunks;
    effect.numInputs = 1;
    effect.numOutputs = 2;
    effect.initialDelay = latency;
    return &effect;
}

static float *ports[5];   // input, left, right, fault, latency

const LV2_Descriptor *lv2_descriptor(uint32_t index)
{
    static LV2_Descriptor descriptor;
    descriptor.URI = "urn:test:echo";
    descriptor.instantiate = [](auto...) -> LV2_Handle { return ports; };
    descriptor.connect_port = [](LV2_Handle, uint32_t port, void *data) {
        ports[port] = static_cast<float *>(data);
    };
    descriptor.run = [](LV2_Handle, uint32_t frames) {
        constexpr const char *faults[] = {"", "crash", "hang", "rubbish", "hum"};
        fault = faults[static_cast<int>(*ports[3])];
        Process(nullptr, ports, ports + 1, static_cast<int>(frames));
        *ports[4] = latency;
    };
    return index == 0 ? &descriptor : nullptr;
}
