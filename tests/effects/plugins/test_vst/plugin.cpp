// A talkative VST 2 effect that makes stereo of mono: the left channel is the input, the right one is its
// echo after 100 frames. Its state names a way to fail.

#include <cmath>
#include <csignal>
#include <cstdio>
#include <deque>
#include <string>

#include <pluginterfaces/fst/fst.h>

static std::string fault;
static std::deque<float> echo(100);

static VstIntPtr Dispatch(AEffect *, int opcode, int, VstIntPtr size, void *data, float)
{
    if (opcode == effSetChunk)
        fault.assign(static_cast<const char *>(data), static_cast<size_t>(size));
    return 0;
}

static void Process(AEffect *, float **inputs, float **outputs, int frames)
{
    std::puts("chatter");
    std::fflush(stdout);
    if (fault == "crash")
        std::raise(SIGKILL);
    for (int i = 0; i < frames; ++i) {
        echo.push_back(inputs[0][i]);
        outputs[0][i] = fault == "rubbish" ? NAN : inputs[0][i];
        outputs[1][i] = echo.front();
        echo.pop_front();
    }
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
