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

UnsafeOutputs::UnsafeOutputs()
{
    constexpr int64_t maxSize = 64 << 20;
    const XJSON::AnyType list = XJSON::ReadFile(ListPath(), maxSize).value_or(XJSON::AnyType());
    for (const XJSON::AnyType &output : list.AsArray()) {
        const XJSON::Array &fields = output.AsArray();
        const auto timeAt = [&](size_t index) { return static_cast<uint64_t>(fields.At(index).AsNumber()); };
        runs_[fields.At(0).AsString()] = {fields.At(1).AsString(), timeAt(2), timeAt(3), timeAt(4),
                                          fields.At(5).AsBoolean()};
    }
}

bool UnsafeOutputs::Contains(const XStr &path, const XStr &source) const
{
    const auto isSame = [](uint64_t a, uint64_t b) {
        return std::max(a, b) - std::min(a, b) <= FileTimePrecision;
    };
    const auto run = runs_.find(path);
    if (run == runs_.end() || run->second.Source != source)
        return false;
    const auto &[_, sourceTime, start, end, keepsTime] = run->second;
    const uint64_t time = GetFileModificationTime(path);
    return isSame(GetFileModificationTime(source), sourceTime) &&
           ((keepsTime && isSame(time, sourceTime)) || (time + FileTimePrecision >= start && time <= end));
}

static XStrList FindUnsafeOutputs(const QXConversionEntry &entry, const MountedVolumes &volumes)
{
    if (entry.isDone)
        return {};
    XStrList paths = entry.outputs;
    // It may have got its name just before its disk was removed.
    if (entry.hadErrors && WritesFile(entry.urlTo) && !volumes.IsStillMounted(PathToOS(entry.urlTo)))
        paths.Add(entry.urlTo);
    paths.RemoveAll(entry.convertFrom.urlPerceived());
    return paths;
}

static bool KeepsSourceTime(const QXConversionSpec &run, const QXConversionEntry &entry)
{
    return entry.justCopy ||
           std::ranges::any_of(run.encoders[entry.encoder].dspEffects, [](const ChainEffect &effect) {
               return GetEffectProperty(effect, Property::KeepsSourceTimes).has_value();
           });
}

// Errors are ignored: the log of the run names the files, too.
void UnsafeOutputs::Update(const QXConversionSpec &run, const MountedVolumes &volumes, uint64_t start)
{
    constexpr uint64_t year = 365 * 24 * 3600 * 10'000'000ULL;
    const auto isUnsafe = [&](const QXConversionEntry &entry) {
        return !FindUnsafeOutputs(entry, volumes).IsEmpty();
    };
    if (!FileExists(ListPath()) && std::ranges::none_of(run.entries, isUnsafe))
        return;
    XProcessMutex mutex(L"UnsafeOutputs");
    const bool isLocked = mutex.LockWithin(2);
    UnsafeOutputs outputs;
    std::erase_if(outputs.runs_, [&](const auto &output) { return output.second.End + year < start; });
    for (const QXConversionEntry &entry : run.entries) {
        const XStr &source = entry.convertFrom.urlPerceived();
        if (entry.isDone)
            for (const XStr &path : entry.outputs)
                outputs.runs_.erase(path);
        for (const XStr &path : FindUnsafeOutputs(entry, volumes))
            outputs.runs_[path] = {source, GetFileModificationTime(source), start, GetTimeTicks(),
                                   KeepsSourceTime(run, entry)};
    }
    XJSON::Array list;
    for (const auto &[path, times] : outputs.runs_) {
        XJSON::Array fields;
        fields.Add(path);
        fields.Add(times.Source);
        fields.Add(times.SourceTime);
        fields.Add(times.Start);
        fields.Add(times.End);
        fields.Add(times.KeepsTime);
        list.Add(std::move(fields));
    }
    (void)(list.Count() == 0 ? DeleteFile(ListPath()) : XJSON::WriteFile(ListPath(), list));
    if (isLocked)
        mutex.Unlock();
}
