// A talkative effect, as VST 2 and as LV2, that makes stereo of mono: the left channel is the input, the
// right one is its echo after 100 frames. Its state, or its only control, names a way to fail.

#include <cmath>
#include <csignal>
#include <cstdio>
#include <deque>
#include <string>

#include <lv2/core/lv2.h>
#include <pluginterfaces/fst/fst.h>
#include <unistd.h>

static std::string fault;
static std::deque<float> echo(100);

static void Process(AEffect *, float **inputs, float **outputs, int frames)
{
    std::puts("chatter");
    std::fflush(stdout);
    if (fault == "crash")
        std::raise(SIGKILL);
    // The host's time limit is shortened to a second; without one, this is a crash.
    while (fault == "hang")
        alarm(1) ? pause() : std::raise(SIGKILL);
    for (int i = 0; i < frames; ++i) {
        echo.push_back(inputs[0][i]);
        outputs[0][i] = fault == "rubbish" ? NAN : fault == "hum" ? 0.1F : inputs[0][i];
        outputs[1][i] = echo.front();
        echo.pop_front();
    }
}

static VstIntPtr Dispatch(AEffect *, int opcode, int, VstIntPtr size, void *data, float)
{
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
    return &effect;
}

static float *ports[4];   // input, left, right, fault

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
    };
    return index == 0 ? &descriptor : nullptr;
}
