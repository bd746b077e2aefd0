#pragma once

#include "engine/module.h"

// The files that a task makes of one source. They are written in a folder beside their places, and take those
// only when all are complete.
class SplitFiles
{
public:
    SplitFiles() = default;
    ~SplitFiles() { Clear(); }
    SplitFiles(const SplitFiles &) = delete;
    SplitFiles &operator=(const SplitFiles &) = delete;

    [[nodiscard]] bool Begin(const XStr &destination);   // errno says why it failed
    XStr Add(const XStr &path);                          // returns where to write the file
    // Where another file has a name, the new one gets the next free one. Tells the worker of the files.
    [[nodiscard]] bool Place(STQxEncoderFluid &fluid, const STNStdReport &report);
    void Clear();

private:
    XStr folder_;
    std::vector<XStr> paths_;
};
