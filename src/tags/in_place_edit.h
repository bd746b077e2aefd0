#pragma once

#include "core/files/file.h"

#include <span>
#include <vector>

// Collects several writes to a file, and makes all of them or none. Bytes that would not change are not
// written.
//
// A child process in a session of its own makes the writes. If this process is killed, the child completes
// the edit. If the child fails or is killed, this process restores the old bytes. If the file system allows
// no changes within the file, an edited copy replaces it.
class InPlaceEdit
{
public:
    explicit InPlaceEdit(XFile &file) : file_(file), oldSize_(file.GetSize()) {}

    void Write(int64_t offset, std::span<const uint8_t> bytes);
    // Protects against a power failure: all writes before this call are synced before those after it.
    void Sync();
    // Makes the writes and sets the size of the file. On failure it returns false with errno, and the file
    // stays unchanged.
    [[nodiscard]] bool Commit(int64_t size);

private:
    struct Step {
        int64_t Offset;
        XMem Bytes;
        XMem OldBytes;   // shorter if the file grows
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
