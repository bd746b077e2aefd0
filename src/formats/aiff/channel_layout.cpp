#include "formats/aiff/channel_layout.h"

#include "audio/speaker_layout.h"
#include "core/byte_order.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace
{

// Speakers by the numbers of their bits in a channel mask, in the order of the channels.
using Speakers = std::vector<int>;

// The layouts with a number of their own. Each hexadecimal digit is the bit of a speaker: left, right,
// centre, LFE, two at the rear (4 and 5), two beside the centre (6 and 7), rear centre, two at the sides (9
// and a). Layout 128 (7.1) is left out, so that its channels keep their order: programs disagree on which of
// them are at the rear and which at the sides.
constexpr struct {
    uint32_t Number;
    std::string_view Speakers;
} Layouts[] = {{108, "0145"},    {109, "01452"},    {110, "014528"},   {113, "012"},      {114, "201"},
               {115, "0128"},    {116, "2018"},     {117, "01245"},    {118, "01452"},    {119, "02145"},
               {120, "20145"},   {121, "012345"},   {122, "014523"},   {123, "021453"},   {124, "201453"},
               {125, "0123458"}, {126, "01234567"}, {127, "26701453"}, {129, "01452367"}, {131, "018"},
               {132, "0145"},    {133, "013"},      {134, "0138"},     {135, "01345"},    {136, "0123"},
               {137, "01238"},   {138, "01453"},    {139, "014528"},   {140, "019a245"},  {141, "201458"},
               {142, "2014583"}, {143, "2019a45"},  {144, "2019a458"}, {148, "0145267"},  {150, "021"},
               {151, "0218"},    {152, "0213"},     {153, "0183"},     {154, "02183"}};

// Numbers that mean that the chunk contains the speakers itself.
constexpr uint32_t ByDescriptions = 0, ByMask = 1;

Speakers SpeakersOfLayout(uint32_t number)
{
    const auto *const layout = std::ranges::find(Layouts, number, [](const auto &row) { return row.Number; });
    Speakers speakers;
    if (layout != std::end(Layouts))
        for (const char digit : layout->Speakers)
            speakers.push_back(digit >= 'a' ? digit - 'a' + 10 : digit - '0');
    return speakers;
}

Speakers SpeakersOfMask(uint32_t mask)
{
    Speakers speakers;
    for (; mask != 0; mask &= mask - 1)
        speakers.push_back(std::countr_zero(mask));
    return speakers;
}

// Each description is a label, which is the number of the speaker's bit plus 1, followed by flags and three
// coordinates. The labels 33 and 34 are two rear speakers, if 5 and 6 are those at the sides.
Speakers SpeakersOfDescriptions(std::span<const uint8_t> descriptions)
{
    constexpr size_t size = 20;
    constexpr int firstRear = 4, firstSide = 9, firstExtraRear = 32, maxSpeaker = 17;
    Speakers speakers;
    for (; descriptions.size() >= size; descriptions = descriptions.subspan(size))
        speakers.push_back(static_cast<int>(std::min(ReadBigEndian(descriptions.data()), 1000u)) - 1);
    const bool hasExtraRear = std::ranges::count(speakers, firstExtraRear) > 0;
    for (int &speaker : speakers) {
        if (hasExtraRear && (speaker == firstRear || speaker == firstRear + 1))
            speaker += firstSide - firstRear;
        else if (speaker == firstExtraRear || speaker == firstExtraRear + 1)
            speaker += firstRear - firstExtraRear;
        else if (speaker < 0 || speaker > maxSpeaker)
            return {};
    }
    return speakers;
}

Speakers ReadSpeakers(std::span<const uint8_t> chunk)
{
    constexpr size_t headerSize = 12;
    if (chunk.size() < headerSize)
        return {};
    const uint32_t number = ReadBigEndian(&chunk[0]) >> 16;   // followed by the number of channels
    return number == ByDescriptions ? SpeakersOfDescriptions(chunk.subspan(headerSize))
           : number == ByMask       ? SpeakersOfMask(ReadBigEndian(&chunk[4]))
                                    : SpeakersOfLayout(number);
}

}   // namespace

ChannelLayout::ChannelLayout(std::span<const uint8_t> chunk, uint16_t channels)
{
    const Speakers speakers = ReadSpeakers(chunk);
    uint32_t mask = 0;
    for (const int speaker : speakers)
        mask |= 1u << speaker;
    if (channels <= 2 || speakers.size() != channels || std::popcount(mask) != channels)
        return;
    mask_ = mask;
    if (std::ranges::is_sorted(speakers))
        return;
    for (const int speaker : SpeakersOfMask(mask))
        channels_.push_back(static_cast<size_t>(std::ranges::find(speakers, speaker) - speakers.begin()));
}

XMem ChannelLayout::ToBytes(const XWaveFormat &format)
{
    const uint32_t mask = format.IsExtensible() ? format->dwChannelMask : 0;
    if (format->nChannels <= 2 || std::popcount(mask) != format->nChannels)
        return {};
    XMem bytes;
    AppendBigEndian(bytes, ByMask << 16, 4);
    AppendBigEndian(bytes, mask, 4);
    AppendBigEndian(bytes, 0, 4);   // number of descriptions
    return bytes;
}

void ChannelLayout::Describe(XWaveFormat &format) const
{
    if (mask_ != 0)
        StateSpeakers(format, mask_);
}

void ChannelLayout::SortChannels(XMem &samples, size_t sampleBytes) const
{
    const size_t frameBytes = channels_.size() * sampleBytes;
    if (frameBytes == 0)
        return;
    XMem stored(frameBytes);
    for (auto frame = samples.begin(); samples.end() - frame >= std::ssize(stored);
         frame += std::ssize(stored)) {
        std::copy_n(frame, frameBytes, stored.begin());
        auto to = frame;
        for (const size_t channel : channels_)
            to = std::copy_n(&stored[channel * sampleBytes], sampleBytes, to);
    }
}
