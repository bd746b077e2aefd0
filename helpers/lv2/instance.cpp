/*
 * Hosts one LV2 plug-in through lilv. The constructor prepares the options and features,
 * instantiates the plug-in, connects its ports, restores its state and activates it; after that,
 * each Run processes one block in the connected buffers. Work that the plug-in schedules collects
 * in requests_, and the answers to it in responses_, until RunScheduledWork delivers them.
 */
#include "instance.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include <lv2/atom/atom.h>
#include <lv2/buf-size/buf-size.h>
#include <lv2/parameters/parameters.h>
#include <lv2/state/state.h>

// Serves both as the function that schedules work and as the one that takes responses; the handle
// says which queue is meant. The data is copied, because the plug-in may reuse its memory after
// the call.
static LV2_Worker_Status Enqueue(void *queue, uint32_t size, const void *data)
{
    const auto *const bytes = static_cast<const uint8_t *>(data);
    static_cast<std::vector<XMem> *>(queue)->emplace_back(bytes, bytes + size);
    return LV2_WORKER_SUCCESS;
}

LV2Instance::LV2Instance(LV2World &world, const LilvPlugin *plugin, uint32_t sampleRate,
                         const LV2State &state)
    : world_(world), sampleRate_(static_cast<float>(sampleRate)), schedule_{&requests_, Enqueue}
{
    const auto option = [&](const char *key, const char *type, const void *value) {
        return LV2_Options_Option{LV2_OPTIONS_INSTANCE, 0, world.Id(key), 4, world.Id(type), value};
    };
    // The options and features hold the addresses of members, which must therefore stay where they
    // are while the plug-in exists. Minimum, maximum and nominal length share one variable, as
    // each block has the same length. The empty entry ends the list.
    options_ = {option(LV2_BUF_SIZE__minBlockLength, LV2_ATOM__Int, &blockLength_),
                option(LV2_BUF_SIZE__maxBlockLength, LV2_ATOM__Int, &blockLength_),
                option(LV2_BUF_SIZE__nominalBlockLength, LV2_ATOM__Int, &blockLength_),
                option(LV2_PARAMETERS__sampleRate, LV2_ATOM__Float, &sampleRate_),
                {}};
    features_ = {{LV2_URID__map, &world.Map},
                 {LV2_URID__unmap, &world.Unmap},
                 {LV2_OPTIONS__options, options_.data()},
                 {LV2_WORKER__schedule, &schedule_},
                 {LV2_BUF_SIZE__boundedBlockLength, nullptr},
                 {LV2_BUF_SIZE__fixedBlockLength, nullptr},
                 {LV2_BUF_SIZE__powerOf2BlockLength, nullptr},
                 {LV2_STATE__loadDefaultState, nullptr}};
    // Takes the addresses only now that features_ is complete, since its growth could move the
    // elements. The plug-in finds the end of the list by the null pointer.
    for (const LV2_Feature &feature : features_)
        featureList_.push_back(&feature);
    featureList_.push_back(nullptr);

    instance_.reset(lilv_plugin_instantiate(plugin, sampleRate, featureList_.data()));
    if (!instance_)
        Fail(std::string("Loading LV2 plug-in failed: ") + lilv_node_as_uri(lilv_plugin_get_uri(plugin)));
    ConnectPorts(plugin, state);
    const LilvPointer<LilvState> own(
        state.PlugInState.empty()
            ? lilv_state_new_from_world(world.Handle(), &world.Map, lilv_plugin_get_uri(plugin))
            : lilv_state_new_from_string(world.Handle(), &world.Map, state.PlugInState.c_str()));
    // No function for setting port values is passed, so this restores just the plug-in's internal
    // state. The controls have their values from ConnectPorts.
    if (own)
        lilv_state_restore(own.get(), instance_.get(), nullptr, nullptr, 0, featureList_.data());
    lilv_instance_activate(instance_.get());
    // Restoring or activating may already have scheduled work, which is done before the first
    // block.
    RunScheduledWork();
}

void LV2Instance::ConnectPorts(const LilvPlugin *plugin, const LV2State &state)
{
    constexpr size_t eventFloats = 1 << 16;
    // Sized once, before any address is handed out. Likewise each buffer gets its final size
    // before its address goes to the plug-in, Inputs, Outputs or latency_.
    ports_.resize(lilv_plugin_get_num_ports(plugin));
    for (uint32_t i = 0; i < ports_.size(); ++i) {
        const LilvPort *const port = lilv_plugin_get_port_by_index(plugin, i);
        auto &[kind, buffer] = ports_[i];
        kind = world_.KindOf(plugin, port);
        if (kind != LV2PortKind::Unused)
            buffer.resize(kind == LV2PortKind::EventsOut ? eventFloats : Plugin::BlockFrames);
        if (kind == LV2PortKind::AudioIn || kind == LV2PortKind::AudioOut)
            (kind == LV2PortKind::AudioIn ? Inputs : Outputs).push_back(buffer.data());
        if (kind == LV2PortKind::ControlIn) {
            const LV2Control control = world_.DescribeControl(plugin, port);
            const auto chosen = state.Controls.find(control.Symbol);
            // A control uses the first element of its buffer. Stored values are limited to the
            // control's range; one without a stored value gets the default.
            buffer[0] = chosen == state.Controls.end()
                            ? control.Default
                            : std::clamp(chosen->second, control.Minimum, control.Maximum);
        }
        lilv_instance_connect_port(instance_.get(), i, buffer.data());
    }
    if (lilv_plugin_has_latency(plugin))
        latency_ = ports_[lilv_plugin_get_latency_port_index(plugin)].Buffer.data();
}

// Nothing runs in real time here, so the work that a plug-in schedules for a worker thread is done between
// its blocks.
void LV2Instance::RunScheduledWork()
{
    const auto *const worker = static_cast<const LV2_Worker_Interface *>(
        lilv_instance_get_extension_data(instance_.get(), LV2_WORKER__interface));
    if (!worker)
        return;
    const LV2_Handle handle = lilv_instance_get_handle(instance_.get());
    // Taking the queue out leaves an empty one behind, so a call that schedules more work doesn't
    // change the vector in this loop. Requests made from here on wait for the next run.
    for (const XMem &request : std::exchange(requests_, {}))
        worker->work(handle, Enqueue, &responses_, static_cast<uint32_t>(request.size()), request.data());
    for (const XMem &response : std::exchange(responses_, {}))
        worker->work_response(handle, static_cast<uint32_t>(response.size()), response.data());
    if (worker->end_run)
        worker->end_run(handle);
}

void LV2Instance::Run()
{
    // An event input gets an empty sequence, and an event output gets a chunk with the size of its buffer.
    for (auto &[kind, buffer] : ports_) {
        if (kind != LV2PortKind::EventsIn && kind != LV2PortKind::EventsOut)
            continue;
        // Written again before each block, since the plug-in replaces the header of an output with
        // that of its own sequence. The size of an atom excludes its header of 8 bytes: an output
        // buffer of 65536 floats, or 262144 bytes, is announced as 262136.
        const LV2_Atom header =
            kind == LV2PortKind::EventsIn
                ? LV2_Atom{sizeof(LV2_Atom_Sequence_Body), world_.Id(LV2_ATOM__Sequence)}
                : LV2_Atom{static_cast<uint32_t>(buffer.size() * sizeof(float) - sizeof(LV2_Atom)),
                           world_.Id(LV2_ATOM__Chunk)};
        std::memcpy(buffer.data(), &header, sizeof header);
    }
    lilv_instance_run(instance_.get(), Plugin::BlockFrames);
    // Responses must reach the plug-in after its run and before end_run.
    RunScheduledWork();
}
