/*
 * Joins the page tables of all groups into one list for encoders and one for effects, and looks up
 * an encoder's page by name to complete its options. Tables are built anew on each call, so
 * callers own what they get.
 */
#include "ui/pages/tables/index.h"

#include "core/settings/settings.h"
#include "ui/pages/tables/effects/effects.h"
#include "ui/pages/tables/effects/tag_rules.h"
#include "ui/pages/tables/encoders/encoders.h"
#include "ui/pages/tables/option_strings.h"

static std::vector<PageTable> joined(std::initializer_list<std::vector<PageTable>> groups)
{
    std::vector<PageTable> tables;
    for (const std::vector<PageTable> &group : groups)
        tables.insert(tables.end(), group.begin(), group.end());
    return tables;
}

std::vector<PageTable> encoderTables(uint32_t knownSampleRate, uint32_t knownChannels)
{
    // Stays alive until the tables are complete, as their titles depend on the units in the
    // settings.
    const XRegistrySnapshot units;
    // Only the AAC pages receive the known audio format.
    return joined({losslessEncoderTables(),
                   oggEncoderTables(),
                   aacEncoderTables(knownSampleRate, knownChannels),
                   taskTables(),
                   {mp3Table(), replayGainTable(true), tagRulesTable(L"[ID Tag Update]")}});
}

std::vector<PageTable> effectTables()
{
    const XRegistrySnapshot units;
    return joined(
        {formatEffectTables(),
         levelEffectTables(),
         filterEffectTables(),
         timeEffectTables(),
         actionEffectTables(),
         {conditionalEncodingTable(), replayGainTable(false), tagRulesTable(L"ID Tag Processing")}});
}

XStr completeEncoderOptions(const XStr &encoder, const XStr &stored)
{
    // The first table with a matching name decides. An encoder without a page gets its stored
    // options back unchanged.
    for (const PageTable &table : encoderTables())
        if (table.name == encoder)
            return completeOptions(table, stored);
    return stored;
}
