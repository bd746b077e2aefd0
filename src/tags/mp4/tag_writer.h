#pragma once

#include "core/report.h"
#include "tags/mp4/readers.h"
#include "tags/tag.h"

// Reading and changing the tags of MP4 files, for the module of the format. What can't be done leaves the
// file as it was, and answers false.

// The user's choices, as the settings hold them below "Tagging".
struct MP4TagOptions {
    uint32_t FileOrder = 0;          // M4aFileOrder: 0 wants the tags in front of the audio
    uint32_t Padding = 0;            // M4aTagPadding: which of the sizes
    uint32_t MultiTagHandling = 0;   // M4aMultiTagHandling
};

// Throws when the boxes of the file can't be followed to its tags.
NTag ReadTags(lib4pm::file_reader &reader, const MP4TagOptions &options, const STNStdReport &report = {});

// Adds tags to those of the file, or puts them in their place. The removed fields go first.
bool MergeFileTags(std::wstring_view path, NTag changes, const MP4TagOptions &options,
                   const STNStdReport &report, const XStrList &removed = {});

// Gives the file exactly these tags. Items that make no tag stay.
bool WriteTheseTags(const NTag &tags, std::wstring_view path, const MP4TagOptions &options,
                    const STNStdReport &report);

// Without names everything goes, but for what a player needs to play without gaps.
bool DeleteATag(std::wstring_view path, const XStrList &names, const MP4TagOptions &options,
                const STNStdReport &report);
