#pragma once

#include "conversion/conversion_spec.h"

#include <atomic>
#include <map>
#include <optional>
#include <set>

class FileNumbers;

// Runs before each conversion and each rip: chooses the path of each output and finds existing files, so that
// the user can be asked whether to replace them.

// An existing file with the name and the tags of an output, which got a number since their audio differs.
struct OtherSong {
    XFileName path;
    int64_t lengthMs;
    int64_t sourceLengthMs;   // of the output's source
};

// One planned output.
struct ZKTCheckFileNamesEntry {
    bool checked = true;   // selected for conversion
    bool justCopy = false;
    bool replacesCopy = false;       // the user wanted a copy, but the encoder or the effects change the file
    bool leavesCopy = false;         // then: the copy of an earlier run stays beside the output
    bool avoidsOtherSong = false;    // the destination has a number, since another song has the name
    bool mayLackGain = false;        // the existing file, as in QXSkippedOutput
    bool isInOtherFormat = false;    // the folder also holds the song in another format
    bool hasOtherSettings = false;   // the existing file was encoded with other options or effects
    std::optional<OtherSong> replaceableSong = {};   // which this output may replace if the user wants it
    QXConvertSource source2;
    XStr trackName = {};              // in the ripper, whose sources are no files: "Track 3"
    XFileName destination;            // empty: the encoder writes no file
    XFileName newPath = {};           // of the source, if the encoder moves it
    ReplaceableFiles existing = {};   // the existing file that this entry may replace
    uint64_t sourceSizeBytes = 0;
    int64_t sourceLengthMs = 0;   // 0: unknown
    int64_t estimatedSize = 0;    // of the output and new pictures beside it; 0: unknown
    size_t encoder = 0;           // index in the encoders of the state
    size_t userData = 0;          // index of the source; in the ripper, of the track
    // The destination has a number, since the output of this source has the name. In the same conversion.
    std::optional<size_t> nameOwner = {};
    // Index of the source whose song the existing file holds. That song gets another name in this conversion.
    std::optional<size_t> renamedSource = {};
    // A numbered file with the same song, from a copy that was converted earlier. It stays.
    XFileName remainingCopy = {};
    XFileName movedFile = {};    // the same song, which the user has moved to another folder since
    XFileName olderFile = {};    // the same song with the name of an earlier pattern, which is not replaced
    XFileName formerFile = {};   // the same song with its name from before its tags or path were changed
    bool isSourceDeleted = false;   // that of the formerFile, so this song may only be another copy
    ReplaceableFiles comparedFormerFile = {};   // in the state in which it held that song
    XStrList companions = {};   // files that belong to the destination, such as a correction file
    XStrList ownFiles = {};     // what an encoder makes that has no destination: pieces, or the image of a CD
    XFileName earlierImage = {};   // in the ripper: the existing one, if it has all tracks of the new one
    bool isOwnImage = false;       // it is as the last rip of this track has left it
    XStrList furtherFiles = {};    // written by a task or an effect, which can use other names
    XStrList batchFiles = {};      // those of them that are written even if this entry is skipped: playlists
    XStrList folderFiles = {};     // those that are also written beside skipped songs that exist: pictures
    std::map<XStr, XStr> originals = {};   // for the furtherFiles that are copies: of which file

    XStrList destinations() const;   // with the companions
    XStrList songs() const;          // the destination or the pieces, without correction files
    XStrList allFiles() const;
    bool replacesSource(FileNumbers &numbers) const;
};

// An existing file with the path of an output.
struct ZKTExistingFile {
    ReplaceableFiles file;         // in the state in which it was found
    bool isSource = false;         // it is also a source of this conversion
    bool mayBeConverted = false;   // the same, and a conversion in place may have replaced it already
    bool isOutdated = false;       // what it is made from has changed since
};

// A source that an encoder skips.
struct ZKTSkippedSource {
    QXConvertSource source2;
    XFileName existingOutput;   // may be empty
    size_t encoder;
    size_t userData;            // as in ZKTCheckFileNamesEntry
    bool mayBeTagged = false;   // as in QXSkippedOutput
    bool mayLackGain = false;   // the same
};

// Discs that would share a folder.
struct MixedDiscs {
    std::set<XStr> SourceFolders;   // of discs of one album
    bool HaveNumbers = true;        // in their tags, so that only the naming pattern lacks them
    // The artists of different albums with the same title, by the folder that these would share.
    std::map<XStr, std::set<XStr>> AlbumArtists;
};

struct ZKTCheckFilenamesState {
    static constexpr const wchar_t *noNamesMessage =
        L"Output file names could not be generated, check output folder settings.";

    std::vector<ZKTMultiEncEntry> encoders;
    std::vector<ZKTCheckFileNamesEntry> entries;          // sorted by source, then by encoder
    std::set<XFileName> alreadyExists;                    // existing files among all that the entries write
    std::map<XFileName, ZKTExistingFile> existingFiles;   // with the same paths
    std::map<XFileName, ReplaceableFiles>
        unsafeFiles;                        // existing files that are replaced without a question
    std::set<XFileName> convertedSources;   // those that may have been converted in place already
    std::set<XFileName> incompleteFiles;    // those that an earlier run may have left incomplete
    std::set<XFileName> sameTracks;      // in the ripper: existing files that hold the track with their name
    std::set<XFileName> otherDiscs;      // in the ripper: existing files with songs of other discs
    std::set<XFileName> ownFiles;        // in the ripper: those that this disc's last rip has written
    std::set<XFileName> changedFiles;    // in the ripper: such files that were changed since
    std::set<XFileName> losslessFiles;   // in the ripper: existing files that lossy ones would replace
    std::vector<ZKTSkippedSource> skipped;   // sorted like the entries
    size_t keptByRules = 0;                  // as in QXConversionSpec
    // The folderFiles of skipped sources. One entry for each folder, without a destination.
    std::vector<ZKTCheckFileNamesEntry> skippedFolders;
    bool replacesFormerFiles = false;   // the user wants each formerFile deleted when its song is converted
    bool hasReplacedFormerFiles = false;   // in the run that this one continues
    bool mayMeetOtherFiles = false;   // the names say little, so existing files are not replaced by default
    XStr separatingField;   // in the ripper: another value would give the disc other names; may be empty
    // In the ripper, if new songs would join only those of another disc with the same album and number: that
    // number. Otherwise 0.
    int64_t repeatedDiscNumber = 0;
    // In the ripper: the encoders whose new names alternate with those of another disc.
    std::set<size_t> encodersMixingDiscs;
    // The files that the user has moved, and where they are now. The converter skips their songs.
    std::map<XFileName, XFileName> movedFiles;
    // In the ripper: the files of the disc, under any name, that are as earlier rips have left them.
    std::set<XFileName> unchangedFiles;
    // In the ripper: the rip results in the tags of existing files, if these name the track of this disc.
    std::map<XFileName, XStr> taggedResults;
    // In the ripper, if the new songs would be alone in a folder: that to which the disc's others were
    // ripped.
    XStr formerFolder;
    bool isFormerFolderInUse = false;       // the others are still there
    XStr existingFolder;                    // of the new songs; empty if it will be created
    std::map<XStr, XStr> repeatedSources;   // left out, each with the same file under another path
    XStrList unnamedSources;                // sources without a destination; if there are any, don't convert
    // The folders of albums whose songs would be divided, by title.
    std::map<XStr, std::set<XStr>> dividedAlbums;
    MixedDiscs mixedDiscs;
    XStrList notes;   // for the log

    std::vector<ZKTCheckFileNamesEntry *> allEntries();   // with skippedFolders
    void updateExistingFiles();   // fills alreadyExists and existingFiles; accesses the disk
    bool isOutdated();            // since files were added or deleted meanwhile; accesses the disk
    std::optional<ZKTExistingFile> findExistingFile(const XStr &path) const;   // accesses the disk
    size_t numItemsChecked() const;
    bool completesStoppedRun() const;   // also without a new song: adds the ReplayGain that others lack
    QXConversionSpec takeSpec();        // from the checked entries; removes all entries here

private:
    FileStates sources_;   // as they are before the conversion
};

// A file that the user wants converted.
struct SourceToConvert {
    QXConvertSource source2;
    XFileName namingURL = {};   // the outputs are named after this file; default: urlPerceived
    std::optional<XStr> destinationUser = {};           // typed by the user instead of the generated name
    std::shared_ptr<const QXMediaFileInfo> info = {};   // null: read when needed
    // Not empty if the source is not converted again: its files from the run that is repeated for others.
    // They belong to the same albums and playlists.
    std::vector<QXFinishedSource::Output> finished = {};
    // If the source is converted again, since only some of its conversions succeeded: their files, which are
    // not made again.
    std::vector<QXFinishedSource::Output> keptOutputs = {};
    bool repeatsMovedFiles = false;      // convert it also if the user has moved its output
    XStrList unsafeOutputs = {};         // as in QXFinishedSource; they are replaced without a question
    ReplaceableFiles replaceable = {};   // as in QXFinishedSource
    XStr formerFile = {};                // the same

    const XFileName &namingPath() const;
    // Returns info, or what the file contains if that has changed since.
    std::shared_ptr<const QXMediaFileInfo> readInfo() const;
};

// How far CheckFileNames is, for another thread.
struct FileNameCheckProgress {
    std::atomic<size_t> TagsRead = 0;         // of the sources, if tags are needed for the names
    std::atomic<size_t> NamesToCompare = 0;   // 0 until the names are known
    std::atomic<size_t> NamesCompared = 0;    // with existing files, whose audio may be decoded for this
};

// Reads files and may mount volumes, so don't call it on the main thread. Throws user_abort if the calling
// thread is aborted. Outputs get different names, unless they are the same song as a source that has the
// name: then the user is asked which one to keep. A file that was chosen twice, directly and through a link,
// gets one entry if both would have the same destination, or if it is converted in place.
ZKTCheckFilenamesState CheckFileNames(std::vector<SourceToConvert> sources,
                                      std::vector<ZKTMultiEncEntry> encoders,
                                      FileNameCheckProgress *progress = nullptr);
