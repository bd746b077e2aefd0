#pragma once

#include "apps/ripper/state/shown_disc.h"
#include "apps/ripper/state/tracks/columns.h"

// Copies and pastes the metadata of the checked tracks as plain text.

// The text has the fields that all tracks share, and then a paragraph for each track with a line
// "Label : value" for each column and for each other field that is needed to paste the same metadata again.
XStr copyMetadata(const ShownDisc &disc, const std::vector<TrackColumn> &columns);
bool isCopiedMetadata(const XStr &text);   // whether the text has that format
// Accepts the same format, or one line "artist - title" for each track.
void pasteMetadata(ShownDisc &disc, const XStr &text);
TrackTags tagsAfterPaste(const ShownDisc &disc, const XStr &text);   // changes nothing
