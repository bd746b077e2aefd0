#pragma once

#include "audio/wave_format.h"
#include "core/files/placement.h"
#include "core/text/options.h"

#include <string>
#include <vector>

// A worker's own options. Every program that starts a worker writes them through this record, and the worker
// reads them through it. All other options of the command belong to the encoder.
struct WorkerCommand {
    XStr Source;   // "-" for standard input
    XStr Destination;
    // The decoder for this extension writes the tags. If empty, the extension of the destination counts.
    XStr TagFormatFileName;
    // Paths are taken literally. Otherwise {qt} stands for a double quote, as older commands write it.
    bool HasLiteralPaths = false;
    ReplaceableFiles Replaceable;   // existing files that the outputs may replace
    bool UsesFreeName = false;      // if the destination exists, the output gets the next free name
    XStr UnfinishedTag;             // for the name of the output until it is complete
    XStr MountPoint;                // of the destination's volume, which may have disappeared since
    std::vector<std::string> RemovedVolumes;   // as ListRemovedVolumes returns them
    XStr TemporaryFolder;
    XStr Encoder;
    bool CopiesSource = false;         // copies the source unchanged; only effects that act on files run
    bool OnlyMeasuresSource = false;   // of a pass: the source gets no tags, but counts for its album
    XStr AlbumFolder;                  // of a pass: the folder of the file that its source was made from
    bool BatchDeletesSource = false;   // the caller deletes the source at the end of the batch
    XStr Batch;                        // its id, or "auto" for a file that is a batch of its own

    // Audio on standard input: its format, and a file with its tags.
    int32_t InputRate = 0;
    int32_t InputBits = 0;
    int32_t InputValidBits = 0;   // 0: all
    int32_t InputChannels = 0;
    bool InputIsFloat = false;
    int64_t InputSpeakers = 0;   // a channel mask; 0: not stated
    int64_t InputLengthMs = 0;
    XStr InputTags;

    // Named events. Quit and pause can also be given as descriptors.
    XStr QuitEvent;
    XStr PauseEvent;   // the worker runs while it is set
    XStr FailEvent;    // set if the audio on standard input is incomplete or wrong, so that the worker fails
    XStr QuitDescriptor;
    XStr PauseDescriptor;

    // For commands typed by hand.
    XStr Application;
    XStr Priority;
    XStr ErrorFile;
    XStr EffectPreset;
    bool WithoutTags = false;
    bool IsSilent = false;
    bool WantsHelp = false;

    void SetInputFormat(const XWaveFormat &format);
    XWaveFormat GetInputFormat() const;

    XListElementValue ToOptions() const;
    static WorkerCommand FromOptions(const XListElementValue &options);
    static bool IsOwnOption(const XStr &name);   // false for effects (-dspeffect1)
};

// Returns the command line that starts this program as a worker for a command file.
XStrList MakeWorkerArguments(std::wstring_view commandFile);
// Writes a command file: 4 bytes for each character, without a header.
bool WriteWideTextFile(std::wstring_view path, std::wstring_view text);
