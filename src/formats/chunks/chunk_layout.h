#pragma once

#include "core/memory.h"

#include <string>
#include <string_view>

// How a family of files writes chunks down: an id, the size of the contents, the contents, and zeros up to
// the next place that Alignment divides. The whole file is a chunk, too: the form, whose contents are its
// type and the other chunks.
struct ChunkLayout {
    const wchar_t *Name;   // in messages
    const wchar_t *UnknownForm = L"Error RIFF chunk unknown '%s'";
    const wchar_t *ChunkOutOfFile = L"Error Chunk is out of file.";   // may take the chunk's name
    const wchar_t *ID3OutOfFile = ChunkOutOfFile;
    const wchar_t *AudioBeforeFormat = L"Error wave file has no format chunk.";   // in a stream
    std::string_view Form;
    std::string_view FormType;             // of new files
    std::string_view OtherFormType = {};   // read as well
    std::string_view FormatChunk;          // without these two there is no audio
    std::string_view SoundChunk;
    uint64_t AudioPrefix = 0;   // bytes of the sound chunk in front of the samples
    // What a form is called that is larger than its sizes can tell, and the chunk that tells them then.
    std::string_view LargeForm = {};
    std::string_view LargeSizesChunk = {};
    const wchar_t *TooLarge = L"";   // the message for audio that outgrows the sizes

    size_t IdBytes = 4;
    size_t SizeBytes = 4;
    size_t Alignment = 2;
    bool BigEndian = false;
    bool SizesCountHeaders = false;
    // An id from its four characters.
    std::string (*MakeId)(std::string_view name) = [](std::string_view name) { return std::string(name); };

    size_t HeaderBytes() const { return IdBytes + SizeBytes; }
    size_t FormHeaderBytes() const { return HeaderBytes() + IdBytes; }
    uint64_t Align(uint64_t length) const { return (length + Alignment - 1) / Alignment * Alignment; }
    uint64_t LargestLength() const { return SizeBytes == 4 ? 0xFFFFFFFF : INT64_MAX; }

    // Ids are written in upper or in lower case, never mixed.
    bool IsId(const std::string &id, std::string_view name) const;
    std::string ReadId(const uint8_t *header) const;
    uint64_t ReadLength(const uint8_t *header) const;   // more than any file holds when it is nonsense
    void AppendHeader(XMem &bytes, const std::string &id, uint64_t length) const;
};
