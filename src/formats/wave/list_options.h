#pragma once

#include "formats/chunks/chunk_file.h"
#include "formats/wave/list_fields.h"

#include <span>

// How the user wants the list of texts written, in Wave and in Wave64 files.
struct ListOptions {
    ListNames Names;
    ChunkPadding Padding;
    bool BeforeAudio = false;
    uint32_t TagDefault = 0;   // which tags a file without any gets

    // The names of the settings begin with that of the format. The track ids are the choices in their order.
    ListOptions(const XStr &format, std::span<const std::string_view> trackIds);

    // Puts a list in the place of the chunk at the index or, at -1, where new ones go. An empty one goes.
    void Put(ChunkFile &chunks, int64_t index, std::string_view name, XMem contents) const;

private:
    size_t FindPlace(const ChunkFile &chunks) const;
};
