/*
 * Holds a conversion before it starts: the sources with the user's ticks and typed names, the
 * profile settings and a cache of what was read from the files. Entries and cache are matched by
 * index, so the methods here that add or sort entries finish with refreshInfos(), while the
 * repeated run is matched by urlPerceived(). checkedSources() at last merges the entries with the
 * results of that run into one list. The free functions below keep no state: some search such a
 * list for results that no longer suit the chosen encoders, others look for deleted sources or
 * turn given locations into sources.
 */
#include "apps/converter/state/conversion/setup.h"

#include "apps/converter/state/batch/selection.h"
#include "conversion/unsafe_outputs.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/text/text_tools.h"
#include "engine/properties.h"
#include "engine/queries/media_format_filter.h"
#include "platform/volumes.h"
#include "tags/playlists/playlist.h"
#include "ui/models/main_thread.h"
#include "ui/models/urls.h"

#include <algorithm>
#include <map>

// The three calls at the end need this order: sorting needs the filled entries, and the cache is
// built last because its index must match the final order. As config is declared before
// batchProfile_, it is initialised first and has to take the parameter, not the member.
ConversionSetup::ConversionSetup(std::vector<QXConvertSource> sources, const XStr &batchProfile,
                                 std::vector<QXFinishedSource> repeatedRun)
    : config(batchProfile), batchProfile_(batchProfile), repeatedRun_(std::move(repeatedRun))
{
    entries.reserve(sources.size());
    for (QXConvertSource &source : sources) {
        // The pointer form of any_cast gives null if userData is empty or holds another type, so
        // such a source has no typed name. checkedSources() stores the name there.
        const XStr *const typed = std::any_cast<XStr>(&source.userData);   // for a run that is repeated
        entries.push_back(
            {.source2 = source, .destinationUser = typed ? std::optional(*typed) : std::nullopt});
    }
    restoreOutputOfRepeatedRun();
    sortAsInRepeatedRun();
    refreshInfos();
}

// Another conversion may have used another format or disk since. A run with several formats keeps the chosen
// settings, since some of its formats may have no files yet.
void ConversionSetup::restoreOutputOfRepeatedRun()
{
    // Ends up as the settings of the last output of the run, or stays null if the run has written
    // nothing.
    std::shared_ptr<const ZKTMultiEncEntry> before;
    for (const QXFinishedSource &source : repeatedRun_)
        for (const QXFinishedSource::Output &output : source.outputs) {
            if (output.encoder != 0)
                return;
            before = output.settings;
        }
    // Dereferences before, so it may be called only after the null test below, which
    // short-circuits.
    const auto isOfRun = [&](const ZKTProfile &profile) {
        return profile.output.encoder == before->encoder &&
               profile.output.encoderArgsV2.strArgs == before->encoderArgsV2.strArgs &&
               profile.output.dspEffects == before->dspEffects &&
               profile.output.fileNaming == before->fileNaming;
    };
    if (!before || config.activeProfile()->output.encoder == QXEncoderDesc::strMultiEncoder ||
        isOfRun(*config.activeProfile()))
        return;
    // The profile named after the encoder is only the fallback. A user profile whose output agrees
    // in all four compared fields takes its place; if several agree, the last one wins.
    ZKTProfile *profile = config.profileNamed(before->encoder);
    for (const auto &each : config.userProfiles())   // which must not lose its settings to another one
        if (isOfRun(*each))
            profile = each.get();
    if (!profile)
        return;
    // Copies the whole output, including the naming with its location, not just the fields that
    // isOfRun compares.
    profile->output = *before;
    (void)config.setActiveProfileName(profile->profileName);   // the user sees which one is chosen
}

// Gives the entries the order of the run, which checkedSources() relies on when it walks through
// both lists at once.
void ConversionSetup::sortAsInRepeatedRun()
{
    // The size before the insertion is the next free position. A path that occurs twice keeps its
    // first one, and the numbers stay without gaps: a run of A, B, A gives A = 0 and B = 1.
    std::map<XStr, size_t> positions;
    for (const QXFinishedSource &source : repeatedRun_)
        positions.emplace(source.source.urlPerceived(), positions.size());
    // Entries that are not in the run get a number above all positions and go to the end, where
    // the stable sort keeps their order. With a run of A, B, C, the entries X, C, A become A, C,
    // X. Without a repeated run all keys are 0 and nothing moves.
    std::ranges::stable_sort(entries, {}, [&](const ZKTPreConvertEntry &entry) {
        const auto found = positions.find(entry.source2.urlPerceived());
        return found == positions.end() ? positions.size() : found->second;
    });
}

// Leaves destinationUser empty even if userData holds a name, so the new entries are named by the
// naming. They are appended first and then sorted to their places in the run.
void ConversionSetup::addFinishedSources(const std::vector<QXConvertSource> &sources)
{
    for (const QXConvertSource &source : sources)
        entries.push_back({.source2 = source});
    sortAsInRepeatedRun();
    refreshInfos();
}

// Replaces the cache by one whose indexes follow the present entries; the old cache, null on the
// first call, is handed to the new one. Don't keep a reference from infoCache() across this call,
// since infoCache_ then points to another object.
void ConversionSetup::refreshInfos()
{
    XStrList files;
    for (const ZKTPreConvertEntry &entry : entries)
        files.Add(entry.source2.urlPerceived());
    infoCache_ = makeDestroyedInBackground<QXFileInfoCache>(std::move(files), infoCache_);
}

// Unticked entries count as well. Mid counts from 1, so Mid(2) drops the dot: ".mp3" becomes
// "mp3".
XStrList ConversionSetup::inputExtensions() const
{
    XStrList extensions;
    for (const ZKTPreConvertEntry &entry : entries)
        if (const XStr extension = GetFileExtension(entry.source2.urlPerceived()).Mid(2);
            !extensions.Find(extension))
            extensions.Add(extension);
    return extensions;
}

size_t ConversionSetup::checkedCount() const
{
    return std::ranges::count_if(entries, &ZKTPreConvertEntry::checked);
}

// Each format keeps its own folder, for example that of a phone. But who has just chosen a folder wants the
// files of this conversion there, whatever their format. Tasks without a folder hand it on.
void ConversionSetup::takeOverLocation(const ZKTFileNaming &shown)
{
    // Three outcomes are possible: a profile without a folder of its own, or one that writes into
    // none, gets the shown location set; one with its own folder borrows the shown location if
    // hasNewLocation is true; otherwise it keeps its own.
    ZKTProfile &profile = *config.activeProfile();
    if (!profile.hasOwnLocation)
        profile.fetchOwnLocation();   // another window may have stored one
    // Tests hasOwnLocation anew, because fetchOwnLocation() may have changed it.
    if (!profile.hasOwnLocation || !profile.output.writesIntoFolder())
        profile.output.fileNaming.setLocation(shown);
    else if (hasNewLocation)
        profile.borrowLocation(shown);
}

void ConversionSetup::reloadConfig()
{
    // Must be a copy: output() refers into config, which the next line replaces.
    const ZKTFileNaming shown = output().fileNaming;
    config = ZKTConfig(batchProfile_);
    takeOverLocation(shown);
}

void ConversionSetup::clearTypedDestinations()
{
    for (ZKTPreConvertEntry &entry : entries)
        entry.destinationUser.reset();
}

// Stores only what differs from a fresh entry, and by path instead of index, so that the choices
// can be applied to a setup whose entries have another order or number.
FileChoices ConversionSetup::fileChoices() const
{
    FileChoices choices{
        .naming = output().fileNaming, .hasNewLocation = hasNewLocation, .batchProfile = batchProfile_};
    for (const ZKTPreConvertEntry &entry : entries) {
        if (!entry.checked)
            choices.unchecked.insert(entry.source2.urlPerceived());
        if (entry.destinationUser)
            choices.typedNames[entry.source2.urlPerceived()] = *entry.destinationUser;
    }
    return choices;
}

void ConversionSetup::restoreChoices(const FileChoices &choices)
{
    // Comes before the comparison of the namings, because takeOverLocation() can change the naming
    // of the active profile. Compared earlier, names typed for the restored location could be
    // dropped. The location of another batch profile is ignored.
    if (choices.hasNewLocation && choices.batchProfile == batchProfile_) {
        hasNewLocation = true;
        takeOverLocation(choices.naming);
    }
    const bool hasSameNaming = choices.naming == output().fileNaming;
    for (ZKTPreConvertEntry &entry : entries) {
        const XStr &source = entry.source2.urlPerceived();
        // Can only untick: an entry that is already unticked stays so, even if the choices don't
        // mention it.
        entry.checked = entry.checked && !choices.unchecked.contains(source);
        if (const auto name = choices.typedNames.find(source);
            hasSameNaming && name != choices.typedNames.end())
            entry.destinationUser = name->second;
    }
}

// Walks through the entries and the run side by side. For a run of A, B, C, D with files of each
// and ticked entries B and D, the result is A as finished, B to convert, C as finished, D to
// convert.
std::vector<SourceToConvert> ConversionSetup::checkedSources() const
{
    std::vector<SourceToConvert> sources;
    sources.reserve(checkedCount());
    auto finished = repeatedRun_.begin();
    // Adds the sources of the run up to end that have no entry and moves the position on. Those
    // without outputs are passed over, as there is nothing finished to report.
    const auto addFinishedBefore = [&](auto end) {
        for (; finished != end; ++finished)
            if (!finished->outputs.empty())
                sources.push_back({.source2 = finished->source, .finished = finished->outputs});
    };
    for (size_t i = 0; i < entries.size(); ++i) {
        QXFinishedSource before;
        // Searches only from the current position on, which is enough because both lists have the
        // same order. An entry out of order would not find its earlier outputs.
        const auto same = std::find_if(finished, repeatedRun_.end(), [&](const QXFinishedSource &source) {
            return source.source.urlPerceived() == entries[i].source2.urlPerceived();
        });
        if (same != repeatedRun_.end()) {
            addFinishedBefore(same);
            // A copy, since repeatedRun_ is const and must serve further calls; the moves below
            // only empty this copy.
            before = *same;
            ++finished;
        }
        // Tested after the step over the run's record, so an unticked entry is left out altogether
        // and is not added as finished later.
        if (!entries[i].checked)
            continue;
        SourceToConvert &source = sources.emplace_back(SourceToConvert{entries[i].source2});
        source.destinationUser = entries[i].destinationUser;
        source.keptOutputs = std::move(before.outputs);
        source.unsafeOutputs = std::move(before.unsafeOutputs);
        source.replaceable = std::move(before.replaceable);
        source.formerFile = std::move(before.formerFile);
        // Keeps the typed name for the constructor, should this source be converted once more.
        // Without one, the empty value clears a name from an earlier run.
        source.source2.userData = source.destinationUser ? std::any(*source.destinationUser) : std::any();
        // The info belongs to the cache, so the cache is passed along with it: refreshInfos() may
        // replace infoCache_ in the meantime. Without an info the field stays as it is.
        if (const QXMediaFileInfo *const info = infoCache_->infoForIndex(i))
            source.info = {infoCache_, info};
    }
    // Adds what follows the last match, or the whole run if no entry was part of it.
    addFinishedBefore(repeatedRun_.end());
    return sources;
}

// Returns the finished sources that lack a fitting file of an encoder.
static std::vector<QXConvertSource>
findSourcesWithout(const std::vector<SourceToConvert> &sources, const std::vector<ZKTMultiEncEntry> &encoders,
                   const std::function<bool(const QXFinishedSource::Output &output, const XStr &source,
                                            const ZKTMultiEncEntry &encoder)> &fits)
{
    // Each encoder that writes into a folder needs a fitting output of its own. If there are two
    // such encoders and only the first has a file, the source is returned.
    std::vector<QXConvertSource> found;
    for (const SourceToConvert &source : sources) {
        const XStr &path = source.source2.urlPerceived();
        const auto hasFileOf = [&](const ZKTMultiEncEntry &encoder) {
            // An encoder that writes no files into a folder can't lack one, so it counts as
            // satisfied.
            return !encoder.writesIntoFolder() ||
                   std::ranges::any_of(source.finished, [&](const QXFinishedSource::Output &output) {
                       return fits(output, path, encoder);
                   });
        };
        // A source that was changed in place must not be changed again for another folder.
        const bool wasChanged = std::ranges::any_of(source.finished, [&](const auto &output) {
            return output.path.IsEmpty() || output.path == path;
        });
        // Sources that are converted anyway have an empty finished list and drop out at once. The
        // source itself is looked up on the disk last, only for those that passed the other tests.
        if (!source.finished.empty() && !wasChanged && !std::ranges::all_of(encoders, hasFileOf) &&
            FileExists(path))
            found.push_back(source.source2);
    }
    return found;
}

std::set<XStr> findDeletedSources(const std::vector<QXConvertSource> &sources)
{
    const MountedVolumes volumes;
    std::set<XStr> deleted;
    for (const QXConvertSource &source : sources)
        for (const XStr &path : source.files())
            if (!FileExists(path) && volumes.IsStillMounted(PathToOS(path)))
                deleted.insert(source.urlPerceived());
    return deleted;
}

std::vector<QXConvertSource> findSourcesFinishedElsewhere(const std::vector<SourceToConvert> &sources,
                                                          const std::vector<ZKTMultiEncEntry> &encoders)
{
    return findSourcesWithout(
        sources, encoders, [](const auto &output, const XStr &source, const auto &encoder) {
            const ZKTFileNaming &naming = encoder.fileNaming;
            // Without a chosen destination, the files are expected beside the source.
            const XStr folder = naming.isSameFolder() || !naming.destination ? GetParentFolder(source)
                                                                             : naming.destination->url();
            // Subfolders made by the naming count too: with the destination /Music, a file
            // /Music/Ann/1.mp3 fits as long as it exists.
            return isAtOrBelow(output.path, folder) && FileExists(output.path);
        });
}

std::vector<QXConvertSource> findSourcesFinishedOtherwise(const std::vector<SourceToConvert> &sources,
                                                          const std::vector<ZKTMultiEncEntry> &encoders)
{
    // Compares the settings stored with each output and does not look for the output files. Other
    // encoder options alone don't make a difference.
    return findSourcesWithout(sources, encoders, [](const auto &output, const XStr &, const auto &encoder) {
        return output.settings->encoder == encoder.encoder &&
               output.settings->namingPattern() == encoder.namingPattern();
    });
}

bool staysWithoutReplayGain(const std::vector<SourceToConvert> &sources,
                            const std::vector<ZKTMultiEncEntry> &encoders)
{
    const auto isMeasured = [](const ZKTMultiEncEntry &encoder) {
        return encoder.hasEffect(Property::MeasuringPass);
    };
    const UnsafeOutputs outputs;
    // A single encoder with a measuring pass makes the result false, before any output is
    // examined.
    return std::ranges::none_of(encoders, isMeasured) &&
           std::ranges::any_of(sources, [&](const SourceToConvert &source) {
               return std::ranges::any_of(source.finished, [&](const QXFinishedSource::Output &output) {
                   return outputs.MayLackGain(output.path, source.source2.urlPerceived());
               });
           });
}

XStrList withoutAccompanyingFiles(const XStrList &locations)
{
    // Pictures, texts, checksums, logs and playlists.
    constexpr std::wstring_view extensions[] = {
        L".jpg", L".jpeg", L".png", L".gif", L".webp", L".bmp", L".tif", L".tiff", L".txt",
        L".nfo", L".pdf",  L".rtf", L".htm", L".html", L".ini", L".db",  L".md5",  L".sfv",
        L".ffp", L".log",  L".cue", L".m3u", L".m3u8", L".pls", L".wpl", L".xspf"};
    const QXMediaFormatFilter formats;
    const auto isAudio = [&](const XStr &location) { return formats.isMediaFile(location); };
    // Without this test, a choice of nothing but pictures or texts would end up empty.
    if (std::ranges::none_of(locations, isAudio))
        return locations;
    XStrList kept;
    // Only the listed extensions are dropped, so unknown ones stay: of 1.flac, cover.jpg and a
    // file without extension, the first and last are kept.
    for (const XStr &location : locations)
        if (isAudio(location) || std::ranges::none_of(extensions, [&](std::wstring_view extension) {
                return GetFileExtension(location).Equals(extension, true);
            }))
            kept.Add(location);
    return kept;
}

XStrList withSongsOfPlaylists(const XStrList &locations)
{
    const QXMediaFormatFilter formats;
    // Filled in a pass of its own, because a playlist may come before the songs that it
    // accompanies.
    std::set<XStr> chosen, albums;
    for (const XStr &location : locations)
        if (formats.isMediaFile(location)) {
            chosen.insert(location);
            albums.insert(GetParentFolder(location));
        }
    XStrList songs;
    for (const XStr &location : locations) {
        const XStr folder = GetParentFolder(location);
        XStrList listed = IsPlaylist(location) ? ReadPlaylistFile(location) : XStrList();
        // Both must hold: songs were given from the playlist's folder, and it lists a song in that
        // folder. Clearing the list makes the playlist itself stay, by the next test.
        if (albums.contains(folder) &&
            std::ranges::any_of(listed, [&](const XStr &song) { return GetParentFolder(song) == folder; }))
            listed.Clear();
        // Also keeps playlists that yielded no entries, and whatever is not a playlist.
        if (listed.IsEmpty())
            songs.Add(location);
        for (const XStr &entry : listed) {
            const XStr song = entry.StartsWith(L"file://", true)
                                  ? locationFromUrl(QUrl::fromEncoded(PathToOS(entry).c_str()))
                                  : entry;
            // The set already holds the songs given directly, so these and repeated entries are
            // not added again. If /P/mix.m3u lists /A/x.mp3 and /A/y.mp3, and /A/x.mp3 is given
            // after it, the result is /A/y.mp3, /A/x.mp3.
            if (chosen.insert(song).second)
                songs.Add(song);
        }
    }
    return songs;
}

std::vector<QXConvertSource> sourcesFromLocations(const XStrList &locations)
{
    std::vector<QXConvertSource> sources;
    sources.reserve(locations.Count());
    for (const XStr &location : locations)
        sources.push_back(QXConvertSource::withURL(location));
    return sources;
}
