#pragma once

#include "conversion/file_name_check.h"

class FileNumbers;

// Adds numbers to the names of new outputs that would be equal, so that none replaces another one. Outputs
// that exist from an earlier run are recognised by their tags, so that the same sources get the same names
// again, also if there are new ones between them. Several outputs can keep the name of one existing file.
void MakeNamesUnique(std::vector<ZKTCheckFileNamesEntry> &entries,
                     const std::vector<SourceToConvert> &sources, FileNumbers &numbers);
