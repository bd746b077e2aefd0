#pragma once

#include "formats/cli/encoder.h"
#include "support/folders.h"
#include "support/module_folder.h"

// An encoder with a description that the test writes.
class DescribedEncoder : public clEncoder_CLI
{
public:
    static inline ModuleFolder *Folder = nullptr;

    // Descriptions are searched in the program's folder first.
    DescribedEncoder()
        : clEncoder_CLI(PathFromOS(std::filesystem::relative(*Folder / "", PROGRAM_FOLDER).string()).c_str())
    {
    }
};
