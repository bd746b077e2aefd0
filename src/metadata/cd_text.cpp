#include "metadata/cd_text.h"

#include "core/byte_order.h"
#include "tags/shift_jis.h"

// CD-Text comes in packs of 18 bytes: type, track, sequence number, block and position, 12 bytes of text and
// a CRC (MMC-3, annex J).

namespace
{

constexpr size_t HeaderSize = 4, PackSize = 18, TextStart = 4, TextSize = 12;
constexpr uint8_t SizeInformation = 0x8F;
constexpr char ShiftJIS = '\x80';

constexpr std::pair<uint8_t, XStr CDTextEntry::*> TextTypes[] = {
    {0x80, &CDTextEntry::Title},
    {0x81, &CDTextEntry::Artist},
    {0x83, &CDTextEntry::Composer},
};

bool IsIntact(const uint8_t *pack)
{
    uint16_t crc = 0;
    for (size_t i = 0; i < PackSize - 2; ++i) {
        crc ^= static_cast<uint16_t>(pack[i] << 8);
        for (int bit = 0; bit < 8; ++bit)
            crc = static_cast<uint16_t>(crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0));
    }
    const auto stored = ReadBigEndian<uint16_t>(pack + PackSize - 2);
    return stored == 0 || stored == static_cast<uint16_t>(~crc);   // some drives return no CRC
}

// Joins the texts of all packs of this type in block 0. Returns an empty text if one of them is damaged.
std::string JoinPacks(std::span<const uint8_t> response, uint8_t type)
{
    std::string text;
    for (size_t at = HeaderSize; at + PackSize <= response.size(); at += PackSize) {
        const uint8_t *pack = &response[at];
        if (pack[0] != type || (pack[3] & 0x70) != 0)
            continue;
        if (!IsIntact(pack))
            return {};
        text.append(pack + TextStart, pack + TextStart + TextSize);
    }
    return text;
}

std::vector<XStr> SplitTexts(std::string_view joined, bool doubleByte)
{
    const std::string_view end("\0\0", doubleByte ? 2 : 1), repeat("\t\t", end.size());
    std::vector<XStr> texts;
    for (size_t length; (length = joined.find(end)) != joined.npos;
         joined.remove_prefix(length + end.size())) {
        const std::string_view text = joined.substr(0, length);
        if (text == repeat)
            texts.push_back(texts.empty() ? XStr() : texts.back());
        else
            texts.push_back(doubleByte ? FromShiftJIS(text) : XStr::FromAnsi(text));
    }
    return texts;
}

}   // namespace

std::map<int, CDTextEntry> ParseCDText(std::span<const uint8_t> response)
{
    const std::string sizes = JoinPacks(response, SizeInformation);   // character code, first track, ...
    const int firstTrack = !sizes.empty() && sizes[1] > 0 ? sizes[1] : 1;

    std::map<int, CDTextEntry> entries;
    for (const auto &[type, field] : TextTypes) {
        int track = 0;
        for (XStr &text : SplitTexts(JoinPacks(response, type), sizes.starts_with(ShiftJIS))) {
            if (!text.IsEmpty() && track <= 99)
                entries[track].*field = std::move(text);
            track = track == 0 ? firstTrack : track + 1;
        }
    }
    return entries;
}
