#pragma once

#include "core/text/string_list.h"

#include <span>

// The columns of the track list, in the order of the model and of the header's menu.
enum class TrackColumn {
    Check,
    Title,
    Length,
    RipState,
    CRC,
    Rating,
    Artist,
    Genre,
    Year,
    Composer,
    Label,
    EstimatedSize,
    RawSize,
    StartLBA,
    EndLBA,
    Frames,
    StartMSF,
    EndMSF,
    ISRC,
    Comment,
    FileName,
    TrackTechnical,
    Gap,
    Indexes,
};

struct CDRipperColumn {
    enum Trait { Editable = 1, RightAligned = 2, Centred = 4, Unsorted = 8, FixedWidth = 16 };

    const wchar_t *identifier;   // in the settings
    const wchar_t *title;
    const wchar_t *tag;   // the element that it shows, or null
    int width;            // before scaling
    int minWidth;
    int traits = 0;
};

namespace CDRipperColumns
{

std::span<const CDRipperColumn> all();
const CDRipperColumn &describe(TrackColumn column);

std::vector<TrackColumn> defaultColumns();
// The columns shown, from left to right, and their widths are the same for every new window.
std::vector<TrackColumn> cfgColumns();
bool setCfgColumns(const std::vector<TrackColumn> &columns);
int width(TrackColumn column);
bool setWidth(TrackColumn column, int width);

}   // namespace CDRipperColumns
