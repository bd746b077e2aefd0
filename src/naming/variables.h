#pragma once

#include "audio/wave_format.h"
#include "tags/tag.h"

#include <ctime>

// Adds the values that patterns use for one file. Existing values in the set are never changed.

// Creates a set from the texts in a file's tags. Names that only the program may set, such as the source
// folder, are skipped.
NTag NamingVariablesFromTags(const NTag &tags);

void NamingAddNowVariables(NTag &set);
void NamingAddDateVariables(NTag &set, const XStr &sourcePath);   // the current date and that of the source
void NamingAddFileDate(NTag &set, const XStr &path);
void NamingAddSourceDate(NTag &set, const std::tm &localTime);
void NamingAddAudioFormatVariables(NTag &set, const STQxAudioInfo &info);
void NamingAddAudioInfoVariables(NTag &set, const STQxAudioInfo &info);   // also adds the bit rate
void NamingAddSourceFileVariables(NTag &set, const XStr &path);
// Adds the next number of a global counter. No other call in any process gets the same number, unless it is
// only for an example and not used up.
void NamingAddUniqueVariable(NTag &set, bool usesUp = true);
void NamingAddLengthVariables(NTag &set, int64_t lengthMs);
// From the media properties of the source.
void NamingAddEncoderVariables(NTag &set, const NTag &properties);

// Returns all values to name a file that is moved: the source itself, or an output file. For a
// mere plan, don't use up the unique number: storing it takes long.
NTag NamingVariablesToMoveFile(const XStr &path, const XStr &sourcePath, const NTag &tags,
                               const NTag &properties, const STQxAudioInfo &info, bool usesUpNumber = true);

// Changes the tags as the effect chain will change them in the output. To save time, it runs no scripts and
// reads no pictures. Fields that will be deleted are kept, because they can still be used in the name.
void NamingApplyTagEffects(NTag &set, const XStr &effectChain, const XStr &source = {});
