/*
 * Derives the offsets and the MusicBrainz id of a disc from its table of contents. Each function
 * builds on the previous one: the CDDB offsets lose their trailing data tracks, and the rest is
 * hashed.
 */
#include "metadata/disc_ids.h"

#include "core/sha1.h"

#include <algorithm>

DiscOffsets CDDBOffsets(const STMetaCDTOCs &tocs)
{
    const TOC toc = CopyTOCClamped(tocs.CDTocRawLBA);
    const auto count = static_cast<int>(TracksOf(toc).size());
    DiscOffsets offsets{toc.FirstTrack, {}, toc.Tracks[count].GetAddress() + CDLeadInFrames};
    for (int i = 0; i < count; ++i)
        offsets.Tracks.push_back(toc.Tracks[i].GetAddress() + CDLeadInFrames);
    return offsets;
}

DiscOffsets MusicBrainzOffsets(const STMetaCDTOCs &tocs)
{
    DiscOffsets offsets = CDDBOffsets(tocs);
    while (offsets.Tracks.size() > 1 && tocs.CDTocRawLBA.Tracks[offsets.Tracks.size() - 1].IsData()) {
        // If track 13 is data, the audio ends SessionGapFrames before it, and 12 tracks remain.
        // The first track stays even if it is data.
        offsets.LeadOut = offsets.Tracks.back() - SessionGapFrames;
        offsets.Tracks.pop_back();
    }
    return offsets;
}

XStr ComputeMusicBrainzDiscId(const STMetaCDTOCs &tocs)
{
    const DiscOffsets offsets = MusicBrainzOffsets(tocs);
    const int first = offsets.FirstTrack;
    const int last = first + static_cast<int>(offsets.Tracks.size()) - 1;
    XStr text = XStr::Printf(L"%02X%02X%08X", first, last, offsets.LeadOut);
    // Unused numbers are hashed as zeros, so the text always has 2 + 2 + 100 * 8 = 804 digits.
    for (int number = 1; number <= 99; ++number)
        text += XStr::Printf(L"%08X", number >= first && number <= last ? offsets.Tracks[number - first] : 0);

    const auto digest = SHA1Digest(text.ToUTF8());
    std::string id = Base64Encode(digest.data(), digest.size());
    std::ranges::replace(id, '+', '.');
    std::ranges::replace(id, '/', '_');
    std::ranges::replace(id, '=', '-');
    return XStr::FromUTF8(id);
}
