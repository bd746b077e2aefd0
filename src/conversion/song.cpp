/*
 * Turns media info into normalised tags and lengths, and compares two songs by excerpts of their
 * audio. The cheap checks of tags and lengths come before the excerpts, which are kept in each
 * song's map once they are made, even by const methods, so threads must not share a song.
 */
#include "conversion/song.h"

#include "conversion/conditional_encoding.h"
#include "core/text/accents.h"
#include "core/text/letter_case.h"
#include "engine/no_file.h"
#include "engine/queries/audio_properties.h"
#include "naming/variables.h"

#include <algorithm>

Song::Song(const QXMediaFileInfo &info, int64_t joinedLengthMs)
    : LengthMs(joinedLengthMs ? joinedLengthMs : info.lengthMS()), path_(info.url),
      fileLengthMs_(info.lengthMS()), isJoined_(joinedLengthMs > 0)
{
    // The order fixes the indexes that the tests in the header use: 0 is the album, 1 the title, 2
    // the artist.
    constexpr const wchar_t *textFields[] = {L"album", L"title", L"artist"};
    for (size_t i = 0; i < Texts.size(); ++i) {
        Texts[i] = FoldCase(SeparateAccents(info.IDTags.GetValue(textFields[i])));
        // In ID3 tags, a slash can separate two artists or be part of a name.
        Texts[i].Replace(L"\r", L"/");
        Texts[i].Trim();   // not all formats keep blanks
    }
    Numbers = {info.IDTags.GetValue(L"track").ToInt64(), info.IDTags.GetValue(L"disc").ToInt64()};
}

std::optional<bool> Song::HasSameAudio(const Song &other, int64_t maxShiftMs) const
{
    if (LengthMs <= 0 || other.LengthMs <= 0)
        return std::nullopt;
    const int64_t middle = MiddleOfBoth(other);
    const std::optional<bool> isSame = Excerpt(0).IsSameAudio(other.Excerpt(0), maxShiftMs);
    // An unknown or negative first result is final. If the shorter file has less than 10 s, the
    // middle is rounded down to 0 and would only repeat the first excerpt.
    return isSame == true && middle > 0 ? Excerpt(middle).IsSameAudio(other.Excerpt(middle), maxShiftMs)
                                        : isSame;
}

bool Song::HasSameAudioThroughout(const Song &other, int64_t maxShiftMs) const
{
    const int64_t length = std::min(LengthMs, other.LengthMs);
    // The start is compared even if a length is 0. A rest of at most ShortMs is skipped, and an
    // unknown result counts as a difference.
    for (int64_t start = 0; start == 0 || start + ShortMs < length; start += AudioExcerpt::LengthMs)
        if (Excerpt(start).IsSameAudio(other.Excerpt(start), maxShiftMs) != true)
            return false;
    return true;
}

bool Song::MayBeAtOtherSpeed(const Song &other) const
{
    const int64_t middle = MiddleOfBoth(other);
    // Lengths may differ by 2%: with 300000 and 306000 ms, the limit is 6120, so 6000 passes.
    return HaveAlbumAndTrack(other) && HasTitle() && other.HasTitle() && HasSameTags(other) &&
           std::abs(LengthMs - other.LengthMs) <= std::max(LengthMs, other.LengthMs) / 50 &&
           Excerpt(0).HasSimilarLevels(other.Excerpt(0)) &&
           Excerpt(middle).HasSimilarLevels(other.Excerpt(middle));
}

bool KeepsSound(const ZKTMultiEncEntry &encoder)
{
    return !IsNoFileExtension(encoder.outputExtension()) && KeepSound(encoder.dspEffects);
}

Song ReadSong(const SourceToConvert &source, const ZKTMultiEncEntry &encoder)
{
    QXMediaFileInfo info = *source.readInfo();
    NamingApplyTagEffects(info.IDTags, WriteDSPChain(encoder.dspEffects), info.url);
    // Stays 0 for a single file, so that the constructor takes the length from the info.
    int64_t joinedLengthMs = 0;
    if (!source.source2.concatURLs().IsEmpty())
        for (const XStr &path : source.source2.files())
            joinedLengthMs += QXMediaFileInfo::readLiteInfoFromFile(path).lengthMS();
    return Song(info, joinedLengthMs);
}
