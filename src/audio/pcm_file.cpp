/*
 * Reads and writes raw samples through a byte buffer that is resized for each call. Reading
 * unpacks the bytes into low-aligned numbers and then shifts them to the top of 32 bits, and
 * writing does the reverse.
 */
#include "audio/pcm_file.h"

#include "audio/integer_samples.h"

#include <unistd.h>

static bool IsWidth(uint32_t bits)
{
    return bits >= 1 && bits <= 32;
}

std::optional<PcmFile> PcmFile::OpenRead(std::wstring_view path, uint32_t bits)
{
    PcmFile pcm(bits);
    if (!IsWidth(bits) || !(path == L"-" ? pcm.file_.AttachDup(STDIN_FILENO) : pcm.file_.OpenRead(path)))
        return std::nullopt;
    return pcm;
}

std::optional<PcmFile> PcmFile::OpenWrite(std::wstring_view path, uint32_t bits)
{
    PcmFile pcm(bits);
    // The width is checked first, so that an invalid one doesn't create a file.
    if (!IsWidth(bits) || !(path == L"-" ? pcm.file_.AttachDup(STDOUT_FILENO) : pcm.file_.Create(path)))
        return std::nullopt;
    return pcm;
}

std::optional<size_t> PcmFile::Read(std::span<int32_t> samples)
{
    const size_t size = containerBits_ / 8;
    bytes_.resize(samples.size() * size);
    bool failed = false;
    // The division drops the bytes of an incomplete last sample.
    const size_t count = file_.Read(bytes_.data(), bytes_.size(), XFile::Where::Current, &failed) / size;
    if (failed)
        return std::nullopt;
    UnpackSamples(bytes_.data(), count, containerBits_, samples.data());
    for (int32_t &sample : samples.first(count))
        sample <<= 32 - containerBits_;
    return count;
}

bool PcmFile::Write(std::span<const int32_t> samples)
{
    std::vector<int32_t> narrowed(samples.begin(), samples.end());
    // The shift uses the container's width, not the number of valid bits: 12-bit samples lie in
    // the highest 12 bits, and their container takes the highest 16. Lower bits are cut off
    // without rounding.
    for (int32_t &sample : narrowed)
        sample >>= 32 - containerBits_;
    bytes_.resize(samples.size() * (containerBits_ / 8));
    PackSamples(narrowed.data(), narrowed.size(), containerBits_, bytes_.data());
    return file_.Write(bytes_.data(), bytes_.size());
}
