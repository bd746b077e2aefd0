#include "tasks/tag_from_filename.h"

#include "engine/module_lookup.h"
#include "tasks/file_tags.h"
#include "tasks/filename_pattern.h"

bool clEncoder_TagFromFilename::Begin(STQxEncoderFluid &fluid)
{
    const XStr pattern = options_.Value(L"naming", L"[artist] - [title]");
    std::optional<NTag> tags = ReadTagsFromPath(fluid.Source, pattern);
    if (!tags)
        return Fail(L"The name of the file does not fit the pattern '" + pattern +
                    L"'. Its tags were left as they are.");
    if (!CheckTagsAreWritable(fluid.Source, report_))
        return false;
    const bool replacesAll = options_.Contains(L"dropidtags");
    NTag before;
    if (!replacesAll)
        before.FromRaw(fluid.TagData);
    AddMissingNumbersAndTotals(*tags, before);
    clQxDecoder format;
    const bool written = replacesAll ? ReplaceFileTags(fluid.Source, *tags, report_)
                                     : LoadDecoderForFile(fluid.Source, format, report_) &&
                                           format.WriteTags(fluid.Source, *tags);
    if (!written)
        return Fail(L"ID Tag Update: Error writing new ID Tags");
    ReportLostFields(fluid.Source, *tags, report_);
    return true;
}
