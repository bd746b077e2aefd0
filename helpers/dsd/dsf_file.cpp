/*
 * Writes the header, then the data in blocks of 4096 bytes per channel, in turn. The sizes are
 * known only at the end, so the constructor writes a header for zero samples as a placeholder, and
 * Finish goes back and replaces it. In between, Add holds data back, so that Finish can still cut
 * off the end.
 */
#include "dsf_file.h"

#include <algorithm>
#include <stdexcept>

constexpr size_t BlockSize = 4096;   // bytes; the channels take turns block by block

#pragma pack(push, 1)
// Written to the file as it lies in memory. Without the packing, padding would follow FileId and
// shift the other fields.
struct DSFHeader {
    char FileId[4] = {'D', 'S', 'D', ' '};
    uint64_t FileIdSize = 28;
    uint64_t FileSize;
    uint64_t TagPosition = 0;

    char FormatId[4] = {'f', 'm', 't', ' '};
    uint64_t FormatSize = 52;
    uint32_t Version = 1;
    uint32_t Format = 0;   // not compressed
    uint32_t ChannelType;
    uint32_t Channels;
    uint32_t SampleRate;
    uint32_t BitsPerSample = 1;
    uint64_t Samples;
    uint32_t BlockSize = ::BlockSize;
    uint32_t Reserved = 0;

    char DataId[4] = {'d', 'a', 't', 'a'};
    uint64_t DataSize;
};
#pragma pack(pop)
// Three chunks: 28 + 52 + 12 bytes.
static_assert(sizeof(DSFHeader) == 92);

static void Require(bool written)
{
    if (!written)
        throw std::runtime_error("The output can't be written.");
}

DSFFile::DSFFile(std::wstring_view path, uint32_t channels, uint32_t sampleRate)
    : sampleRate_(sampleRate), pending_(channels)
{
    if (!file_.Create(path))
        throw std::runtime_error("Unable to open " + XStr(path).ToUTF8());
    WriteHeader(0);
}

void DSFFile::Add(const std::vector<XMem> &channels)
{
    for (size_t i = 0; i < channels.size(); ++i)
        pending_[i].insert(pending_[i].end(), channels[i].begin(), channels[i].end());
    // At least one full block stays pending once that much was added. If it were written now,
    // Finish could not discard its end, and the subtraction there would wrap around.
    while (pending_.front().size() >= 2 * BlockSize)
        WriteBlocks();
}

void DSFFile::WriteBlocks()
{
    for (XMem &channel : pending_) {
        Require(file_.Write(channel.data(), BlockSize));
        channel.erase(channel.begin(), channel.begin() + BlockSize);
        dataBytes_ += BlockSize;
    }
}

void DSFFile::Finish(uint64_t samples)
{
    constexpr uint8_t silence = 0x69;
    // dataBytes_ counts all channels, hence the division. A last byte that is only partly used
    // counts as a whole one.
    const uint64_t written = dataBytes_ / pending_.size(), remaining = (samples + 7) / 8 - written;
    for (XMem &channel : pending_) {
        channel.resize(remaining);
        // Rounds up to whole blocks: 5000 remaining bytes become 8192. The padding byte has four
        // set bits of eight, so its mean level is zero.
        channel.resize((remaining + BlockSize - 1) / BlockSize * BlockSize, silence);
    }
    while (!pending_.front().empty())
        WriteBlocks();
    Require(file_.Seek(0));
    WriteHeader(samples);
    Require(file_.Close());
}

void DSFFile::WriteHeader(uint64_t samples)
{
    // By the number of channels: mono, stereo, 3.0, quadraphonic, 5.0 and 5.1. The format has no types for
    // more.
    constexpr uint32_t types[] = {0, 1, 2, 3, 4, 6, 7};
    const auto channels = static_cast<uint32_t>(pending_.size());
    const DSFHeader header = {.FileSize = sizeof(DSFHeader) + dataBytes_,
                              .ChannelType = channels < std::size(types) ? types[channels] : 0,
                              .Channels = channels,
                              .SampleRate = sampleRate_,
                              .Samples = samples,
                              .DataSize = 12 + dataBytes_};
    Require(file_.Write(&header, sizeof header));
}
