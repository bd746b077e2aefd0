#pragma once

#include <functional>
#include <string_view>

// What a worker and its effects share besides the properties.

using ProgressCallback = std::function<void(int percent)>;

// An element of STQxEncoderFluid::PropsData. It is set if the source must not be deleted, and says why: the
// output may lack some of its audio, its tags or its further contents, such as chapters, or the source was
// changed or skipped by another conversion.
constexpr std::wstring_view WhySourceIsKeptElement = L"_whysourceiskept";

// Another such element. It is set if the source is an existing file that the user keeps: it counts for the
// loudness of its album, but is not changed.
constexpr std::wstring_view OnlyMeasuredElement = L"_onlymeasured";

// Another such element, for a source that this run has written: the folder of the file that it was made from.
// Songs of one folder can form an album.
constexpr std::wstring_view AlbumFolderElement = L"_albumfolder";
