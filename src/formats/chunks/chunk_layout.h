#pragma once

#include "core/memory.h"

#include <string>
#include <string_view>

// The structure of a file format that consists of chunks, such as RIFF. Each chunk has an id, the size of its
// contents, the contents, and zeros up to the next multiple of Alignment. The whole file is one chunk, the
// form, which contains its type and the other chunks.
struct ChunkLayout {
    const wchar_t *Name;   // in messages
    const wchar_t *UnknownForm = L"Error RIFF chunk unknown '%s'";
    const wchar_t *ChunkOutOfFile = L"Error Chunk is out of file.";   // may contain %s for the chunk's name
    const wchar_t *ID3OutOfFile = ChunkOutOfFile;
    const wchar_t *AudioBeforeFormat = L"Error wave file has no format chunk.";   // for streams
    std::string_view Form;
    std::string_view FormType;             // of new files
    std::string_view OtherFormType = {};   // also accepted when reading
    std::string_view FormatChunk;          // every file must have these two
    std::string_view SoundChunk;
    uint64_t AudioPrefix = 0;   // bytes of the sound chunk before the samples
    // The id of a form that exceeds the range of its sizes, and the chunk with the large sizes.
    std::string_view LargeForm = {};
    std::string_view LargeSizesChunk = {};
    const wchar_t *TooLarge = L"";   // the message for audio that exceeds the range of the sizes

    size_t IdBytes = 4;
    size_t SizeBytes = 4;
    size_t Alignment = 2;
    bool BigEndian = false;
    bool SizesCountHeaders = false;
    // Converts a name of four characters to an id.
    std::string (*MakeId)(std::string_view name) = [](std::string_view name) { return std::string(name); };

    size_t HeaderBytes() const { return IdBytes + SizeBytes; }
    size_t FormHeaderBytes() const { return HeaderBytes() + IdBytes; }
    uint64_t Align(uint64_t length) const { return (length + Alignment - 1) / Alignment * Alignment; }
    uint64_t MaxLength() const { return SizeBytes == 4 ? 0xFFFFFFFF : INT64_MAX; }

    // Compares ids; either may be in upper or in lower case, but not mixed.
    bool IsId(const std::string &id, std::string_view name) const;
    std::string ReadId(const uint8_t *header) const;
    uint64_t ReadLength(const uint8_t *header) const;   // UINT64_MAX if the size is invalid
    void AppendHeader(XMem &bytes, const std::string &id, uint64_t length) const;
};
