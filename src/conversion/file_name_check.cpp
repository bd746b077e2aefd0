/*
 * Plans, before a run, which file each source gets from each encoder, which conversions are
 * skipped and which existing files are in the way. CheckFileNames fills a state in passes: it adds
 * entries, drops repeated ones, settles the names, moves entries to the skipped list by several
 * rules, and then compares the rest with the disk. Entries refer to their source by its index in
 * userData and to their encoder by its index, so neither list may be reordered between the passes.
 * Later, takeSpec moves the checked entries into the specification of the run and records the
 * unchecked ones as skipped.
 */
#include "conversion/file_name_check.h"

#include "conversion/album_folders.h"
#include "conversion/batches.h"
#include "conversion/conditional_encoding.h"
#include "conversion/disconnected_disks.h"
#include "conversion/free_space.h"
#include "conversion/path_table.h"
#include "conversion/planned_outputs.h"
#include "conversion/unique_names.h"
#include "conversion/unsafe_outputs.h"
#include "core/files/companions.h"
#include "core/files/folders.h"
#include "core/text/letter_case.h"
#include "core/threads/abort.h"
#include "core/threads/parallel.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/queries/media_format_filter.h"
#include "naming/common_spelling.h"
#include "naming/friendly_names.h"
#include "naming/vocabulary.h"

#include <algorithm>
#include <ranges>
#include <utility>

XStrList ZKTCheckFileNamesEntry::destinations() const
{
    XStrList paths = companions;
    if (WritesFile(destination))
        paths.Add(destination);
    return paths;
}

// An entry whose destination is no file is represented by the files that it lists as its own.
// Those with the extension .wvc hold only correction data for a WavPack file next to them, so they
// don't count as songs.
XStrList ZKTCheckFileNamesEntry::songs() const
{
    if (WritesFile(destination))
        return {destination.c_str()};
    XStrList paths;
    for (const XStr &path : ownFiles)
        if (!path.EndsWith(L".wvc", true))
            paths.Add(path);
    return paths;
}

XStrList ZKTCheckFileNamesEntry::allFiles() const
{
    XStrList paths = destinations();
    paths.Append(ownFiles);
    paths.Append(furtherFiles);
    return paths;
}

// Compares the numbers of the files instead of the texts of their paths, since two paths can lead
// to the same file.
bool ZKTCheckFileNamesEntry::replacesSource(FileNumbers &numbers) const
{
    return numbers.Of(destination) == numbers.Of(source2.urlForConversion());
}

// The pointers lead into both vectors, so they are valid only until one of these grows or loses an
// entry.
std::vector<ZKTCheckFileNamesEntry *> ZKTCheckFilenamesState::allEntries()
{
    std::vector<ZKTCheckFileNamesEntry *> all;
    for (std::vector<ZKTCheckFileNamesEntry> *const list : {&entries, &skippedFolders})
        for (ZKTCheckFileNamesEntry &entry : *list)
            all.push_back(&entry);
    return all;
}

// Rebuilds what is known about the files on the disk, so it can be called again when isOutdated
// reports a change. The sources are collected first, because findExistingFile looks them up to
// mark its results. convertedSources is not cleared here and can only grow.
void ZKTCheckFilenamesState::updateExistingFiles()
{
    sources_ = {};
    for (const ZKTCheckFileNamesEntry &entry : entries)
        for (const XStr &path : entry.source2.files())
            sources_.Add(path);
    // Skipped sources count too: a planned output can have the path of a file that is not
    // converted itself.
    for (const ZKTSkippedSource &source : skipped)
        for (const XStr &path : source.source2.files())
            sources_.Add(path);
    // Another conversion would change them again, so the user is asked.
    for (const auto &[path, file] : unsafeFiles)
        if (sources_.Contains(path))
            convertedSources.insert(path);
    // This needs a loop of its own, since erasing from unsafeFiles while iterating over it would
    // invalidate the iterator in use. From here on, these files are treated like other existing
    // ones.
    for (const XStr &path : convertedSources)
        unsafeFiles.erase(path);
    alreadyExists.clear();
    existingFiles.clear();
    for (ZKTCheckFileNamesEntry *const entry : allEntries()) {
        KL::checkAbort();
        entry->existing = {};
        for (const XStr &path : entry->allFiles()) {
            const std::optional<ZKTExistingFile> found = findExistingFile(path);
            // Files listed as unsafe are recorded in their own map and don't enter alreadyExists.
            // isOutdated leaves them out as well, so their appearance or loss doesn't count as a
            // change.
            if (const auto unsafe = unsafeFiles.find(path); found && unsafe != unsafeFiles.end()) {
                unsafe->second = found->file;
                entry->existing.Add(found->file);
                continue;
            }
            // Several entries can list the same path, such as the picture of an album. Only the
            // first insertion stores the details.
            if (found && alreadyExists.insert(path).second)
                existingFiles[path] = *found;
            if (found && path == entry->destination)
                entry->existing = found->file;
        }
    }
}

// Returns whether the disk differs from what updateExistingFiles has found: a planned file has
// appeared or vanished, or an output for which a source was skipped is gone. It compares only
// whether the files exist, not their contents or times.
bool ZKTCheckFilenamesState::isOutdated()
{
    const auto exists = [this](const XStr &path) { return findExistingFile(path).has_value(); };
    const auto isChanged = [&](const XStr &path) {
        return !unsafeFiles.contains(path) && exists(path) != alreadyExists.contains(path);
    };
    return std::ranges::any_of(allEntries(),
                               [&](const ZKTCheckFileNamesEntry *entry) {
                                   return std::ranges::any_of(entry->allFiles(), isChanged);
                               }) ||
           std::ranges::any_of(skipped, [&](const ZKTSkippedSource &source) {
               return !source.existingOutput.IsEmpty() && !exists(source.existingOutput);
           });
}

std::optional<ZKTExistingFile> ZKTCheckFilenamesState::findExistingFile(const XStr &path) const
{
    ZKTExistingFile found;
    // Whether the file exists is read off the list: if it is still empty after the path was added,
    // there is no such file. An empty path is not even added, and so counts as not found.
    if (!path.IsEmpty())
        found.file.Add(path);
    if (found.file.IsEmpty())
        return std::nullopt;
    found.isSource = sources_.Contains(path);
    found.mayBeConverted = convertedSources.contains(path);
    return found;
}

size_t ZKTCheckFilenamesState::numItemsChecked() const
{
    return static_cast<size_t>(std::ranges::count(entries, true, &ZKTCheckFileNamesEntry::checked));
}

// Returns whether songs that this run doesn't convert may still need their gain. It counts only
// those whose encoder has an effect with a measuring pass now. Checked entries are left out, since
// they are converted anew.
bool ZKTCheckFilenamesState::completesStoppedRun() const
{
    const auto isMeasured = [this](const auto &song) {
        return song.mayLackGain && encoders[song.encoder].hasEffect(Property::MeasuringPass);
    };
    return std::ranges::any_of(skipped, isMeasured) ||
           std::ranges::any_of(entries, [&](const ZKTCheckFileNamesEntry &entry) {
               return !entry.checked && isMeasured(entry);
           });
}

// Empties the list of entries, so it can be called only once for a state. All that looks at the
// entries as a whole, such as the notes, the counts and the list of outputs, has to come before
// the loop that takes them.
QXConversionSpec ZKTCheckFilenamesState::takeSpec()
{
    QXConversionSpec spec;
    spec.encoders = encoders;
    spec.notes = notes;
    for (const auto &[path, other] : repeatedSources)
        spec.notes.Add(L"'" + path + L"' was left out, since it is the same file as '" + other + L"'.");
    const auto isReencoded = [](const ZKTCheckFileNamesEntry &entry) {
        return entry.checked && entry.replacesCopy;
    };
    const auto leavesCopy = [](const ZKTCheckFileNamesEntry &entry) {
        return entry.checked && entry.leavesCopy;
    };
    if (const auto count = std::ranges::count_if(entries, isReencoded))
        spec.notes.Add(
            XStr::Printf(L"%lld %s encoded instead of copied, since the encoder or other effects change "
                         L"the files.",
                         count, count == 1 ? L"file is" : L"files are") +
            (std::ranges::any_of(entries, leavesCopy) ? L" Earlier copies stay beside the new files." : L""));
    const auto hasCopy = [](const ZKTCheckFileNamesEntry &entry) {
        return entry.checked && !entry.remainingCopy.IsEmpty();
    };
    // The note names the first such copy as an example, while the number counts songs: one that is
    // converted to MP3 and AAC has two entries but a single userData, and so counts once.
    if (const auto copy = std::ranges::find_if(entries, hasCopy); copy != entries.end()) {
        std::set<size_t> songs;   // each can have several formats
        for (const ZKTCheckFileNamesEntry &entry : entries)
            if (hasCopy(entry))
                songs.insert(entry.userData);
        const auto count = std::ssize(songs);
        spec.notes.Add(XStr::Printf(count == 1 ? L"%lld song is" : L"%lld songs are", count) +
                       L" in the output folder twice, since a copy was converted earlier. '" +
                       copy->remainingCopy + L"' can be deleted" + (count > 1 ? L", for example." : L"."));
    }
    spec.entries.reserve(numItemsChecked());
    // Several sources can have the same output, of which at most one is converted.
    std::set<XFileName> listed;
    // An output that this run writes must not also be listed as skipped, so the outputs of checked
    // entries are entered beforehand. If nothing is skipped, the set isn't needed and stays empty.
    const bool skipsSome = !skipped.empty() || numItemsChecked() < entries.size();
    for (const ZKTCheckFileNamesEntry &entry : entries)
        if (skipsSome && entry.checked)
            listed.insert(entry.destination);
    // Every file of a skipped source is noted as kept, with a reason, and emplace retains the
    // first reason if several conversions were skipped. The output is listed once, together with
    // the number of entries before it: one that is skipped after two converted songs gets position
    // 2.
    const auto skip = [&](const QXConvertSource &source, const XStr &output, size_t encoder,
                          bool mayBeTagged = false, bool mayLackGain = false) {
        // The existing output may hold another song.
        for (const XStr &path : source.files())
            spec.keptSources.emplace(path, output.IsEmpty()
                                               ? XStr(L"one of its conversions was skipped")
                                               : L"'" + output + L"' existed already and was not replaced");
        if (!output.IsEmpty() && listed.insert(output).second)
            spec.skipped.push_back({source, output, encoder, spec.entries.size(), mayBeTagged, mayLackGain});
    };
    for (const ZKTCheckFileNamesEntry &folder : skippedFolders)
        spec.replaceable[folder.encoder].Add(folder.existing);
    auto next = skipped.begin();
    // Merges the skipped sources with the entries, for which the skipped ones must be sorted by
    // userData. If source 1 of three is skipped, it is added when the entry of source 2 comes up.
    // Skipped outputs of the same source are added after its entries.
    const auto skipBefore = [&](size_t source) {
        for (; next != skipped.end() && next->userData < source; ++next)
            skip(next->source2, next->existingOutput, next->encoder, next->mayBeTagged, next->mayLackGain);
    };
    // The exchanged list lives until the end of the loop, so members can be moved out of its
    // elements, while the state is left with no entries.
    for (ZKTCheckFileNamesEntry &planned : std::exchange(entries, {})) {
        skipBefore(planned.userData);
        if (!planned.checked) {
            spec.keptInOtherFormats += planned.isInOtherFormat;
            XStrList existing;
            for (const XStr &path : planned.songs())
                if (alreadyExists.contains(path))
                    existing.Add(path);
            // An unchecked entry without an existing file still has to be reported once. The empty
            // path leads to the reason that one of its conversions was skipped, and adds nothing
            // to the list of skipped outputs.
            if (existing.IsEmpty())
                existing.Add(L"");
            for (const XStr &path : existing)
                skip(planned.source2, path, planned.encoder, planned.mayLackGain, planned.mayLackGain);
            spec.replaceable[planned.encoder].Add(planned.existing);
            continue;
        }
        QXConversionEntry &entry = spec.entries.emplace_back();
        entry.convertFrom = std::move(planned.source2);
        entry.urlTo = std::move(planned.destination);
        entry.newPath = std::move(planned.newPath);
        entry.ownFiles = std::move(planned.ownFiles);
        entry.replaceable = std::move(planned.existing);
        // The former file may be replaced only if the user's choice for the whole run allows it
        // and the entry has one. Otherwise the run doesn't learn of it.
        if (replacesFormerFiles && !planned.formerFile.IsEmpty()) {
            entry.replaceable.Add(planned.comparedFormerFile);
            entry.formerFile = std::move(planned.formerFile);
        }
        entry.encoder = planned.encoder;
        entry.justCopy = planned.justCopy;
        entry.isInOtherFormat = planned.isInOtherFormat;
        entry.replacesCopy = planned.replacesCopy;
        entry.sourceSizeBytes = planned.sourceSizeBytes;
        entry.sourceLengthMs = planned.sourceLengthMs;
        entry.estimatedSize = planned.estimatedSize;
    }
    // Adds the skipped sources behind the last entry, or all of them if there are no entries.
    skipBefore(SIZE_MAX);
    spec.keptByRules = keptByRules;
    return spec;
}

const XFileName &SourceToConvert::namingPath() const
{
    return namingURL.IsEmpty() ? source2.urlPerceived() : namingURL;
}

// Reuses the information if the file hasn't changed since it was read, and reads it again
// otherwise. The result isn't stored here, so callers that need it repeatedly must keep it, as
// ReadMissingInfos does.
std::shared_ptr<const QXMediaFileInfo> SourceToConvert::readInfo() const
{
    return info && info->isCurrent()
               ? info
               : std::make_shared<QXMediaFileInfo>(QXMediaFileInfo::readLiteInfoFromFile(namingPath()));
}

namespace
{

// Returns the destination for a name that the user typed instead of the generated one. If the generated name
// is an absolute path, a relative name refers to its folder. Absolute paths and those that start with "~/"
// are always used as they are.
std::optional<XFileName> ResolveTypedName(ZKTFileNaming &naming, const XStr &typed, const XStr &source,
                                          const QXMediaFileInfo *info, const XStr &extension)
{
    const XStr name = RemoveTypedExtension(typed, extension);
    // If the typed and the shown name both start with "/" or both don't, the typed one takes the
    // place of the generated part. With "A/B" generated and shown, typing "X/Y" gives the full
    // path for "X/Y", in the same destination.
    if (const std::optional<XStr> subPath = naming.subPathForSource(source, info)) {
        const XStr shown = naming.shownSubPath(*subPath);
        if (!name.StartsWith(L"~/") && name.StartsWith(L"/") == shown.StartsWith(L"/"))
            return naming.fullPathForSubPath((shown == *subPath ? L"" : L"/") + name, source, extension);
    }
    // Other names are resolved against the complete generated path. If that can't be generated,
    // there is nothing to refer to, and the source counts as unnamed.
    const std::optional<XStr> planned = naming.fullPathForSource(source, info, extension);
    return planned ? std::optional(pathFromFriendlyName(name, *planned)) : std::nullopt;
}

// Returns an empty path for an encoder that writes no file, and nothing if no name can be generated.
std::optional<XFileName> FindDestination(ZKTMultiEncEntry &output, const SourceToConvert &source,
                                         const XStr &path, const QXMediaFileInfo *info)
{
    if (!output.writesIntoFolder())
        return XFileName();
    if (source.destinationUser)
        return ResolveTypedName(output.fileNaming, *source.destinationUser, path, info,
                                output.outputExtension());
    return output.fileNaming.fullPathForSource(path, info, output.outputExtension());
}

// A file can be chosen twice, directly and through a link. Returns for each source the index of the first one
// that is the same file.
std::vector<size_t> FindSameSources(const std::vector<SourceToConvert> &sources, FileNumbers &numbers)
{
    PathTable chosen(numbers);
    std::vector<size_t> first(sources.size());
    for (size_t i = 0; i < sources.size(); ++i) {
        KL::checkAbort();
        const XStr &path = sources[i].source2.urlForConversion();
        // Sources that join several files are each taken as new, and are not entered in the table,
        // so a single file isn't mistaken for a repetition of one. For a song, a link to it and
        // another song, the result is 0, 0, 2.
        const bool isNew = !sources[i].source2.concatURLs().IsEmpty() || chosen.Add(path, i);
        first[i] = isNew ? i : *chosen.Find(path);
    }
    return first;
}

// Some formats are read by a helper program, which takes long to start.
void ReadMissingInfos(std::vector<SourceToConvert> &sources, FileNameCheckProgress &progress)
{
    // Each call changes only its own element of the list, so the calls don't disturb each other.
    // Finished sources are counted without being read, so that the progress still reaches the
    // number of sources.
    ForEachInParallel(sources.size(), [&](size_t i) {
        if (sources[i].finished.empty())
            sources[i].info = sources[i].readInfo();
        ++progress.TagsRead;
    });
}

// Albums are measured as a whole. So the songs that a task has tagged are measured again with others of their
// album, or if it has no gain yet, since the run was stopped or wrote only those of songs.
void RepeatWholeAlbums(std::vector<SourceToConvert> &sources, const ZKTMultiEncEntry &output)
{
    // An empty path marks a task that wrote no file of its own, but changed the source.
    const auto wasTagged = [&](const SourceToConvert &source) {
        return std::ranges::any_of(source.finished, [&](const QXFinishedSource::Output &finished) {
            return finished.path.IsEmpty() && finished.settings->encoder == output.encoder;
        });
    };
    // Finding the albums is needed only if a source was tagged by this encoder.
    if (std::ranges::none_of(sources, wasTagged))
        return;
    XStrList files, folders;
    for (const SourceToConvert &source : sources) {
        files.Add(source.source2.urlForConversion());
        folders.Add(GetParentFolder(source.source2.urlForConversion()));
    }
    const std::vector<XStr> albums = FindAlbums(output, files, folders);
    // First come the albums with a song that isn't finished: their gain has to be measured from
    // all songs together.
    std::set<XStr> repeated;
    for (size_t i = 0; i < sources.size(); ++i)
        if (sources[i].finished.empty())
            repeated.insert(albums[i]);
    // Starting with the albums that are repeated anyway, this reads the tags of at most one song
    // for each of the others. For twelve finished songs of one album, only the first is read.
    std::set<XStr> seen = repeated;
    for (size_t i = 0; i < sources.size(); ++i)
        if (wasTagged(sources[i]) && seen.insert(albums[i]).second &&
            !QXMediaFileInfo::readLiteInfoFromFile(files[i]).IDTags.Contains(L"replaygain_album_gain"))
            repeated.insert(albums[i]);
    // Songs without an album stay finished, even if the empty name is in the set. Clearing the
    // list makes CheckFileNames plan the source again for all encoders, not only for this one.
    for (size_t i = 0; i < sources.size(); ++i)
        if (!albums[i].IsEmpty() && repeated.contains(albums[i]) && wasTagged(sources[i]))
            sources[i].finished.clear();
}

// The files of the repeated run belong to the new ones, also if the user has chosen another format or naming
// pattern since, and may still lack their ReplayGain. Those in another folder don't.
void AddFinished(ZKTCheckFilenamesState &state, const SourceToConvert &source, size_t index)
{
    for (const QXFinishedSource::Output &output : source.finished) {
        // The index comes from the earlier run, and the list of encoders may be shorter now, so it
        // is tested before use.
        const ZKTMultiEncEntry *const encoder =
            output.encoder < state.encoders.size() ? &state.encoders[output.encoder] : nullptr;
        if (encoder && encoder->fileNaming.fileNamingType == output.settings->fileNaming.fileNamingType &&
            encoder->fileNaming.destination == output.settings->fileNaming.destination &&
            FileExists(output.path))
            state.skipped.push_back({source.source2, output.path, output.encoder, index, output.isNew});
    }
}

// Adds an entry for each encoder, or a skipped source where its rule says so. If a name can't be
// generated, the source is listed as unnamed and its remaining encoders are not tried.
void AddOutputs(ZKTCheckFilenamesState &state, const std::vector<QXConditionalEncoding> &rules,
                const SourceToConvert &source, size_t index, CommonSpelling &spelling)
{
    using Action = QXConditionalEncoding::Action;
    const XStr &path = source.namingPath();
    // A negative size is replaced by 0 before the conversion, since -1 would become
    // 18446744073709551615 as an unsigned number and spoil all sums.
    const auto size = static_cast<uint64_t>(std::max<int64_t>(GetFileSize(path), 0));

    for (size_t encoder = 0; encoder < state.encoders.size(); ++encoder) {
        std::optional<XFileName> destination =
            FindDestination(state.encoders[encoder], source, path, source.info.get());
        if (!destination) {
            state.unnamedSources.Add(source.source2.perceivedFilename());
            return;
        }
        // The spelling is settled before the rule is asked, so that the rule and the entry refer
        // to the same path.
        destination = spelling.Find(*destination);
        const Action action = rules[encoder].chooseAction(source.source2, source.info.get(), *destination);
        if (action == Action::Skip) {
            state.skipped.push_back(
                {source.source2, FileExists(*destination) ? *destination : XFileName(), encoder, index});
            continue;
        }
        ZKTCheckFileNamesEntry &entry = state.entries.emplace_back();
        entry.justCopy = action == Action::Copy;
        entry.replacesCopy = action == Action::ConvertInsteadOfCopy;
        // This is the name that a plain copy would have had: for "x.flac" and the destination
        // "Out/x.mp3" it is "Out/x.flac". It doesn't count as left behind if it is the new output,
        // which then replaces it, or the source itself.
        const XStr copy = RemoveFileExtension(*destination) + GetFileExtension(path);
        entry.leavesCopy = entry.replacesCopy && WritesFile(*destination) && FileExists(copy) &&
                           !IsSameFile(copy, *destination) && !IsSameFile(copy, path);
        entry.source2 = source.source2;
        entry.destination = *destination;
        entry.sourceSizeBytes = size;
        entry.sourceLengthMs = source.info ? source.info->lengthMS() : 0;
        entry.encoder = encoder;
        entry.userData = index;
    }
}

// Keeps one of several outputs with the same source and the same destination. If a file is converted in
// place, it gets no other output by the same encoder, since the effects would be applied twice. The path
// without links is kept, and names the output.
void RemoveRepeatedOutputs(ZKTCheckFilenamesState &state, const std::vector<size_t> &sameSources,
                           FileNumbers &numbers)
{
    std::vector<ZKTCheckFileNamesEntry> &entries = state.entries;
    std::map<std::pair<size_t, size_t>, std::vector<ZKTCheckFileNamesEntry *>> bySourceAndEncoder;
    constexpr size_t anyEncoder = SIZE_MAX;   // copies for several encoders are equal
    // Copies share one key for all encoders, so two encoders that would copy a song to the same
    // place leave one entry. Real conversions are compared only with others by the same encoder.
    for (ZKTCheckFileNamesEntry &entry : entries)
        bySourceAndEncoder[{sameSources[entry.userData], entry.justCopy ? anyEncoder : entry.encoder}]
            .push_back(&entry);
    std::set<const ZKTCheckFileNamesEntry *> repeated;
    for (auto &[key, outputs] : bySourceAndEncoder) {
        if (outputs.size() == 1)
            continue;
        // Moves the outputs whose source path contains no links to the front, because the loop
        // below keeps the first of each group. The partition is stable, so that otherwise the
        // order of the sources decides.
        std::stable_partition(outputs.begin(), outputs.end(), [](const ZKTCheckFileNamesEntry *output) {
            const XStr &path = output->source2.urlForConversion();
            return path == MakeAbsolutePath(path);
        });
        const bool isInPlace = std::ranges::any_of(
            outputs, [&](const ZKTCheckFileNamesEntry *output) { return output->replacesSource(numbers); });
        std::map<size_t, XStr> sourceByDestination;
        for (const ZKTCheckFileNamesEntry *const output : outputs) {
            const XStr &path = output->source2.urlForConversion();
            // For a conversion in place, all outputs of the group share the key 0, so only the
            // first remains, wherever the others would go. Otherwise only outputs with the same
            // destination collide: a song and its link that lead to two names both stay.
            const auto [kept, isNew] =
                sourceByDestination.emplace(isInPlace ? 0 : numbers.Of(output->destination), path);
            if (isNew)
                continue;
            repeated.insert(output);
            // If the same path was chosen twice, there is nothing to tell the user. Only a
            // different path to the same file is noted.
            if (path != kept->second)
                state.repeatedSources.emplace(path, kept->second);
        }
    }
    // Entries are recognised by their addresses, so none may be added or moved between collecting
    // the pointers and this call.
    std::erase_if(entries, [&](const ZKTCheckFileNamesEntry &entry) { return repeated.contains(&entry); });
    for (const ZKTCheckFileNamesEntry &entry : entries)   // other encoders may convert both
        state.repeatedSources.erase(entry.source2.urlForConversion());
}

void AddFurtherFiles(ZKTCheckFilenamesState &state, const std::vector<SourceToConvert> &sources,
                     std::vector<PlannedOutputs> &planned)
{
    // The outer loop runs over the two steps, so UpdateOwnFiles is called for no entry before
    // AddFilesTo has been called for all of them. Swapping the loops would let it see entries that
    // are only half planned.
    for (const auto ask : {&PlannedOutputs::AddFilesTo, &PlannedOutputs::UpdateOwnFiles}) {
        for (ZKTCheckFileNamesEntry &entry : state.entries) {
            KL::checkAbort();
            std::shared_ptr<const QXMediaFileInfo> info;
            (planned[entry.encoder].*ask)(entry, [&] {
                // The tags are read only if the step asks for them, and at most once per call. The
                // pointer is valid only during the call, since the local variable owns the
                // information.
                if (!info)
                    info = sources[entry.userData].readInfo();
                return info.get();
            });
        }
    }
}

// A task that moves the sources replaces only files that stay, and only if no other source gets the same
// name. So the user is not asked about others.
void LeaveOutKeptFiles(std::vector<ZKTCheckFileNamesEntry> &entries, FileNumbers &numbers)
{
    // The first loop has to see all entries before the second can decide. If a is moved to b and b
    // to c, then b is a moved source and won't be in the way. If a and b both go to d, its count
    // is 2, and neither replaces it. A source that keeps its path isn't counted.
    std::set<size_t> moved;
    std::map<size_t, size_t> sourceCounts;   // by their new path
    for (const ZKTCheckFileNamesEntry &entry : entries) {
        if (entry.newPath.IsEmpty())
            continue;
        const size_t source = numbers.Of(entry.source2.urlForConversion()),
                     target = numbers.Of(entry.newPath);
        if (source != target) {
            moved.insert(source);
            ++sourceCounts[target];
        }
    }
    for (ZKTCheckFileNamesEntry &entry : entries) {
        if (entry.newPath.IsEmpty())
            continue;
        const size_t target = numbers.Of(entry.newPath);
        // The correction file shares the fate of its song, so both paths are taken off the list of
        // files that the user is asked about.
        if (moved.contains(target) || sourceCounts[target] > 1)
            for (const XStr &path : {XStr(entry.newPath), GetCorrectionPath(entry.newPath)})
                entry.furtherFiles.RemoveAll(path);
    }
}

// If other conversions of a source have failed, the files of those that succeeded are left as they are,
// unless the user has changed the settings.
void SkipKeptOutputs(ZKTCheckFilenamesState &state, const std::vector<SourceToConvert> &sources)
{
    // This uses the index of the output without testing it. The loop below therefore compares it
    // with that of the entry first, which is known to be in range.
    const auto hasSameSettings = [&](const QXFinishedSource::Output &output) {
        const ZKTMultiEncEntry &before = *output.settings, &now = state.encoders[output.encoder];
        return before.encoder == now.encoder && before.encoderArgsV2.strArgs == now.encoderArgsV2.strArgs &&
               before.dspEffects == now.dspEffects;
    };
    std::erase_if(state.entries, [&](const ZKTCheckFileNamesEntry &entry) {
        std::vector<ZKTSkippedSource> skipped;
        for (const XStr &path : entry.songs())
            for (const QXFinishedSource::Output &output : sources[entry.userData].keptOutputs)
                if (output.path == path && output.encoder == entry.encoder && hasSameSettings(output) &&
                    FileExists(path))
                    skipped.push_back({entry.source2, path, entry.encoder, entry.userData, output.isNew});
        // An entry is skipped only if all of its songs were kept: with two of three, it is
        // converted as a whole. The test for an empty list keeps entries without songs, for which
        // 0 < 0 would be false and which would otherwise be dropped.
        if (skipped.empty() || skipped.size() < entry.songs().Count())
            return false;
        std::ranges::copy(skipped, std::back_inserter(state.skipped));
        return true;
    });
}

// Who has arranged the songs on a memory card in other folders doesn't want all of them again.
void SkipMovedFiles(ZKTCheckFilenamesState &state)
{
    std::erase_if(state.entries, [&](const ZKTCheckFileNamesEntry &entry) {
        if (entry.movedFile.IsEmpty())
            return false;
        // The skipped source names the file where it is now, so AddSkippedFolders looks at the
        // folder to which the user has moved it, not at the planned one.
        state.movedFiles[entry.destination] = entry.movedFile;
        state.skipped.push_back({entry.source2, entry.movedFile, entry.encoder, entry.userData});
        return true;
    });
}

// Rules such as "skip if the destination exists" need the final names of all files.
void ApplyFileRules(ZKTCheckFilenamesState &state, const std::vector<QXConditionalEncoding> &rules,
                    const std::vector<SourceToConvert> &sources, const UnsafeOutputs &unsafe)
{
    std::erase_if(state.entries, [&](const ZKTCheckFileNamesEntry &entry) {
        const QXConditionalEncoding &rule = rules[entry.encoder];
        if (!rule.testsOutputs())
            return false;
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        // Tags are read from the disk only for rules that need them. Other rules get what is known
        // already, which may be nothing.
        const auto info = rule.needMetaFromFiles() ? source.readInfo() : source.info;
        const XStrList outputs = entry.songs();
        // An output that is unsafe or incomplete must not satisfy a rule such as "skip if the
        // destination exists", or the broken file would stay for good.
        const bool isUnsafe = std::ranges::any_of(outputs, [&](const XStr &path) {
            return source.unsafeOutputs.Find(path) || state.incompleteFiles.contains(path);
        });
        if (isUnsafe || !rule.skips(entry.source2, info.get(), outputs))
            return false;
        // This run then completes the one that was stopped.
        const bool mayLackGain = std::ranges::any_of(outputs, [&](const XStr &path) {
            return unsafe.MayLackGain(path, entry.source2.urlPerceived());
        });
        // Counts only entries with nothing left to do: all of their files exist, and none may lack
        // its gain.
        if (!mayLackGain && std::ranges::all_of(outputs, [](const XStr &path) { return FileExists(path); }))
            ++state.keptByRules;
        // An entry with several songs adds a skipped source for each. A file that doesn't exist is
        // recorded with an empty path, since the rule may skip for other reasons.
        for (const XStr &path : outputs)
            state.skipped.push_back({entry.source2, FileExists(path) ? path : XFileName(), entry.encoder,
                                     entry.userData, mayLackGain});
        return true;
    });
}

// A picture may have been replaced since its songs were converted.
void AddSkippedFolders(ZKTCheckFilenamesState &state, std::vector<PlannedOutputs> &planned)
{
    // Pictures belong to folders, so one song stands for all others with the same encoder, source
    // folder and output folder. Twelve skipped songs of an album lead to a single search.
    std::set<std::tuple<size_t, XStr, XStr>> folders;
    for (const ZKTSkippedSource &skipped : state.skipped) {
        KL::checkAbort();
        const XStr &source = skipped.source2.urlForConversion(), &output = skipped.existingOutput;
        if (output.IsEmpty() ||
            !folders.emplace(skipped.encoder, GetParentFolder(source), GetParentFolder(output)).second)
            continue;
        // This entry only carries the further files of the folder. It needs a destination while
        // these are searched, but must lose it before it is stored: allFiles() would otherwise
        // list the song among the files to be written.
        ZKTCheckFileNamesEntry folder;
        folder.source2 = skipped.source2;
        folder.encoder = skipped.encoder;
        folder.userData = skipped.userData;
        folder.destination = output;
        planned[skipped.encoder].AddFolderFilesTo(folder);
        folder.destination.Clear();   // the song itself is not written
        if (!folder.furtherFiles.IsEmpty())
            state.skippedFolders.push_back(std::move(folder));
    }
}

// The sources whose tags were not needed for the names may not have been read. The sizes of their outputs are
// guessed from those of other files in the same format, or else of all.
void GuessUnreadSizes(ZKTCheckFilenamesState &state, const std::vector<SourceToConvert> &sources)
{
    struct Sizes {
        double sources = 0, outputs = 0;
    };
    std::map<std::pair<size_t, XStr>, Sizes> read;   // by encoder and extension; without one: of all
    const auto formatOf = [](const ZKTCheckFileNamesEntry &entry) {
        return FoldCase(GetFileExtension(entry.source2.urlPerceived()));
    };
    // Each entry that was read counts twice, for its own format and for the total of its encoder,
    // on which formats without any example fall back.
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        if (sources[entry.userData].info && !entry.justCopy && entry.estimatedSize > 0)
            for (const XStr &format : {formatOf(entry), XStr()}) {
                Sizes &sizes = read[{entry.encoder, format}];
                sizes.sources += static_cast<double>(entry.sourceSizeBytes);
                sizes.outputs += static_cast<double>(entry.estimatedSize);
            }
    // If the FLAC files that were read have 300 MB and their outputs 60 MB, an unread one of 40 MB
    // is taken to give 40 * 60 / 300 = 8 MB. Where nothing was read for the encoder, the sums are
    // zero and the estimate stays as it is.
    for (ZKTCheckFileNamesEntry &entry : state.entries)
        if (!sources[entry.userData].info && !entry.justCopy) {
            const auto found = read.find({entry.encoder, formatOf(entry)});
            const Sizes sizes = found != read.end() ? found->second : read[{entry.encoder, XStr()}];
            if (sizes.sources > 0)
                entry.estimatedSize = static_cast<int64_t>(static_cast<double>(entry.sourceSizeBytes) *
                                                           sizes.outputs / sizes.sources);
        }
}

void EstimateSizes(ZKTCheckFilenamesState &state, const std::vector<SourceToConvert> &sources)
{
    // Created once per encoder and in the same order, so that they can be shared by all entries
    // and found by the same index.
    std::vector<QXEncoderInstance> encoders;
    for (const ZKTMultiEncEntry &output : state.encoders)
        encoders.emplace_back(output.encoder);
    // A copy is as large as its source. Joined files are left out, since the information describes
    // only one file.
    for (ZKTCheckFileNamesEntry &entry : state.entries)
        if (const auto &info = sources[entry.userData].info; entry.justCopy)
            entry.estimatedSize = static_cast<int64_t>(entry.sourceSizeBytes);
        else if (info && entry.source2.concatURLs().IsEmpty())
            entry.estimatedSize = state.encoders[entry.encoder].estimateSize(encoders[entry.encoder], *info);
    GuessUnreadSizes(state, sources);
    // The first entry with a known size carries the size of a picture, and the others of its album
    // don't. The size is tested before the path is inserted, so an entry without an estimate
    // doesn't use up the picture. Pictures that exist already add nothing.
    std::set<XStr> copies;   // each song of an album lists the same pictures
    for (ZKTCheckFileNamesEntry &entry : state.entries)
        for (const auto &[path, original] : entry.originals)
            if (entry.estimatedSize > 0 && copies.insert(path).second && !FileExists(path))
                entry.estimatedSize += std::max<int64_t>(GetFileSize(original), 0);
}

// Whether the outputs may need more space than a disk has. Guessed sizes can be far too low, for example if
// the first songs are large Wave files, and all others MP3 files.
bool MayLackSpace(const ZKTCheckFilenamesState &state, const std::vector<SourceToConvert> &sources)
{
    struct Outputs {
        XFileName path;   // of one of them
        uint64_t size = 0, count = 0;
    };
    std::map<size_t, Outputs> byEncoder;
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        if (WritesFile(entry.destination)) {
            // A guess counts with at least the size of the source: a file of 50 MB that is guessed
            // to give 5 MB is taken as 50 MB. This errs towards reading all tags, which only costs
            // time.
            const bool isGuessed = !sources[entry.userData].info && !entry.justCopy;
            Outputs &outputs = byEncoder[entry.encoder];
            outputs.path = entry.destination;
            outputs.size +=
                std::max(static_cast<uint64_t>(entry.estimatedSize), isGuessed ? entry.sourceSizeBytes : 0);
            ++outputs.count;
        }
    // A disk whose free space can't be determined doesn't count as short of space.
    return std::ranges::any_of(byEncoder | std::views::values, [](const Outputs &outputs) {
        const std::optional<DiskSpace> space = FreeSpaceFor(outputs.path);
        return space && !space->surelyHolds(outputs.size, outputs.count);
    });
}

// Marks existing files that are older than what they were made from. updateExistingFiles must have
// run before, since it creates the records that are changed here and would reset the marks if
// called later.
void FindOutdatedFiles(ZKTCheckFilenamesState &state, const std::vector<QXConditionalEncoding> &rules,
                       const std::vector<SourceToConvert> &sources)
{
    for (const ZKTCheckFileNamesEntry *const listed : state.allEntries()) {
        KL::checkAbort();
        const ZKTCheckFileNamesEntry &entry = *listed;
        // The test is passed as a function, so that it runs only for files that exist and are not
        // sources themselves. Several entries can list one file, and a mark that one of them has
        // set is not removed by another.
        const auto mark = [&](const XStr &path, const auto &isOutdated) {
            if (const auto found = state.existingFiles.find(path);
                found != state.existingFiles.end() && !found->second.isSource)
                found->second.isOutdated |= isOutdated();
        };
        for (const XStr &path : entry.songs())
            mark(path, [&] {
                return entry.renamedSource ||   // the file holds that song, whatever its time
                       rules[entry.encoder].isOutdated(path, entry.source2,
                                                       sources[entry.userData].info.get());
            });
        // Pictures and other copied files are compared with their own originals, not with the
        // song.
        for (const auto &[path, original] : entry.originals)
            mark(path, [&] { return IsChangedSince(path, original); });
    }
}

// Players show a picture for all songs of its folder.
void NoteCoversOfSeveralAlbums(ZKTCheckFilenamesState &state, const std::vector<SourceToConvert> &sources)
{
    // Only pictures that the run adds are considered. One song per source folder is enough, since
    // it is needed just for the title of the album.
    std::map<XStr, std::map<XStr, size_t>> covered;   // by output folder: source folders, each with a source
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        for (const auto &[path, original] : entry.originals)
            if (!state.alreadyExists.contains(path))
                covered[GetParentFolder(path)].emplace(GetParentFolder(original), entry.userData);
    for (const auto &[folder, albums] : covered) {
        std::set<XStr> titles;
        // Tags are read only if the pictures come from several folders. Two folders "CD1" and
        // "CD2" of the same album give one title and no note, while two different titles give one.
        for (const auto &[sourceFolder, source] : albums)
            if (albums.size() > 1)
                titles.insert(FoldCase(sources[source].readInfo()->IDTags.GetValue(L"album")));
        if (titles.size() > 1)
            state.notes.Add(
                L"'" + folder +
                L"' gets the covers of several albums, and players may show one of them for all "
                L"songs there. The effect \"ID Tag Processing\" writes each cover into its songs, "
                L"if \"Import from\" is \"Folder.jpg\".");
    }
}

// After a change of the format, players show such songs twice.
void FindSongsInOtherFormats(ZKTCheckFilenamesState &state)
{
    // Paths are compared without their extensions: if "A/x.mp3" is planned, an existing "A/x.flac"
    // marks its entry. The outputs of this run are collected as well, since a second encoder may
    // write just that file.
    std::set<XFileName> outputs;
    std::map<XStr, std::map<XStr, ZKTCheckFileNamesEntry *>> songsByFolder;   // without extensions
    for (ZKTCheckFileNamesEntry &entry : state.entries)
        for (const XStr &path : entry.songs()) {
            outputs.insert(path);
            songsByFolder[GetParentFolder(path)][RemoveFileExtension(path)] = &entry;
        }
    const QXMediaFormatFilter formats;
    // Each folder is listed once, however many songs go there, instead of trying every possible
    // extension for every song. Sources don't count, because converting a song next to itself is
    // no change of the format.
    for (auto &[folder, songs] : songsByFolder)
        for (XFindFile file(L"*.*", folder); file.FindNext();) {
            KL::checkAbort();
            const auto song = songs.find(RemoveFileExtension(file));
            if (song == songs.end() || !formats.isMediaFile(file) || outputs.contains(file))
                continue;
            if (const auto existing = state.findExistingFile(file); existing && !existing->isSource)
                song->second->isInOtherFormat = true;
        }
}

}   // namespace

// The sources are taken by value, since the passes store tags in them and clear their finished
// outputs. Without a progress object, a local one receives the counts, so the passes needn't test
// for null.
ZKTCheckFilenamesState CheckFileNames(std::vector<SourceToConvert> sources,
                                      std::vector<ZKTMultiEncEntry> encoders, FileNameCheckProgress *progress)
{
    FileNameCheckProgress unused;
    if (!progress)
        progress = &unused;
    // They take space that the run needs, and there may be nothing left to convert.
    DeleteFilesOnReconnectedDisks();
    ZKTCheckFilenamesState state;
    state.encoders = std::move(encoders);
    std::vector<QXConditionalEncoding> rules;
    bool needsInfo = false;
    for (ZKTMultiEncEntry &output : state.encoders) {
        output.updateNamingVariables();
        // The operator |= evaluates its right side even if needsInfo is true already. With || the
        // rule would not be added, and rules would no longer have the same indexes as the
        // encoders.
        needsInfo |= rules.emplace_back(output).needMetaFromFiles();
        needsInfo |= NamingPatternUsesTags(output.namingPattern());
    }
    state.entries.reserve(sources.size() * state.encoders.size());
    FileNumbers numbers;
    CommonSpelling spelling;
    // This must precede the reading of the tags, which leaves out finished sources: those of a
    // repeated album are no longer finished afterwards and need their tags for the names.
    for (const ZKTMultiEncEntry &output : state.encoders)
        RepeatWholeAlbums(sources, output);
    if (needsInfo)
        ReadMissingInfos(sources, *progress);
    for (size_t i = 0; i < sources.size(); ++i) {
        KL::checkAbort();
        if (sources[i].finished.empty())
            AddOutputs(state, rules, sources[i], i, spelling);
        else
            AddFinished(state, sources[i], i);
    }
    // Repetitions go before the names are made unique. Otherwise two outputs of the same song
    // would look like a conflict between different ones.
    RemoveRepeatedOutputs(state, FindSameSources(sources, numbers), numbers);
    MakeNamesUnique(state.entries, sources, state.encoders, numbers, *progress);
    // There is one object per encoder, with the same index. They are kept for the further files,
    // the playlists and the folders of skipped songs.
    std::vector<PlannedOutputs> planned(state.encoders.begin(), state.encoders.end());
    AddFurtherFiles(state, sources, planned);
    LeaveOutKeptFiles(state.entries, numbers);
    // The user is asked about those of earlier runs: a program may have edited them and kept their times.
    const UnsafeOutputs unsafe;
    // The names are final here, so the files can be looked up in the records of earlier runs. This
    // has to come before ApplyFileRules, which doesn't skip incomplete files.
    for (ZKTCheckFileNamesEntry &entry : state.entries)
        for (const XStr &path : entry.songs()) {
            const XStr &source = entry.source2.urlPerceived();
            if (unsafe.Contains(path, source))
                state.incompleteFiles.insert(path);
            entry.mayLackGain = entry.mayLackGain || unsafe.MayLackGain(path, source);
        }
    SkipKeptOutputs(state, sources);
    SkipMovedFiles(state);
    ApplyFileRules(state, rules, sources, unsafe);
    // The passes above fill this flag in different ways or not at all, so it is set again for all
    // skipped sources from the same records.
    for (ZKTSkippedSource &skipped : state.skipped)
        skipped.mayLackGain = unsafe.MayLackGain(skipped.existingOutput, skipped.source2.urlPerceived());
    // The passes have appended their sources one after the other, but takeSpec merges them with
    // the entries by userData. The stable sort keeps the order in which the outputs of one source
    // were added.
    std::ranges::stable_sort(state.skipped, {}, &ZKTSkippedSource::userData);
    AddPlaylists(state, planned);
    AddSkippedFolders(state, planned);
    EstimateSizes(state, sources);
    if (!needsInfo && MayLackSpace(state, sources)) {   // reading all sources for exact sizes takes long
        ReadMissingInfos(sources, *progress);
        EstimateSizes(state, sources);
    }
    for (const SourceToConvert &source : sources) {
        // Only the path is entered here, with an empty value. updateExistingFiles fills in the
        // file if an entry leads to it.
        for (const XStr &path : source.unsafeOutputs)
            state.unsafeFiles[path];
        const XStr &path = source.source2.urlPerceived();
        if (!source.replaceable.IsEmpty() && !source.replaceable.ContainsOnAnyDisk(path))
            state.convertedSources.insert(path);
    }
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        state.hasReplacedFormerFiles |=
            !entry.formerFile.IsEmpty() && sources[entry.userData].formerFile == entry.formerFile;
    // All passes that remove or add entries are done by now. The calls below read the existing
    // files and the sources that this one collects, so it can't be moved behind them.
    state.updateExistingFiles();
    FindOutdatedFiles(state, rules, sources);
    FindSongsInOtherFormats(state);
    NoteCoversOfSeveralAlbums(state, sources);
    state.dividedAlbums = FindDividedAlbums(state, sources);
    state.mixedDiscs = FindMixedDiscs(state, sources);
    return state;
}
