#include "tags/in_place_edit.h"

#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/placement.h"

#include <algorithm>
#include <cerrno>
#include <csignal>

#include <sys/wait.h>
#include <unistd.h>

static int LastError()
{
    return errno ? errno : EIO;
}

void InPlaceEdit::Write(int64_t offset, std::span<const uint8_t> bytes)
{
    const int64_t end = offset + std::ssize(bytes);
    XMem old(std::clamp(oldSize_, offset, end) - offset);
    if (!file_.ReadAt(offset, old.data(), old.size()))
        readError_ = LastError();
    const auto overlaps = [&](const Step &step) { return step.Offset < end && offset < step.End(); };
    if (std::ranges::any_of(steps_, overlaps))
        steps_.push_back({offset, XMem(bytes.begin(), bytes.end()), std::move(old)});
    else
        AddDifferences(offset, old, bytes);
}

// Starts at the end, so that a header is written after the data that it describes.
void InPlaceEdit::AddDifferences(int64_t offset, std::span<const uint8_t> old, std::span<const uint8_t> bytes)
{
    constexpr int64_t minGap = 4096;   // shorter unchanged parts are written as well
    const auto differs = [&](int64_t at) { return at >= std::ssize(old) || old[at] != bytes[at]; };
    for (int64_t end = std::ssize(bytes); end > 0; end--) {
        if (!differs(end - 1))
            continue;
        int64_t begin = end - 1;
        for (int64_t at = begin - 1; at >= 0 && begin - at <= minGap; at--)
            if (differs(at))
                begin = at;
        const int64_t oldEnd = std::min(end, std::ssize(old));
        steps_.push_back({offset + begin, XMem(bytes.begin() + begin, bytes.begin() + end),
                          XMem(old.begin() + begin, old.begin() + oldEnd)});
        end = begin + 1;
    }
}

void InPlaceEdit::Sync()
{
    if (!steps_.empty())
        steps_.back().Syncs = true;
}

bool InPlaceEdit::Commit(int64_t size)
{
    if (oldSize_ < 0 || readError_) {
        errno = readError_ ? readError_ : EIO;
        return false;
    }
    if (steps_.empty() && size == oldSize_)
        return true;
    if (!file_.IsWritable())
        return CommitInNewFile(size);
    if (size > oldSize_ && !file_.Reserve(size, oldSize_))
        return false;
    const int error = file_.IsTemporary ? Apply(size) : ApplyInChild(size);
    // The file is shortened in the last step. If it has the new size, the edit is complete even if the child
    // was killed.
    if (error == 0 || (size < oldSize_ && file_.GetSize() == size))
        return true;
    Restore();
    errno = error;
    return false;
}

bool InPlaceEdit::CommitInNewFile(int64_t size)
{
    const auto write = [&](XFile &output) {
        if (!file_.Seek(0) || !CopyBytes(file_, output))
            return false;
        for (const Step &step : steps_)
            if (!output.WriteAt(step.Offset, step.Bytes.data(), step.Bytes.size()))
                return false;
        return output.SetSize(size);
    };
    return ReplaceFile(file_.Path(), write) && file_.Reopen();
}

// Returns an error number. It runs in the child process of ApplyInChild, whose rules apply to it.
int InPlaceEdit::Apply(int64_t size)
{
    int64_t end = oldSize_;
    for (const Step &step : steps_) {
        if (!file_.WriteAt(step.Offset, step.Bytes.data(), step.Bytes.size()) ||
            (step.Syncs && !file_.IsTemporary && !file_.Sync()))
            return LastError();
        end = std::max(end, step.End());
    }
    return end == size || file_.SetSize(size) ? 0 : LastError();
}

// Makes the writes in a child process, which completes the edit if this process is killed meanwhile.
//
// The child comes from vfork() because fork() would copy the page tables, which takes long in a process that
// uses much memory, and could fail if little is left. The calling thread waits until the child ends. Until
// then, the child runs in the memory of this process, and other threads continue. The child, and thus Apply,
// may therefore only make system calls and change local variables. Do not add anything that allocates or
// frees memory, takes a lock, throws, logs, or returns from this function: the other threads could block
// forever, or crash.
int InPlaceEdit::ApplyInChild(int64_t size)
{
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);   // signal handlers must not run in the child
    const pid_t child = vfork();
    if (child == 0) {
        setsid();
        _exit(Apply(size));
    }
    int status = 0;
    const bool hasEnded = child > 0 && waitpid(child, &status, 0) == child;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    // If the child process could not be started or observed, this process makes the same writes itself.
    if (!hasEnded)
        return Apply(size);
    return WIFEXITED(status) ? WEXITSTATUS(status) : EINTR;
}

// Restores the old bytes as far as possible. The edit has failed already, so that errors are ignored.
void InPlaceEdit::Restore()
{
    for (auto step = steps_.rbegin(); step != steps_.rend(); ++step) {
        XMem current(step->OldBytes.size());
        if (!file_.ReadAt(step->Offset, current.data(), current.size()) || current != step->OldBytes)
            (void)file_.WriteAt(step->Offset, step->OldBytes.data(), step->OldBytes.size());
    }
    if (file_.GetSize() != oldSize_)
        (void)file_.SetSize(oldSize_);
}
