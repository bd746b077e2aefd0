#pragma once

#include "engine/properties.h"

#include <functional>

// Names that a worker and its effects share.

// Set before PassNonLive: Data points to a ProgressCallback that is valid during that call.
constexpr Property::Name ProgressProperty = L"ProgressCallback";
using ProgressCallback = std::function<void(int percent)>;

// Flag of effects that change neither the audio nor the tags. They also run for files that are copied: then
// they get no audio, only BeginConversion and AfterConversion.
constexpr Property::Name KeepsContentsProperty = L"KeepsContents";

// An element of STQxEncoderFluid::PropsData. It is set if the output may lack audio or tags of the source:
// the decoder warned about damage, a truncated file or unreadable tags, the encoder got no audio, or the
// output lacks further contents of the source, such as chapters. Its value says why the source is kept.
constexpr std::wstring_view FlawedSourceElement = L"_flawedsource";
