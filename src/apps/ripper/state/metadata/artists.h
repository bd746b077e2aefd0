#pragma once

#include "apps/ripper/state/shown_disc.h"

// Repairs for compilations whose provider mixed artists and titles up.

// Of the selected audio tracks, or of all when none is selected.
void swapArtistAndTitle(ShownDisc &disc);
// Splits "title / artist" where every audio track's title has the same separator.
void detectArtistsInTitles(ShownDisc &disc);
