#include "tasks/id_tag_update.h"

#include "core/files/files.h"
#include "engine/module_lookup.h"
#include "tagging/rules.h"
#include "tasks/file_tags.h"

void clEncoder_IDTagUpdate::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned)
{
    NTag tags;
    tags.FromRaw(planned.Conversion.TagData);
    if (const XStr art = GetExportedArtPath(tags, options, planned.Conversion.Source); !art.IsEmpty())
        planned.Files.Add(art);
}

bool clEncoder_IDTagUpdate::Begin(STQxEncoderFluid &conversion)
{
    clQxDecoder format;
    STDecoderOpenRequest request;
    request.FileName = conversion.Source;
    request.Flags = STDecoderOpenRequest::IDTags;
    if (!LoadDecoderForFile(conversion.Source, format, report_))
        return Fail(L"ID Tag Update: Error cannot find tag reader for file, codec installed?");
    // For a file without tags, TagData contains an empty list. If TagData has no bytes at all, the tags can't
    // be read.
    if (!format.Open(request) || request.TagData.empty())
        return Fail(L"ID Tag Update: Error reading existing ID Tags");
    format.Close();

    NTag before;
    before.FromRaw(request.TagData);
    NTag tags = before;
    if (!ApplyTagRules(tags, options_, conversion.Source, conversion.Source, report_, conversion.Replaceable))
        return false;

    FileTimes times;
    const bool keepsTimes = options_.Contains(L"preservefiletime") && GetFileTimes(conversion.Source, times);
    // If the user keeps only some fields, all other data is removed, even if it is never displayed.
    const bool replacesAll = options_.Contains(L"delall0") || options_.Contains(L"delexcept0");
    const TagChanges changes = CompareTags(before, tags);
    // In a collection, some songs may have formats without tag writing.
    const bool keepsAll = !replacesAll && changes.Removed.IsEmpty() && HasFields(before, changes.Written);
    if (!CheckTagsAreWritable(conversion.Source, keepsAll ? STNStdReport() : report_))
        return keepsAll;
    const bool written = replacesAll ? ReplaceFileTags(conversion.Source, tags, report_)
                                     : ChangeFileTags(conversion.Source, changes, report_);
    if (!written)
        return Fail(L"ID Tag Update: Error writing new ID Tags");
    ReportLostFields(conversion.Source, changes.Written, report_);
    if (keepsTimes && !SetFileTimes(conversion.Source, times))
        StdReportInfo(L"Could not keep the times of '" + conversion.Source + L"' : " + GetLastErrorText(),
                      report_);
    return true;
}
