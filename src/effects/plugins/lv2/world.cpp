/*
 * Finds LV2 plug-ins with lilv, filters out those that cannot be hosted, and describes their
 * controls and presets. ListEffects, Find and FindByURI share the test in IsUsable, so a plug-in
 * that is not listed cannot be found either. Node and Id cache URIs for the life of the world. The
 * free functions at the end each build a temporary world and return copies, since lilv's plug-in
 * pointers end with it.
 */
#include "effects/plugins/lv2/world.h"

#include <algorithm>
#include <cmath>

#include <lv2/atom/atom.h>
#include <lv2/buf-size/buf-size.h>
#include <lv2/options/options.h>
#include <lv2/port-groups/port-groups.h>
#include <lv2/port-props/port-props.h>
#include <lv2/presets/presets.h>
#include <lv2/state/state.h>
#include <lv2/units/units.h>
#include <lv2/worker/worker.h>

namespace
{

// A plug-in that requires a feature outside this list is not offered. A URI may be added only if
// the program that runs the plug-ins provides the feature, or they would be listed but fail to
// load.
constexpr std::string_view OfferedFeatures[] = {LV2_URID__map,
                                                LV2_URID__unmap,
                                                LV2_OPTIONS__options,
                                                LV2_BUF_SIZE__boundedBlockLength,
                                                LV2_BUF_SIZE__fixedBlockLength,
                                                LV2_BUF_SIZE__powerOf2BlockLength,
                                                LV2_WORKER__schedule,
                                                LV2_STATE__loadDefaultState,
                                                LV2_CORE__hardRTCapable,
                                                LV2_CORE__inPlaceBroken};

// The definitions of these units are installed only with the development files.
constexpr std::pair<std::string_view, const wchar_t *> CommonUnits[] = {
    {LV2_UNITS__db, L"dB"}, {LV2_UNITS__hz, L"Hz"}, {LV2_UNITS__khz, L"kHz"}, {LV2_UNITS__ms, L"ms"},
    {LV2_UNITS__s, L"s"},   {LV2_UNITS__pc, L"%"},  {LV2_UNITS__bpm, L"BPM"},
};

// Between the maker and the name in the path of an effect.
constexpr std::wstring_view TypeName = L":Effect:";

// Borrows the node. Use this for the nodes that lilv keeps, and TakeText for those that the caller
// must free.
XStr TextOf(const LilvNode *node)
{
    return node ? XStr::FromUTF8(lilv_node_as_string(node)) : XStr();
}

XStr TakeText(LilvNode *node)
{
    // The temporary owner frees the node only after its text has been copied.
    return TextOf(LilvPointer<LilvNode>(node).get());
}

float TakeNumber(LilvNode *node, float defaultValue)
{
    const LilvPointer<LilvNode> owner(node);
    const float value = node ? lilv_node_as_float(node) : defaultValue;
    // lilv gives NaN for a node that is not a number, so this covers wrong values as well as
    // missing ones.
    return std::isfinite(value) ? value : defaultValue;
}

}   // namespace

LV2World::LV2World() : world_(lilv_world_new())
{
    // Both callbacks receive this object's address, so the world must not move while they are in
    // use. The lambdas capture nothing, as C function pointers require.
    Map = {this, [](void *self, const char *uri) { return static_cast<LV2World *>(self)->Id(uri); }};
    // IDs start at 1, so 0 and IDs that were never given out yield null.
    Unmap = {this, [](void *self, LV2_URID id) {
                 const auto &uris = static_cast<LV2World *>(self)->uris_;
                 return id >= 1 && id <= uris.size() ? uris[id - 1].c_str() : nullptr;
             }};
    // Reading dynamic manifests would load code of the plug-ins.
    lilv_world_set_option(Handle(), LILV_OPTION_DYN_MANIFEST,
                          LilvPointer<LilvNode>(lilv_new_bool(Handle(), false)).get());
    // The option above has to be set before this call, which reads the manifests.
    lilv_world_load_all(Handle());
}

std::vector<LV2World::Effect> LV2World::ListEffects()
{
    std::vector<Effect> effects;
    std::map<XStr, int> nameCounts;
    const LilvPlugins *const plugins = lilv_world_get_all_plugins(Handle());
    LILV_FOREACH(plugins, i, plugins)
    {
        const LilvPlugin *const plugin = lilv_plugins_get(plugins, i);
        // Skipped plug-ins take no number below. A change to IsUsable can therefore renumber
        // plug-ins with equal names, and saved paths would then lead to others.
        if (!IsUsable(plugin))
            continue;
        XStr name = TakeText(lilv_plugin_get_name(plugin));
        const XStr maker = XStr(LV2Prefix) + TakeText(lilv_plugin_get_author_name(plugin)) + TypeName;
        // Plug-ins are sorted by URI, so those with the same name keep their numbers.
        if (const int number = ++nameCounts[maker + name]; number > 1)
            name += XStr::Printf(L" (%d)", number);
        // For example "{AU}:Maker:Effect:Echo", or "{AU}:Maker:Effect:Echo (2)" for the second one
        // of the same maker.
        XStr path = maker + name;
        // Only the path is changed: a plug-in called "A=B" is still displayed that way, while its
        // path ends with "A-B".
        path.Replace(L"=", L"-");   // in a chain, "=" separates the path and the options
        effects.push_back({{path, name + L" [LV2]", name}, plugin});
    }
    return effects;
}

const LilvPlugin *LV2World::Find(const XStr &path)
{
    // Searches the complete list, because the number of a repeated name results only from
    // counting. The returned pointer belongs to this world.
    for (const Effect &effect : ListEffects())
        if (effect.Names.Path == path)
            return effect.Plugin;
    return nullptr;
}

const LilvPlugin *LV2World::FindByURI(const std::string &uri)
{
    const LilvNode *const node = uri.empty() ? nullptr : Node(uri.c_str());
    const LilvPlugin *const plugin =
        node ? lilv_plugins_get_by_uri(lilv_world_get_all_plugins(Handle()), node) : nullptr;
    // A URI from saved settings may name an installed plug-in that cannot be hosted, so the same
    // test applies here.
    return plugin && IsUsable(plugin) ? plugin : nullptr;
}

const LilvNode *LV2World::Node(const char *uri)
{
    // The lookup inserts an empty entry for a new URI, which is filled once. The nodes stay owned
    // by the cache, so callers must not free them.
    LilvPointer<LilvNode> &node = nodes_[uri];
    if (!node)
        node.reset(lilv_new_uri(Handle(), uri));
    return node.get();
}

LV2_URID LV2World::Id(const char *uri)
{
    // The ID is the position plus 1, since LV2 reserves 0 for failure: the third URI gets 3.
    // Entries are only appended, so an ID keeps its meaning.
    if (const auto known = std::ranges::find(uris_, uri); known != uris_.end())
        return static_cast<LV2_URID>(known - uris_.begin() + 1);
    uris_.emplace_back(uri);
    return static_cast<LV2_URID>(uris_.size());
}

LV2PortKind LV2World::KindOf(const LilvPlugin *plugin, const LilvPort *port)
{
    using enum LV2PortKind;
    const auto is = [&](const char *uri) { return lilv_port_is_a(plugin, port, Node(uri)); };
    const auto has = [&](const char *uri) { return lilv_port_has_property(plugin, port, Node(uri)); };
    const bool isInput = is(LV2_CORE__InputPort);
    // The order of these tests matters. A side chain is an audio port too, but must not count as a
    // main input, so it falls through to Scratch.
    if (is(LV2_CORE__AudioPort) && !has(LV2_CORE_PREFIX "isSideChain"))
        return isInput ? AudioIn : AudioOut;
    if (is(LV2_CORE__ControlPort) && isInput)
        return ControlIn;
    // What remains here are side chains, control outputs and CV ports.
    if (is(LV2_CORE__AudioPort) || is(LV2_CORE__ControlPort) || is(LV2_CORE__CVPort))
        return Scratch;
    if (is(LV2_ATOM__AtomPort))
        return isInput ? EventsIn : EventsOut;
    // LV2 allows a host to leave such a port unconnected. Any other port of an unfamiliar type
    // makes the plug-in unusable.
    return has(LV2_CORE__connectionOptional) ? Unused : Unknown;
}

bool LV2World::IsUsable(const LilvPlugin *plugin)
{
    const LilvPointer<LilvNodes> required(lilv_plugin_get_required_features(plugin));
    LILV_FOREACH(nodes, i, required.get())
    {
        // A single required feature that is not offered rules the plug-in out. Optional features
        // are not checked.
        if (std::ranges::count(OfferedFeatures, lilv_node_as_string(lilv_nodes_get(required.get(), i))) == 0)
            return false;
    }
    std::map<LV2PortKind, int> ports;
    for (uint32_t i = 0; i < lilv_plugin_get_num_ports(plugin); ++i)
        ++ports[KindOf(plugin, lilv_plugin_get_port_by_index(plugin, i))];
    // Kinds that did not occur are created with a count of 0. Effects need main audio in both
    // directions, which excludes instruments without an audio input.
    return ports[LV2PortKind::AudioIn] && ports[LV2PortKind::AudioOut] && !ports[LV2PortKind::Unknown];
}

XStr LV2World::UnitOf(const LilvPlugin *plugin, const LilvPort *port)
{
    const LilvPointer<LilvNode> unit(lilv_port_get(plugin, port, Node(LV2_UNITS__unit)));
    if (!unit)
        return {};
    for (const auto &[uri, symbol] : CommonUnits)
        if (uri == lilv_node_as_string(unit.get()))
            return symbol;
    // Other units are looked up in the loaded data. If they have no symbol there, the text stays
    // empty.
    return TakeText(lilv_world_get(Handle(), unit.get(), Node(LV2_UNITS__symbol), nullptr));
}

LV2Control LV2World::DescribeControl(const LilvPlugin *plugin, const LilvPort *port)
{
    const auto has = [&](const char *uri) { return lilv_port_has_property(plugin, port, Node(uri)); };
    LV2Control control;
    control.Symbol = TextOf(lilv_port_get_symbol(plugin, port));
    control.Name = TakeText(lilv_port_get_name(plugin, port));
    // The name is preferred, and the label is used only if the name is missing or empty.
    if (const LilvPointer<LilvNode> group{lilv_port_get(plugin, port, Node(LV2_PORT_GROUPS__group))})
        for (const char *property : {LV2_CORE__name, LILV_NS_RDFS "label"})
            if (control.Group.IsEmpty())
                control.Group = TakeText(lilv_world_get(Handle(), group.get(), Node(property), nullptr));
    LilvNode *initial, *minimum, *maximum;
    // The three nodes may be null and belong to the caller. TakeNumber frees each of them.
    lilv_port_get_range(plugin, port, &initial, &minimum, &maximum);
    // These limits are multiples of the sample rate, which is unknown before a conversion.
    const float scale = has(LV2_CORE__sampleRate) ? 44100 : 1;
    // A maximum of 0.5 for a port that depends on the sample rate becomes 22050.
    control.Minimum = TakeNumber(minimum, 0) * scale;
    // Keeps the range valid if the description states a maximum below the minimum.
    control.Maximum = std::max(TakeNumber(maximum, 1) * scale, control.Minimum);
    control.Default = TakeNumber(initial, control.Minimum);
    control.Unit = UnitOf(plugin, port);
    control.IsHidden = has(LV2_PORT_PROPS__notOnGUI);
    // A logarithmic scale cannot include 0 or negative values, so such a control is treated as
    // linear.
    control.IsLogarithmic = has(LV2_PORT_PROPS__logarithmic) && control.Minimum > 0;
    control.IsInteger = has(LV2_CORE__integer);
    control.IsToggle = has(LV2_CORE__toggled);
    if (LilvScalePoints *const points =
            has(LV2_CORE__enumeration) ? lilv_port_get_scale_points(plugin, port) : nullptr) {
        LILV_FOREACH(scale_points, i, points)
        {
            const LilvScalePoint *const point = lilv_scale_points_get(points, i);
            // Value and label belong to the scale point, so they are only borrowed. Points with
            // equal values collapse into one, of which the last label remains.
            control.ScalePoints[lilv_node_as_float(lilv_scale_point_get_value(point))] =
                TextOf(lilv_scale_point_get_label(point));
        }
        // The labels have been copied by now, so the collection can go.
        lilv_scale_points_free(points);
    }
    return control;
}

std::map<XStr, LV2State> LV2World::ReadPresets(const LilvPlugin *plugin)
{
    // lilv passes one untyped pointer to its callback, so this bundles the two objects that it
    // needs.
    struct Target {
        LV2World &World;
        LV2State &State;
    };
    const auto takeControl = [](const char *symbol, void *user, const void *value, uint32_t, uint32_t type) {
        const auto &[world, state] = *static_cast<Target *>(user);
        // The type IDs come from the Map that is given to lilv below, so they can be compared with
        // Id. Values of other types are skipped.
        if (type == world.Id(LV2_ATOM__Float))
            state.Controls[XStr::FromUTF8(symbol)] = *static_cast<const float *>(value);
        else if (type == world.Id(LV2_ATOM__Int) || type == world.Id(LV2_ATOM__Bool))
            state.Controls[XStr::FromUTF8(symbol)] = static_cast<float>(*static_cast<const int32_t *>(value));
    };
    std::map<XStr, LV2State> presets;
    const LilvPointer<LilvNodes> uris(lilv_plugin_get_related(plugin, Node(LV2_PRESETS__Preset)));
    LILV_FOREACH(nodes, i, uris.get())
    {
        const LilvNode *const uri = lilv_nodes_get(uris.get(), i);
        // Presets usually lie in files of their own, which loading the world does not read.
        // Without this call, the state could not be created from its URI.
        lilv_world_load_resource(Handle(), uri);
        const LilvPointer<LilvState> preset(lilv_state_new_from_world(Handle(), &Map, uri));
        // The label is the key of the result, so a preset without one cannot be offered.
        if (!preset || !lilv_state_get_label(preset.get()))
            continue;
        // References into a map stay valid when more entries are added. Presets with the same
        // label share an entry, and values of the later one replace equal symbols.
        Target target = {*this, presets[XStr::FromUTF8(lilv_state_get_label(preset.get()))]};
        target.State.URI = TextOf(lilv_plugin_get_uri(plugin));
        lilv_state_emit_port_values(preset.get(), takeControl, &target);
        // Port values alone are already in Controls. The Turtle text is needed only for further
        // properties.
        if (lilv_state_get_num_properties(preset.get()) == 0)
            continue;
        if (char *const turtle =
                lilv_state_to_string(Handle(), &Map, &Unmap, preset.get(), lilv_node_as_uri(uri), nullptr)) {
            target.State.PlugInState = turtle;
            // lilv allocated the text, so it must be released by lilv's own function after it was
            // copied.
            lilv_free(turtle);
        }
    }
    return presets;
}

std::vector<PlugIn> ListLV2PlugIns()
{
    LV2World world;
    std::vector<PlugIn> list;
    // Copies the names only, because the plug-in pointers end with the local world.
    for (const LV2World::Effect &effect : world.ListEffects())
        list.push_back(effect.Names);
    return list;
}

XStr LV2MakerOf(const XStr &path)
{
    // Expects a path with the LV2 prefix: substr throws if the path is shorter than that.
    const std::wstring_view rest = std::wstring_view(path).substr(LV2Prefix.size());
    // "{AU}:Maker:Effect:Echo" gives "Maker". If the separator is missing, the whole rest is
    // returned.
    return XStr(rest.substr(0, rest.find(TypeName)));
}

std::optional<LV2Description> DescribeLV2PlugIn(const XStr &path)
{
    LV2World world;
    const LilvPlugin *const plugin = world.Find(path);
    if (!plugin)
        return std::nullopt;
    LV2Description description = {TextOf(lilv_plugin_get_uri(plugin)), {}, world.ReadPresets(plugin)};
    for (uint32_t i = 0; i < lilv_plugin_get_num_ports(plugin); ++i)
        if (const LilvPort *const port = lilv_plugin_get_port_by_index(plugin, i);
            world.KindOf(plugin, port) == LV2PortKind::ControlIn)
            description.Controls.push_back(world.DescribeControl(plugin, port));
    // Presets may still contain values for the controls that are removed here.
    std::erase_if(description.Controls, [](const LV2Control &control) { return control.IsHidden; });
    return description;
}
