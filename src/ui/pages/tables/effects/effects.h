#pragma once

#include "ui/pages/tables/field.h"

// The tables of the effects, a file for each function.
std::vector<PageTable> formatEffectTables();
std::vector<PageTable> levelEffectTables();
std::vector<PageTable> filterEffectTables();
std::vector<PageTable> timeEffectTables();
std::vector<PageTable> actionEffectTables();
PageTable conditionalEncodingTable();

// Its two forms: for the effect, and with more options for the encoder that tags files in place.
PageTable replayGainTable(bool asEncoder);
