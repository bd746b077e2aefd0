#pragma once

#include "conversion/convert_source.h"
#include "conversion/output_settings.h"
#include "core/files/placement.h"
#include "engine/no_file.h"

#include <algorithm>
#include <map>
#include <set>

// One output of a conversion.
struct QXConversionEntry {
    QXConvertSource convertFrom;
    XFileName urlTo;                // empty: the encoder writes no file
    XFileName newPath;              // of the source, if the encoder moves it
    XStrList ownFiles;              // what it makes then, as planned: pieces, or the image of a CD
    size_t encoder = 0;             // index in QXConversionSpec::encoders
    ReplaceableFiles replaceable;   // existing files that the user agreed to replace
    XStr formerFile;                // one of them: the same song with its former name; may be empty
    FileStates sources;             // in their state when the conversion started
    XStrList outputs;               // the written files; some encoders write several
    int mountNumber = -1;           // of the disk that they were written to (MountNumbers)
    bool justCopy = false;
    bool isInOtherFormat = false;   // as in ZKTCheckFileNamesEntry
    bool replacesCopy = false;      // the user wanted a copy, but the encoder or the effects change the file
    bool isOnlyMeasured = false;    // in a further pass: an existing file, which is not changed
    bool isOfRepeatedRun = false;   // in a further pass: an existing file that gets the gain of its album
    XStr albumFolder;               // in a further pass: the folder of the file that the source was made from
    XStr whyUnmeasured;             // the first error of such files
    bool hadErrors = false;
    bool lacksOnlyGain = false;   // a complete copy, in which the measuring pass has failed
    bool isSourceDamaged = false;
    bool outputIsIncomplete = false;   // it may lack some of the source, which is never deleted then
    bool isDone = false;               // the output is complete, and was verified if requested
    uint64_t sourceSizeBytes = 0;
    int64_t sourceLengthMs = 0;   // 0: unknown
    int64_t estimatedSize = 0;    // of the output and new pictures beside it; 0: unknown

    // Returns whether this is an existing file of a measured album, which this run has not written.
    bool isEarlierFile() const { return isOnlyMeasured || isOfRepeatedRun; }
};

// The existing output of a source that was skipped.
struct QXSkippedOutput {
    QXConvertSource source;
    XFileName path;
    size_t encoder = 0;
    size_t nextEntry = 0;       // the entry that follows it in the order of the sources
    bool mayBeTagged = false;   // was written by the run that this one repeats for other sources
    bool mayLackGain = false;   // that run was stopped; a copy then has the old gain of its source
};

// A source of a run that has ended, with the files that belong to it.
struct QXFinishedSource {
    struct Output {
        XStr path;        // empty: [ReplayGain] has tagged the source itself
        size_t encoder;   // index in the encoders of that run
        std::shared_ptr<const ZKTMultiEncEntry> settings;   // of that encoder
        bool isNew;   // was written by the run; false for the existing output of a skipped source
    };

    QXConvertSource source;
    std::vector<Output> outputs;   // of the conversions that succeeded
    // Files that are there, but may be incomplete: their disk was removed too early, or they were not
    // verified.
    XStrList unsafeOutputs = {};
    // If the run was to replace the source, but didn't: the source in the state in which the user agreed to
    // that. Another conversion may have replaced it since.
    ReplaceableFiles replaceable = {};
    // If the source was not converted: an old output with another name that the user wanted replaced.
    XStr formerFile = {};
};

// A conversion request: all outputs that are created in one run.
struct QXConversionSpec {
    std::vector<QXConversionEntry> entries;
    std::vector<QXSkippedOutput> skipped;   // sorted by nextEntry
    // Sources that an encoder skipped, with the reasons to keep them although another encoder converts them.
    std::map<XStr, XStr> keptSources;
    // By encoder: existing files that its effects may replace although the sources are skipped.
    std::map<size_t, ReplaceableFiles> replaceable;
    std::vector<ZKTMultiEncEntry> encoders;
    size_t keptByRules = 0;   // existing outputs that a rule such as "Destination is Newer than Source" keeps
    size_t keptInOtherFormats = 0;   // songs that were left as they are, and are there in another format, too
    size_t playlistsLeftOut = 0;     // that lie in the folders of the sources, but not beside songs
    XStrList notes;   // for the user, about sources without an entry and files that are not copied

    size_t copyCount() const
    {
        return static_cast<size_t>(std::ranges::count(entries, true, &QXConversionEntry::justCopy));
    }
    bool writesFiles() const
    {
        return std::ranges::any_of(entries, [](const QXConversionEntry &entry) {
            return WritesFile(entry.urlTo) || !entry.ownFiles.IsEmpty();
        });
    }
    // Whether the run only looks for faults in the whole audio, of which an effect could cut a part.
    bool onlyTestsFiles() const
    {
        return std::ranges::all_of(encoders, [](const ZKTMultiEncEntry &output) {
            return output.encoder == L"Test Conversion" && output.dspEffects.empty();
        });
    }
    XStrList encoderNames() const   // of those that have an entry, each name once
    {
        std::set<size_t> used;
        for (const QXConversionEntry &entry : entries)
            used.insert(entry.encoder);
        XStrList names;
        for (const size_t encoder : used)
            if (!names.Find(encoders[encoder].encoder))
                names.Add(encoders[encoder].encoder);
        return names;
    }
    XStr encoderName() const
    {
        return encoders.size() == 1 ? encoders[0].encoder : XStr(QXEncoderDesc::strMultiEncoder);
    }
};
