#pragma once

#include "cdrip/disc/track.h"
#include "core/files/file.h"
#include "core/text/options.h"
#include "core/text/string_list.h"
#include "metadata/disc_record.h"
#include "platform/volumes.h"

#include <map>
#include <set>

// Lists the temporary files of a rip in the application's folder. If the ripper is killed, the power fails or
// their disk is disconnected, the next start finds the list.
class RipJournal
{
public:
    RipJournal(const MountedVolumes &volumes, const STMetaCDTOCs &disc, const XStr &barCode);
    ~RipJournal();   // by then, all files on connected disks must have been moved or deleted
    RipJournal(const RipJournal &) = delete;
    RipJournal &operator=(const RipJournal &) = delete;

    // Does nothing if the output has no temporary file. The new folders are those that did not exist before
    // the rip. The output may get ReplayGain only when the rip ends.
    void Add(const STCDTrack &track, const STTrackEncoder &output, const std::set<XStr> &newFolders,
             bool getsGainAtEnd);
    // Notes how the track in this output was read. Until then, its file can't be complete.
    void AddResult(const STTrackEncoder &output, const XStr &result);
    // Notes why the track in this output may have audible faults.
    void AddFault(const STTrackEncoder &output, const XStr &fault);

private:
    void Write(const XListElementValue &entry);

    const MountedVolumes &volumes_;   // since the rip began
    const STMetaCDTOCs &disc_;
    const XStr &barCode_;
    XFile file_;   // locked while the rip is running
    std::vector<std::string> files_;
};

struct RecoveredRips {
    struct Disc {
        STMetaCDTOCs TOCs;
        XStr BarCode;   // as DiscRecord::UPC
        std::vector<RippedFile> Files;
    };

    std::map<XStr, XStr> Files;    // the paths of the finished files, each with its fault or an empty text
    bool LackReplayGain = false;   // some of them
    std::vector<Disc> Discs;       // the same files, without those that hold a range of a disc
};

// Does what a cancelled rip does for each rip that was killed: finished files get their names, and unfinished
// ones are deleted. The cache then knows the finished ones as files of their discs.
RecoveredRips RecoverInterruptedRips();
