/*
 * Remembers between runs which source each output was made from, along with the naming, settings,
 * size and time, so that a later run can find outputs that were left under other names. The
 * constructor loads the JSON list into origins_, keyed by output path, and fills indexes by source
 * path, source name and inode. The const lookups search these and check the files on disk. After a
 * run, Add loads the list afresh under a process-wide lock, merges the run, applies renames, drops
 * old records and writes it back.
 */
#include "conversion/earlier_outputs.h"

#include "conversion/conditional_encoding.h"
#include "core/application.h"
#include "core/clock.h"
#include "core/files/files.h"
#include "core/json.h"
#include "core/md5.h"
#include "core/process/process_mutex.h"
#include "engine/no_file.h"
#include "platform/volumes.h"

#include <algorithm>
#include <ctime>

#include <sys/stat.h>

static XStr ListPath()
{
    return GetAppFolderPath(L"EarlierOutputs.json");
}

// Empty if the inode can't be relied on later. The number is kept without its device, so MadeFrom
// needs further checks before it trusts a match.
static XStr FindInode(const XStr &path)
{
    const std::optional<FileIdentity> identity = HasLastingInode(path) ? GetFileIdentity(path) : std::nullopt;
    return identity ? XStr::Printf(L"%llu", identity->second) : XStr();
}

// A new file can get the inode of one that was deleted.
static bool WasCreatedAfter(const XStr &path, int64_t time)
{
    return GetFileCreationTime(path) > FileTimeFromUnix(time);
}

// Gives the file name with up to the given number of parent folders. For
// "/Music/Singles/CD1/a.flac" and 2, start goes from 18 to 14 to 6, which leaves
// "/Singles/CD1/a.flac". A path with fewer folders comes back whole.
XStr EndOfPath(const XStr &path, int folders)
{
    size_t start = std::wstring_view(path).rfind(L'/');
    // At 0, start - 1 would wrap around and the search would begin at the end again.
    while (folders-- > 0 && start != std::wstring_view::npos && start > 0)
        start = std::wstring_view(path).rfind(L'/', start - 1);
    return start == std::wstring_view::npos ? path : XStr(std::wstring_view(path).substr(start));
}

OutputNaming OutputNaming::Of(const ZKTMultiEncEntry &encoder, const XStr &output)
{
    const ZKTFileNaming &naming = encoder.fileNaming;
    // With a fixed destination, its root counts and not the subfolder of the output. The trailing
    // slash keeps a prefix test for "/Out/" from matching "/Out2/a.mp3".
    return {encoder.namingPattern(), naming.isSameFolder() || !naming.destination
                                         ? GetParentFolder(output)
                                         : EnsureTrailingSlash(naming.destination->url())};
}

static bool IsOnOtherDisk(const XStr &path, const XStr &source)
{
    const std::optional<FileIdentity> file = GetFileIdentity(path), other = GetFileIdentity(source);
    // If either identity is unknown, a source with a normal absolute path does not count as being
    // on another disk.
    return !source.StartsWith(L"/") || (file && other && file->first != other->first);
}

EarlierOutputs::EarlierOutputs(VolumePaths paths) : paths_(std::move(paths))
{
    constexpr int64_t maxSize = 256 << 20;
    const XJSON::AnyType list = XJSON::ReadFile(ListPath(), maxSize).value_or(XJSON::AnyType());
    for (const XJSON::AnyType &output : list.AsArray()) {
        const XJSON::Array &fields = output.AsArray();
        const auto textAt = [&](size_t index) { return fields.At(index).AsString(); };
        const XStr path = paths_.FromStored(textAt(0));
        // The indexes must match the order in which Write adds the fields. The folder is last,
        // apart from its pattern.
        const Origin origin = {paths_.FromStored(textAt(1)),
                               textAt(2),
                               {textAt(3), paths_.FromStored(textAt(7))},
                               static_cast<int64_t>(fields.At(4).AsNumber()),
                               static_cast<int64_t>(fields.At(5).AsNumber()),
                               textAt(6)};
        byPath_.emplace(origin.Source, path);
        byName_.emplace(EndOfPath(origin.Source, 1), path);
        // If empty inodes were indexed, a source without a lasting inode would match every record
        // that lacks one.
        if (!origin.Inode.IsEmpty())
            byInode_.emplace(origin.Inode, path);
        origins_[path] = origin;
    }
}

// The folder may be on a copy of its memory card now. Another one in it can belong to another device, or be
// an archive.
bool EarlierOutputs::HasNaming(const XStr &output, const OutputNaming &naming) const
{
    const auto &[pattern, folder] = origins_.at(output).Naming;
    // A record without a folder matches by its pattern alone.
    return pattern == naming.Pattern && (folder.IsEmpty() || folder == naming.Folder ||
                                         paths_.OnVolumeOf(naming.Folder, folder) == naming.Folder);
}

std::vector<XStr> EarlierOutputs::MadeFrom(const XStr &source, const OutputNaming &naming) const
{
    std::vector<XStr> outputs;
    for (auto [output, end] = byPath_.equal_range(source); output != end; ++output)
        outputs.push_back(output->second);
    // The path finds nothing if the source was renamed, but its inode can. An empty inode finds
    // nothing, either.
    const XStr inode = byInode_.empty() ? XStr() : FindInode(source);
    for (auto [output, end] = byInode_.equal_range(inode); output != end; ++output)
        if (const Origin &origin = origins_.at(output->second);
            origin.Source != source && !FileExists(origin.Source) && !WasCreatedAfter(source, origin.Run))
            outputs.push_back(output->second);
    std::erase_if(outputs, [&](const XStr &path) { return !HasNaming(path, naming); });
    // Newest run first, since TakeCandidates gives an entry the first candidate that is left,
    // after preferring its own extension.
    std::ranges::sort(outputs, std::greater(), [&](const XStr &path) { return origins_.at(path).Run; });
    return outputs;
}

std::vector<XStr> EarlierOutputs::OfLostSources(const OutputNaming &naming) const
{
    const MountedVolumes volumes;
    std::vector<XStr> outputs;
    // A source on a volume that was removed seems to be gone, too, so only those whose volume is
    // still mounted count as lost.
    for (const auto &[path, origin] : origins_)
        if (HasNaming(path, naming) && origin.Source.StartsWith(L"/") && !FileExists(origin.Source) &&
            volumes.IsStillMounted(PathToOS(origin.Source)) && FileExists(path))
            outputs.push_back(path);
    return outputs;
}

std::vector<XStr> EarlierOutputs::MadeFromCopies(const XStr &source, const OutputNaming &naming) const
{
    std::vector<XStr> outputs;
    // The constructor must build its keys with the same number of folders. "/CD1/a.flac" can match
    // other albums, which FindOfCopiedSources sorts out.
    for (auto [output, end] = byName_.equal_range(EndOfPath(source, 1)); output != end; ++output)
        if (HasNaming(output->second, naming) && IsOnOtherDisk(source, origins_.at(output->second).Source))
            outputs.push_back(output->second);
    return outputs;
}

XStr EarlierOutputs::FindOnDiskOf(const XStr &neighbour, const XStr &output) const
{
    const XStr copy = paths_.OnVolumeOf(neighbour, output);
    const int64_t size = origins_.at(output).Size;
    // A recorded size of 0 or less proves nothing, so it never matches.
    return copy != output && size > 0 && GetFileSize(copy) == size ? copy : XStr();
}

bool EarlierOutputs::MayBeMoved(const XStr &output, const XStr &file) const
{
    const int64_t size = origins_.at(output).Size;
    // The output must be gone from its old place, and a file with a record of its own is no moved
    // one. Add updates the size of tagged outputs so that this still recognises them.
    return file != output && !origins_.contains(file) && GetFileName(file) == GetFileName(output) &&
           size > 0 && GetFileSize(file) == size && !FileExists(output);
}

bool EarlierOutputs::IsOlderThanOutput(const XStr &file, const XStr &output) const
{
    struct stat status;
    // On POSIX systems, ctime is renewed when a file is written or its attributes change, even if
    // a copy keeps the old modification time. If stat fails, the file does not count as older.
    return stat(PathToOS(file).c_str(), &status) == 0 && status.st_ctime < origins_.at(output).Run;
}

// Without a value, the settings are unknown, as for a copied file. FindOtherSettings compares with
// false and FindOfChangedSources with true, so that unknown settings count neither as different
// nor as equal.
std::optional<bool> EarlierOutputs::HasSettings(const XStr &output, const XStr &settings) const
{
    const auto found = origins_.find(output);
    if (found == origins_.end() || found->second.Settings.IsEmpty())
        return std::nullopt;
    return found->second.Settings == settings;
}

XStr EarlierOutputs::SettingsOf(const ZKTMultiEncEntry &encoder)
{
    DSPChain effects = encoder.dspEffects;
    // Each effect is tested by itself. Those that keep the contents must not make an old output
    // seem to have other settings.
    std::erase_if(effects, [](const ChainEffect &effect) { return KeepContents({effect}); });
    // Any change to this text or its order makes all stored settings differ from new ones.
    const XStr text =
        encoder.encoder + L"\n" + encoder.encoderArgsV2.strArgs + L"\n" + WriteDSPChain(effects);
    MD5Context md5;
    uint8_t digest[16];
    MD5Init(md5);
    MD5Update(md5, text.c_str(), text.Text().size() * sizeof(wchar_t));
    MD5Final(digest, md5);
    return XStr::FromBytesHex(digest, sizeof digest);
}

void EarlierOutputs::Rename(const std::map<XStr, XStr> &newPaths)
{
    // The keys of a map can't be changed in place. An output can also be the source of another
    // one, so both paths are looked up. The indexes keep the old paths, for which at() would
    // throw, so lookups through them must come before this.
    std::map<XStr, Origin> origins;
    for (auto &[path, origin] : origins_) {
        if (const auto source = newPaths.find(origin.Source); source != newPaths.end())
            origin = {source->second, FindInode(source->second), origin.Naming, origin.Run, origin.Size,
                      origin.Settings};
        const auto output = newPaths.find(path);
        origins[output == newPaths.end() ? path : output->second] = origin;
    }
    origins_ = std::move(origins);
}

void EarlierOutputs::Write() const
{
    XJSON::Array list;
    for (const auto &[path, origin] : origins_) {
        XJSON::Array fields;
        fields.Add(paths_.ToStored(path));
        fields.Add(paths_.ToStored(origin.Source));
        fields.Add(origin.Inode);
        fields.Add(origin.Naming.Pattern);
        fields.Add(origin.Run);
        fields.Add(origin.Size);
        fields.Add(origin.Settings);
        fields.Add(paths_.ToStored(origin.Naming.Folder));
        list.Add(std::move(fields));
    }
    (void)XJSON::WriteFile(ListPath(), list);   // without it, the user is not asked about these files
}

void EarlierOutputs::Add(const QXConversionSpec &run, const VolumePaths &paths)
{
    const auto isRemembered = [](const QXConversionEntry &entry) {
        return WritesFile(entry.urlTo) && entry.convertFrom.concatURLs().IsEmpty() &&
               entry.convertFrom.urlForConversion() != entry.urlTo;
    };
    // An existing list is updated even if this run adds nothing, since sources may have been
    // renamed, deleted or tagged.
    if (!FileExists(ListPath()) && std::ranges::none_of(run.entries, isRemembered) && run.skipped.empty())
        return;
    XStrList settings;
    for (const ZKTMultiEncEntry &encoder : run.encoders)
        settings.Add(SettingsOf(encoder));
    // The lock must come before the list is read and last until it is written, or two processes
    // could overwrite each other's records.
    XProcessMutex mutex(L"EarlierOutputs");
    const bool isLocked = mutex.LockWithin(2);
    EarlierOutputs outputs(paths);
    const int64_t now = time(nullptr);
    const auto remember = [&](const XStr &path, const XStr &source, size_t encoder) {
        // A skipped or unfinished output keeps the settings known so far. A new one has none until
        // its entry is done.
        const XStr known = outputs.origins_[path].Settings;
        outputs.origins_[path] = {source, FindInode(source), OutputNaming::Of(run.encoders[encoder], path),
                                  now,    GetFileSize(path), known};
    };
    // The user may have moved a skipped output. The record of its former place tells that.
    const auto isKnown = [&](const XStr &path, const XStr &source, size_t encoder) {
        return outputs.origins_.contains(path) ||
               std::ranges::any_of(outputs.MadeFrom(source, OutputNaming::Of(run.encoders[encoder], path)),
                                   [&](const XStr &output) { return outputs.MayBeMoved(output, path); });
    };
    // The records of a deleted source are dropped, so OfLostSources won't offer its outputs for
    // replacement later.
    std::set<XStr> deleted;
    std::map<XStr, XStr> newPaths;
    for (const QXConversionEntry &entry : run.entries)
        if (const XStr &source = entry.convertFrom.urlForConversion(); !FileExists(source)) {
            if (!entry.newPath.IsEmpty() && FileExists(entry.newPath))
                newPaths[source] = entry.newPath;
            else if (entry.isDone)   // otherwise, the user may have renamed its folder meanwhile
                deleted.insert(source);
        } else if (isRemembered(entry)) {
            remember(entry.urlTo, source, entry.encoder);
            // A plain copy was not made with the encoder's settings, so older ones are cleared.
            if (entry.isDone)
                outputs.origins_[entry.urlTo].Settings = entry.justCopy ? XStr() : settings[entry.encoder];
        } else if (const auto changed = outputs.origins_.find(source); changed != outputs.origins_.end())
            changed->second.Size = GetFileSize(source);   // a task has tagged it
    // These may come from another computer, or have been moved to another folder.
    for (const auto &[source, path, encoder, nextEntry, mayBeTagged, mayLackGain] : run.skipped)
        if (const XStr &original = source.urlForConversion();
            !path.IsEmpty() && source.concatURLs().IsEmpty() && original != path && FileExists(original) &&
            !isKnown(path, original, encoder))
            remember(path, original, encoder);
    // Only now, since isKnown still needs the paths as they were loaded.
    outputs.Rename(newPaths);
    // Records expire 157,680,000 seconds after their run. Known outputs that are merely skipped
    // don't renew that time.
    std::erase_if(outputs.origins_, [&](const auto &output) {
        constexpr int64_t maxAge = int64_t(5) * 365 * 24 * 3600;
        return deleted.contains(output.second.Source) || output.second.Run + maxAge < now;
    });
    outputs.Write();
    if (isLocked)
        mutex.Unlock();
}
