/*
 * Removes the source of a conversion once its outputs are known to be complete. BeginConversion
 * records the state of the source and the options; AfterConversion then collects the outputs and
 * goes through its checks in order, and deletes only after the last one. A check that fails keeps
 * the source and normally reports why, but the conversion still counts as successful. Only a
 * failed sync to the disk is an error.
 */
#include "effects/actions/delete_source.h"

#include "core/desktop.h"
#include "core/files/companions.h"
#include "core/files/emptied_folders.h"
#include "core/files/file.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/files/sync.h"
#include "effects/bases/output_files.h"
#include "engine/effect_context.h"
#include "tags/tag.h"

#include <algorithm>

namespace
{

// Lists all files that were created from the source: some encoders write several.
XStrList ListOutputs(const STQxEncoderFluid &conversion, const NTag &properties)
{
    XStrList outputs;
    outputs.Add(conversion.Destination);
    // "FileName2" passes, because the text from its ninth character on is the number 2.
    for (const STInternalTag &property : properties.Tags)
        if (property.Name.StartsWith(L"FileName") && property.Name.Mid(9).ToInt64() > 0)
            outputs.Add(property.Value);
    for (const STQxEncoderFluid::Companion &file : conversion.Companions)
        if (FileExists(file.Final))
            outputs.Add(file.Final);
    // The loop below adds to outputs, so it goes through a copy.
    const XStrList songs = outputs;
    for (const XStr &song : songs)
        if (const XStr correction = FindCorrectionFile(song); !correction.IsEmpty())
            outputs.Append({correction.c_str()}, false);
    return outputs;
}

// Lists the source and, for a hybrid WavPack file, its correction file.
XStrList ListSourceFiles(const XStr &source, const XStrList &outputs)
{
    XStrList files = {source.c_str()};
    const XStr correction = FindCorrectionFile(source);
    const auto isCorrection = [&](const XStr &output) { return IsSameFile(output, correction); };
    // A correction file that this conversion has written belongs to the result and must not be
    // deleted with the source.
    if (!correction.IsEmpty() && std::ranges::none_of(outputs, isCorrection))
        files.Add(correction);
    return files;
}

}   // namespace

// This effect runs last, because others may need the source, fail, or remove the output.
bool clDSP_DeleteSourceFile::Get(std::wstring_view name, STModuleValue &value)
{
    return name == Property::DeletesSource || name == Property::RunsLast || FileAction::Get(name, value);
}

bool clDSP_DeleteSourceFile::BeginConversion(STQxEncoderFluid &conversion, const XStr &optionText)
{
    source_ = {};
    // Recorded before the conversion, so that AfterConversion can tell whether the file is still
    // the one that was converted.
    source_.Add(conversion.Source);
    const XListElementValue options(optionText);
    recycles_ = options.Contains(L"recycle");
    removesEmptyFolders_ = options.Contains(L"removeemptyfolders");
    isQuiet_ = options.Contains(L"quiet");
    return true;
}

bool clDSP_DeleteSourceFile::AfterConversion(STQxEncoderFluid &conversion)
{
    const XStr &source = conversion.Source;
    if (conversion.Error || source.Length() < 4)
        return true;
    if (!FileExists(source)) {   // a worker has deleted it, and the batch has moved the pictures since then
        if (removesEmptyFolders_)
            RemoveEmptiedFolders(GetParentFolder(source));
        return true;
    }
    NTag properties;
    properties.FromRaw(conversion.PropsData);
    const XStrList outputs = ListOutputs(conversion, properties);
    // Must come before any deletion, since source and result are one file here and removing it
    // would lose the music.
    if (std::ranges::any_of(outputs, [&](const XStr &output) { return IsSameFile(output, source); }))
        return true;   // it was converted in place
    const auto isWritten = [](const XStr &output) { return IsRealOutput(output) && GetFileSize(output) > 0; };
    // A specific reason left in the properties is reported ahead of the general ones below.
    if (const XStr why = properties.GetValue(WhySourceIsKeptElement); !why.IsEmpty())
        return ReportKeptSource(conversion, why);
    // One output that is missing or empty is enough to keep the source.
    if (!std::ranges::all_of(outputs, isWritten))
        return ReportKeptSource(conversion, L"it has no output file of its own");
    if (!source_.Contains(source))
        return ReportKeptSource(conversion, L"it was changed during the conversion");
    // Written data may still be in the system's cache. Without this step, a power failure after
    // the deletion could take both the source and its outputs.
    if (!std::ranges::all_of(outputs, SyncWithFolder))
        return FailFor(conversion.Destination,
                       L"Error writing '" + conversion.Destination + L"' to its disk: " + GetLastErrorText());
    const XStrList files = ListSourceFiles(source, outputs);
    // The source is first in the list and all_of stops at the first failure, so a source that
    // can't be deleted also keeps its correction file.
    if (!(recycles_ ? MoveFilesToTrash(files) : std::ranges::all_of(files, DeleteFile)))
        return ReportKeptSource(conversion,
                                recycles_ ? XStr(L"it could not be moved to the trash") : GetLastErrorText());
    if (removesEmptyFolders_)
        RemoveEmptiedFolders(GetParentFolder(source));
    return true;
}

bool clDSP_DeleteSourceFile::ReportKeptSource(STQxEncoderFluid &conversion, const XStr &why) const
{
    // The quiet option suppresses both the mark for the batch and the message. The result is true
    // either way, so that callers can return it directly without failing the conversion.
    conversion.KeepsSource = !isQuiet_;
    if (!isQuiet_)
        StdReportInfo(L"The source '" + conversion.Source + L"' was not deleted: " + why, report_);
    return true;
}
