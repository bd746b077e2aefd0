#pragma once

#include "effects/plugins/lv2/description.h"

#include <deque>
#include <memory>

#include <lilv/lilv.h>
#include <lv2/urid/urid.h>

struct LilvDeleter {
    void operator()(LilvWorld *world) const { lilv_world_free(world); }
    void operator()(LilvNode *node) const { lilv_node_free(node); }
    void operator()(LilvNodes *nodes) const { lilv_nodes_free(nodes); }   // lilv declares these as void
    void operator()(LilvState *state) const { lilv_state_free(state); }
    void operator()(LilvInstance *instance) const { lilv_instance_free(instance); }
};
template <class Object>
using LilvPointer = std::unique_ptr<Object, LilvDeleter>;

enum class LV2PortKind { AudioIn, AudioOut, ControlIn, Scratch, EventsIn, EventsOut, Unused, Unknown };

// The installed bundles, read by lilv. Not thread-safe.
class LV2World
{
public:
    struct Effect {
        PlugIn Names;
        const LilvPlugin *Plugin;
    };

    LV2World();
    LV2World(const LV2World &) = delete;
    LV2World &operator=(const LV2World &) = delete;

    // Lists the effects that have audio inputs and outputs and require only supported features.
    std::vector<Effect> ListEffects();
    // Return null if there is no such effect.
    const LilvPlugin *Find(const XStr &path);
    const LilvPlugin *FindByURI(const std::string &uri);

    LV2PortKind KindOf(const LilvPlugin *plugin, const LilvPort *port);
    LV2Control DescribeControl(const LilvPlugin *plugin, const LilvPort *port);
    std::map<XStr, LV2State> ReadPresets(const LilvPlugin *plugin);

    LilvWorld *Handle() const { return world_.get(); }
    const LilvNode *Node(const char *uri);
    LV2_URID Id(const char *uri);
    LV2_URID_Map Map;
    LV2_URID_Unmap Unmap;

private:
    bool IsUsable(const LilvPlugin *plugin);
    XStr UnitOf(const LilvPlugin *plugin, const LilvPort *port);

    LilvPointer<LilvWorld> world_;
    std::map<std::string, LilvPointer<LilvNode>> nodes_;
    std::deque<std::string> uris_;   // the index is the id minus 1; a deque keeps their addresses
};
