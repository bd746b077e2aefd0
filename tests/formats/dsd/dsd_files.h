/*
 * Makes and changes DSD files for the tests. MakeDSF creates a DSF file with known audio, Get and
 * With read and replace numbers in its header, and AudioOf extracts one channel. ToDSDIFF builds
 * on these to write the same audio in the other container, so that both decoders can be compared.
 */
#pragma once

#include "support/folders.h"
#include "support/module_folder.h"

#include <algorithm>
#include <cstring>

// Writes a DSF file with audio that sox generates.
inline void MakeDSF(const ModuleFolder &folder, const std::string &name, const std::string &effects,
                    int channels = 2, int multiple = 64)
{
    // The source stays in the folder as "source.wav" and is replaced by the next call. It is
    // resampled to the multiple of 44100 Hz, for example 2822400 Hz for 64, before the modulator
    // makes single bits of it.
    folder.Run("sox -V1 -R -n -r 44100 -b 24 -c " + std::to_string(channels) + " source.wav " + effects +
               " && " PROGRAM_FOLDER "/vellumsong-dsd -t wav - --no-glob " + name + " rate -v " +
               std::to_string(44100 * multiple) + " sdm < source.wav");
}

// Reads numbers in a DSF file. Their offsets are the same in all files of these tests.
constexpr size_t FileSizeAt = 12, TagStartAt = 20, FormatAt = 44, ChannelsAt = 52, RateAt = 56, BitsAt = 60,
                 SamplesAt = 64, BlockSizeAt = 72, DSFAudioAt = 92;

template <class Number>
Number Get(const XMem &file, size_t at)
{
    Number number;
    // Copying permits any alignment, such as the 8 bytes of the file size at offset 12. The number
    // is read in the byte order of the machine, which must be little-endian like the file.
    memcpy(&number, &file.at(at), sizeof number);
    return number;
}
// The file is taken by value, so the caller's copy stays intact and can serve for many variants.
template <class Number>
XMem With(XMem file, size_t at, Number number)
{
    memcpy(&file.at(at), &number, sizeof number);
    return file;
}

// Returns the bytes of a channel, with the first sample in the highest bit.
inline XMem AudioOf(const XMem &dsf, size_t channel)
{
    constexpr size_t block = 4096;
    XMem audio(Get<uint64_t>(dsf, SamplesAt) / 8);
    for (size_t i = 0; i < audio.size(); ++i) {
        // The channels alternate in blocks of 4096 bytes. Byte 5000 of channel 1 in a stereo file
        // is in block 1 * 2 + 1 = 3 at position 904, so at 92 + 12288 + 904 = 13284.
        const uint8_t byte =
            dsf[DSFAudioAt + (i / block * Get<uint32_t>(dsf, ChannelsAt) + channel) * block + i % block];
        // DSF has the first sample in the lowest bit, so the order is reversed: 0x01 becomes 0x80.
        for (int bit = 0; bit < 8; ++bit)
            audio[i] |= (byte >> bit & 1) << (7 - bit);
    }
    return audio;
}

inline std::string BigEndianNumber(uint64_t value, int bytes)
{
    std::string text;
    while (bytes-- > 0)
        text += static_cast<char>(value >> 8 * bytes);
    return text;
}
inline std::string DSDIFFChunk(const char *name, const std::string &contents)
{
    // The size does not count the zero byte that fills up an odd length.
    return name + BigEndianNumber(contents.size(), 8) + contents +
           (contents.size() % 2 ? std::string(1, 0) : "");
}

// Converts a DSF file to DSDIFF, and adds further chunks after the audio.
inline XMem ToDSDIFF(const XMem &dsf, const char *compression = "DSD ", const std::string &furtherChunks = {})
{
    const auto number = BigEndianNumber;
    const auto chunk = DSDIFFChunk;
    const uint32_t channels = Get<uint32_t>(dsf, ChannelsAt);
    std::vector<XMem> audio;
    for (size_t i = 0; i < channels; ++i)
        audio.push_back(AudioOf(dsf, i));
    // DSDIFF alternates the channels after every byte, not after blocks.
    std::string bytes;
    for (size_t i = 0; i < audio[0].size(); ++i)
        for (const XMem &channel : audio)
            bytes += static_cast<char>(channel[i]);
    const std::string properties = "SND " + chunk("FS  ", number(Get<uint32_t>(dsf, RateAt), 4)) +
                                   chunk("CHNL", number(channels, 2) + std::string(4 * channels, 'C')) +
                                   chunk("CMPR", compression + std::string("\4none"));
    const std::string file =
        chunk("FRM8", "DSD " + chunk("FVER", number(0x01050000, 4)) + chunk("PROP", properties) +
                          chunk("DSD ", bytes) + furtherChunks);
    return {file.begin(), file.end()};
}
