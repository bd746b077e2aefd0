#pragma once

#include "core/threads/kill_switch.h"
#include "ui/tageditor/state/intermediate.h"

#include <vector>

class ZKTEditTagsDelegate;

struct TagWriteResult {
    struct Failure {
        XStr path;
        XStrList errors;
    };
    std::vector<Failure> failures;
    bool wasCancelled = false;

    bool isComplete() const { return failures.empty() && !wasCancelled; }
    XStr describeFailures() const;   // each path on a line, and its errors indented below it
};

// Writes the files that have changes, until the kill switch is set. The states of written files then contain
// the tags that were read back; the others keep their edits.
TagWriteResult writeEditedFiles(EditStates files, ZKTEditTagsDelegate &delegate,
                                const KillSwitch &killSwitch);
