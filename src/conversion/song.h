#pragma once

#include "conversion/file_name_check.h"
#include "core/files/free_names.h"
#include "engine/queries/audio_excerpt.h"

#include <array>
#include <map>

// What identifies a song in different formats. Its tests answer two questions about an output and an existing
// file that has the output's name, with or without a number.
//
// The first is whether the file was made from the same source before. Then the output gets its name, and the
// user is asked whether to replace it. The stricter tests are made first, so that each file goes to the song
// that fits best.
//
// The second is whether the file is another song. Then the output gets a free number. This must be certain,
// because the user can still decide if it is not.
//
// For both, there are tests for outputs that sound like their source, and others for outputs that an effect
// has changed.
struct Song {
    // joinedLengthMs is that of several files that are joined to one output; the info is that of the first.
    explicit Song(const QXMediaFileInfo &info, int64_t joinedLengthMs = 0);

    // Fields that one of the files lacks are not compared.
    bool HasSameTags(const Song &other) const
    {
        return MayBeEqual(Texts[1], other.Texts[1]) && MayBeEqual(Numbers[0], other.Numbers[0]) &&
               IsOfSameAlbum(other);
    }
    bool IsOfSameAlbum(const Song &other) const
    {
        return MayBeEqual(Texts[0], other.Texts[0]) && MayBeEqual(Texts[2], other.Texts[2]) &&
               MayBeEqual(Numbers[1], other.Numbers[1]);
    }
    bool HasSameLength(const Song &other) const
    {
        constexpr int64_t toleranceMs = 500;   // some formats add silence
        return LengthMs > 0 && std::abs(LengthMs - other.LengthMs) <= toleranceMs;
    }
    bool HasAlbumAndTrack() const { return !Texts[0].IsEmpty() && Numbers[0] > 0; }
    bool HasTitle() const { return !Texts[1].IsEmpty(); }
    bool HasArtistAndTitle() const { return HasTitle() && !Texts[2].IsEmpty(); }
    // Returns nothing if the audio of one of the files is not known. Broadcasts can have the same beginning,
    // so a later part is compared, too.
    std::optional<bool> HasSameAudio(const Song &other,
                                     int64_t maxShiftMs = AudioExcerpt::EncoderShiftMs) const;
    // Several editions of a broadcast can differ only in some part.
    bool HasSameAudioThroughout(const Song &other, int64_t maxShiftMs = AudioExcerpt::EncoderShiftMs) const;
    // Another copy of the same song is not other audio.
    bool HasOtherAudio(const Song &other) const
    {
        return HasSameAudio(other, AudioExcerpt::CopyShiftMs) == false && !MayBeAtOtherSpeed(other);
    }
    // Some of its tags may have been corrected or added since.
    bool MayBeSameSong(const Song &other) const
    {
        return HasSameLength(other) &&
               (MayBeEqual(Numbers[0], other.Numbers[0]) || MayBeEqual(Texts[1], other.Texts[1]));
    }
    // A damaged file that is copied unchanged may have neither tags nor audio.
    bool IsSameUnreadableFile(const Song &other) const
    {
        return LengthMs <= 0 && other.LengthMs <= 0 && HaveSameContents(path_, other.path_);
    }
    // Different songs can have equal tags and the same length: the parts of an audio book, if the number of
    // the disc is missing. So the audio is always compared, but with a track number, some seconds suffice.
    bool IsSameSong(const Song &other) const
    {
        return HasSameTags(other) && HasSameLength(other) &&
               (HaveAlbumAndTrack(other) ? IsProbablySameAudio(other) : HasSameAudio(other) == true);
    }
    // Also recognises incomplete files, and those whose audio can't be compared.
    bool IsProbablySameSong(const Song &other) const
    {
        return HasSimilarTags(other) && !HasOtherAudio(other) && !IsJoinedUnlike(other);
    }
    // The tags may have been corrected since.
    bool HasSameWholeAudio(const Song &other) const
    {
        const bool hasSameLength = HasSameLength(other);
        return (hasSameLength || LengthMs > other.LengthMs) && HasSameAudio(other) == true &&
               (hasSameLength || (!isJoined_ && EndsAt(other.LengthMs)));
    }
    // These are for outputs whose length or sound was changed by an effect.
    bool IsSameSongOfAnyLength(const Song &other) const
    {
        return HasSameTags(other) && (HasSameAudio(other) == true || HasSameEnd(other));
    }
    // Some effects leave nothing of the audio to recognise, so the number of the track is enough, or the
    // title with the artist.
    bool IsSameTrackOrSong(const Song &other) const
    {
        return IsSameSongByTags(other) || IsProbablySameSong(other);
    }
    bool IsSameSongByTags(const Song &other) const
    {
        return HasSameTags(other) &&
               (HaveAlbumAndTrack(other) || (HasArtistAndTitle() && other.HasArtistAndTitle()));
    }
    // An existing file is only taken for another song if that is certain. The user may have edited its tags.
    bool IsOtherSong(const Song &other) const
    {
        if (HaveAlbumAndTrack(other) && HasSameTags(other) && HasSameLength(other))
            return !IsProbablySameAudio(other);
        return HasOtherAudio(other) || IsJoinedUnlike(other);
    }
    // Whether only its levels let a file pass as a copy of this song, so that it may be another one.
    bool HasOnlySimilarLevels(const Song &other) const
    {
        return !IsOtherSong(other) && HaveAlbumAndTrack(other) && HasSameLength(other) &&
               Excerpt(0, ShortMs).IsSameAudio(other.Excerpt(0, ShortMs)) == false &&
               HasSameAudio(other, AudioExcerpt::CopyShiftMs) == false;
    }
    // If an effect has changed the sound, the tags must differ, too.
    bool IsOtherSongDespiteEffects(const Song &other) const
    {
        return !HasSameTags(other) && HasOtherAudio(other) && !HasSameEnd(other);
    }

    std::array<XStr, 3> Texts;
    std::array<int64_t, 2> Numbers;
    int64_t LengthMs;

private:
    static constexpr int64_t ShortMs = 4000;

    static bool MayBeEqual(const XStr &a, const XStr &b) { return a.IsEmpty() || b.IsEmpty() || a == b; }
    static bool MayBeEqual(int64_t a, int64_t b) { return !a || !b || a == b; }
    bool HaveAlbumAndTrack(const Song &other) const { return HasAlbumAndTrack() && other.HasAlbumAndTrack(); }
    int64_t MiddleOfBoth(const Song &other) const
    {
        constexpr int64_t step = 5000;   // so that comparisons with several files need few excerpts
        return std::min(fileLengthMs_, other.fileLengthMs_) / 2 / step * step;
    }
    // A record and a CD never run at exactly the same speed, so that their waveforms differ. Their levels
    // alone are not enough to recognise a song: others with the same beat have similar ones.
    bool MayBeAtOtherSpeed(const Song &other) const;
    // For songs with the same tags and length, some seconds suffice.
    bool IsProbablySameAudio(const Song &other) const
    {
        return Excerpt(0, ShortMs).IsSameAudio(other.Excerpt(0, ShortMs)) != false || !HasOtherAudio(other);
    }
    // Whether one of them is several joined songs, and the other only one of these. Stated lengths can be
    // inexact.
    bool IsJoinedUnlike(const Song &other) const
    {
        const auto [shorter, longer] = std::minmax(LengthMs, other.LengthMs);
        return shorter > 0 && longer > shorter * 3 / 2 &&
               (isJoined_ || (longer != LengthMs && !HasSameEnd(other)));
    }
    bool HasSimilarTags(const Song &other) const
    {
        return HasSameTags(other) &&
               (HaveAlbumAndTrack(other) || (HasTitle() && other.HasTitle() && HasSameLength(other)));
    }
    // An incomplete file states the length that it once had.
    bool EndsAt(int64_t positionMs) const
    {
        constexpr int64_t toleranceMs = 500;
        const AudioExcerpt &rest = Excerpt(positionMs + toleranceMs, ShortMs);
        return !rest.IsSameAudio(rest);   // there is none
    }
    bool HasSameEnd(const Song &other) const
    {
        const int64_t length = std::min({LengthMs, other.LengthMs, AudioExcerpt::LengthMs});
        return length > 0 &&
               Excerpt(LengthMs - length).IsSameAudio(other.Excerpt(other.LengthMs - length)) == true;
    }
    const AudioExcerpt &Excerpt(int64_t startMs, int64_t lengthMs = AudioExcerpt::LengthMs) const
    {
        return excerpts_.try_emplace({startMs, lengthMs}, path_, startMs, lengthMs).first->second;
    }

    XStr path_;
    int64_t fileLengthMs_;
    bool isJoined_;
    mutable std::map<std::pair<int64_t, int64_t>, AudioExcerpt> excerpts_;   // decoded when they are needed
};

// Returns whether the outputs can be recognised by their audio and its length.
bool KeepsSound(const ZKTMultiEncEntry &encoder);

// Returns the song with the tags that its output gets.
Song ReadSong(const SourceToConvert &source, const ZKTMultiEncEntry &encoder);
