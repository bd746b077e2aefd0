/*
 * Matches the path of a source against a pattern to obtain tags, and writes them into that same
 * file. The tags already in the file are used to restore fuller values, and if they include all
 * the new ones, nothing is written. With "dropidtags" the old tags are neither read nor kept.
 */
#include "tasks/tag_from_filename.h"

#include "engine/lost_fields.h"
#include "engine/module_lookup.h"
#include "tasks/file_tags.h"
#include "tasks/filename_pattern.h"

bool clEncoder_TagFromFilename::Begin(STQxEncoderFluid &conversion)
{
    const XStr pattern = FilenamePattern(options_);
    std::optional<NTag> tags = ReadTagsFromPath(conversion.Source, pattern);
    if (!tags)
        return Fail(L"The name of the file does not fit the pattern '" + pattern +
                    L"'. Its tags were left as they are.");
    const bool replacesAll = options_.Contains(L"dropidtags");
    // The tags of the conversion may have lost spaces that the file still has.
    const NTag before = replacesAll ? NTag() : ReadFileTags(conversion.Source).value_or(NTag());
    KeepFullerValues(*tags, before);
    // With "dropidtags" this shortcut would be wrong: the file can hold the wanted tags and still
    // have others that must go.
    if (!replacesAll && HasFields(before, *tags))
        return true;
    if (!CheckTagsAreWritable(conversion.Source, report_))
        return false;
    clQxDecoder format;
    const bool written = replacesAll ? ReplaceFileTags(conversion.Source, *tags, report_)
                                     : LoadDecoderForFile(conversion.Source, format, report_) &&
                                           format.WriteTags(conversion.Source, *tags);
    if (!written)
        return Fail(L"ID Tag Update: Error writing new ID Tags");
    ReportLostFields(conversion.Source, *tags, report_);
    return true;
}
