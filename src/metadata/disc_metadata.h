#pragma once

#include "metadata/disc_record.h"
#include "tags/tag.h"

#include <optional>

// A tag for each of DiscRecord::Tracks. Each tag also contains the fields of the album. Empty if
// a provider found nothing.
using TrackTags = std::vector<NTag>;

// The metadata from each provider, so that the user can compare them.
struct STIntelMetas {
    TrackTags CorrivexMeta;
    TrackTags DiscogsMeta;
    TrackTags GD3Meta;
    TrackTags MusicBrainzMeta;
    TrackTags FreedbMeta;
    TrackTags CDTextMeta;
    XMem FablewickAlbumArt;   // the cover that the lookup found
    XStr FWArtForAlbum;       // the album of that cover
};

// What a rip found out about the audio of a track, to compare it with later rips.
struct RippedAudio {
    int32_t FaultyFrames = 0;   // that may have audible faults; only methods that look for them count them
    uint32_t CRC = 0;           // 0: unknown
    XStr Reader = {};           // the model of the drive and its read offset, without blanks and slashes
    // Frames are missing, and repeated readings have mended no faulty one. So a single reading that bridges
    // the gaps is better.
    bool HasUnmendedGaps = false;
    // Of the audio that the file decodes to, which differs in lossy formats. Only known once a later rip has
    // kept the file; otherwise 0.
    uint32_t FileCRC = 0;
    bool IsWhole = false;   // each frame could be read, though perhaps not rightly
};

// A file that was ripped from a track. Its tags are old once the metadata of the track differs.
struct RippedFile {
    int32_t TrackNumber = 0;
    XStr Path;           // empty for an image of the whole disc; the encoder's name if it has no folder
    uint64_t Time = 0;   // the end of the rip
    XStr Fields;         // the metadata that was written to it, as a text
    // Of the rip, as in the field "CorrivexResult"; empty if nothing was compared, nothing if unknown.
    std::optional<XStr> Result = {};
    RippedAudio Audio = {};
    uint64_t Start = 0;     // of the rip; 0: unknown
    bool WasKept = false;   // by a later rip, since it is better
};

// The metadata of a disc. Lookups change it and the cache stores it.
struct DiscMetadata {
    TrackTags Tracks;
    XStr Source;   // the providers, separated by ", ", or "User" if the user typed it
    int32_t TrackNumberOffset = 0;
    STIntelMetas Candidates;
    bool LacksCover = false;                    // the release has one, but it could not be fetched yet
    bool LacksBestTitles = false;               // a better provider than those of the source did not answer
    bool LacksLookup = false;                   // no provider has answered yet, for example without a network
    std::vector<RippedFile> RippedFiles = {};   // the last rip to each path, the newest first
    // Those that the last rip to their folder and format has not written, since the track failed or was
    // skipped. They have no time, and their result is that of the field "_RipError".
    std::vector<RippedFile> MissingFiles = {};
};

bool IsDefaultTitle(std::wstring_view title);    // true for an empty title and "Track 3"
bool IsMetadataBlank(const TrackTags &tracks);   // all titles are default titles
// Returns whether there is neither text nor a picture from a lookup or from the user.
bool HasOnlyAutomaticFields(const TrackTags &tracks);
// Returns whether the cover is the user's choice, and not the one that a lookup has found.
bool HasChosenCover(const DiscMetadata &disc);
// Returns whether the album artist says so, or, without one, whether the tracks have different artists.
// Guests, as in "Artist feat. Guest", make no difference.
bool LooksLikeCompilation(const TrackTags &tracks);
// Returns the artist without the guests, or an empty text if there are different ones. Ignores empty texts.
XStr CommonArtist(const XStrList &artists);
bool IsVariousArtists(const XStr &albumArtist);
void SetCompilation(TrackTags &tracks, bool isCompilation);
// Returns whether the field was read from this copy of the disc or set by a rip. Lookups neither replace such
// fields nor take them from the cache.
bool IsMeasuredField(std::wstring_view name);
bool IsRipResult(std::wstring_view name);   // the measured fields that are cached
// The name of a field which says that the user edited the given one for this disc. A profile's custom tags
// leave it alone then, even if it was emptied.
XStr EditedMark(const XStr &field);
// The name of a field that holds what the user typed into the given one. Once that has another text, the
// typed one is lost.
XStr TypedTextMark(const XStr &field);
// The same for what was typed into a search for the disc.
XStr SearchTextMark(const XStr &field);
// Returns whether the field only has its text from a search. It then gives way to what a lookup finds.
bool IsSearchText(const NTag &tag, const XStr &field);

// Reduces pictures that are too large to be kept for each track, unless the ripper profile with this settings
// key allows them. The smaller limits of a profile only apply to what a rip writes, so that the next one can
// use another profile. A picture that several tracks share is only processed once.
void ShrinkDiscArtwork(TrackTags &tracks, const XStr &profileKey);
