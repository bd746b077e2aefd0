#pragma once

#include <string>
#include <utility>
#include <vector>

// Returns an ID3v2.4 tag with a footer, as it is written to the end of a file, with texts of at most 100
// bytes.
inline std::string MakeID3WithFooter(const std::vector<std::pair<std::string, std::string>> &frames)
{
    std::string body;
    for (const auto &[id, text] : frames)
        body += id + std::string(3, 0) + static_cast<char>(text.size() + 1) + std::string(3, 0) + text;
    const std::string fields = {
        4, 0, 0x10, 0, 0, static_cast<char>(body.size() >> 7), static_cast<char>(body.size() & 0x7F)};
    return "ID3" + fields + body + "3DI" + fields;
}
