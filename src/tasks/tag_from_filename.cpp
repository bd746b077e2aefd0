#include "tasks/tag_from_filename.h"

#include "engine/module_lookup.h"
#include "tasks/file_tags.h"
#include "tasks/filename_pattern.h"

bool clEncoder_TagFromFilename::Begin(STQxEncoderFluid &fluid)
{
    const NTag tags = ReadTagsFromPath(fluid.Source, options_.Value(L"naming", L"[artist] - [title]"));
    if (tags.Tags.empty())
        return true;
    clQxDecoder format;
    const bool written =
        options_.Contains(L"dropidtags")
            ? ReplaceFileTags(fluid.Source, tags, report_)
            : LoadDecoderForFile(fluid.Source, format, report_) && format.WriteTags(fluid.Source, tags);
    return written || Fail(L"ID Tag Update: Error writing new ID Tags");
}
