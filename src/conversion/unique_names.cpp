#include "conversion/unique_names.h"

#include "conversion/earlier_files.h"
#include "conversion/path_table.h"
#include "conversion/planned_outputs.h"
#include "conversion/song.h"
#include "core/files/files.h"
#include "core/files/free_names.h"
#include "core/files/placement.h"
#include "core/threads/abort.h"
#include "core/threads/parallel.h"
#include "engine/no_file.h"

#include <algorithm>
#include <set>

namespace
{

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
            if (file.IsSource || file.IsTaken ||
                std::ranges::count(outputs_, file.Number, &NumberedOutput::Number))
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
    FindEarlierFiles(entries, sources, encoders, sourceFiles, numbers, names);
}
