#pragma once

#include "engine/module.h"

// The files that a task creates from one source. They are written to a temporary folder next to their
// destination, and moved there only after all of them are complete.
class SplitFiles
{
public:
    SplitFiles() = default;
    ~SplitFiles() { Clear(); }
    SplitFiles(const SplitFiles &) = delete;
    SplitFiles &operator=(const SplitFiles &) = delete;

    [[nodiscard]] bool Begin(const XStr &destination);   // errno says why it failed
    XStr Add(const XStr &path);                          // returns where to write the file
    // Moves the files to their destination. If another file has the name, the next free name is used. Adds
    // the paths to the properties of the conversion.
    [[nodiscard]] bool Place(STQxEncoderFluid &conversion, const STNStdReport &report);
    void Clear();

private:
    XStr folder_;
    std::vector<XStr> paths_;
};
