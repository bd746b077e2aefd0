#pragma once

#include "conversion/file_name_check.h"

class FileNumbers;
class PathTable;

// Finds the outputs of earlier runs that would stay beside new ones of the same songs, and sets the
// movedFile, the olderFile or the formerFile of their entries. The names are those of all new outputs.
void FindEarlierFiles(std::vector<ZKTCheckFileNamesEntry> &entries,
                      const std::vector<SourceToConvert> &sources,
                      const std::vector<ZKTMultiEncEntry> &encoders, const std::set<size_t> &sourceFiles,
                      FileNumbers &numbers, PathTable &names);
