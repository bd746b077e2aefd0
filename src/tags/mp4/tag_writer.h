#pragma once

#include "core/report.h"
#include "tags/tag.h"

// Reading and changing the tags of MP4 files by their path, for the module of the format. What can't be done
// leaves the file as it was, and answers false.

// The user's choices, as the settings hold them below "Tagging".
struct MP4TagOptions {
    uint32_t FileOrder = 0;          // M4aFileOrder: 0 wants the tags in front of the audio
    uint32_t Padding = 0;            // M4aTagPadding: which of the sizes
    uint32_t MultiTagHandling = 0;   // M4aMultiTagHandling
};

bool ReadFileTags(NTag &tags, std::wstring_view path, const MP4TagOptions &options);

// Merges the tags of a blob into those of the file.
bool WriteTagBlob(std::wstring_view path, const XMem &blob, const MP4TagOptions &options,
                  const STNStdReport &report);

// Without names all tags go, but for those that a player needs to play without gaps.
bool DeleteATag(std::wstring_view path, const XStrList &names, const MP4TagOptions &options);

// Gives the file exactly these tags. Items that make no tag stay, unless they are to be stripped.
bool WriteTheseTags(const NTag &tags, std::wstring_view path, const MP4TagOptions &options,
                    const STNStdReport &report, bool strip = false);
