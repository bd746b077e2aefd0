#include "tasks/tag_from_filename.h"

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
    if (!CheckTagsAreWritable(conversion.Source, report_))
        return false;
    const bool replacesAll = options_.Contains(L"dropidtags");
    NTag before;
    if (!replacesAll)
        before.FromRaw(conversion.TagData);
    KeepFullerValues(*tags, before);
    clQxDecoder format;
    const bool written = replacesAll ? ReplaceFileTags(conversion.Source, *tags, report_)
                                     : LoadDecoderForFile(conversion.Source, format, report_) &&
                                           format.WriteTags(conversion.Source, *tags);
    if (!written)
        return Fail(L"ID Tag Update: Error writing new ID Tags");
    ReportLostFields(conversion.Source, *tags, report_);
    return true;
}
