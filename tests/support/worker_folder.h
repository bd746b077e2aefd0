#pragma once

#include "support/folders.h"
#include "support/scratch_folder.h"

#include <cstdlib>

// A folder in which workers of the converter run as people start them, with settings, temporary files and the
// folder of batch 7 in it.
class WorkerFolder : public ScratchFolder
{
public:
    WorkerFolder()
    {
        setenv("_APPDATA_OVERRIDE", (*this / "settings").c_str(), 1);
        setenv("TMPDIR", (*this / "tmp").c_str(), 1);
        Run("mkdir -p tmp/Qx7");
    }
    ~WorkerFolder() { unsetenv("TMPDIR"); }

    // The command that converts a file; options are quoted for the shell. Tasks without an output take any
    // name.
    static std::string Command(const std::string &source, const std::string &encoder,
                               const std::string &options = "", const std::string &destination = "out.IGNORE")
    {
        return PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -batchid=7 '-infile=" + source +
               "' '-outfile=" + destination + "' '-convert_to=" + encoder + "' " + options;
    }
    // What the worker printed, and "failed" behind it when it did.
    std::string Convert(const std::string &source, const std::string &encoder,
                        const std::string &options = "", const std::string &destination = "out.IGNORE") const
    {
        return Run(Command(source, encoder, options, destination) + " || printf failed");
    }
    // A checksum over every bit of the samples, whatever holds them.
    std::string Hash(const std::string &files) const
    {
        return Run("for f in " + files + "; do ffmpeg -v error -i \"$f\" -f f64le -; done | md5sum");
    }
};
