#pragma once

#include "core/files/file.h"

// If a disk is disconnected during a conversion, or the application and its worker are killed, unfinished
// files stay on the disk, and music players list them. The application's folder lists how to find them until
// they can be deleted.

// The unfinished files of one worker beside its output. Their names contain the tag, which no other file ever
// gets, or the worker's number.
class UnfinishedFiles
{
public:
    UnfinishedFiles(const XStr &output, XStr mountPoint, const XStr &tag, pid_t worker);

    // Call this when the worker has ended and its files have got their names or were deleted. If the
    // conversion failed and the disk may be gone, the next run tries again.
    void Close(bool wasCompleted);

private:
    const XStr folder_;
    const XStr mountPoint_;
    XFile list_;   // locked during the conversion
};

void DeleteFilesOnReconnectedDisks();
