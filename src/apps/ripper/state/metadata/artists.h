#pragma once

#include "apps/ripper/state/shown_disc.h"

// Corrections for metadata in which artists and titles are mixed up, which is common for compilations.

// Changes the selected audio tracks, or all audio tracks if none is selected.
void swapArtistAndTitle(ShownDisc &disc);
// Splits titles such as "title / artist" if the titles of all audio tracks contain the same separator.
void detectArtistsInTitles(ShownDisc &disc);

// Call this after artists were edited. Marks the disc as a compilation, or removes the mark, unless the user
// had decided otherwise before.
void updateCompilation(const TrackTags &before, TrackTags &edited);
