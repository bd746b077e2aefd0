#pragma once

#include "core/report.h"
#include "tags/mp4/readers.h"
#include "tags/tag.h"

// Functions that read and change the tags of MP4 files. Those that change a file return false on failure, and
// the file stays unchanged.

// The user's settings, stored below "Tagging".
struct MP4TagOptions {
    uint32_t FileOrder = 0;          // M4aFileOrder: 0 places the tags before the audio
    uint32_t Padding = 0;            // M4aTagPadding: index of the padding size
    uint32_t MultiTagHandling = 0;   // M4aMultiTagHandling
};

// Throws if the box structure is damaged before the tags. The codes of texts that have no field are stored in
// unknownTexts.
NTag ReadTags(lib4pm::file_reader &reader, const MP4TagOptions &options, const STNStdReport &report = {},
              XStrList *unknownTexts = nullptr);

// Adds tags to those of the file or replaces them, after deleting the removed fields.
bool MergeFileTags(std::wstring_view path, NTag changes, const MP4TagOptions &options,
                   const STNStdReport &report, const XStrList &removed = {});

// Replaces all tags of the file. Items that have no corresponding tag are kept.
bool WriteTheseTags(const NTag &tags, std::wstring_view path, const MP4TagOptions &options,
                    const STNStdReport &report);

// Deletes the named fields, or all tags without names. The information for gapless playback is always kept.
bool DeleteATag(std::wstring_view path, const XStrList &names, const MP4TagOptions &options,
                const STNStdReport &report);
