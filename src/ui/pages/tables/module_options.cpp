/*
 * Builds a settings page from what the decoders and encoders report about their own options. Each
 * module is loaded, queried by option index and choice number, and turned into a heading with
 * popup fields. The fields hold copies of the answers, so a module can be released as soon as its
 * group is done.
 */
#include "ui/pages/tables/module_options.h"

#include "engine/module_lookup.h"
#include "engine/properties.h"

namespace
{

// All indexes up to this limit are checked, since those of a module's options may have gaps.
constexpr uint32_t MaxOptions = 1000;

// Asks for choice 0, 1, 2 and so on until the module fails or leaves a text empty. An index
// without an option therefore gives a field without choices, which addGroup skips.
template <class Module>
Field makeOptionField(Module &module, std::wstring_view property, uint32_t index)
{
    Field field = {{}, FieldKind::Popup, StoredAs::Number, {}, 0};
    for (uint32_t number = 0; number < MaxOptions; ++number) {
        STModuleValue option;
        option.Index = index;
        option.Number = number;
        if (!module.Get(property, option) || option.Text1.IsEmpty() || option.Text2.IsEmpty() ||
            option.Text3.IsEmpty())
            break;
        // Label, id and initial value come with every choice, so those of the last one remain.
        field.label = option.Text1;
        field.id = option.Text2;
        field.initial = option.OutValue;
        field.choices.push_back({option.Text3, number});
    }
    return field;
}

template <class Module>
void addGroup(std::vector<Field> &fields, Module &module, std::wstring_view property, const XStr &heading)
{
    const size_t before = fields.size();
    for (uint32_t index = 0; index < MaxOptions; ++index) {
        Field option = makeOptionField(module, property, index);
        if (option.choices.empty())
            continue;
        // The heading is added just before the first option, so a module without options leaves
        // none behind.
        if (fields.size() == before)
            fields.push_back({{}, FieldKind::Group, StoredAs::None, heading});
        fields.push_back(std::move(option));
    }
}

XStrList sorted(XStrList names)
{
    names.Sort(true);
    return names;
}

std::vector<Field> decoderGroups(bool tagging)
{
    std::vector<Field> fields;
    for (const XStr &name : sorted(ListDecoderNames())) {
        clQxDecoder decoder;
        // A decoder that can't be loaded or created is left out, and the others are still listed.
        if (!decoder.LoadByName(name) || !decoder.Create({}))
            continue;
        XStr heading = decoder.GetText(Property::DecoderDescription);
        if (tagging) {
            // The position is used as counting from 1, with 0 for no match. In "Wave Decoder" the
            // suffix is at 5, so Left(4) gives "Wave" and the heading becomes "Wave ID Tagging".
            const int64_t suffix = heading.Find(L" Decoder");
            heading = (suffix ? heading.Left(suffix - 1) : heading) + L" ID Tagging";
        }
        addGroup(fields, decoder, tagging ? Property::IDTagOptions : Property::Options, heading);
    }
    return fields;
}

std::vector<Field> encoderGroups()
{
    std::vector<Field> fields;
    for (const XStr &name : sorted(ListEncoderNames()))
        if (clQxEncoder encoder; LoadEncoder(name, encoder, {}))
            addGroup(fields, encoder, Property::Options, name + L" Encoder");
    return fields;
}

void addSection(PageTable &table, const XStr &title, const std::vector<Field> &groups)
{
    // Without this, a title would stand over nothing.
    if (groups.empty())
        return;
    table.fields.push_back({{}, FieldKind::Title, StoredAs::None, title});
    table.fields.insert(table.fields.end(), groups.begin(), groups.end());
}

}   // namespace

PageTable moduleOptionsTable(CodecOptionGroups groups)
{
    PageTable table = {L"Codec Options", {}};
    // Decoders are loaded once for each of the first two sections, with different properties
    // queried.
    if (groups.showTaggingOptions)
        addSection(table, L"ID Tagging", decoderGroups(true));
    if (groups.showDecodingOptions)
        addSection(table, L"Decoder Options", decoderGroups(false));
    if (groups.showEncoders)
        addSection(table, L"Encoder Options", encoderGroups());
    return table;
}
