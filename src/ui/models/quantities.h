#pragma once

#include "core/text/text.h"

#include <optional>
#include <span>

// A unit that users may type after a number, and its size in the unit that is stored.
struct QuantityUnit {
    const wchar_t *name;
    double size;
};

// Returns the number that a user typed, in the stored unit, which need not be typed. Points and commas may
// separate thousands or decimals: "1,200" is 1200, and "1,5" is 1.5. Returns nothing for any other text.
std::optional<double> parseQuantity(const XStr &text, std::span<const QuantityUnit> units = {});

// Returns the milliseconds of a duration such as "10 min", "1 h 30 min", "10:00.5" or "500". While it is
// being typed, its last number or unit may be incomplete.
std::optional<double> parseDuration(const XStr &text);
