/*
 * Describes the columns of the track list in one constant table, and keeps the chosen columns and
 * their widths in the settings. The enum value of a column is its index in the table, so that a
 * lookup needs no search, while the settings contain text identifiers. What is read from the
 * settings is checked against the table: unknown identifiers are dropped, and the defaults replace
 * a list or a width that is missing.
 */
#include "apps/ripper/state/tracks/columns.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"

#include <algorithm>

namespace
{

using enum CDRipperColumn::Trait;

// The rows must be in the order of TrackColumn, since its values are used as indexes. The settings
// refer to the identifiers, so a renamed one loses its stored place and width.
constexpr CDRipperColumn Columns[] = {
    {L"checkstate", L"", nullptr, 66, 66, FixedWidth},
    {L"title", L"Title", L"Title", 300, 60, Editable},
    {L"length", L"Length", nullptr, 70, 50, RightAligned, 100},
    {L"ripState", L"Rip Status", L"CorrivexResult", 206, 150, Centred},
    {L"crc", L"CRC", L"_CRC", 86, 86, FixedWidth},
    {L"rating", L"Rating", L"Rating", 92, 92, Editable | Centred | FixedWidth},
    {L"artist", L"Artist", L"Artist", 140, 60, Editable},
    {L"genre", L"Genre", L"Genre", 92, 60, Editable},
    {L"year", L"Year", L"Year", 60, 60, Editable},
    {L"composer", L"Composer", L"Composer", 120, 60, Editable},
    {L"label", L"Label", L"Label", 120, 60, Editable},
    {L"estimatedSize", L"Estimated Size", nullptr, 122, 40, RightAligned},
    {L"rawSize", L"Raw Size", nullptr, 90, 40, RightAligned},
    {L"startLBA", L"Start LBA", nullptr, 90, 40, RightAligned},
    {L"endLBA", L"End LBA", nullptr, 90, 40, RightAligned},
    {L"frames", L"Frames", nullptr, 80, 40, RightAligned},
    {L"startMSF", L"Start MSF", nullptr, 90, 40, RightAligned},
    {L"endMSF", L"End MSF", nullptr, 90, 40, RightAligned},
    {L"ISRC", L"ISRC", L"ISRC", 120, 60},
    {L"comment", L"Comment", L"Comment", 120, 60, Editable},
    {L"fileName", L"File Name", nullptr, 300, 50},
    {L"trackTechnical", L"Track Technical", L"_TrackTechnical", 130, 60, Unsorted},
    {L"cdgap", L"Gap (Pre-Track)", nullptr, 130, 60, Unsorted},
    {L"cdindex", L"Index Positions", nullptr, 130, 120, Unsorted},
};
// Notices a row or an enumerator that was added alone, as long as Indexes remains the last
// enumerator. It can't notice rows in the wrong order.
static_assert(std::size(Columns) == static_cast<size_t>(TrackColumn::Indexes) + 1);

constexpr std::wstring_view ListValue = L"CDRipperColumns1";

XStr widthsKey()
{
    return BuildSettingsKeyPath(L"\\CDRipperColumns");
}

// Each column has a value of its own, such as "width-title" for Title.
XStr widthValue(TrackColumn column)
{
    return XStr(L"width-") + CDRipperColumns::describe(column).identifier;
}

}   // namespace

std::span<const CDRipperColumn> CDRipperColumns::all()
{
    return Columns;
}

const CDRipperColumn &CDRipperColumns::describe(TrackColumn column)
{
    return Columns[static_cast<size_t>(column)];
}

std::vector<TrackColumn> CDRipperColumns::defaultColumns()
{
    using enum TrackColumn;
    return {Check, Title, Length, RipState, CRC, Rating, Genre, EstimatedSize};
}

std::vector<TrackColumn> CDRipperColumns::cfgColumns()
{
    std::vector<TrackColumn> shown;
    XStrList identifiers;
    identifiers.Append(XStrList(XRegistry::GetString(ListValue), L"\r"), false);
    // The outer loop runs over the stored identifiers, not over the table, because their order is
    // the user's order from left to right.
    for (const XStr &identifier : identifiers)
        for (size_t i = 0; i < std::size(Columns); ++i)
            if (identifier == Columns[i].identifier)
                shown.push_back(static_cast<TrackColumn>(i));
    // If no stored identifier is known, the defaults are used. An empty list that was stored
    // therefore doesn't hide all columns.
    return shown.empty() ? defaultColumns() : shown;
}

bool CDRipperColumns::setCfgColumns(const std::vector<TrackColumn> &columns)
{
    XStrList identifiers;
    for (const TrackColumn column : columns)
        identifiers.Add(describe(column).identifier);
    return XRegistry::SetString(identifiers.Join(L"\r"), ListValue);
}

int CDRipperColumns::width(TrackColumn column)
{
    const CDRipperColumn &description = describe(column);
    const int stored = XRegistry::GetDWORD(widthValue(column), SettingsHive, widthsKey().c_str());
    // A stored 0 counts as no width, and columns of fixed width ignore what is stored. For the
    // others the limits apply: 30 becomes 60 for Title, and 300 becomes 100 for Length.
    return stored == 0 || description.traits & FixedWidth
               ? description.width
               : std::clamp(stored, description.minWidth, description.maxWidth);
}

// Stores the width as it is. The limits are applied when width() reads it.
bool CDRipperColumns::setWidth(TrackColumn column, int width)
{
    return XRegistry::SetDWORD(static_cast<uint32_t>(width), widthValue(column), SettingsHive,
                               widthsKey().c_str());
}
