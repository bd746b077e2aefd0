/*
 * Sets up one clsBatchConversion for each encoder of a request, plans further passes over the
 * finished outputs, and closes the batches. The constructor fills the batches in the order of
 * spec.encoders, so one index serves both lists, and every later method reads the request through
 * spec_. The entries have to hold their results (isDone, outputs, hadErrors) before getSecondPass
 * or finish is called, since both choose files by them. In finish, each batch gets its list of
 * sources and ends, and only then are moved originals and sources deleted. Paths are compared by
 * the numbers of a FileNumbers object, so that two names of one file count as one.
 */
#include "conversion/batches.h"

#include "core/application.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/files/free_names.h"
#include "core/threads/parallel.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/queries/media_file_info.h"
#include "engine/queries/report_recorder.h"
#include "tags/playlists/outdated_playlists.h"

#include <algorithm>
#include <functional>
#include <set>

// Returns whether an output may replace a source or another output, or whether several entries read the same
// file, for example because one of them names a symbolic link to it.
static bool HaveCommonFiles(const std::vector<QXConversionEntry> &entries)
{
    // The tests insert as they go: a number that is already in its set makes insert return false,
    // which ends the search. Outputs and sources have separate sets, because an output that hits
    // an existing source is found by FileExists already.
    FileNumbers numbers;
    std::set<size_t> outputs, sources;
    return std::ranges::any_of(entries, [&](const QXConversionEntry &entry) {
        // Entries without an output path are left out of this test, or two of them would look like
        // the same output.
        return (!entry.urlTo.IsEmpty() &&
                (FileExists(entry.urlTo) || !outputs.insert(numbers.Of(entry.urlTo)).second)) ||
               std::ranges::any_of(entry.convertFrom.files(), [&](const XStr &path) {
                   return !sources.insert(numbers.Of(path)).second;
               });
    });
}

// Returns the existing outputs of skipped sources that are in one folder with new outputs of the encoder, and
// so may belong to the same albums. Outputs of the run that is repeated count as new, since it may have ended
// before it measured them.
static std::vector<QXSkippedOutput> FindEarlierFiles(const QXConversionSpec &spec, size_t encoder)
{
    // Folders are collected first, so the order of the entries and skipped files doesn't matter.
    // If a new output goes to "A", all skipped outputs of the encoder in "A" are returned, even
    // those that may not be tagged. A skipped output in "B" is returned only if "B" also gets a
    // new one or has one that may be tagged.
    std::set<XStr> folders;
    for (const QXConversionEntry &entry : spec.entries)
        if (entry.encoder == encoder && !entry.urlTo.IsEmpty())
            folders.insert(GetParentFolder(entry.urlTo));
    for (const QXSkippedOutput &skipped : spec.skipped)
        if (skipped.encoder == encoder && skipped.mayBeTagged)
            folders.insert(GetParentFolder(skipped.path));
    std::vector<QXSkippedOutput> files;
    std::ranges::copy_if(spec.skipped, std::back_inserter(files), [&](const QXSkippedOutput &skipped) {
        return skipped.encoder == encoder && folders.contains(GetParentFolder(skipped.path));
    });
    return files;
}

// Returns false for files that must not be changed.
static bool LacksGain(const QXSkippedOutput &file, const wchar_t *tag)
{
    // The tags are read only if the file may be tagged and isn't yet known as one that may lack
    // its gain, which saves opening most files of a plain repetition.
    return file.mayBeTagged &&
           (file.mayLackGain || !QXMediaFileInfo::readLiteInfoFromFile(file.path).IDTags.Contains(tag));
}

static bool LacksTrackGain(const QXSkippedOutput &file)
{
    return LacksGain(file, L"replaygain_track_gain");
}

static XStr AlbumFolderOf(const QXConvertSource &source)
{
    return GetParentFolder(source.urlForConversion());
}

std::vector<XStr> FindAlbums(const ZKTMultiEncEntry &measuring, const XStrList &files,
                             const XStrList &folders)
{
    std::vector<XStr> albums(files.Count());
    // Each call has its own encoder and value and writes only its own element, so the threads need
    // no lock. Text2 carries the path in and the album's key out. If the encoder can't be loaded
    // or gives no key, the element stays empty, which means that the file has no album.
    ForEachInParallel(albums.size(), [&](size_t i) {
        clQxEncoder encoder;
        STModuleValue value;
        value.Text1 = measuring.encoderArgsV2.strArgs;
        value.Text2 = files[i];
        value.Text3 = folders[i];
        if (LoadEncoder(measuring.encoder, encoder, {}) && encoder.Get(Property::AlbumKey, value))
            albums[i] = value.Text2;
    });
    return albums;
}

// Returns those of the files that belong to the albums of the pass, or to albums of which a song has no gain
// that the repeated run has written.
static std::vector<QXSkippedOutput> SelectMeasuredAlbums(const QXConversionSpec &pass, size_t encoder,
                                                         const std::vector<QXSkippedOutput> &files)
{
    // Here encoder is the index in the pass, not in the request. The lists are filled in pairs,
    // since FindAlbums expects folders[i] to belong to files[i].
    XStrList outputs, folders, earlier, earlierFolders;
    for (const QXConversionEntry &entry : pass.entries) {
        // Without earlier files there is nothing to select, so the new outputs needn't be examined
        // for their albums.
        if (entry.encoder != encoder || files.empty())
            continue;
        outputs.Add(entry.convertFrom.urlForConversion());
        folders.Add(entry.albumFolder);
    }
    for (const QXSkippedOutput &file : files) {
        earlier.Add(file.path);
        earlierFolders.Add(AlbumFolderOf(file.source));
    }
    const std::vector<XStr> measured = FindAlbums(pass.encoders[encoder], outputs, folders);
    const std::vector<XStr> albums = FindAlbums(pass.encoders[encoder], earlier, earlierFolders);
    // An album is taken as a whole, because its gain depends on all of its songs. If one of three
    // earlier songs lacks the album gain, its key gets into wanted, and the loop below selects all
    // three. An empty key may get into the set too, but has no effect, as files without an album
    // are tested separately.
    std::set<XStr> wanted(measured.begin(), measured.end());
    for (size_t i = 0; i < albums.size(); ++i)
        if (!wanted.contains(albums[i]) && LacksGain(files[i], L"replaygain_album_gain"))
            wanted.insert(albums[i]);
    std::vector<QXSkippedOutput> selected;
    for (size_t i = 0; i < albums.size(); ++i)
        if (albums[i].IsEmpty() ? LacksTrackGain(files[i]) : wanted.contains(albums[i]))
            selected.push_back(files[i]);
    return selected;
}

ZKTBatch::ZKTBatch(const QXConversionSpec &spec) : spec_(spec)
{
    // A worker that deleted a source right after its conversion could take it from another encoder
    // or entry that still has to read it, or delete a file that is an output by now. In these
    // cases, all batches leave the deletion to finish.
    const bool deletesAtEnd = spec.encoders.size() > 1 || HaveCommonFiles(spec.entries) ||
                              std::ranges::any_of(spec.entries, [](const QXConversionEntry &entry) {
                                  // A worker takes the list of the files to join for the source.
                                  return entry.replacesCopy || !entry.convertFrom.concatURLs().IsEmpty();
                              });
    for (const ZKTMultiEncEntry &encoder : spec.encoders) {
        clsBatchConversion &batch = *batches_.emplace_back(std::make_unique<clsBatchConversion>());
        batch.BatchLevel = true;
        batch.DeletesSourcesAtEnd = deletesAtEnd;
        for (const QXConversionEntry &entry : spec.entries) {
            // Comparing addresses picks the entries of this encoder without a counter. It needs
            // the loop variable to be a reference into spec.encoders: a copy would never match.
            if (&spec.encoders[entry.encoder] != &encoder)
                continue;
            batch.Replaceable.Add(entry.replaceable);
            batch.HasCopies = batch.HasCopies || entry.justCopy;
        }
        const size_t index = batches_.size() - 1;
        if (const auto files = spec.replaceable.find(index); files != spec.replaceable.end())
            batch.Replaceable.Add(files->second);
        const std::vector<QXSkippedOutput> earlier = FindEarlierFiles(spec, index);
        batch.HasEarlierFiles = !earlier.empty();
        // An earlier output with the extension of its source may have been copied instead of
        // encoded, so "a.mp3" made from "a.mp3" counts as a copy, but not "a.mp3" made from
        // "a.flac".
        batch.HasCopies = batch.HasCopies || std::ranges::any_of(earlier, [](const QXSkippedOutput &file) {
                              return file.mayBeTagged && GetFileExtension(file.path) ==
                                                             GetFileExtension(file.source.urlForConversion());
                          });
        // End reports a missing folder.
        (void)batch.Begin(WriteDSPChain(encoder.dspEffects), encoder.encoder, encoder.encoderArgsV2.strArgs);
    }
}

bool ZKTBatch::addsReplayGainAtEnd() const
{
    return std::ranges::any_of(batches_, [](const auto &batch) { return batch->AddsReplayGainAtEnd(); });
}

bool ZKTBatch::verifiesAtEnd() const
{
    return std::ranges::any_of(
        batches_, [](const auto &batch) { return batch->GetPass(PassKind::Verify).has_value(); });
}

bool ZKTBatch::deletesSourcesAtEnd() const
{
    // A verifying pass also delays the deletion, as the sources must remain until their outputs
    // have been checked.
    return std::ranges::any_of(batches_, [](const auto &batch) {
        return batch->DeletesSources() && (batch->DeletesSourcesAtEnd || batch->GetPass(PassKind::Verify));
    });
}

bool ZKTBatch::movesFilesAtEnd() const
{
    return std::ranges::any_of(spec_.encoders, [](const ZKTMultiEncEntry &encoder) {
        return encoder.hasEffect(Property::MovesFilesAtEnd);
    });
}

bool ZKTBatch::canBeCompletedLater() const
{
    const auto writesFiles = [](const ChainEffect &effect) {
        return GetEffectProperty(effect, Property::WritesForWholeBatch) ||
               GetEffectProperty(effect, Property::WritesBesideSkipped);
    };
    // If the sources vanish during the conversion, a repeated run has nothing to start from.
    // Asking for any batch is enough here: with several encoders DeletesSourcesAtEnd is set in all
    // of them, and with one there is no other answer.
    const bool losesSources = !deletesSourcesAtEnd() && std::ranges::any_of(batches_, [](const auto &batch) {
        return batch->DeletesSources();
    });
    return !losesSources && (addsReplayGainAtEnd() ||
                             std::ranges::any_of(spec_.encoders, [&](const ZKTMultiEncEntry &encoder) {
                                 return std::ranges::any_of(encoder.dspEffects, writesFiles);
                             }));
}

size_t ZKTBatch::furtherPassCount() const
{
    // Counts kinds, not encoders: if two encoders both measure, that is one pass, since
    // getSecondPass puts them in one request.
    return static_cast<size_t>(std::ranges::count_if(PassKinds, [this](PassKind kind) {
        return std::ranges::any_of(batches_,
                                   [&](const auto &batch) { return batch->GetPass(kind).has_value(); });
    }));
}

std::optional<QXConversionSpec> ZKTBatch::getSecondPass(PassKind kind, std::vector<size_t> &origins) const
{
    QXConversionSpec pass;
    std::map<size_t, size_t> passEncoders;   // maps the encoders of the request to those of the pass
    for (size_t i = 0; i < batches_.size(); ++i) {
        if (const auto batchPass = batches_[i]->GetPass(kind)) {
            // Only encoders that need this pass get a place in it, so the indices shift. If
            // encoders 0 and 2 of three need it, 0 becomes 0 and 2 becomes 1.
            passEncoders[i] = pass.encoders.size();
            ZKTMultiEncEntry &encoder = pass.encoders.emplace_back();
            encoder.encoder = batchPass->ConvertTo;
            encoder.encoderArgsV2.strArgs = batchPass->EncoderArgs;
        }
    }
    origins.clear();
    FileNumbers numbers;
    // Outputs may have replaced one another. No two workers may tag the same file.
    std::set<size_t> taggedFiles;
    for (size_t i = 0; i < spec_.entries.size(); ++i) {
        const QXConversionEntry &entry = spec_.entries[i];
        // Files with errors get no further pass, and a copy isn't verified, though it can be
        // measured.
        if (!passEncoders.contains(entry.encoder) || entry.hadErrors ||
            (entry.justCopy && kind == PassKind::Verify))
            continue;
        for (const XStr &file : entry.outputs) {
            if (!taggedFiles.insert(numbers.Of(file)).second)
                continue;
            QXConversionEntry &output = pass.entries.emplace_back();
            output.convertFrom = QXConvertSource::withURL(file);
            output.encoder = passEncoders[entry.encoder];
            // The folder is that of the original source, not of the output, so that songs are
            // grouped by where they came from.
            output.albumFolder = AlbumFolderOf(entry.convertFrom);
            origins.push_back(i);
        }
    }
    for (const auto &[encoder, passEncoder] : passEncoders) {
        if (kind != PassKind::Measure)
            continue;
        // The request's index finds the skipped files and the batch, while the index in the pass
        // finds the measuring encoder and the entries added above. Mixing them up would go
        // unnoticed as long as all encoders take part.
        std::vector<QXSkippedOutput> files = FindEarlierFiles(spec_, encoder);
        if (batches_[encoder]->GetPass(kind)->MeasuresAlbums)
            files = SelectMeasuredAlbums(pass, passEncoder, files);
        else
            std::erase_if(files, std::not_fn(LacksTrackGain));
        for (const QXSkippedOutput &file : files) {
            if (!taggedFiles.insert(numbers.Of(file.path)).second)
                continue;
            // These entries follow those of the new outputs and get no element in origins, so an
            // index in the pass may be beyond its end. Files that may not be tagged still count
            // for the gain of their album, but are marked as only measured.
            QXConversionEntry &entry = pass.entries.emplace_back();
            entry.convertFrom = QXConvertSource::withURL(file.path);
            entry.encoder = passEncoder;
            entry.albumFolder = AlbumFolderOf(file.source);
            (file.mayBeTagged ? entry.isOfRepeatedRun : entry.isOnlyMeasured) = true;
        }
    }
    return pass.entries.empty() ? std::nullopt : std::optional(std::move(pass));
}

// Returns why the source of this entry has to be kept, or an empty text.
static XStr FindReasonToKeep(const QXConversionEntry &entry, const std::multiset<size_t> &outputs,
                             FileNumbers &numbers)
{
    // A count of 2 means that two conversions wrote to the same file, so one result has replaced
    // the other, and neither source may be deleted for it.
    const auto isComplete = [&](const XStr &path) {
        return outputs.count(numbers.Of(path)) == 1 && GetFileSize(path) > 0;
    };
    if (!entry.isDone)
        return L"not all of its conversions succeeded";
    if (entry.outputIsIncomplete)
        return L"the output does not hold all of it";
    if (entry.replacesCopy)
        return L"it was to be copied unchanged, but the encoder or another effect changes it";
    if (!std::ranges::all_of(entry.outputs, isComplete))
        return L"what was made of it is not complete";
    return {};
}

// Lists the sources of an encoder, with the reasons to keep them from all entries. Those that were replaced
// by an output are left out, and those of which no conversion succeeded: that was reported already.
std::vector<FinishedSource> ZKTBatch::listFinishedSources(size_t encoder) const
{
    FileNumbers numbers;
    std::multiset<size_t> outputs;
    for (const QXConversionEntry &entry : spec_.entries)
        for (const XStr &path : entry.isDone ? entry.outputs : XStrList{entry.urlTo.c_str()})
            outputs.insert(numbers.Of(path));   // a failed conversion may have written its file

    // Gathers what all entries say about one file, whichever encoder they belong to. An empty
    // WhyKept means that the source may go.
    struct Verdict {
        bool IsConverted = false;
        XStr WhyKept;
    };
    std::map<size_t, Verdict> verdicts;
    for (const QXConversionEntry &entry : spec_.entries) {
        // The first reason found stays. A source that one encoder converted and another failed on
        // is thus converted, but kept because not all of its conversions succeeded. A file missing
        // from entry.sources is kept as well, even if its entry has no reason.
        const XStr reason = FindReasonToKeep(entry, outputs, numbers);
        for (const XStr &path : entry.convertFrom.files()) {
            Verdict &verdict = verdicts[numbers.Of(path)];
            verdict.IsConverted = verdict.IsConverted || entry.isDone;
            if (verdict.WhyKept.IsEmpty())
                verdict.WhyKept = !reason.IsEmpty() || entry.sources.Contains(path)
                                      ? reason
                                      : XStr(L"it was changed during the conversion");
        }
    }

    // These reasons only fill gaps. A path that no entry reads gets a verdict here too, but is
    // never listed, since the last loop goes through the entries.
    for (const auto &[path, reason] : spec_.keptSources)
        if (Verdict &verdict = verdicts[numbers.Of(path)]; verdict.WhyKept.IsEmpty())
            verdict.WhyKept = reason;

    std::vector<FinishedSource> sources;
    for (const QXConversionEntry &entry : spec_.entries) {
        if (entry.encoder != encoder)
            continue;
        for (const XStr &path : entry.convertFrom.files()) {
            const size_t number = numbers.Of(path);
            // A source whose number is among the outputs now holds a result, so deleting it would
            // destroy that. A source that several entries of the encoder read is listed once for
            // each, with the outputs of that entry.
            if (const Verdict &verdict = verdicts[number]; verdict.IsConverted && !outputs.contains(number))
                sources.push_back({path, entry.outputs, verdict.WhyKept});
        }
    }
    return sources;
}

// Some encoders write several files. If an effect has removed the output, an older file may still have its
// path, so that path is not listed.
static XStrList ListOutputs(const QXConversionEntry &entry)
{
    if (!entry.outputs.IsEmpty())
        return entry.outputs;
    // An entry that isn't done keeps its planned path in the list, while "-" stands for no file.
    const bool isMissing = entry.urlTo.IsEmpty() || (entry.isDone && WritesFile(entry.urlTo));
    return {isMissing ? L"-" : entry.urlTo.c_str()};
}

std::vector<STPassDSPListFiles> ZKTBatch::makeFileListFor(size_t encoder) const
{
    std::vector<STPassDSPListFiles> files;
    // The iterator only moves forward, so spec_.skipped has to be sorted by nextEntry. A skipped
    // file with nextEntry 2 is listed just before entry 2, which restores the order of the whole
    // selection. Files of other encoders are passed over.
    auto skipped = spec_.skipped.begin();
    const auto addSkippedBefore = [&](size_t entry) {
        for (; skipped != spec_.skipped.end() && skipped->nextEntry <= entry; ++skipped) {
            if (skipped->encoder != encoder)
                continue;
            STPassDSPListFiles &file = files.emplace_back();
            file.in = skipped->source.urlForConversion();
            file.out = skipped->path;
            file.isFromEarlierRun = true;
            file.isOfRepeatedRun = skipped->mayBeTagged;
        }
    };
    for (size_t i = 0; i < spec_.entries.size(); ++i) {
        const QXConversionEntry &entry = spec_.entries[i];
        addSkippedBefore(i);
        if (entry.encoder != encoder)
            continue;
        STPassDSPListFiles file;
        file.in = entry.convertFrom.urlForConversion();
        if (file.in.IsEmpty())
            file.in = L"-";
        file.conversionhaderrors = !entry.isDone;   // also if it was not started before a cancellation
        if (!entry.ownFiles.IsEmpty())
            file.planned = entry.ownFiles[0];
        // A source with two outputs gives two rows that differ only in the output.
        for (const XStr &output : ListOutputs(entry)) {
            file.out = output;
            files.push_back(file);
        }
    }
    // Adds the skipped files that come after the last entry, or all of them if there are no
    // entries.
    addSkippedBefore(spec_.entries.size());
    return files;
}

static void DeleteOriginals(const STMovedFiles &moved, const STNStdReport &report)
{
    // The contents are compared right before the deletion, so an original whose copy is damaged or
    // was changed stays. A failed deletion is only a message, since the copy exists.
    for (const auto &[original, copy] : moved.Copies)
        if (!moved.Needed.Contains(original) && HaveSameContents(original, copy) && !DeleteFile(original))
            StdReportInfo(L"Could not delete '" + original + L"', which was copied to '" + copy + L"' : " +
                              GetLastErrorText(),
                          report);
}

XStrList ZKTBatch::finish(const ZKTProcessEvents &events, bool isCancelled,
                          std::vector<STFileError> &fileErrors, XStrList &infos)
{
    StdReportRecorder recorder;
    STNStdReport report = recorder.Report();
    report.FileErrors = &fileErrors;
    // All batches share this record. An original can be needed by one batch and moved by another,
    // so nothing may be deleted until the last End has returned.
    STMovedFiles moved;
    for (size_t i = 0; i < batches_.size(); ++i) {
        // Only effects use the list, and creating it takes a while for a whole collection.
        const bool hasEffects = !spec_.encoders[i].dspEffects.empty() || !batches_[i]->DSPEffects.IsEmpty();
        // The list has to be made before End and DeleteSources, while the files are as the
        // conversions left them.
        if (batches_[i]->DeletesSources())
            batches_[i]->FinishedSources = listFinishedSources(i);
        batches_[i]->MovedFiles = &moved;
        batches_[i]->IsCancelled = isCancelled;
        batches_[i]->End(hasEffects ? makeFileListFor(i) : std::vector<STPassDSPListFiles>(), report,
                         events.quitName(), events.pauseName());
    }
    DeleteOriginals(moved, report);
    // A loop of its own, so that no source disappears before the effects of every batch have run.
    for (const auto &batch : batches_)
        batch->DeleteSources(report);
    // This assignment replaces the contents of infos, so the messages about playlists have to be
    // added after it. They also need the deletions to be over, as they look for sources that no
    // longer exist.
    infos = recorder.GetInfos();
    reportOutdatedPlaylists(infos);
    return recorder.GetErrors();
}

int64_t ZKTBatch::written() const
{
    int64_t written = 0;
    // Merges the flags of all batches, so the result doesn't tell which encoder wrote something.
    for (const auto &batch : batches_)
        written |= batch->Written;
    return written;
}

// The user may want to keep the titles of a CUE sheet, or to adapt a playlist.
void ZKTBatch::reportOutdatedPlaylists(XStrList &infos) const
{
    // Sources that were kept, or couldn't be deleted, still exist and are left out, so no playlist
    // is reported because of them.
    XStrList deleted;
    for (const auto &batch : batches_)
        for (const FinishedSource &source : batch->FinishedSources)
            if (!FileExists(source.Path))
                deleted.Add(source.Path);
    for (const OutdatedPlaylist &playlist :
         FindOutdatedPlaylists(deleted, {GetKnownFolder(KnownFolder::Music).c_str()}))
        infos.Add(
            XStr::Printf(L"'%s' still names %u of the deleted files.", playlist.Path, playlist.MissingFiles));
}
