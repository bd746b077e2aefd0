#pragma once

#include "conversion/conversion_spec.h"
#include "conversion/volume_paths.h"
#include "platform/volumes.h"

// Outputs that look finished, but may be incomplete: their disk was removed too early, or their verification
// has failed. Old files that were to be replaced on such a disk belong to them, too. Others have no
// ReplayGain yet, since their run was stopped before its end. The application remembers them, since the user
// may convert the same songs again days later. Rules such as "skip if the destination is newer" would then
// keep them for ever as they are.
class UnsafeOutputs
{
public:
    explicit UnsafeOutputs(VolumePaths paths = {});   // reads the list
    // Whether the file is still as a run has left it that converted the same source. Another disk may be
    // mounted there now, or the user may have changed one of the files.
    bool Contains(const XStr &path, const XStr &source) const;
    // Whether the file was made from this source by a run that was stopped before it had added all
    // ReplayGain.
    bool MayLackGain(const XStr &path, const XStr &source) const;

    // Call this before a run converts its first file, since the application may be killed at any time.
    static void AddUnmeasured(const QXConversionSpec &run, uint64_t start);
    // Call this at the end of a run, with the volumes that were mounted at its start.
    static void Update(const QXConversionSpec &run, const MountedVolumes &volumes, const VolumePaths &paths,
                       uint64_t start, bool wasStopped);

private:
    struct Run {   // times as FILETIME
        XStr Source;
        uint64_t SourceTime, Start, End;
        bool KeepsTime;   // the output has the time of its source
    };
    using Runs = std::map<XStr, Run>;   // by the output

    template <class Function>
    static void Change(const VolumePaths &paths, Function change);
    void Write() const;

    VolumePaths paths_;
    Runs incomplete_, unmeasured_;
};
