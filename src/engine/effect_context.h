#pragma once

#include <functional>

// What a worker and its effects share besides the properties.

using ProgressCallback = std::function<void(int percent)>;

// An element of STQxEncoderFluid::PropsData. It is set if the output may lack audio or tags of the source:
// the decoder warned about damage, a truncated file or unreadable tags, the encoder got no audio, or the
// output lacks further contents of the source, such as chapters. Its value says why the source is kept.
constexpr std::wstring_view FlawedSourceElement = L"_flawedsource";

// Another such element. It is set if the source is an existing file that the user keeps: it counts for the
// loudness of its album, but is not changed.
constexpr std::wstring_view OnlyMeasuredElement = L"_onlymeasured";

// Another such element, for a source that this run has written: the folder of the file that it was made from.
// Songs of one folder can form an album.
constexpr std::wstring_view AlbumFolderElement = L"_albumfolder";
