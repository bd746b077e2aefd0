#pragma once

#include "formats/chunks/chunk_layout.h"

extern const ChunkLayout Wave64Layout;
// The chunk that holds the tags.
constexpr std::string_view SummaryList = "\xBC\x94\x5F\x92";
