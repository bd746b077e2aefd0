#pragma once

#include "support/folders.h"
#include "support/scratch_folder.h"

#include <cstdlib>

// A temporary folder in which tests run workers of the converter from the command line. It contains the
// settings, the temporary files and the folder of batch 7.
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

    // Returns the command that converts a file. Options must be quoted for the shell. Tasks without an output
    // accept any destination.
    static std::string Command(const std::string &source, const std::string &encoder,
                               const std::string &options = "", const std::string &destination = "out.IGNORE")
    {
        return PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -batchid=7 '-infile=" + source +
               "' '-outfile=" + destination + "' '-convert_to=" + encoder + "' " + options;
    }
    // Returns the output of the worker, followed by "failed" if the worker failed.
    std::string Convert(const std::string &source, const std::string &encoder,
                        const std::string &options = "", const std::string &destination = "out.IGNORE") const
    {
        return Run(Command(source, encoder, options, destination) + " || printf failed");
    }
    // Returns a checksum of the decoded samples, which does not depend on the file format.
    std::string Hash(const std::string &files) const
    {
        return Run("for f in " + files + "; do ffmpeg -v error -i \"$f\" -f f64le -; done | md5sum");
    }
};
