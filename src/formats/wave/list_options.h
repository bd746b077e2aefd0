#pragma once

#include "formats/chunks/chunk_file.h"
#include "formats/wave/list_fields.h"

#include <span>

// The user's settings for writing the LIST chunk of Wave files or the summary list of Wave64 files.
struct ListOptions {
    ListNames Names;
    ChunkPadding Padding;
    bool BeforeAudio = false;
    uint32_t TagDefault = 0;   // the kinds of tags for files that have none

    // The names of the settings begin with the format. trackIds are the choices of the setting for the track
    // number, and initialPosition is the default of the one for the position.
    ListOptions(const XStr &format, std::span<const std::string_view> trackIds, uint32_t initialPosition = 0);

    // Replaces the chunk at the index by the list, or inserts the list as a new chunk if the index is -1. If
    // the list is empty, the chunk is removed.
    void Put(ChunkFile &chunks, int64_t index, std::string_view name, XMem contents) const;

private:
    size_t FindPosition(const ChunkFile &chunks) const;
};
