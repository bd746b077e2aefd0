#pragma once

#include "core/threads/kill_switch.h"
#include "ui/tageditor/state/intermediate.h"

#include <atomic>
#include <vector>

class ZKTEditTagsDelegate;

// Counts the files that have changes. Another thread can read it meanwhile.
struct TagWriteProgress {
    std::atomic<size_t> files = 0;   // 0 until they are counted
    std::atomic<size_t> done = 0;
};

struct TagWriteResult {
    struct Failure {
        XStr path;
        XStrList errors;
    };
    std::vector<Failure> failures;
    size_t files = 0;     // that had changes
    size_t changed = 0;   // of them, those that now contain their changes
    bool wasCancelled = false;

    bool isComplete() const { return failures.empty() && !wasCancelled; }
    XStr describeFailures() const;   // each path on a line, and its errors indented below it
};

// Writes the files that have changes, until the kill switch is set. The states of written files then contain
// the tags that were read back; the others keep their edits.
TagWriteResult writeEditedFiles(EditStates files, ZKTEditTagsDelegate &delegate, const KillSwitch &killSwitch,
                                TagWriteProgress &progress);
