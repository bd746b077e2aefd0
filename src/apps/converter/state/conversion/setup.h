#pragma once

#include "conversion/config.h"
#include "conversion/file_info_cache.h"
#include "conversion/file_name_check.h"

// One source of a conversion that has not started yet.
struct ZKTPreConvertEntry {
    QXConvertSource source2;
    bool checked = true;
    std::optional<XStr> destinationUser = {};   // typed by the user; replaces the path from the naming
};

// What the user has chosen for a conversion, but not for later ones.
struct FileChoices {
    ZKTFileNaming naming;                   // for which the names were typed
    std::map<XStr, XStr> typedNames = {};   // by the source
    std::set<XStr> unchecked = {};
    bool hasNewLocation = false;   // the user has chosen the naming's location for this conversion
    XStr batchProfile = {};        // to which the naming belongs
};

// What the checked folders of the batch converter contain besides the sources.
struct OtherFiles {
    XStrList notes = {};    // for the log, about hidden files
    size_t playlists = 0;   // in folders without songs, such as "Playlists"
};

// The settings of a conversion that has not started yet: its sources, the data that was read from them, and
// the profiles that the user can choose from.
class ConversionSetup
{
public:
    // If the name of a batch profile is given, the converter settings of that profile are used. If some
    // sources of a run are converted again, pass all of them as repeatedRun: the entries get their order.
    explicit ConversionSetup(std::vector<QXConvertSource> sources, const XStr &batchProfile = {},
                             std::vector<QXFinishedSource> repeatedRun = {});

    std::vector<ZKTPreConvertEntry> entries;
    ZKTConfig config;
    OtherFiles otherFiles;
    bool hasNewLocation = false;   // the user has chosen the output location for this conversion
    // The effects of findOneTimeEffects that were chosen for an earlier conversion, but not for the batch
    // profile.
    DSPChain keptEffects;

    const XStr &batchProfile() const { return batchProfile_; }
    QXFileInfoCache &infoCache() const { return *infoCache_; }   // in the order of the entries
    ZKTMultiEncEntry &output() const { return config.activeProfile()->output; }
    XStrList inputExtensions() const;   // without duplicates and without the dot
    size_t checkedCount() const;
    bool repeatsRun() const { return !repeatedRun_.empty(); }
    // Call it when another profile was activated, with the location that was shown before.
    void takeOverLocation(const ZKTFileNaming &shown);
    void reloadConfig();
    void clearTypedDestinations();
    // Converts these sources of the repeated run again, too. Names that were typed for them are not used.
    void addFinishedSources(const std::vector<QXConvertSource> &sources);
    FileChoices fileChoices() const;
    void restoreChoices(const FileChoices &choices);   // without the names if the naming is another one
    void refreshInfos();                               // reads the files again whose tags have changed since
    // Includes the sources of the repeated run that are not converted again.
    std::vector<SourceToConvert> checkedSources() const;

private:
    void restoreOutputOfRepeatedRun();
    void sortAsInRepeatedRun();

    const XStr batchProfile_;
    std::shared_ptr<QXFileInfoCache> infoCache_;
    const std::vector<QXFinishedSource> repeatedRun_;
};

// Returns the sources that were deleted since they were chosen. Those on a missing disk don't count.
std::set<XStr> findDeletedSources(const std::vector<QXConvertSource> &sources);
// Returns the sources that the repeated run has finished, but whose files are not in an output folder: the
// user may have chosen another one, or inserted an empty disk. Accesses the disks.
std::vector<QXConvertSource> findSourcesFinishedElsewhere(const std::vector<SourceToConvert> &sources,
                                                          const std::vector<ZKTMultiEncEntry> &encoders);
// Returns those that it has converted to another format, or whose files have the names of another pattern.
std::vector<QXConvertSource> findSourcesFinishedOtherwise(const std::vector<SourceToConvert> &sources,
                                                          const std::vector<ZKTMultiEncEntry> &encoders);
// Whether some of its files still lack the ReplayGain that its effects add at the end, and no encoder has
// such an effect now.
bool staysWithoutReplayGain(const std::vector<SourceToConvert> &sources,
                            const std::vector<ZKTMultiEncEntry> &encoders);
// Leaves out files that usually accompany the audio files of an album, such as pictures and logs. If there
// are no audio files, all locations are kept.
XStrList withoutAccompanyingFiles(const XStrList &locations);
// Replaces playlists by what they list. That of an album stays if songs beside it are given, too: it only
// accompanies them. Reads files.
XStrList withSongsOfPlaylists(const XStrList &locations);
std::vector<QXConvertSource> sourcesFromLocations(const XStrList &locations);
