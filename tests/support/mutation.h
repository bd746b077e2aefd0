#pragma once

#include <random>
#include <string>

// Returns the text with a few random changes. Most of them insert characters that have a special meaning for
// parsers.
inline std::string Mutate(std::string text, std::mt19937 &random)
{
    constexpr std::string_view special = "\r\n:/@[]?#%;=,\". 0f-";
    for (unsigned changes = random() % 8; changes > 0; --changes) {
        const char byte = random() % 3 ? special[random() % special.size()] : static_cast<char>(random());
        text.replace(random() % (text.size() + 1), random() % 4 ? random() % 2 : random() % 40, random() % 3,
                     byte);
    }
    return text;
}
