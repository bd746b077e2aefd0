#pragma once

#include "conversion/file_name_check.h"

class FileNumbers;

// Adds numbers to the names of new outputs that would be equal, or that would replace another song. Outputs
// that exist from an earlier run are recognised by their tags and their audio, so that the same sources get
// the same names again, also if there are new ones between them. If a source is one of these files, the same
// song in another format keeps its name, too. Songs that exist under an earlier name get an olderFile or a
// formerFile.
void MakeNamesUnique(std::vector<ZKTCheckFileNamesEntry> &entries,
                     const std::vector<SourceToConvert> &sources,
                     const std::vector<ZKTMultiEncEntry> &encoders, FileNumbers &numbers,
                     FileNameCheckProgress &progress);
