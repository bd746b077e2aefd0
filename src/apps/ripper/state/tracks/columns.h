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

    const wchar_t *identifier;   // name in the settings
    const wchar_t *title;
    const wchar_t *tag;   // the tag field that the column shows, or null
    int width;            // in unscaled pixels
    int minWidth;
    int traits = 0;
    int maxWidth = 10'000;
};

namespace CDRipperColumns
{

std::span<const CDRipperColumn> all();
const CDRipperColumn &describe(TrackColumn column);

std::vector<TrackColumn> defaultColumns();
// The visible columns from left to right. Columns and widths are stored, and apply to every new window.
std::vector<TrackColumn> cfgColumns();
bool setCfgColumns(const std::vector<TrackColumn> &columns);
int width(TrackColumn column);
bool setWidth(TrackColumn column, int width);

}   // namespace CDRipperColumns
