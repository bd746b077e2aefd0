/*
 * Remembers outputs that need another conversion in a JSON list, held in memory as two maps by
 * output path: incomplete files and files without their gain. A static change reads the whole list
 * anew, edits it and writes it back, so nothing is kept between calls. AddUnmeasured enters the
 * planned songs before a run, and Update later removes those that were settled and enters the
 * incomplete ones. Contains and MayLackGain only query the copy that the constructor has read, and
 * compare its times with those of the files on disk.
 */
#include "conversion/unsafe_outputs.h"

#include "core/application.h"
#include "core/clock.h"
#include "core/files/files.h"
#include "core/json.h"
#include "core/process/process_mutex.h"
#include "engine/module_lookup.h"

#include <algorithm>

static XStr ListPath()
{
    return GetAppFolderPath(L"UnsafeOutputs.json");
}

UnsafeOutputs::UnsafeOutputs(VolumePaths paths) : paths_(std::move(paths))
{
    // This limit is 64 MiB. If the read gives no value, a default one takes its place.
    constexpr int64_t maxSize = 64 << 20;
    const XJSON::AnyType list = XJSON::ReadFile(ListPath(), maxSize).value_or(XJSON::AnyType());
    for (const XJSON::AnyType &output : list.AsArray()) {
        const XJSON::Array &fields = output.AsArray();
        // The fields are found by their position, so these indices must match the order in Write.
        // Field 6 selects the map.
        const auto pathAt = [&](size_t index) { return paths_.FromStored(fields.At(index).AsString()); };
        const auto timeAt = [&](size_t index) { return static_cast<uint64_t>(fields.At(index).AsNumber()); };
        Runs &runs = fields.At(6).AsBoolean() ? unmeasured_ : incomplete_;
        runs[pathAt(0)] = {pathAt(1), timeAt(2), timeAt(3), timeAt(4), fields.At(5).AsBoolean()};
    }
}

void UnsafeOutputs::Write() const
{
    XJSON::Array list;
    for (const Runs *const runs : {&incomplete_, &unmeasured_})
        for (const auto &[path, run] : *runs) {
            // The constructor reads these fields by index, from 0 for the output to 6 for the map.
            // A new field belongs at the end, or the indices there must change, too.
            XJSON::Array fields;
            fields.Add(paths_.ToStored(path));
            fields.Add(paths_.ToStored(run.Source));
            fields.Add(run.SourceTime);
            fields.Add(run.Start);
            fields.Add(run.End);
            fields.Add(run.KeepsTime);
            fields.Add(runs == &unmeasured_);
            list.Add(std::move(fields));
        }
    // Errors are ignored: the log of the run names the files, too.
    (void)(list.Count() == 0 ? DeleteFile(ListPath()) : XJSON::WriteFile(ListPath(), list));
}

// Reads the list only after asking for the mutex, so that changes just written by another process
// are kept. The function gets the fresh object, and Write then replaces the whole file.
template <class Function>
void UnsafeOutputs::Change(const VolumePaths &paths, Function change)
{
    XProcessMutex mutex(L"UnsafeOutputs");
    // If the lock is not obtained, the change is made all the same. Only a mutex that was locked
    // is unlocked below.
    const bool isLocked = mutex.LockWithin(2);
    UnsafeOutputs outputs(paths);
    change(outputs);
    outputs.Write();
    if (isLocked)
        mutex.Unlock();
}

// The times are unsigned, so the smaller one is subtracted from the larger one: 5 - 7 would wrap
// around to a huge number instead of giving a distance of 2.
static bool IsSameTime(uint64_t a, uint64_t b)
{
    return std::max(a, b) - std::min(a, b) <= FileTimePrecision;
}

// Whether the source had this path in an earlier run, or another one that no longer exists.
static bool IsSameOrRenamed(const XStr &source, const XStr &earlierPath)
{
    return source == earlierPath || !FileExists(earlierPath);
}

bool UnsafeOutputs::Contains(const XStr &path, const XStr &source) const
{
    const auto run = incomplete_.find(path);
    if (run == incomplete_.end() || !IsSameOrRenamed(source, run->second.Source))
        return false;
    const auto &[_, sourceTime, start, end, keepsTime] = run->second;
    const uint64_t time = GetFileModificationTime(path);
    // The source must be unchanged. The output must have either the time of its source, if the run
    // copied that, or a time within the run. The tolerance at the start allows for file systems
    // that store coarser times, which can lie slightly before it. A start of 0, set by Update for
    // replaceable files, leaves only the end as a limit.
    return IsSameTime(GetFileModificationTime(source), sourceTime) &&
           ((keepsTime && IsSameTime(time, sourceTime)) ||
            (time + FileTimePrecision >= start && time <= end));
}

// If the user has edited the file since, it still lacks its gain.
bool UnsafeOutputs::MayLackGain(const XStr &path, const XStr &source) const
{
    // Unlike in Contains, there is no upper limit for the time, so End is not used here. An output
    // that keeps the time of its source can be much older than the run, so its time is not
    // compared with the start.
    const auto run = unmeasured_.find(path);
    return run != unmeasured_.end() && IsSameOrRenamed(source, run->second.Source) &&
           (run->second.KeepsTime || GetFileModificationTime(path) + FileTimePrecision >= run->second.Start);
}

// Returns the files of an entry that must not be taken for finished ones. Entries that are done or
// lack only their gain have none; the latter are a matter for the other map.
static XStrList FindUnsafeOutputs(const QXConversionEntry &entry, const MountedVolumes &volumes)
{
    if (entry.isDone || entry.lacksOnlyGain)
        return {};
    XStrList paths = entry.outputs;
    // It may have got its name just before its disk was removed. Otherwise, an old file that was to be
    // replaced is still there.
    if ((entry.hadErrors || !entry.replaceable.IsEmpty()) && WritesFile(entry.urlTo) &&
        !volumes.IsStillMounted(PathToOS(entry.urlTo)))
        paths.Add(entry.urlTo);
    // The source can be among these paths, and it must not be listed as an unsafe output of
    // itself.
    paths.RemoveAll(entry.convertFrom.urlPerceived());
    return paths;
}

// Returns for each encoder of the run whether one of its effects has the property.
static std::vector<bool> FindEffects(const QXConversionSpec &run, Property::Name property)
{
    std::vector<bool> found;
    for (const ZKTMultiEncEntry &encoder : run.encoders)
        found.push_back(encoder.hasEffect(property));
    return found;
}

// If the entry does not write a file at its destination, its own files are the songs.
// AddUnmeasured and Update both use this, so that they enter and erase the same paths.
static XStrList PlannedSongs(const QXConversionEntry &entry)
{
    return WritesFile(entry.urlTo) ? XStrList{entry.urlTo.c_str()} : entry.ownFiles;
}

// Enters the songs before they exist. What is left after a crash is therefore found by the next
// run, while Update erases the entries of a run that ended normally.
void UnsafeOutputs::AddUnmeasured(const QXConversionSpec &run, uint64_t start)
{
    const std::vector<bool> measures = FindEffects(run, Property::MeasuringPass),
                            keepsTimes = FindEffects(run, Property::KeepsSourceTimes);
    const auto isMeasured = [&](const QXConversionEntry &entry) {
        return measures[entry.encoder] && !PlannedSongs(entry).IsEmpty();
    };
    // Without a measuring effect there is nothing to enter, which saves locking and rewriting the
    // list.
    if (std::ranges::none_of(run.entries, isMeasured))
        return;
    Change({}, [&](UnsafeOutputs &outputs) {
        for (const QXConversionEntry &entry : run.entries)
            for (const XStr &path : isMeasured(entry) ? PlannedSongs(entry) : XStrList()) {
                const XStr &source = entry.convertFrom.urlPerceived();
                // The end is not known yet, so the start stands in for it. For this map, only the
                // expiry in Update uses it.
                outputs.unmeasured_[path] = {source, GetFileModificationTime(source), start, start,
                                             entry.justCopy || keepsTimes[entry.encoder]};
            }
    });
}

void UnsafeOutputs::Update(const QXConversionSpec &run, const MountedVolumes &volumes,
                           const VolumePaths &paths, uint64_t start, bool wasStopped)
{
    // A year in units of 100 ns: 31,536,000 seconds times 10,000,000.
    constexpr uint64_t year = 365 * 24 * 3600 * 10'000'000ULL;
    const auto isUnsafe = [&](const QXConversionEntry &entry) {
        return !FindUnsafeOutputs(entry, volumes).IsEmpty();
    };
    // Without a list there is nothing to erase, and without unsafe outputs nothing to add.
    if (!FileExists(ListPath()) && std::ranges::none_of(run.entries, isUnsafe))
        return;
    const std::vector<bool> measures = FindEffects(run, Property::MeasuringPass),
                            keepsTimes = FindEffects(run, Property::KeepsSourceTimes);
    // The paths come from the caller, unlike in AddUnmeasured, so they can still name a volume
    // that has been unmounted since they were made.
    Change(paths, [&](UnsafeOutputs &outputs) {
        // Forgets entries whose run ended more than a year before this one started, so that the
        // list does not grow for ever.
        for (Runs *const runs : {&outputs.incomplete_, &outputs.unmeasured_})
            std::erase_if(*runs, [&](const auto &output) { return output.second.End + year < start; });
        for (const QXConversionEntry &entry : run.entries) {
            const XStr &source = entry.convertFrom.urlPerceived();
            if (entry.isDone)
                for (const XStr &path : entry.outputs)
                    outputs.incomplete_.erase(path);
            // An old file that was to be replaced can be older than the run. With 0 as the first
            // time, Contains accepts it as well.
            const uint64_t firstTime = entry.replaceable.IsEmpty() ? start : 0;
            for (const XStr &path : FindUnsafeOutputs(entry, volumes))
                outputs.incomplete_[path] = {source, GetFileModificationTime(source), firstTime,
                                             GetTimeTicks(), entry.justCopy || keepsTimes[entry.encoder]};
            // Only songs that were done in a stopped run stay in the list, since they may still
            // lack their gain. If the run was not stopped, or the song was not done, the entry
            // goes, also one from an earlier run.
            if (!wasStopped || !entry.isDone)
                for (const XStr &path : PlannedSongs(entry))
                    outputs.unmeasured_.erase(path);
        }
        // Skipped files can be in the list from an earlier run. They leave it only if this run
        // reached its end, could tag them and used an encoder that measures.
        for (const QXSkippedOutput &skipped : run.skipped)
            if (!wasStopped && skipped.mayBeTagged && measures[skipped.encoder])
                outputs.unmeasured_.erase(skipped.path);
    });
}
