#pragma once

#include "audio/wave_format.h"
#include "tags/tag.h"

#include <ctime>

// Fills the set of values that a pattern names, for one file. What is in the set already stays, and wins.

// The start of a set: the texts of a file's tags, except those under names that only the program sets, such
// as where the source lies.
NTag NamingVariablesFromTags(const NTag &tags);

void NamingAddNowVariables(NTag &set);
void NamingAddDateVariables(NTag &set, const XStr &sourcePath);   // of today and of the source
void NamingAddFileDate(NTag &set, const XStr &path);
void NamingAddSourceDate(NTag &set, const std::tm &localTime);
void NamingAddAudioFormatVariables(NTag &set, const STQxAudioInfo &info);
void NamingAddAudioInfoVariables(NTag &set, const STQxAudioInfo &info);   // and the bit rate
void NamingAddSourceFileVariables(NTag &set, const XStr &path);
// The next number of a counter that never gives one twice, whichever process asks.
void NamingAddUniqueVariable(NTag &set);
void NamingAddLengthVariables(NTag &set, int64_t lengthMs);
void NamingAddEncoderVariables(NTag &set, const NTag &properties);   // media properties of the source

// The whole set for finding a file another place: the source itself, or what was made of it.
NTag NamingVariablesToMoveFile(const XStr &path, const XStr &sourcePath, const NTag &tags,
                               const NTag &properties, const STQxAudioInfo &info);

// Changes the tags as the effects of the chain will change them in the output, as far as that costs nothing:
// no script runs, no picture is read, and what will be deleted can still name the file.
void NamingApplyTagEffects(NTag &set, const XStr &effectChain);
