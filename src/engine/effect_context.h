#pragma once

#include "engine/properties.h"

#include <functional>

// Names that a worker and its effects share.

// Set before PassNonLive: Data points to a ProgressCallback that is valid during that call.
constexpr Property::Name ProgressProperty = L"ProgressCallback";
using ProgressCallback = std::function<void(int percent)>;

// An element of STQxEncoderFluid::PropsData. It is set if the output may lack audio or tags of the source:
// the decoder warned about damage, a truncated file or unreadable tags, the encoder got no audio, or the
// output lacks further contents of the source, such as chapters.
constexpr std::wstring_view FlawedSourceElement = L"_flawedsource";
