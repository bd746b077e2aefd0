#pragma once

#include "cdrip/disc/track.h"
#include "core/files/file.h"

// Lists the temporary outputs of a running rip in a file, which remains if the application is killed. Used on
// the rip thread only.
class UnfinishedRip
{
public:
    UnfinishedRip() = default;
    ~UnfinishedRip();   // called when no output has a temporary name any more
    UnfinishedRip(const UnfinishedRip &) = delete;

    // Called when the temporary file has been created, and again when the output is complete.
    void Record(const STTrackEncoder &output);

private:
    XFile list_;
};

// Gives the complete outputs of rips that were killed their final names, without replacing other files, and
// deletes the incomplete ones. Rips that are still running are not affected.
void FinishKilledRips();
