#include "effects/plugins/lv2/adapter.h"

#include "audio/channel_mixer.h"
#include "audio/sample_view.h"
#include "effects/bases/block_effect.h"
#include "effects/plugins/lv2/instance.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <list>
#include <utility>

namespace
{

// What lilv and plug-ins print would be taken for the worker's status and errors. The worker's own lines go
// to the descriptors, and so are not touched.
class QuietStreams
{
public:
    QuietStreams() : out_(std::exchange(stdout, Nowhere())), error_(std::exchange(stderr, Nowhere())) {}
    ~QuietStreams()
    {
        stdout = out_;
        stderr = error_;
    }

private:
    static FILE *Nowhere()
    {
        static FILE *const file = fopencookie(nullptr, "w", {});
        return file;
    }

    FILE *const out_, *const error_;
};

class clDSP_AudioUnitAdapter : public BlockEffect
{
public:
    ~clDSP_AudioUnitAdapter() override
    {
        const QuietStreams quiet;
        instances_.clear();
    }

    bool Set(std::wstring_view name, STModuleValue &value) override
    {
        if (name != Property::PlugIn)
            return BlockEffect::Set(name, value);
        const QuietStreams quiet;
        plugin_ = world_.emplace().Find(value.Text1);
        return plugin_ != nullptr;
    }

private:
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &) override;
    bool Process(STQxAudioBlock &block) override;
    void RunPiece(const double *from, double *to, size_t frames);

    std::optional<LV2World> world_;
    const LilvPlugin *plugin_ = nullptr;
    std::list<LV2Instance> instances_;
    std::vector<float *> inputs_, outputs_;   // of all instances, by channel
    XAudioChannelMixer mixer_;
    std::vector<double> read_, rendered_;
};

bool clDSP_AudioUnitAdapter::Begin(STQxEncoderFluid &fluid, const XListElementValue &)
{
    const QuietStreams quiet;
    const LV2State state = LV2State::FromText(optionText_);
    instances_.clear();
    inputs_.clear();
    outputs_.clear();
    // A mono plug-in runs once for each channel.
    do {
        const LV2Instance &instance =
            instances_.emplace_back(*world_, plugin_, input_->nSamplesPerSec, state);
        inputs_.insert(inputs_.end(), instance.Inputs.begin(), instance.Inputs.end());
        outputs_.insert(outputs_.end(), instance.Outputs.begin(), instance.Outputs.end());
    } while (inputs_.size() == instances_.size() && outputs_.size() == instances_.size() &&
             inputs_.size() < input_->nChannels);
    if (outputs_.size() != input_->nChannels) {
        XWaveFormat format = input_;
        format.SetChannels(static_cast<uint16_t>(outputs_.size()));
        ChangeFormat(fluid, format);
    }
    return true;
}

void clDSP_AudioUnitAdapter::RunPiece(const double *from, double *to, size_t frames)
{
    for (size_t frame = 0; frame < frames; ++frame)
        for (float *input : inputs_)
            input[frame] = static_cast<float>(*from++);
    for (LV2Instance &instance : instances_)
        instance.Run(static_cast<uint32_t>(frames));
    for (size_t frame = 0; frame < frames; ++frame)
        for (const float *output : outputs_)
            *to++ = output[frame];
}

bool clDSP_AudioUnitAdapter::Process(STQxAudioBlock &block)
{
    if (!mixer_.Mix(AudioOf(block), static_cast<uint16_t>(inputs_.size())))
        return Fail(L"Unsupported channel order", "Wrapper");
    const size_t frames = mixer_.OutputBlock().Frames();
    read_.resize(frames * inputs_.size());
    rendered_.resize(frames * outputs_.size());
    XSampleView(mixer_.OutputBlock()).GetSamples(0, read_.size(), read_.data());
    {
        const QuietStreams quiet;
        for (size_t at = 0; at < frames; at += LV2Instance::MaxFrames)
            RunPiece(&read_[at * inputs_.size()], &rendered_[at * outputs_.size()],
                     std::min<size_t>(frames - at, LV2Instance::MaxFrames));
    }
    if (!std::ranges::all_of(rendered_, [](double sample) { return std::isfinite(sample); }))
        return Fail(L"rendering failure", "Wrapper");
    WriteSamples(block, rendered_);
    return true;
}

XStr SelfTestAudioUnits()
{
    LV2World world;
    for (const auto &[names, plugin] : world.Effects()) {
        try {
            LV2Instance{world, plugin, 44100, {}};
        } catch (const std::runtime_error &) {
            return L"Loading LV2 plug-in failed\nUnit name: " + names.ShorterName;
        }
    }
    return world.Effects().empty() ? L"Unable to test LV2 - please install some LV2 effects and try again"
                                   : L"";
}

}   // namespace

PlugInHost LV2Host()
{
    return {"LV2", LV2Prefix, Effect<clDSP_AudioUnitAdapter>(L"Audio Unit Adapter"), ListLV2PlugIns,
            SelfTestAudioUnits};
}
