#pragma once

#include "core/files/file.h"

#include <span>
#include <vector>

// Several writes into a file that are made all or not at all. They are collected first; bytes that are there
// already are not written again.
//
// A short-lived child process in a session of its own makes them. When this process is killed, the child
// finishes the edit; when the child fails or is killed, this process puts the old bytes back. Where a file
// can't be written in its place, an edited copy replaces it.
class InPlaceEdit
{
public:
    explicit InPlaceEdit(XFile &file) : file_(file), oldSize_(file.GetSize()) {}

    void Write(int64_t offset, std::span<const uint8_t> bytes);
    // Against a power failure: the writes so far reach the disk before those that follow.
    void Sync();
    // Makes the writes and cuts the file to that size. False, with errno, leaves the file as it was.
    [[nodiscard]] bool Commit(int64_t size);

private:
    struct Step {
        int64_t Offset;
        XMem Bytes;
        XMem OldBytes;   // fewer where the file grows
        bool Syncs = false;

        int64_t End() const { return Offset + std::ssize(Bytes); }
    };

    void AddDifferences(int64_t offset, std::span<const uint8_t> old, std::span<const uint8_t> bytes);
    bool CommitInNewFile(int64_t size);
    int Apply(int64_t size);
    int ApplyInChild(int64_t size);
    void Restore();

    XFile &file_;
    const int64_t oldSize_;
    std::vector<Step> steps_;
    int readError_ = 0;
};
