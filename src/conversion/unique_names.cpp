#include "conversion/unique_names.h"

#include "conversion/conditional_encoding.h"
#include "conversion/earlier_outputs.h"
#include "conversion/path_table.h"
#include "conversion/planned_outputs.h"
#include "conversion/unsafe_outputs.h"
#include "core/files/files.h"
#include "core/files/free_names.h"
#include "core/files/placement.h"
#include "core/text/accents.h"
#include "core/text/letter_case.h"
#include "core/threads/abort.h"
#include "core/threads/parallel.h"
#include "engine/no_file.h"
#include "engine/queries/audio_excerpt.h"
#include "engine/queries/audio_properties.h"
#include "naming/variables.h"

#include <algorithm>
#include <array>
#include <map>
#include <ranges>
#include <set>

namespace
{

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
    explicit Song(const QXMediaFileInfo &info, int64_t joinedLengthMs = 0)
        : LengthMs(joinedLengthMs ? joinedLengthMs : info.lengthMS()), path_(info.url),
          fileLengthMs_(info.lengthMS()), isJoined_(joinedLengthMs > 0)
    {
        constexpr const wchar_t *textFields[] = {L"album", L"title", L"artist"};
        for (size_t i = 0; i < Texts.size(); ++i) {
            Texts[i] = FoldCase(SeparateAccents(info.IDTags.GetValue(textFields[i])));
            // In ID3 tags, a slash can separate two artists or be part of a name.
            Texts[i].Replace(L"\r", L"/");
            Texts[i].Trim();   // not all formats keep blanks
        }
        Numbers = {info.IDTags.GetValue(L"track").ToInt64(), info.IDTags.GetValue(L"disc").ToInt64()};
    }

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
                                     int64_t maxShiftMs = AudioExcerpt::EncoderShiftMs) const
    {
        if (LengthMs <= 0 || other.LengthMs <= 0)
            return std::nullopt;
        const int64_t middle = MiddleOfBoth(other);
        const std::optional<bool> isSame = Excerpt(0).IsSameAudio(other.Excerpt(0), maxShiftMs);
        return isSame == true && middle > 0 ? Excerpt(middle).IsSameAudio(other.Excerpt(middle), maxShiftMs)
                                            : isSame;
    }
    // Several editions of a broadcast can differ only in some part.
    bool HasSameAudioThroughout(const Song &other) const
    {
        const int64_t length = std::min(LengthMs, other.LengthMs);
        for (int64_t start = 0; start == 0 || start + ShortMs < length; start += AudioExcerpt::LengthMs)
            if (Excerpt(start).IsSameAudio(other.Excerpt(start)) != true)
                return false;
        return true;
    }
    // Another copy of the same song is not other audio.
    bool HasOtherAudio(const Song &other) const
    {
        return HasSameAudio(other, AudioExcerpt::CopyShiftMs) == false && !MayBeAtOtherSpeed(other);
    }
    // Some of its tags may have been corrected since.
    bool MayBeSameSong(const Song &other) const
    {
        return HasSameLength(other) && Numbers[0] == other.Numbers[0] &&
               (Texts[0] == other.Texts[0] || Texts[1] == other.Texts[1]);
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
    bool MayBeAtOtherSpeed(const Song &other) const
    {
        const int64_t middle = MiddleOfBoth(other);
        return HaveAlbumAndTrack(other) && HasTitle() && other.HasTitle() && HasSameTags(other) &&
               std::abs(LengthMs - other.LengthMs) <= std::max(LengthMs, other.LengthMs) / 50 &&
               Excerpt(0).HasSimilarLevels(other.Excerpt(0)) &&
               Excerpt(middle).HasSimilarLevels(other.Excerpt(middle));
    }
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
bool KeepsSound(const ZKTMultiEncEntry &encoder)
{
    return !IsNoFileExtension(encoder.outputExtension()) && KeepSound(encoder.dspEffects);
}

// Returns the song with the tags that its output gets.
Song ReadSong(const SourceToConvert &source, const ZKTMultiEncEntry &encoder)
{
    QXMediaFileInfo info = *source.readInfo();
    NamingApplyTagEffects(info.IDTags, WriteDSPChain(encoder.dspEffects), info.url);
    int64_t joinedLengthMs = 0;
    if (!source.source2.concatURLs().IsEmpty())
        for (const XStr &path : source.source2.files())
            joinedLengthMs += QXMediaFileInfo::readLiteInfoFromFile(path).lengthMS();
    return Song(info, joinedLengthMs);
}

// Returns the first of the files that the encoder writes for this destination: some tasks split the audio.
XStr FirstFileOf(const XStr &destination, const SourceToConvert &source, const ZKTMultiEncEntry &encoder)
{
    if (WritesFile(destination))
        return destination;
    ZKTCheckFileNamesEntry entry = {.source2 = source.source2, .destination = destination};
    const auto info = source.readInfo();
    PlannedOutputs(encoder).AddFilesTo(entry, [&] { return info.get(); });
    return entry.ownFiles.IsEmpty() ? destination : entry.ownFiles[0];
}

struct NumberedFile {
    int Number;
    bool IsSource;   // of this conversion
    Song Contents;
    bool IsTaken = false;
    bool IsOffered = false;   // to an output that may replace it
};

struct NumberedOutput {
    ZKTCheckFileNamesEntry *Entry;
    Song Source;
    int Number = 0;   // 0: none yet
};

// Gives an output the number of an existing file that was made from the same source before. With wanted, only
// this number.
void FindEarlier(NumberedOutput &output, std::vector<NumberedFile> &files,
                 bool (Song::*isSame)(const Song &) const, int wanted = 0)
{
    for (NumberedFile &file : files) {
        if (output.Number || file.IsTaken || (wanted && file.Number != wanted) ||
            !(output.Source.*isSame)(file.Contents))
            continue;
        output.Number = file.Number;
        file.IsTaken = true;
    }
}

// Nothing may tell the remaining songs apart. If as many files are left, they are most likely from an earlier
// run with the same sources in the same order.
void MatchRest(std::vector<NumberedOutput> &outputs, std::vector<NumberedFile> &files)
{
    const auto fits = [](const NumberedOutput &output, const NumberedFile &file) {
        return !output.Number && !file.IsTaken && output.Source.HasSameTags(file.Contents);
    };
    const auto outputCount = std::ranges::count(outputs, 0, &NumberedOutput::Number);
    const auto fileCount = std::ranges::count_if(files, [&](const NumberedFile &file) {
        return std::ranges::any_of(outputs, [&](const NumberedOutput &output) { return fits(output, file); });
    });
    if (outputCount == fileCount)
        for (NumberedOutput &output : outputs)
            FindEarlier(output, files, &Song::HasSameTags);
}

// Outputs that have the same name, and the existing files with this name or its numbers. Each output gets a
// file of its own: existing files keep their songs, and other songs get free numbers.
class NumberedOutputs
{
public:
    // The names of all other outputs are in the table.
    void FindFiles(const std::vector<ZKTCheckFileNamesEntry *> &entries,
                   const std::vector<SourceToConvert> &sources, const std::vector<ZKTMultiEncEntry> &encoders,
                   const std::set<size_t> &sourceFiles, const std::set<size_t> &finishedFiles,
                   FileNumbers &numbers, PathTable &names)
    {
        const ZKTCheckFileNamesEntry &first = *entries[0];
        name_ = first.destination;
        for (int number = 1;; ++number) {
            const XStr path = MakeNumberedPath(name_, number),
                       file = FirstFileOf(path, sources[first.userData], encoders[first.encoder]);
            const bool exists = FileExists(file);
            if (!exists && number > std::ssize(entries))
                break;
            if (exists && (number == 1 || names.Add(path)))
                files_.push_back({number, sourceFiles.contains(numbers.Of(file)),
                                  Song(QXMediaFileInfo::readLiteInfoFromFile(file)),
                                  finishedFiles.contains(numbers.Of(file))});
        }
    }

    // Takes a while, since audio is decoded where the tags don't tell.
    void MatchFiles(const std::vector<ZKTCheckFileNamesEntry *> &entries,
                    const std::vector<SourceToConvert> &sources,
                    const std::vector<ZKTMultiEncEntry> &encoders, bool keepsSound)
    {
        for (ZKTCheckFileNamesEntry *const entry : entries) {
            KL::checkAbort();
            outputs_.push_back({entry, files_.empty()
                                           ? Song(QXMediaFileInfo())
                                           : ReadSong(sources[entry->userData], encoders[entry->encoder])});
        }
        FindEarlierOutputs(&Song::IsSameUnreadableFile);
        FindEarlierOutputs(&Song::IsSameSong);
        if (keepsSound) {
            FindEarlierOutputs(&Song::IsProbablySameSong);
            FindEarlierOutputs(&Song::HasSameWholeAudio);
        } else {
            FindEarlierOutputs(&Song::IsSameSongOfAnyLength);
            FindEarlierOutputs(&Song::IsSameTrackOrSong);
            MatchRest(outputs_, files_);
        }
        for (NumberedOutput &output : outputs_) {
            // A source of this conversion can be the same song in another format. The user is asked which to
            // keep.
            const auto sameSource = std::ranges::find_if(files_, [&](const NumberedFile &file) {
                return file.IsSource && output.Source.IsSameSong(file.Contents);
            });
            if (!output.Number && sameSource != files_.end())
                output.Number = sameSource->Number;
        }
    }

    void AssignNames(PathTable &names)
    {
        int last = 0;
        for (NumberedOutput &output : outputs_) {
            while (!output.Number) {
                ++last;
                if (!std::ranges::count(files_, last, &NumberedFile::Number) &&
                    (last == 1 || names.Add(MakeNumberedPath(name_, last))))
                    output.Number = last;
            }
            output.Entry->destination = MakeNumberedPath(output.Entry->destination, output.Number);
            // Otherwise, an older version of this song could keep the name without a word.
            const bool isNew = !std::ranges::count(files_, output.Number, &NumberedFile::Number);
            output.Entry->avoidsOtherSong = isNew && WritesFile(output.Entry->destination) &&
                                            std::ranges::count(files_, false, &NumberedFile::IsTaken) > 0;
            if (output.Entry->avoidsOtherSong && output.Number > 1)
                OfferReplaceableSong(output);
            const auto other = std::ranges::find_if(outputs_, [&](const NumberedOutput &candidate) {
                return &candidate != &output && candidate.Entry->encoder == output.Entry->encoder;
            });
            if (isNew && output.Number > 1 && !output.Entry->avoidsOtherSong && other != outputs_.end())
                output.Entry->nameOwner = other->Entry->userData;
        }
        for (const NumberedFile &file : files_) {
            if (file.IsSource || std::ranges::count(outputs_, file.Number, &NumberedOutput::Number))
                continue;
            const auto sameSong = std::ranges::find_if(outputs_, [&](const NumberedOutput &output) {
                return output.Entry->remainingCopy.IsEmpty() && output.Source.IsSameSong(file.Contents);
            });
            if (sameSong != outputs_.end())
                sameSong->Entry->remainingCopy = MakeNumberedPath(name_, file.Number);
        }
    }

private:
    // Of several copies of a song, one can have failed, so that its number is free. The others keep those
    // that they got in their order.
    void FindEarlierOutputs(bool (Song::*isSame)(const Song &) const)
    {
        int number = 0;
        for (NumberedOutput &output : outputs_)
            FindEarlier(output, files_, isSame, ++number);
        for (NumberedOutput &output : outputs_)
            FindEarlier(output, files_, isSame);
    }

    // An effect may have cut the song in an earlier run.
    void OfferReplaceableSong(const NumberedOutput &output)
    {
        const auto file = std::ranges::find_if(files_, [&](const NumberedFile &existing) {
            return !existing.IsTaken && !existing.IsSource && !existing.IsOffered &&
                   output.Source.IsSameSongByTags(existing.Contents);
        });
        if (file == files_.end())
            return;
        file->IsOffered = true;
        output.Entry->replaceableSong = {MakeNumberedPath(name_, file->Number), file->Contents.LengthMs,
                                         output.Source.LengthMs};
    }

    XStr name_;
    std::vector<NumberedFile> files_;
    std::vector<NumberedOutput> outputs_;
};

// What an output finds at its destination.
enum class Found : char { Nothing, SameSong, SimilarSong, OtherSong, SeveralNumbers };

Found FindExisting(const ZKTCheckFileNamesEntry &output, const SourceToConvert &source,
                   const ZKTMultiEncEntry &encoder, bool keepsSound)
{
    const XStr file = FirstFileOf(output.destination, source, encoder);
    if (!FileExists(file))
        return Found::Nothing;
    const Song song = ReadSong(source, encoder), existing(QXMediaFileInfo::readLiteInfoFromFile(file));
    const bool isOther = keepsSound ? song.IsOtherSong(existing) : song.IsOtherSongDespiteEffects(existing);
    return isOther                                             ? Found::OtherSong
           : keepsSound && song.HasOnlySimilarLevels(existing) ? Found::SimilarSong
                                                               : Found::SameSong;
}

// After titles or track numbers were corrected, a file can have the name of one song and contain another one,
// which now gets its own name. Such a file is outdated: it is replaced if the user agrees, as if it were the
// same song.
void FindOutdatedFiles(const std::vector<ZKTCheckFileNamesEntry *> &outputs, std::vector<Found> &found,
                       const std::vector<SourceToConvert> &sources,
                       const std::vector<ZKTMultiEncEntry> &encoders, FileNameCheckProgress &progress)
{
    const auto mayBeOutdated = [](Found what) {
        return what == Found::SimilarSong || what == Found::OtherSong;
    };
    if (std::ranges::none_of(found, mayBeOutdated))
        return;
    const std::vector<Found> before = found;
    std::vector<std::pair<const ZKTCheckFileNamesEntry *, Song>> renamed;
    for (size_t i = 0; i < outputs.size(); ++i)
        if (before[i] == Found::Nothing || mayBeOutdated(before[i]))
            renamed.emplace_back(outputs[i],
                                 ReadSong(sources[outputs[i]->userData], encoders[outputs[i]->encoder]));
    ForEachInParallel(outputs.size(), [&](size_t i) {
        if (!mayBeOutdated(before[i]))
            return;
        ZKTCheckFileNamesEntry &output = *outputs[i];
        const Song existing(QXMediaFileInfo::readLiteInfoFromFile(
            FirstFileOf(output.destination, sources[output.userData], encoders[output.encoder])));
        for (const auto &[other, song] : renamed) {
            if (other == &output || other->encoder != output.encoder || !song.HasSameLength(existing) ||
                !song.IsOfSameAlbum(existing) ||
                Song(song).HasSameAudio(existing) != true)   // a copy, since threads can't share its excerpts
                continue;
            found[i] = Found::SameSong;
            output.renamedSource = other->userData;
            break;
        }
        if (found[i] < Found::OtherSong)
            ++progress.NamesCompared;
    });
}

// If the user has changed the naming pattern since an earlier run, its songs are still in the folder under
// their old names. The tags must agree, since other songs can have such a name, too.
void FindOlderFiles(std::vector<ZKTCheckFileNamesEntry> &entries, const std::vector<SourceToConvert> &sources,
                    const std::vector<ZKTMultiEncEntry> &encoders, const std::set<size_t> &sourceFiles,
                    FileNumbers &numbers, PathTable &names)
{
    const std::vector<ZKTFileNaming> recent = ZKTFileNaming::loadRecentList();
    std::vector<std::vector<ZKTFileNaming>> formerNamings(encoders.size());
    for (size_t i = 0; i < encoders.size(); ++i)
        for (const ZKTFileNaming &former : recent)
            if (const ZKTFileNaming &naming = encoders[i].fileNaming;
                former.destination == naming.destination && former.dynamicFormat != naming.dynamicFormat)
                formerNamings[i].emplace_back(naming).setLocation(former);
    for (ZKTCheckFileNamesEntry &entry : entries) {
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        if (!WritesFile(entry.destination) || source.destinationUser || FileExists(entry.destination))
            continue;
        for (ZKTFileNaming &former : formerNamings[entry.encoder]) {
            const XStr path = former
                                  .fullPathForSource(source.namingPath(), source.info.get(),
                                                     GetFileExtension(entry.destination))
                                  .value_or(L"");
            if (!FileExists(path) || names.Find(path) || sourceFiles.contains(numbers.Of(path)))
                continue;
            const Song song = ReadSong(source, encoders[entry.encoder]),
                       existing(QXMediaFileInfo::readLiteInfoFromFile(path));
            if (song.IsSameSongByTags(existing) && song.HasSameLength(existing))
                entry.olderFile = path;
        }
    }
}

// Returns the folder in which all outputs of the encoder are.
XStr OutputFolderOf(const ZKTCheckFileNamesEntry &output, const ZKTFileNaming &naming)
{
    return naming.isSameFolder() || !naming.destination ? GetParentFolder(output.destination)
                                                        : EnsureTrailingSlash(naming.destination->url());
}

// Finds the outputs of an earlier run that would stay beside the new ones.
class FormerFiles
{
public:
    FormerFiles(const std::vector<SourceToConvert> &sources, const std::vector<ZKTMultiEncEntry> &encoders,
                const std::set<size_t> &sourceFiles, FileNumbers &numbers, PathTable &names)
        : sources_(sources), encoders_(encoders), sourceFiles_(sourceFiles), numbers_(numbers), names_(names)
    {
    }

    // If the tags or the path of a source have changed since, its output is still there under the name that
    // the same pattern gave it then.
    void FindOfChangedSources(const std::vector<ZKTCheckFileNamesEntry *> &entries)
    {
        for (ZKTCheckFileNamesEntry *const entry : entries)
            for (const XStr &path :
                 earlier_.MadeFrom(sources_[entry->userData].source2.urlForConversion(), PatternOf(*entry)))
                Consider(*entry, path);
        Compare();
    }

    // A song that was ripped again, for example to correct the name of its album, is a new file. The old
    // output can be the only lossless copy left, which a lossy source can't replace.
    void FindOfReplacedSources(const std::vector<ZKTCheckFileNamesEntry *> &entries)
    {
        const auto isLossless = [](const QXMediaFileInfo &info) {
            return IsLosslessSource(GetFileExtension(info.url), info.MediaProps.GetValue(L"Audio Quality"));
        };
        std::map<XStr, std::vector<Lost>> lost;   // by pattern
        for (ZKTCheckFileNamesEntry *const entry : entries) {
            KL::checkAbort();
            if (!entry->formerFile.IsEmpty())
                continue;
            const auto [outputs, isNew] = lost.try_emplace(PatternOf(*entry));
            if (isNew)
                for (const XStr &path : earlier_.OfLostSources(outputs->first))
                    if (!names_.Find(path)) {
                        const QXMediaFileInfo info = QXMediaFileInfo::readLiteInfoFromFile(path);
                        outputs->second.push_back({path, Song(info), isLossless(info)});
                    }
            if (outputs->second.empty())
                continue;
            const SourceToConvert &source = sources_[entry->userData];
            const Song song = ReadSong(source, encoders_[entry->encoder]);
            for (const Lost &old : outputs->second)
                if (song.MayBeSameSong(old.Contents) && (!old.IsLossless || isLossless(*source.readInfo())))
                    Consider(*entry, old.Path);
        }
        Compare();
        for (const std::vector<Lost> &outputs : lost | std::views::values)
            KeepOtherAlbums(outputs, entries);
    }

    // The outputs of a copy that is converted, too, stay. So do those of another album with the same
    // recording, as in "Singles/CD1" and "Anthology/CD1".
    void FindOfCopiedSources(const std::vector<ZKTCheckFileNamesEntry *> &entries)
    {
        for (ZKTCheckFileNamesEntry *const entry : entries) {
            const SourceToConvert &source = sources_[entry->userData];
            const XStr &original = source.source2.urlForConversion();
            if (!entry->formerFile.IsEmpty())
                continue;
            for (const XStr &path : earlier_.MadeFromCopies(original, PatternOf(*entry))) {
                const XStr &copy = earlier_.SourceOf(path);
                const auto isOfSameAlbum = [&] {
                    return EndOfPath(copy, 2) == EndOfPath(original, 2) ||
                           ReadSong(source, encoders_[entry->encoder]).Texts[0] ==
                               Song(QXMediaFileInfo::readLiteInfoFromFile(path)).Texts[0];
                };
                if (!sourceFiles_.contains(numbers_.Of(copy)) && FileExists(path) && isOfSameAlbum())
                    Consider(*entry, path);
            }
        }
        Compare();
    }

private:
    struct Candidate {
        ZKTCheckFileNamesEntry *Entry;
        XStr Path;
        ReplaceableFiles State;   // before its audio is compared
    };
    struct Lost {   // an output whose source is gone
        XStr Path;
        Song Contents;
        bool IsLossless;
    };

    XStr PatternOf(const ZKTCheckFileNamesEntry &entry) const
    {
        return encoders_[entry.encoder].namingPattern();
    }

    void Consider(ZKTCheckFileNamesEntry &entry, const XStr &path)
    {
        if (path.StartsWith(OutputFolderOf(entry, encoders_[entry.encoder].fileNaming)) && FileExists(path) &&
            !names_.Find(path) && !sourceFiles_.contains(numbers_.Of(path)))
            candidates_.emplace_back(&entry, path).State.Add(path);
    }

    // An album that has another name now replaces most songs of the old one. Otherwise, it is a best-of.
    void KeepOtherAlbums(const std::vector<Lost> &outputs,
                         const std::vector<ZKTCheckFileNamesEntry *> &entries) const
    {
        std::map<XStr, ZKTCheckFileNamesEntry *> replacing;
        for (ZKTCheckFileNamesEntry *const entry : entries)
            replacing[entry->formerFile] = entry;
        std::map<XStr, int> balance;   // by album: how many more songs are replaced than stay
        for (const Lost &old : outputs)
            balance[old.Contents.Texts[0]] += replacing.contains(old.Path) ? 1 : -1;
        for (const Lost &old : outputs) {
            const auto found = replacing.find(old.Path);
            const XStr &album = old.Contents.Texts[0];
            if (found == replacing.end() || balance[album] > 0)
                continue;
            ZKTCheckFileNamesEntry &entry = *found->second;
            if (ReadSong(sources_[entry.userData], encoders_[entry.encoder]).Texts[0] != album)
                entry.formerFile.Clear();
        }
    }

    // The source may hold another recording since. If only the format has changed, as often for a whole
    // collection, some seconds suffice as for other existing files. Otherwise the tags tell nothing.
    void Compare()
    {
        ForEachInParallel(candidates_.size(), [&](size_t i) {
            auto &[entry, path, _] = candidates_[i];
            const Song song = ReadSong(sources_[entry->userData], encoders_[entry->encoder]),
                       existing(QXMediaFileInfo::readLiteInfoFromFile(path));
            const bool hasSameName = RemoveFileExtension(path) == RemoveFileExtension(entry->destination);
            if (hasSameName ? !song.IsSameSong(existing)
                            : !song.HasSameLength(existing) || !song.HasSameAudioThroughout(existing))
                path.Clear();
        });
        for (const auto &[entry, path, state] : candidates_)
            if (entry->formerFile.IsEmpty() && taken_.insert(path).second) {
                entry->formerFile = path;
                entry->comparedFormerFile = state;
            }
        candidates_.clear();
    }

    const std::vector<SourceToConvert> &sources_;
    const std::vector<ZKTMultiEncEntry> &encoders_;
    const std::set<size_t> &sourceFiles_;
    FileNumbers &numbers_;
    PathTable &names_;
    const EarlierOutputs earlier_;
    std::vector<Candidate> candidates_;
    std::set<XStr> taken_ = {L""};   // a copy of a renamed song has the same audio
};

void FindFormerFiles(std::vector<ZKTCheckFileNamesEntry> &entries,
                     const std::vector<SourceToConvert> &sources,
                     const std::vector<ZKTMultiEncEntry> &encoders, const std::set<size_t> &sourceFiles,
                     FileNumbers &numbers, PathTable &names)
{
    const UnsafeOutputs unsafe;
    std::vector<ZKTCheckFileNamesEntry *> newFiles;
    for (ZKTCheckFileNamesEntry &entry : entries) {
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        // A card that was removed too early can have both files.
        const bool isNew = !FileExists(entry.destination) || source.unsafeOutputs.Find(entry.destination) ||
                           unsafe.Contains(entry.destination, source.source2.urlPerceived());
        // With an effect such as "Karaoke", the old file is another version.
        if (isNew && !source.destinationUser && source.source2.concatURLs().IsEmpty() &&
            WritesFile(entry.destination) && KeepsSound(encoders[entry.encoder]))
            newFiles.push_back(&entry);
    }
    FormerFiles former(sources, encoders, sourceFiles, numbers, names);
    former.FindOfChangedSources(newFiles);
    former.FindOfReplacedSources(newFiles);
    former.FindOfCopiedSources(newFiles);
}

}   // namespace

void MakeNamesUnique(std::vector<ZKTCheckFileNamesEntry> &entries,
                     const std::vector<SourceToConvert> &sources,
                     const std::vector<ZKTMultiEncEntry> &encoders, FileNumbers &numbers,
                     FileNameCheckProgress &progress)
{
    std::vector<bool> keepsSound;
    for (const ZKTMultiEncEntry &encoder : encoders)
        keepsSound.push_back(KeepsSound(encoder));
    PathTable names(numbers);
    std::set<size_t> sourceFiles, convertedFiles, finishedFiles;   // the last were made from other sources
    for (const SourceToConvert &source : sources)
        for (const XStr &path : source.source2.files()) {
            sourceFiles.insert(numbers.Of(path));
            if (source.finished.empty())
                convertedFiles.insert(numbers.Of(path));
        }
    for (const SourceToConvert &source : sources)
        if (!convertedFiles.contains(numbers.Of(source.source2.urlForConversion())))
            for (const QXFinishedSource::Output &output : source.finished)
                finishedFiles.insert(numbers.Of(output.path));
    std::vector<std::vector<ZKTCheckFileNamesEntry *>> outputsByName;
    std::set<size_t> replacedSources;
    // Only one output can replace a source. Others with its name get numbers.
    std::vector<ZKTCheckFileNamesEntry *> secondOutputs;
    for (ZKTCheckFileNamesEntry &entry : entries) {
        if (entry.destination.IsEmpty())
            continue;
        if (entry.replacesSource(numbers)) {
            if (!replacedSources.insert(numbers.Of(entry.destination)).second)
                secondOutputs.push_back(&entry);
            continue;
        }
        if (names.Add(entry.destination, outputsByName.size()))
            outputsByName.emplace_back();
        outputsByName[*names.Find(entry.destination)].push_back(&entry);
    }
    std::vector<bool> needsNumber;
    for (const auto &outputs : outputsByName)
        needsNumber.push_back(outputs.size() > 1 ||
                              (!sources[outputs[0]->userData].destinationUser &&
                               finishedFiles.contains(numbers.Of(outputs[0]->destination))));
    // Audio is decoded, which takes a while. Each name is counted after its last comparison.
    progress.NamesToCompare = outputsByName.size();
    std::vector<Found> found(outputsByName.size(), Found::SeveralNumbers);
    ForEachInParallel(outputsByName.size(), [&](size_t i) {
        const ZKTCheckFileNamesEntry &first = *outputsByName[i][0];
        const SourceToConvert &source = sources[first.userData];
        const ZKTMultiEncEntry &encoder = encoders[first.encoder];
        if (needsNumber[i])
            return;
        if (source.destinationUser)
            found[i] = Found::SameSong;   // with a typed name, the user decides what it replaces
        else if (!FileExists(FirstFileOf(MakeNumberedPath(first.destination, 2), source, encoder)))
            found[i] = FindExisting(first, source, encoder, keepsSound[first.encoder]);
        if (found[i] < Found::SimilarSong)
            ++progress.NamesCompared;
    });
    std::vector<ZKTCheckFileNamesEntry *> firstOutputs;
    for (size_t i = 0; i < found.size(); ++i) {
        firstOutputs.push_back(outputsByName[i][0]);
        if (found[i] == Found::OtherSong && sourceFiles.contains(numbers.Of(firstOutputs[i]->destination)))
            found[i] = Found::SeveralNumbers;
    }
    FindOutdatedFiles(firstOutputs, found, sources, encoders, progress);
    const auto needsNumbers = [&](size_t i) { return found[i] >= Found::OtherSong; };
    std::vector<NumberedOutputs> numbered(outputsByName.size());
    for (size_t i = 0; i < numbered.size(); ++i)
        if (needsNumbers(i))
            numbered[i].FindFiles(outputsByName[i], sources, encoders, sourceFiles, finishedFiles, numbers,
                                  names);
    ForEachInParallel(numbered.size(), [&](size_t i) {
        const bool allKeepSound = std::ranges::all_of(
            outputsByName[i], [&](const auto *output) { return keepsSound[output->encoder]; });
        if (!needsNumbers(i))
            return;
        numbered[i].MatchFiles(outputsByName[i], sources, encoders, allKeepSound);
        ++progress.NamesCompared;
    });
    for (NumberedOutputs &outputs : numbered)
        outputs.AssignNames(names);
    for (ZKTCheckFileNamesEntry *const entry : secondOutputs) {
        const XStr name = entry->destination;
        const auto isUsable = [&] {
            return names.Add(entry->destination) &&
                   FindExisting(*entry, sources[entry->userData], encoders[entry->encoder],
                                keepsSound[entry->encoder]) != Found::OtherSong;
        };
        int number = 1;
        do
            entry->destination = MakeNumberedPath(name, ++number);
        while (!isUsable());
    }
    FindOlderFiles(entries, sources, encoders, sourceFiles, numbers, names);
    FindFormerFiles(entries, sources, encoders, sourceFiles, numbers, names);
}
