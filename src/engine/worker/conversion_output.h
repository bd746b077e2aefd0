#pragma once

#include "engine/module.h"
#include "engine/worker/report_channel.h"
#include "engine/worker/worker_options.h"
#include "platform/volumes.h"

// The file that a conversion writes. It is created beside its destination, where it gets its tags, and moves
// into place only when it is complete: until then an old file stays as it is. An unfinished file is removed
// together with this object.
class ConversionOutput
{
public:
    ConversionOutput(WorkerOptions &options, STQxEncoderFluid &conversion, ReportChannel &channel)
        : options_(options), conversion_(conversion), channel_(channel)
    {
    }
    ~ConversionOutput();
    ConversionOutput(const ConversionOutput &) = delete;
    ConversionOutput &operator=(const ConversionOutput &) = delete;

    bool IsVolumeMounted();   // false if it has disappeared since the command was written
    // Each returns false after an error line, or if the volume is not mounted.
    bool Create();                 // and makes it the conversion's destination
    bool Finish(bool writeTags);   // adds the tags and moves the files into place

    void AnnounceCompanions() const;                   // the further files that the encoder has created
    void NoteWriteError() { hasWriteError_ = true; }   // if the encoder fails
    void ReportDiskError();   // if the disk is full or was removed; call it after any failure
    void ReportFullDisk() const;

private:
    bool Fail(std::wstring_view message) const;
    bool FailToCreate(const wchar_t *what, const XStr &folder, const XStr &path) const;
    XStr CreateUnfinishedFile(const XStr &destination) const;
    XStr FindTagFormat() const;
    bool WriteTags();
    bool MoveIntoPlace();
    void UseNumberedName(int number);
    void LogFileSize(const wchar_t *when, const XStr &path) const;

    WorkerOptions &options_;
    STQxEncoderFluid &conversion_;
    ReportChannel &channel_;
    MountedVolumes volumes_;
    XStr written_;   // the unfinished file
    bool hasWriteError_ = false;
};
