#pragma once

#include "apps/ripper/state/shown_disc.h"
#include "apps/ripper/state/tracks/columns.h"

// The metadata of a disc's checked tracks as plain text.

// The album's fields, then a paragraph for each track with a line "Label : value" for each column.
XStr copyMetadata(const ShownDisc &disc, const std::vector<TrackColumn> &columns);
// Reads that form, or else one line "artist - title" for each track.
void pasteMetadata(ShownDisc &disc, const XStr &text);
