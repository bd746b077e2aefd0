#pragma once

#include "core/byte_order.h"

#include <string_view>

// Returns a WAV file of noise whose samples use only the high bits of the bytes that store them, as some
// recorders and audio workstations write it. If usesAllBits is true, the header states fewer valid bits than
// the samples have.
inline XMem MakePaddedWave(uint32_t storedBits, uint32_t validBits, bool usesAllBits = false)
{
    constexpr uint32_t channels = 2, rate = 44100, samples = 20000;
    const uint32_t sampleBytes = storedBits / 8, audioBytes = samples * sampleBytes;
    XMem file;
    const auto text = [&file](std::string_view id) { file.insert(file.end(), id.begin(), id.end()); };
    const auto numbers = [&file](size_t size, std::initializer_list<uint64_t> values) {
        for (const uint64_t value : values)
            AppendLittleEndian(file, value, size);
    };
    text("RIFF");
    numbers(4, {60 + audioBytes});
    text("WAVEfmt ");
    numbers(4, {40});
    numbers(2, {0xFFFE, channels});
    numbers(4, {rate, rate * channels * sampleBytes});
    numbers(2, {channels * sampleBytes, storedBits, 22, validBits});
    numbers(4, {3, 1, 0x00100000, 0xAA000080, 0x719B3800});   // speakers, and the identifier of integers
    text("data");
    numbers(4, {audioBytes});
    for (uint32_t i = 0, random = 1; i < samples; ++i) {
        random = random * 1664525 + 1013904223;
        const uint32_t sample = random >> (32 - storedBits);
        numbers(sampleBytes,
                {usesAllBits ? sample : sample >> (storedBits - validBits) << (storedBits - validBits)});
    }
    return file;
}
