#pragma once

#include "cdrip/disc/track.h"
#include "core/files/file.h"
#include "core/text/string_list.h"
#include "platform/volumes.h"

#include <set>

// Lists the temporary files of a rip in the application's folder. If the ripper is killed or the power fails,
// the next start finds the list.
class RipJournal
{
public:
    RipJournal();
    ~RipJournal();   // deletes the list; by then, all files must have been moved or deleted
    RipJournal(const RipJournal &) = delete;
    RipJournal &operator=(const RipJournal &) = delete;

    // Does nothing if the output has no temporary file. The new folders are those that did not exist before
    // the rip.
    void Add(const STTrackEncoder &output, const MountedVolumes &volumes, const std::set<XStr> &newFolders);

private:
    XFile file_;   // locked while the rip is running
};

// Does what a cancelled rip does for each rip that was killed: finished files get their names, and unfinished
// ones are deleted. Returns the paths of the finished files.
XStrList RecoverInterruptedRips();
