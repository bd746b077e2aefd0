#pragma once

#include "apps/ripper/state/shown_disc.h"
#include "apps/ripper/state/tracks/columns.h"

// Copies and pastes the metadata of the checked tracks as plain text.

// The text has the fields of the album, and then a paragraph for each track with a line "Label : value" for
// each column.
XStr copyMetadata(const ShownDisc &disc, const std::vector<TrackColumn> &columns);
// Accepts the same format, or one line "artist - title" for each track.
void pasteMetadata(ShownDisc &disc, const XStr &text);
