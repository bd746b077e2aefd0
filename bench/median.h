/*
 * Sorts a copy of the values, which must not be empty, and returns the middle one, or the upper of
 * the two for an even count.
 */
#pragma once

#include <algorithm>
#include <vector>

inline double Median(std::vector<double> values)
{
    std::ranges::sort(values);
    return values[values.size() / 2];
}
