#pragma once

#include "engine/properties.h"

#include <functional>

// What a worker tells its effects besides the conversion record.

// Set before PassNonLive: Data points to a ProgressCallback that is good during that call.
constexpr Property::Name ProgressProperty = L"ProgressCallback";
using ProgressCallback = std::function<void(int percent)>;

// An element of the conversion's properties: the output may lack something that the source has. The decoder
// told of damage, a missing end or a tag that it could not read, or no audio at all reached the encoder.
constexpr std::wstring_view FlawedSourceElement = L"_flawedsource";
