#include "formats/wave64/layout.h"

#include <algorithm>

using namespace std::string_view_literals;

// The id of a chunk is a GUID that begins with its four characters. Those that the format defines are in
// lower case. The other bytes are the same for most chunks.
static std::string MakeId(std::string_view name)
{
    struct Known {
        std::string_view Name;
        std::string_view Id;
    };
    constexpr auto commonEnd = "\xF3\xAC\xD3\x11\x8C\xD1\x00\xC0\x4F\x8E\xDB\x8A"sv;
    constexpr Known special[] = {
        {"RIFF", "riff\x2E\x91\xCF\x11\xA5\xD6\x28\xDB\x04\xC1\x00\x00"sv},
        {"LIST", "list\x2F\x91\xCF\x11\xA5\xD6\x28\xDB\x04\xC1\x00\x00"sv},
        {"list", "list\x2F\x91\xCF\x11\xA5\xD6\x28\xDB\x04\xC1\x00\x00"sv},
        {SummaryList, "\xBC\x94\x5F\x92\x5A\x52\xD2\x11\x86\xDC\x00\xC0\x4F\x8E\xDB\x8A"sv},
    };
    constexpr Known lowered[] = {{"WAVE", "wave"}, {"FMT ", "fmt "}, {"DATA", "data"}, {"FACT", "fact"},
                                 {"JUNK", "junk"}, {"PAD ", "pad "}, {"LEVL", "levl"}, {"BEXT", "bext"}};
    if (const auto known = std::ranges::find(special, name, &Known::Name); known != std::end(special))
        return std::string(known->Id);
    const auto known = std::ranges::find(lowered, name, &Known::Name);
    return std::string(known == std::end(lowered) ? name : known->Id).append(commonEnd);
}

const ChunkLayout Wave64Layout = {
    .Name = L"RIFF",
    .Form = "RIFF",
    .FormType = "WAVE",
    .FormatChunk = "fmt ",
    .SoundChunk = "data",
    .IdBytes = 16,
    .SizeBytes = 8,
    .Alignment = 8,
    .SizesCountHeaders = true,
    .MakeId = MakeId,
};
