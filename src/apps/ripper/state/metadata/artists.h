#pragma once

#include "apps/ripper/state/shown_disc.h"

// Corrections for metadata in which artists and titles are mixed up, which is common for compilations.

// Changes the selected audio tracks, or all audio tracks if none is selected.
void swapArtistAndTitle(ShownDisc &disc);
// Splits titles such as "title / artist". Returns false if no separator is in the titles of all audio tracks.
bool detectArtistsInTitles(ShownDisc &disc);

// Call this after artists were edited. Marks the disc as a compilation, or removes the mark, unless the user
// had decided otherwise before. If "Various Artists" was the artist of the tracks, and they now have their
// own, it becomes the album artist.
void updateCompilation(const TrackTags &before, TrackTags &edited);

// Call this after the user edited the artist. An album artist from a lookup has the same misspelling, so it
// follows if the whole album got another artist. It stays if the user typed it.
void updateAlbumArtist(const ShownDisc &disc, TrackTags &edited);
