#pragma once

#include "ui/tageditor/state/intermediate.h"

#include <atomic>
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

// Writes the files that have changes, until `cancelled` is set. The states of written files then contain the
// tags that were read back; the others keep their edits.
TagWriteResult writeEditedFiles(EditStates files, ZKTEditTagsDelegate &delegate,
                                const std::atomic<bool> &cancelled);
