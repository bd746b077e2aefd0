#include "conversion/run.h"

#include "conversion/disconnected_disks.h"
#include "conversion/earlier_outputs.h"
#include "conversion/unsafe_outputs.h"
#include "core/clock.h"
#include "core/files/companions.h"
#include "core/files/creation_error.h"
#include "core/files/disc_folders.h"
#include "core/files/emptied_folders.h"
#include "core/files/file_numbers.h"
#include "core/files/folders.h"
#include "core/files/free_names.h"
#include "core/files/sync.h"
#include "core/settings/global_options.h"
#include "core/threads/waits.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/queries/media_format_filter.h"
#include "engine/queries/report_recorder.h"
#include "engine/worker_status.h"
#include "net/media_file.h"
#include "tags/playlists/outdated_playlists.h"

#include <algorithm>
#include <filesystem>
#include <system_error>

static double SizeOf(const QXConversionEntry &entry)
{
    return static_cast<double>(std::max<uint64_t>(entry.sourceSizeBytes, 1));
}

// Returns the weight of each entry in the total progress. A conversion takes as long as its audio, whatever
// the size of the source. Unknown lengths are estimated from the sizes, if possible by sources of the same
// type.
static std::vector<double> FindWeights(const std::vector<QXConversionEntry> &entries)
{
    constexpr double copyWeight = 0.05;   // copying is that much faster than converting
    struct Known {
        double Length = 0, Size = 0;
    };
    const auto typeOf = [](const QXConversionEntry &entry) {
        return GetFileExtension(entry.convertFrom.urlPerceived()).Lower();
    };
    std::map<XStr, Known> types;
    Known all;
    for (const QXConversionEntry &entry : entries)
        if (entry.sourceLengthMs > 0)
            for (Known *const known : {&types[typeOf(entry)], &all}) {
                known->Length += static_cast<double>(entry.sourceLengthMs);
                known->Size += SizeOf(entry);
            }
    std::vector<double> weights;
    for (const QXConversionEntry &entry : entries) {
        const auto type = types.find(typeOf(entry));
        const Known &known = type == types.end() ? all : type->second;
        const double length = entry.sourceLengthMs > 0 ? static_cast<double>(entry.sourceLengthMs)
                              : known.Size > 0         ? SizeOf(entry) * known.Length / known.Size
                                                       : SizeOf(entry);
        weights.push_back(entry.justCopy ? length * copyWeight : length);
    }
    return weights;
}

// One pass over all entries of a request.
struct ConversionRun::Pass {
    // The origins are the entries of the first pass whose outputs this pass processes.
    explicit Pass(QXConversionSpec &spec, std::vector<size_t> origins = {})
        : Spec(spec), Origins(std::move(origins)), Batch(spec)
    {
        FileNumbers numbers;
        Files.reserve(spec.entries.size());
        for (size_t i = 0; i < spec.entries.size(); ++i) {
            Waiting.insert(Waiting.end(), i);
            EntryFiles &files = Files.emplace_back();
            files.Output = numbers.Of(spec.entries[i].urlTo);
            for (const XStr &path : spec.entries[i].convertFrom.files())
                files.Sources.insert(numbers.Of(path));
            for (const size_t source : files.Sources)
                if (source == files.Output)
                    ConvertedInPlace.insert(source);
                else
                    Unconverted.insert(source);
        }
    }

    // Returns whether the output would replace a source that another entry still needs, or one that is
    // converted in place.
    bool ReplacesSource(size_t index) const
    {
        const auto &[sources, output] = Files[index];
        return Unconverted.contains(output) ||
               (!sources.contains(output) && ConvertedInPlace.contains(output));
    }
    void MarkSourcesConverted(size_t index)
    {
        for (const size_t source : Files[index].Sources)
            if (source != Files[index].Output)
                Unconverted.erase(Unconverted.find(source));
    }
    // Finds the next entry that may start. Entries with the same destination are converted one after another,
    // and a source is converted before another output replaces it.
    std::set<size_t>::iterator FindStartable() const
    {
        return std::ranges::find_if(Waiting, [this](size_t index) {
            return !BusyDestinations.contains(Files[index].Output) && !ReplacesSource(index);
        });
    }

    struct EntryFiles {
        std::set<size_t> Sources;
        size_t Output;
    };

    QXConversionSpec &Spec;
    const std::vector<size_t> Origins;
    ZKTBatch Batch;
    std::vector<EntryFiles> Files;   // by the index of the entry
    std::set<size_t> Waiting;
    std::set<size_t> BusyDestinations;   // that are being written
    std::multiset<size_t> Unconverted;   // sources that are still needed, except those converted in place
    std::set<size_t> ConvertedInPlace;   // sources whose output replaces them
    size_t FirstLog = 0;
};

// Receives the status of a worker process.
class ConversionRun::Reporter : public ZKTStatusCallback
{
public:
    Reporter(ConversionRun &run, Pass &pass, size_t slot, size_t index)
        : run_(run), pass_(pass), entry_(pass.Spec.entries[index]), slot_(slot), index_(index)
    {
    }

    void onLengthMS(int64_t length) override
    {
        run_.UpdateState([&] { run_.progress_.Slots[slot_].LengthMs = length; });
    }
    void onPercentDone(int percent) override
    {
        run_.UpdateState([&] { run_.progress_.Slots[slot_].PercentDone = std::clamp(percent, 0, 100); });
    }
    void onInfoLine(const XStr &line) override
    {
        run_.UpdateState([&] { EntryLog().Infos.Add(line); });
    }
    void onErrorLine(const XStr &line) override
    {
        if (entry_.isEarlierFile()) {   // ReportUnmeasuredFiles tells the user
            if (entry_.whyUnmeasured.IsEmpty())
                entry_.whyUnmeasured = WithoutFunctionName(line);
            return;
        }
        run_.UpdateState([&] {
            EntryLog().Errors.InsertAt(IsDiskError(line) ? 0 : -1, line);
            if (line.StartsWith(FullDiskMessage))
                MarkDiskFull();
        });
    }
    void onDebug(const XStr &line) override
    {
        run_.WriteDebugLine(XStr::Printf(L"entry %llu: %s", index_, line));
    }
    void onDamagedSource(const XStr &why) override
    {
        if (entry_.isEarlierFile())
            return;   // this conversion has not written the file
        entry_.isSourceDamaged = true;
        const bool isDamagedOutput = HasDamagedOutput();
        run_.UpdateState(
            [&] { (isDamagedOutput ? EntryLog().Errors : EntryLog().Damage).Add(WithoutFunctionName(why)); });
    }
    void onIncompleteOutput() override { entry_.outputIsIncomplete = true; }
    void onLostContents() override
    {
        run_.UpdateState([&] { EntryLog().HasLostContents = true; });
    }
    // An album has many songs and perhaps a folder for each disc, but one cover.
    void onFolderCover(const XStr &folder) override
    {
        const auto isNew = [this](const XStr &path) {
            bool isInserted = false;
            run_.UpdateState([&] { isInserted = run_.searchedForCovers_.insert(path).second; });
            return isInserted;
        };
        const XStr cover = isNew(folder) ? FindAlbumPicture(folder) : XStr();
        if (!FileExists(cover) || !isNew(cover) || !ListAlbumPictures(GetParentFolder(entry_.urlTo)).empty())
            return;
        // One folder can't have the covers of several albums.
        const auto isOfOtherAlbum = [&](const QXConversionEntry &other) {
            return GetParentFolder(other.urlTo) == GetParentFolder(entry_.urlTo) &&
                   !other.convertFrom.urlPerceived().StartsWith(GetParentFolder(cover));
        };
        const XStr advice = std::ranges::any_of(run_.spec_.entries, isOfOtherAlbum)
                                ? L"The effect \"ID Tag Processing\" writes it into the songs, if \"Import "
                                  L"from\" is \"Folder.jpg\"."
                                : L"The effect \"Folder.jpg Preserve\" copies it.";
        run_.UpdateState(
            [&] { EntryLog().Infos.Add(LeftCoverMessage + cover + L"' stays in its folder. " + advice); });
    }
    void onKeptSource() override
    {
        run_.UpdateState([&] { EntryLog().IsSourceKept = true; });
    }
    void onWriteError() override { HasWriteError = true; }
    void onOutput(const XStr &path) override
    {
        run_.UpdateState([&] { entry_.outputs.Add(path); });   // GetSources may read them
    }

    // Whether a further pass has found damage in an output that doesn't come from its source. Copies have
    // that of their source, which may be noticed only now.
    bool HasDamagedOutput() const
    {
        if (!entry_.isSourceDamaged || index_ >= pass_.Origins.size())
            return false;
        const QXConversionEntry &origin = run_.spec_.entries[pass_.Origins[index_]];
        return !origin.isSourceDamaged && !origin.justCopy;
    }

    std::string MountPoint;   // of the output's disk
    bool HasWriteError = false;

private:
    void MarkDiskFull()
    {
        HasWriteError = true;
        Disk &disk = run_.disks_[MountPoint];
        for (auto &[log, wasFull] : disk.Writers)
            wasFull = true;
        if (!disk.Log)
            disk.Log = pass_.FirstLog + index_;
    }
    Log &EntryLog()
    {
        const XStr &encoderName = pass_.Spec.encoders[entry_.encoder].encoder;
        // The user can convert the sources again, not their outputs.
        const bool isOutput = index_ < pass_.Origins.size();
        const QXConvertSource &source =
            isOutput ? run_.spec_.entries[pass_.Origins[index_]].convertFrom : entry_.convertFrom;
        const XStr &destination = isOutput ? entry_.convertFrom.urlForConversion() : entry_.urlTo;
        const Log newLog = {source, destination, encoderName, {}, {}, {}};
        return run_.logs_.try_emplace(pass_.FirstLog + index_, newLog).first->second;
    }

    ConversionRun &run_;
    const Pass &pass_;
    QXConversionEntry &entry_;
    const size_t slot_;
    const size_t index_;
};

// A further pass can also process the files of a repeated run.
static size_t CountSlots(const QXConversionSpec &spec, size_t wanted)
{
    const auto repeated = std::ranges::count(spec.skipped, true, &QXSkippedOutput::mayBeTagged);
    return std::min(wanted ? wanted : QXGlobalOptions::numThreads(),
                    std::max(spec.entries.size(), static_cast<size_t>(repeated)));
}

ConversionRun::ConversionRun(QXConversionSpec spec, size_t slots, std::function<void()> onChange)
    : spec_(std::move(spec)), weights_(FindWeights(spec_.entries)), onChange_(std::move(onChange)),
      slotCount_(CountSlots(spec_, slots))
{
    for (const double weight : weights_) {
        weightTotal_ += weight;
        unconverted_.insert(unconverted_.end(), unconverted_.size());
    }
    progress_.Files = spec_.entries.size();
    progress_.Copies = spec_.copyCount();
    progress_.WritesFiles = spec_.writesFiles();
    progress_.EncoderNames = spec_.encoderNames();
    progress_.Slots.resize(slotCount_);
    scheduler_ = std::thread([this] { RunScheduler(); });
}

ConversionRun::~ConversionRun()
{
    Cancel();
    scheduler_.join();
}

template <class Function>
void ConversionRun::UpdateState(Function change)
{
    {
        const std::lock_guard lock(mutex_);
        change();
    }
    changed_.notify_all();
    if (onChange_)
        onChange_();
}

void ConversionRun::WriteDebugLine(const XStr &line)
{
    if (!debugLog_.IsOpen())
        return;
    const std::lock_guard lock(mutex_);
    (void)debugLog_.WriteLine(line.ToUTF8(), true);   // debugging must not disturb the run
}

void ConversionRun::RunScheduler()
{
    DeleteFilesOnReconnectedDisks();
    const uint64_t start = GetTimeTicks();
    const VolumePaths volumePaths;
    XStrList outputs;
    for (const QXConversionEntry &entry : spec_.entries)
        outputs.Add(entry.urlTo);
    const std::set<XStr> newFolders = FindMissingFolders(outputs);
    UnsafeOutputs::AddUnmeasured(spec_, start);
    bool wasStopped = false;
    try {
        RunAllPasses();
        wasStopped = IsCancelled();
    } catch (const std::exception &error) {
        wasStopped = true;
        UpdateState([&] { logs_[nextLog_++].Errors.Add(XStr::FromUTF8(error.what())); });
    }
    RemoveUnusedFolders(newFolders);
    PredateOutdatedOutputs();
    UnsafeOutputs::Update(spec_, volumes_, volumePaths, start, wasStopped);
    EarlierOutputs::Add(spec_, volumePaths);
    UpdateState([this] { progress_.CurrentStage = cancelled_ ? Stage::Cancelled : Stage::Done; });
    done_.set();
}

void ConversionRun::RunAllPasses()
{
    if (!spec_.notes.IsEmpty()) {
        Log log;
        log.Infos = spec_.notes;
        log.IsAboutPlan = true;
        UpdateState([&] { logs_[nextLog_++] = std::move(log); });
    }
    Pass first(spec_);
    UpdateState([&] {
        furtherPasses_ = first.Batch.furtherPassCount();
        progress_.CanBeCompletedLater = first.Batch.canBeCompletedLater();
    });
    RunPass(first);
    for (const PassKind kind : PassKinds) {
        std::vector<size_t> origins;
        std::optional<QXConversionSpec> outputs;
        try {
            const KL::abortScope scope(abort_);   // this may read the tags of many files
            outputs = first.Batch.getSecondPass(kind, origins);
        } catch (const KL::user_abort &) {
            break;
        }
        if (!outputs || IsCancelled())
            continue;
        Pass pass(*outputs, origins);
        RunPass(pass);
        const bool completesRun = std::ranges::any_of(outputs->entries, [](const QXConversionEntry &entry) {
            return entry.isOfRepeatedRun && entry.isDone;
        });
        UpdateState([&] {
            if (completesRun)
                progress_.WrittenAtEnd |= BatchOutput::ReplayGain;
            for (size_t i = 0; i < origins.size(); ++i) {
                QXConversionEntry &entry = spec_.entries[origins[i]];
                entry.lacksOnlyGain = kind == PassKind::Measure && entry.justCopy && entry.isDone &&
                                      outputs->entries[i].hadErrors;
                entry.isDone = entry.isDone && !outputs->entries[i].hadErrors;
                entry.hadErrors = entry.hadErrors || outputs->entries[i].hadErrors;
            }
        });
        FinishBatches(pass.Batch);
    }
    ReportRemovedDisks();
    SyncOutputs();
    DeleteFormerFiles();
    const auto isTwice = [](const QXConversionEntry &entry) { return entry.isDone && entry.isInOtherFormat; };
    UpdateState([&] {
        progress_.SongsInOtherFormats =
            spec_.keptInOtherFormats + static_cast<size_t>(std::ranges::count_if(spec_.entries, isTwice));
    });
    if (FinishBatches(first.Batch))
        UpdateState([&] { progress_.CanBeCompletedLater = progress_.MovesFilesAtEnd = false; });
}

// If a source was edited while it was converted, the output has its old tags, but would be newer. Rules such
// as "Destination is Newer than Source" would then skip the song in all later runs.
void ConversionRun::PredateOutdatedOutputs() const
{
    constexpr time_t precision = 2;   // on FAT
    for (const QXConversionEntry &entry : spec_.entries) {
        const XStr &source = entry.convertFrom.urlForConversion();
        FileTimes times;
        if (!entry.isDone || entry.outputs.IsEmpty() || entry.outputs.Find(source) ||
            entry.sources.ContainsOnAnyDisk(source) || !GetFileTimes(source, times))
            continue;
        times.Modified.tv_sec -= precision;
        for (const XStr &path : entry.outputs)
            SetFileTimes(path, times);   // on failure, the user can still choose to overwrite it
    }
}

bool ConversionRun::LacksDisk(const QXConversionEntry &entry) const
{
    XStrList paths = entry.convertFrom.files();
    paths.Add(entry.urlTo);
    return std::ranges::any_of(paths, [this](const XStr &path) {
        return path.StartsWith(L"/") && !volumes_.IsStillMounted(PathToOS(path));
    });
}

bool ConversionRun::HasLostSource(const QXConversionEntry &entry) const
{
    return std::ranges::any_of(entry.convertFrom.files(), [this](const XStr &source) {
        return !XMediaFile::IsURL(source) && !FileExists(source) && volumes_.IsStillMounted(PathToOS(source));
    });
}

bool ConversionRun::HasDeletedSource(const QXConversionEntry &entry) const
{
    return spec_.encoders[entry.encoder].hasEffect(Property::DeletesSource) && HasLostSource(entry);
}

// A disk that is back, for example after a pause, may lack the ends of the files that were written before.
void ConversionRun::ReportRemovedDisks()
{
    std::set<int> mounted;
    for (const auto &[mountPoint, disk] : disks_)
        if (!mountPoint.empty())
            mounted.insert(mountNumbers_.Of(mountPoint));
    for (QXConversionEntry &entry : spec_.entries)
        if (entry.isDone && entry.mountNumber >= 0 && !mounted.contains(entry.mountNumber) &&
            volumes_.IsStillMounted(PathToOS(entry.urlTo)) &&   // otherwise SyncOutputs reports it
            !HasDeletedSource(entry))                           // only after the output had been synced
            ReportFailure(
                entry, entry.urlTo,
                {(L"'" + entry.urlTo + L"' may be incomplete: its disk was removed during the conversion.")
                     .c_str()});
}

// Workers don't sync outputs that replace no file. Without this, those files could be empty after a power
// failure.
void ConversionRun::SyncOutputs()
{
    FileSyncer syncer(static_cast<size_t>(std::ranges::count_if(spec_.entries, &QXConversionEntry::isDone)));
    for (QXConversionEntry &entry : spec_.entries) {
        XStrList files = entry.outputs;
        for (const XStr &path : entry.outputs)
            if (const XStr correction = FindCorrectionFile(path); !correction.IsEmpty())
                files.Add(correction);
        for (const XStr &path : files) {
            if (!entry.isDone || syncer.Sync(path))
                continue;
            const bool isMissing = errno == ENOENT;
            XStr error = L"Error writing to file '" + path + L"' : " + GetLastErrorText();
            if (isMissing && volumes_.IsStillMounted(PathToOS(path)))
                continue;   // an effect has moved it
            if (HasDeletedSource(entry))
                continue;   // only after the output had been synced
            if (isMissing)
                error = FormatUnmountedError(path);
            ReportFailure(entry, path, {error.c_str()});
        }
    }
}

// Deletes what is left in the folder of an album that has another one now, unless it is only there. A song
// stays in any case, since it can belong to two albums.
static void RemoveFormerFolder(const XStr &folder, const XStr &newFolder)
{
    if (IsSameFile(folder, newFolder))
        return;
    const QXMediaFormatFilter formats;
    std::vector<XStr> copies;
    for (XFindFile file(L"*.*", folder); file.FindNext(); copies.push_back(file))
        if (formats.isMediaFile(file) || !HaveSameContents(file, newFolder + GetFileName(file)))
            return;
    if (std::ranges::all_of(copies, DeleteFile))
        RemoveEmptiedFolders(folder);
}

// Playlists are written afterwards, so that they don't list these files any more.
void ConversionRun::DeleteFormerFiles()
{
    std::map<XStr, XStr> newPaths;
    XStrList outputFolders;
    for (QXConversionEntry &entry : spec_.entries) {
        const XStr &path = entry.formerFile;
        if (path.IsEmpty() || !entry.isDone)
            continue;
        Log log = {entry.convertFrom, entry.urlTo, spec_.encoders[entry.encoder].encoder, {}, {}, {}};
        const XStr correction = FindCorrectionFile(path);
        if (entry.isSourceDamaged || !entry.replaceable.Contains(path))
            log.Infos.Add(L"The old file '" + path + L"' was kept, since it may be " +
                          (entry.isSourceDamaged ? L"better." : L"another one now."));
        else if (DeleteFile(path) && (correction.IsEmpty() || DeleteFile(correction))) {
            newPaths[path] = entry.urlTo;
            entry.isInOtherFormat = false;
            if (const auto &folder = spec_.encoders[entry.encoder].fileNaming.destination)
                outputFolders.Append({folder->url().c_str()}, false);
            log.Infos.Add(L"The old file '" + path + L"' was deleted.");
        } else
            log.Infos.Add(L"The old file '" + path + L"' could not be deleted: " + GetLastErrorText());
        UpdateState([&] { logs_[nextLog_++] = std::move(log); });
    }
    // The user may know best what to do with playlists that can't be updated.
    if (!newPaths.empty())
        (void)UpdatePlaylists(newPaths, outputFolders, true);
    for (const auto &[path, newPath] : newPaths)
        RemoveFormerFolder(GetParentFolder(path), GetParentFolder(newPath));
}

// For an entry whose worker has succeeded.
void ConversionRun::ReportFailure(QXConversionEntry &entry, const XStr &path, XStrList errors)
{
    Log log = {entry.convertFrom, path, spec_.encoders[entry.encoder].encoder, std::move(errors), {}, {}};
    log.LacksDisk = LacksDisk(entry);
    UpdateState([&] {
        entry.isDone = false;
        entry.hadErrors = true;
        unconverted_.insert(static_cast<size_t>(&entry - spec_.entries.data()));
        logs_[nextLog_++] = std::move(log);
    });
}

// Reports the errors about files that effects could not finish at the end of a batch. Their entries have
// failed, so that the user can repeat them. Errors without such an entry are added to the others.
void ConversionRun::ReportUnfinishedFiles(const std::vector<STFileError> &fileErrors, XStrList &otherErrors)
{
    if (fileErrors.empty())
        return;
    FileNumbers numbers;   // workers resolve the links in the paths of their sources
    std::map<size_t, QXConversionEntry *> files;
    for (QXConversionEntry &entry : spec_.entries) {
        if (entry.isDone && HasLostSource(entry))
            continue;
        for (const XStr &path : entry.outputs)
            files.emplace(numbers.Of(path), &entry);
        if (entry.outputs.IsEmpty() && !WritesFile(entry.urlTo) && entry.ownFiles.IsEmpty())
            files.emplace(numbers.Of(entry.convertFrom.urlForConversion()), &entry);   // a task has edited it
    }
    std::map<QXConversionEntry *, XStrList> failed;
    for (const STFileError &error : fileErrors) {
        const auto file = files.find(numbers.Of(error.File));
        if (file == files.end())
            otherErrors.Add(error.Text);
        else if (file->second->isDone)   // otherwise, its failure was reported before
            failed[file->second].Append({error.Text.c_str()}, false);
    }
    for (const auto &[entry, messages] : failed)
        ReportFailure(*entry, entry->outputs.IsEmpty() ? entry->urlTo : entry->outputs[0], messages);
}

// After a cancellation, this is left to a repeated run, unless that won't find all sources of the finished
// files.
bool ConversionRun::FinishBatches(ZKTBatch &batch)
{
    const bool isCancelled = IsCancelled();
    if (isCancelled && std::ranges::none_of(spec_.entries, [this](const QXConversionEntry &entry) {
            return entry.isDone && HasLostSource(entry);
        }))
        return false;
    UpdateState([this] { progress_.CurrentStage = Stage::Finishing; });
    Log log;
    std::vector<STFileError> fileErrors;
    log.Errors = batch.finish(events_, isCancelled, fileErrors, log.Infos);
    ReportUnfinishedFiles(fileErrors, log.Errors);
    UpdateState([&] { progress_.WrittenAtEnd |= batch.written(); });
    if (!log.Errors.IsEmpty() || !log.Infos.IsEmpty())
        UpdateState([&] { logs_[nextLog_++] = std::move(log); });
    return true;
}

void ConversionRun::RunPass(Pass &pass)
{
    UpdateState([&] {
        pass.FirstLog = std::exchange(nextLog_, nextLog_ + pass.Spec.entries.size());
        if (&pass.Spec != &spec_)
            ++progress_.Pass;
        progress_.CurrentStage = Stage::Converting;
        progress_.EncoderNames = pass.Spec.encoderNames();
        progress_.AddsReplayGainAtEnd |= pass.Batch.addsReplayGainAtEnd();
        progress_.VerifiesAtEnd |= pass.Batch.verifiesAtEnd();
        progress_.DeletesSourcesAtEnd |= pass.Batch.deletesSourcesAtEnd();
        progress_.MovesFilesAtEnd |= pass.Batch.movesFilesAtEnd();
        progress_.Files = pass.Spec.entries.size();
        progress_.Copies = pass.Spec.copyCount();
        progress_.WritesFiles = pass.Spec.writesFiles();
        progress_.FilesDone = progress_.FilesConverted = 0;
    });
    std::vector<std::jthread> others;
    try {
        for (size_t slot = 1; slot < progress_.Slots.size(); ++slot)
            others.emplace_back([this, &pass, slot] { RunSlot(pass, slot); });
    } catch (const std::system_error &) {   // no more threads; those that run do all the work
    }
    if (!progress_.Slots.empty())
        RunSlot(pass, 0);
    others.clear();
    ReportLeftOutFiles();
    ReportUnmeasuredFiles(pass.Spec.entries);
}

// Existing files of an album are not part of the conversion, which can succeed without them.
void ConversionRun::ReportUnmeasuredFiles(const std::vector<QXConversionEntry> &entries)
{
    Log log;
    for (const QXConversionEntry &entry : entries)
        if (entry.isEarlierFile() && entry.hadErrors)
            log.Infos.Add(L"'" + entry.convertFrom.urlForConversion() +
                          L"' could not be measured, so it was left out of the album gain. " +
                          entry.whyUnmeasured);
    if (!log.Infos.IsEmpty() && !IsCancelled())
        UpdateState([&] { logs_[nextLog_++] = std::move(log); });
}

void ConversionRun::RunSlot(Pass &pass, size_t slot)
{
    while (const std::optional<size_t> entry = StartNextEntry(pass, slot))
        FinishEntry(pass, slot, *entry, Convert(pass, slot, *entry));
}

static size_t CountBusy(const std::vector<ConversionRun::Slot> &slots)
{
    return slots.size() - std::ranges::count(slots, ConversionRun::Slot::Idle, &ConversionRun::Slot::Entry);
}

// Finds the entry that this idle slot may start now. Returns Waiting.end() if it has to wait: of the idle
// slots, only the first one may start, and only if fewer than slotCount_ are busy.
std::set<size_t>::iterator ConversionRun::FindEntryFor(const Pass &pass, size_t slot) const
{
    const std::vector<Slot> &slots = progress_.Slots;
    const size_t busy = CountBusy(slots);
    const auto firstIdle = std::ranges::find(slots, Slot::Idle, &Slot::Entry);
    if (paused_ || busy >= slotCount_ || &*firstIdle != &slots[slot])
        return pass.Waiting.end();
    const auto startable = pass.FindStartable();
    // An entry that can't start although nothing is running never will. Convert reports why.
    return startable == pass.Waiting.end() && busy == 0 ? pass.Waiting.begin() : startable;
}

// Waits until this slot may start another entry, and assigns the entry to it. Returns nothing if none is
// left.
std::optional<size_t> ConversionRun::StartNextEntry(Pass &pass, size_t slot)
{
    std::unique_lock lock(mutex_);
    auto next = pass.Waiting.end();
    changed_.wait(lock, [&] {
        next = FindEntryFor(pass, slot);
        return cancelled_ || pass.Waiting.empty() || next != pass.Waiting.end();
    });
    if (cancelled_ || pass.Waiting.empty())
        return std::nullopt;
    const size_t index = *next;
    const QXConversionEntry &entry = pass.Spec.entries[index];
    pass.Waiting.erase(next);
    if (!entry.urlTo.IsEmpty())
        pass.BusyDestinations.insert(pass.Files[index].Output);

    const XStr name = GetFileTitle(WritesFile(entry.urlTo) ? entry.urlTo : entry.convertFrom.urlPerceived());
    progress_.Slots[slot] = {index, 0, 0, (entry.justCopy ? L"Copying '" : L"Encoding '") + name + L"'"};
    changed_.notify_all();   // the next idle slot may start now
    return index;
}

static bool HasGain(const XStr &file)
{
    return QXMediaFileInfo::readLiteInfoFromFile(file).IDTags.Contains(L"replaygain_track_gain");
}

bool ConversionRun::Convert(Pass &pass, size_t slot, size_t index)
{
    QXConversionEntry &entry = pass.Spec.entries[index];
    const auto trace = [&](const wchar_t *format) { WriteDebugLine(XStr::Printf(format, index)); };
    trace(L"entry #%llu invoking convertMain");
    trace(L"in convertMain of entry %llu");
    Reporter reporter(*this, pass, slot, index);
    if (std::unique_lock lock(mutex_); pass.ReplacesSource(index)) {
        lock.unlock();
        reporter.onErrorLine(
            L"'" + entry.urlTo +
            L"' is the only copy of another source of this conversion, and is not replaced.");
        return false;
    }
    for (const XStr &path : entry.convertFrom.files())
        if (path.StartsWith(L"/") && !volumes_.IsStillMounted(PathToOS(path))) {
            reporter.onErrorLine(L"Could not read '" + path +
                                 L"': its disk or share is no longer connected.");
            return false;
        }
    if (!entry.urlTo.IsEmpty() && !volumes_.IsStillMounted(PathToOS(entry.urlTo))) {
        reporter.onErrorLine(FormatUnmountedError(entry.urlTo));
        return false;
    }
    const std::string mountPoint =
        entry.urlTo.IsEmpty() ? std::string() : volumes_.FindPoint(PathToOS(entry.urlTo));
    if (!entry.urlTo.IsEmpty() && !WaitForSpace(entry, mountPoint, pass.FirstLog + index))
        return false;
    reporter.MountPoint = mountPoint;
    if (!mountPoint.empty())
        entry.mountNumber = mountNumbers_.Of(mountPoint);
    trace(L"in convertMain of entry %llu, past event checks");
    trace(entry.justCopy ? L"entry %llu >> copying" : L"entry %llu >> converting");
    for (const XStr &path : entry.convertFrom.files())
        entry.sources.Add(path);
    ZKTProcessArg worker = {entry.convertFrom, entry.urlTo, pass.Batch.multiCommandLine(entry.encoder),
                            &events_};
    worker.replaceable = entry.replaceable;
    worker.mountPoint = PathFromOS(mountPoint);
    worker.copiesSource = entry.justCopy;
    worker.onlyMeasuresSource = entry.isOnlyMeasured;
    worker.albumFolder = entry.albumFolder;
    trace(L"entry %llu >> convertWtihArg");   // readers of debug logs look for this word
    const XStr &old = entry.formerFile.IsEmpty() ? entry.urlTo : entry.formerFile;
    const bool mayLoseGain = &pass.Spec == &spec_ && entry.replaceable.Contains(old) &&
                             !spec_.encoders[entry.encoder].hasEffect(Property::MeasuringPass) &&
                             HasGain(old);
    bool converted = false;
    try {
        converted = ZKTProcess::convertWithArg(worker, reporter);
        if (converted && mayLoseGain && !HasGain(entry.urlTo))
            reporter.onInfoLine(LostGainMessage);
    } catch (const KL::user_abort &) {
    } catch (const std::exception &error) {
        reporter.onErrorLine(XStr::FromUTF8(error.what()));
    }
    if (!entry.urlTo.IsEmpty())
        EndWriting(entry, mountPoint, pass.FirstLog + index, converted, reporter.HasWriteError);
    if (!reporter.HasDamagedOutput())
        return converted;
    reporter.onErrorLine(L"This is about the output. Its source is not damaged.");
    return false;
}

static double FreeSpaceOn(const std::string &mountPoint)
{
    std::error_code error;   // then the worker finds out what is wrong with the disk
    return static_cast<double>(
        std::filesystem::space(mountPoint.empty() ? "/" : mountPoint, error).available);
}

// Estimates the size of the output from those before. While there are none, conversions run one by one.
bool ConversionRun::Disk::HasSpaceFor(double sourceSize, double space) const
{
    if (RefusedSize > 0 && sourceSize >= RefusedSize && space <= RefusedSpace)
        return false;
    if (SourceSize == 0)
        return Writers.empty();
    return sourceSize * OutputSize / SourceSize * static_cast<double>(Writers.size() + 1) < space;
}

// Returns false if the disk is full and the output won't fit. The conversions that are still running may free
// space, by deleting their sources or replacing larger files.
bool ConversionRun::WaitForSpace(const QXConversionEntry &entry, const std::string &mountPoint, size_t log)
{
    std::unique_lock lock(mutex_);
    Disk &disk = disks_[mountPoint];
    while (disk.Log && !cancelled_) {
        const size_t writers = disk.Writers.size(), filesDone = progress_.FilesDone;
        lock.unlock();
        const double space = FreeSpaceOn(mountPoint);
        lock.lock();
        if (disk.Writers.size() != writers || progress_.FilesDone != filesDone)
            continue;
        if (disk.HasSpaceFor(SizeOf(entry), space))
            break;
        if (writers == 0) {
            ++disk.LeftOut;
            return false;
        }
        changed_.wait(lock, [&] { return cancelled_ || progress_.FilesDone != filesDone; });
    }
    disk.WasShared = !disk.Writers.empty();
    disk.Writers[log] = false;
    return true;
}

// Removes the log of the entry if the disk was full and another log says so. A worker with a write error may
// find free space again, after others have deleted their unfinished files. So it is enough that one of those
// that ran at the same time found the disk full.
void ConversionRun::EndWriting(const QXConversionEntry &entry, const std::string &mountPoint, size_t log,
                               bool converted, bool hasWriteError)
{
    double size = 0;
    for (const XStr &path : converted ? entry.outputs : XStrList())
        size += static_cast<double>(GetFileSize(path));
    const double space = hasWriteError ? FreeSpaceOn(mountPoint) : 0;
    UpdateState([&] {
        Disk &disk = disks_[mountPoint];
        const bool wasFull = disk.Writers.extract(log).mapped() && hasWriteError;
        if (converted) {
            disk.SourceSize += SizeOf(entry);
            disk.OutputSize += size;
        } else if (wasFull && !disk.WasShared) {
            disk.RefusedSize = SizeOf(entry);
            disk.RefusedSpace = space;
        }
        if (wasFull && disk.Log != log)
            disk.LeftOut += logs_.erase(log);
    });
}

void ConversionRun::ReportLeftOutFiles()
{
    const bool replacesFiles = std::ranges::any_of(spec_.entries, [](const QXConversionEntry &entry) {
        return entry.hadErrors && !entry.replaceable.IsEmpty();
    });
    UpdateState([&] {
        for (auto &[mountPoint, disk] : disks_) {
            const size_t count = std::exchange(disk.LeftOut, 0);
            if (count == 0 || !logs_.contains(*disk.Log))
                continue;
            logs_[*disk.Log].StoppedOthers = true;
            XStrList &errors = logs_[*disk.Log].Errors;
            errors.InsertAt(
                1, XStr::Printf(L"Other files that were not converted for this reason: %llu", count));
            if (replacesFiles)   // even smaller ones don't fit then
                errors.InsertAt(2, L"An old file is only deleted when its new version is complete. To make "
                                   L"space, delete some files first.");
        }
    });
}

void ConversionRun::FinishEntry(Pass &pass, size_t slot, size_t index, bool converted)
{
    QXConversionEntry &entry = pass.Spec.entries[index];
    const bool lacksDisk = !converted && LacksDisk(entry);
    UpdateState([&] {
        entry.isDone = converted;
        entry.hadErrors = !converted && !cancelled_;
        pass.BusyDestinations.erase(pass.Files[index].Output);
        if (cancelled_ && !converted)
            logs_.erase(pass.FirstLog + index);   // its messages only follow from the cancellation
        if (const auto log = logs_.find(pass.FirstLog + index); log != logs_.end())
            log->second.LacksDisk = lacksDisk;
        if (converted)
            pass.MarkSourcesConverted(index);
        if (progress_.Pass == 0)
            weightDone_ += weights_[index];
        if (progress_.Pass == 0 && converted)
            unconverted_.erase(index);
        ++progress_.FilesDone;
        progress_.FilesConverted += converted;
        progress_.LengthDoneMs += progress_.Slots[slot].LengthMs;
        progress_.Slots[slot] = {.PercentDone = 100};   // the bar stays full until the next file
    });
}

ConversionRun::Progress ConversionRun::GetProgress() const
{
    const std::lock_guard lock(mutex_);
    Progress progress = progress_;
    double weight = weightDone_;
    auto filesDone = static_cast<double>(progress_.FilesDone);
    for (const Slot &slot : progress_.Slots) {
        progress.LengthDoneMs += slot.LengthMs * slot.PercentDone / 100;
        if (slot.Entry == Slot::Idle)
            continue;
        filesDone += slot.PercentDone / 100.0;
        if (progress_.Pass == 0)
            weight += weights_[slot.Entry] * slot.PercentDone / 100;
    }
    constexpr double passWeight = 0.3;   // further passes only decode the outputs
    const auto passes = static_cast<double>(std::max(furtherPasses_, progress_.Pass));
    double done = weightTotal_ > 0 ? std::min(weight / weightTotal_, 1.0) : 0;
    if (progress_.Pass > 0)
        done += passWeight * (static_cast<double>(progress_.Pass - 1) +
                              filesDone / static_cast<double>(std::max<size_t>(progress_.Files, 1)));
    const bool isDone = progress_.CurrentStage == Stage::Done;
    progress.Ratio = isDone && weightTotal_ > 0 ? 1 : std::min(done / (1 + passWeight * passes), 1.0);
    return progress;
}

std::vector<ConversionRun::Log> ConversionRun::GetLogs() const
{
    const std::lock_guard lock(mutex_);
    std::vector<Log> logs;
    for (const auto &[number, log] : logs_)
        logs.push_back(log);
    std::ranges::stable_partition(logs, &Log::StoppedOthers);
    return logs;
}

std::vector<ConversionRun::Log> ConversionRun::GetUnconverted() const
{
    const std::lock_guard lock(mutex_);
    std::vector<Log> logs;
    for (const size_t index : unconverted_) {
        const QXConversionEntry &entry = spec_.entries[index];
        logs.push_back({entry.convertFrom, entry.urlTo, spec_.encoders[entry.encoder].encoder, {}, {}, {}});
    }
    return logs;
}

std::vector<QXFinishedSource> ConversionRun::GetSources() const
{
    const std::lock_guard lock(mutex_);
    std::vector<QXFinishedSource> sources;
    std::vector<std::shared_ptr<const ZKTMultiEncEntry>> encoders;
    std::vector<bool> tagsSources;   // with gains, even if those of albums were not wanted yet
    for (const ZKTMultiEncEntry &encoder : spec_.encoders) {
        encoders.push_back(std::make_shared<ZKTMultiEncEntry>(encoder));
        clQxEncoder module;
        tagsSources.push_back(LoadEncoder(encoder.encoder, module, {}) &&
                              module.Has(Property::ScanningReplayGain));
    }
    const auto add = [&](const QXConvertSource &source, const XStrList &paths, size_t encoder, bool isNew) {
        if (sources.empty() || sources.back().source.urlPerceived() != source.urlPerceived())
            sources.push_back({source, {}});
        for (const XStr &path : paths)
            sources.back().outputs.push_back({path, encoder, encoders[encoder], isNew});
    };
    auto skipped = spec_.skipped.begin();
    for (size_t i = 0; i <= spec_.entries.size(); ++i) {
        for (; skipped != spec_.skipped.end() && skipped->nextEntry <= i; ++skipped)
            add(skipped->source, {skipped->path.c_str()}, skipped->encoder, skipped->mayBeTagged);
        if (i == spec_.entries.size())
            break;
        const QXConversionEntry &entry = spec_.entries[i];
        add(entry.convertFrom,
            !entry.isDone                ? XStrList()
            : tagsSources[entry.encoder] ? XStrList{L""}
                                         : entry.outputs,
            entry.encoder, true);
        if (!entry.isDone)
            sources.back().unsafeOutputs.Append(entry.outputs);
        if (!entry.isDone && !entry.formerFile.IsEmpty())
            sources.back().formerFile = entry.formerFile;
        if (!entry.isDone && entry.outputs.IsEmpty() && entry.urlTo == entry.convertFrom.urlPerceived())
            sources.back().replaceable.Add(entry.replaceable);
    }
    return sources;
}

bool ConversionRun::LeavesOldFiles() const
{
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(spec_.entries, [](const QXConversionEntry &entry) {
        return !entry.isDone && !entry.replaceable.IsEmpty();
    });
}

XStrList ConversionRun::GetDestinations() const
{
    XStrList destinations;
    for (const QXConversionEntry &entry : spec_.entries)
        destinations.Add(entry.urlTo);
    return destinations;
}

void ConversionRun::SetPause(bool pause)
{
    UpdateState([&] { paused_ = pause; });
    events_.setBPause(pause);
}

void ConversionRun::SetSlotCount(size_t count)
{
    UpdateState(
        [&] { slotCount_ = std::clamp<size_t>(count, 1, std::max<size_t>(progress_.Slots.size(), 1)); });
}

// Paused workers have to continue before they can end.
void ConversionRun::Cancel()
{
    {   // first, so that workers which end because of the events don't count as failed
        const std::lock_guard lock(mutex_);
        cancelled_ = cancelled_ || progress_.CurrentStage != Stage::Done;
    }
    events_.setBEvtQuit(true);
    events_.setBPause(false);
    abort_.set();
    changed_.notify_all();
}

bool ConversionRun::IsCancelled() const
{
    const std::lock_guard lock(mutex_);
    return cancelled_;
}

bool ConversionRun::Wait()
{
    KL::waitFor(done_);
    const std::lock_guard lock(mutex_);
    return !cancelled_ && std::ranges::all_of(spec_.entries, &QXConversionEntry::isDone) &&
           std::ranges::all_of(logs_, [](const auto &entry) { return entry.second.Errors.IsEmpty(); });
}

// Errors from the end of a batch have no source. They are added to the files that their text mentions, or to
// all files.
static void AddError(std::vector<STPassDSPListFiles> &files, const XStr &source, const XStr &error)
{
    const auto isAffected = [&](const STPassDSPListFiles &file) {
        return source.IsEmpty() ? error.Contains(file.in) : file.in == source;
    };
    const bool concernsAll = std::ranges::none_of(files, isAffected);
    for (STPassDSPListFiles &file : files) {
        if (concernsAll || isAffected(file)) {
            file.conversionhaderrors = true;
            file.errors.Add(error);
        }
    }
}

std::vector<STPassDSPListFiles> RunSecondPass(const clsBatchConversion &batch,
                                              const std::vector<STPassDSPListFiles> &files, size_t slots,
                                              XStrList &infos)
{
    std::vector<STPassDSPListFiles> outputs;
    for (const STPassDSPListFiles &file : files) {
        if (file.conversionhaderrors || file.out.IsEmpty() || file.out == L"-")
            continue;
        STPassDSPListFiles &output = outputs.emplace_back();
        output.in = file.out;
        output.isFromEarlierRun = file.isFromEarlierRun;
        output.mayBeTagged = file.mayBeTagged;
    }
    for (const PassKind kind : PassKinds) {
        const std::optional<STBatchPass> pass = batch.GetPass(kind);
        if (!pass)
            continue;
        QXConversionSpec spec;
        spec.encoders.emplace_back().encoder = pass->ConvertTo;
        spec.encoders[0].encoderArgsV2.strArgs = pass->EncoderArgs;
        for (const STPassDSPListFiles &output : outputs) {
            if (output.conversionhaderrors || (output.isFromEarlierRun && !pass->MeasuresAlbums))
                continue;
            QXConversionEntry &entry = spec.entries.emplace_back();
            entry.convertFrom = QXConvertSource::withURL(output.in);
            if (output.isFromEarlierRun)
                (output.mayBeTagged ? entry.isOfRepeatedRun : entry.isOnlyMeasured) = true;
        }
        ConversionRun run(std::move(spec), slots);
        (void)run.Wait();   // the logs have the errors
        for (const ConversionRun::Log &log : run.GetLogs()) {
            for (const XStrList &errors : {log.Errors, log.Damage})
                for (const XStr &error : errors)
                    AddError(outputs, log.Source.urlPerceived(), error);
            if (log.Source.urlPerceived().IsEmpty())   // those of single files describe the work of the pass
                infos.Append(log.Infos);
        }
    }
    return outputs;
}
