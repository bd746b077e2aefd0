#pragma once

#include "formats/cli/encoder.h"
#include "support/folders.h"
#include "support/module_folder.h"

// An encoder whose description a test writes.
class DescribedEncoder : public clEncoder_CLI
{
public:
    static inline ModuleFolder *Folder = nullptr;

    // Descriptions are looked for from the program's folder on.
    DescribedEncoder()
        : clEncoder_CLI(PathFromOS(std::filesystem::relative(*Folder / "", PROGRAM_FOLDER).string()).c_str())
    {
    }
};
