#pragma once

#include "ui/pages/tables/field.h"

// The tables of the effects. Each function has its own file.
std::vector<PageTable> formatEffectTables();
std::vector<PageTable> levelEffectTables();
std::vector<PageTable> filterEffectTables();
std::vector<PageTable> timeEffectTables();
std::vector<PageTable> actionEffectTables();
PageTable conditionalEncodingTable();

// There are two versions: one for the effect, and one with more options for the encoder that tags existing
// files.
PageTable replayGainTable(bool asEncoder);
