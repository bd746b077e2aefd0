#pragma once

#include "core/text/text.h"

#include <optional>

// What a worker reports on its standard output to the program that started it, in status lines. All other
// lines there are information for the user.
enum class WorkerStatus {
    LengthMs,           // of the source
    PercentDone,        // a number and " %"
    Action,             // what the worker is doing, for the user
    InputAction,        // the same, by the decoder
    OutputAction,       // the same, by the encoder
    TemporaryFile,      // a file to be removed if the worker is killed
    Output,             // a finished file that the command did not name, or one of several
    RemovedOutput,      // an output that an effect has moved or deleted
    DamagedSource,      // why some of the source may be missing in the output
    IncompleteOutput,   // the output may lack something that the source has, so the source must not be
                        // deleted
    LostContents,       // the user should know that the output lacks something; an information line says what
    FolderCover,        // the source's folder, where a picture would be the only cover of the song
    KeptSource,         // the source should have been deleted, but was kept
    WriteError,         // the output could not be written, although its disk now has space
    EncoderFlag,   // a property of the encoder that says what the audio has lost, for a task that uses it
};

constexpr std::wstring_view FullDiskMessage = L"The disk is full: ";   // the start of an error line
// Returns whether the error line says that the disk is full or was removed. A worker finds that out last,
// after errors that it caused.
bool IsDiskError(const XStr &line);

struct WorkerStatusLine {
    // Every status line begins with this text.
    static constexpr std::wstring_view Prefix = L"MSGTO: zKT: ";
    // Lines of modules must not contain these words, since other programs recognise status lines by them.
    static constexpr std::wstring_view ReservedWords = L"MSGTO:";

    WorkerStatus Status;
    XStr Text;

    XStr Format() const;
    // Returns nothing if the line is no status line, or of an unknown kind.
    static std::optional<WorkerStatusLine> Parse(const XStr &line);
};
