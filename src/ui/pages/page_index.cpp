/*
 * Creates the settings page for an encoder or effect. The name selects a page table, which goes to
 * a special maker if SpecialPages has one and to a plain TablePage otherwise. The Multi Encoder
 * and plug-ins bypass the tables and get pages of their own.
 */
#include "ui/pages/page_index.h"

#include "effects/plugins/lv2/description.h"
#include "effects/plugins/vst/installed.h"
#include "engine/queries/effect_descriptor.h"
#include "engine/queries/encoder_descriptor.h"
#include "ui/pages/special/special_pages.h"
#include "ui/pages/table_page.h"
#include "ui/pages/tables/index.h"

namespace
{

// Pages that add special widgets to their table.
constexpr std::pair<std::wstring_view, std::unique_ptr<SettingsPage> (*)(PageTable, PageContext)>
    SpecialPages[] = {
        {L"[CUE Single File Image]", makeCueImagePage}, {L"[ID Tag Update]", makeTagRulesPage},
        {L"Channel Mapper", makeChannelMapperPage},     {L"Graphic Equalizer", makeEqualizerPage},
        {L"ID Tag Processing", makeTagRulesPage},
};

std::unique_ptr<SettingsPage> createFromTable(std::vector<PageTable> tables, const XStr &name,
                                              const PageContext &context)
{
    // The tables are passed by value, so the one that matches can be moved into its page.
    const auto table = std::ranges::find(tables, name, &PageTable::name);
    if (table == tables.end())
        return nullptr;
    for (const auto &[special, make] : SpecialPages)
        if (name == special)
            return make(std::move(*table), context);
    return std::make_unique<TablePage>(std::move(*table), context);
}

}   // namespace

std::unique_ptr<SettingsPage> ZKTEncoderPageIndex::createFor(const XStr &encoder, const PageContext &context)
{
    if (encoder == QXEncoderDesc::strMultiEncoder)
        return makeMultiEncoderPage(context);
    // The tables are built anew for each page, because they depend on the known sample rate and
    // channels.
    return createFromTable(encoderTables(context.knownSampleRate, context.knownChannels), encoder, context);
}

std::unique_ptr<SettingsPage> ZKTDSPPageIndex::createFor(const XStr &effect, const PageContext &context)
{
    return createFromTable(effectTables(), effect, context);
}

std::unique_ptr<SettingsPage> ZKTDSPPageIndex::createForObj(const QXDSPDesc *effect,
                                                            const PageContext &context)
{
    // Plug-ins are recognized by their path before the name is used, so one that is named like a
    // built-in effect does not get that effect's page.
    if (effect && effect->path.StartsWith(LV2Prefix))
        return makeLV2Page(effect->path);
    if (effect && effect->path.StartsWith(VSTPrefix))
        return makeVSTPage(effect->path);
    return effect ? createFor(effect->name, context) : nullptr;
}
