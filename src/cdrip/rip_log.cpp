#include "cdrip/rip_log.h"

#include "cdrip/encoding/output_files.h"
#include "cdrip/rip_log_header.h"
#include "core/application.h"
#include "engine/no_file.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"

#include <utility>

#include <fcntl.h>

namespace
{

constexpr const wchar_t *FolderVariable = L"[rippedtopath]";
constexpr int64_t BOMSize = 2;

bool IsLog(XFile &file)
{
    constexpr std::u16string_view beginning = u"\uFEFFVellumsong ";
    std::u16string found(beginning.size(), u' ');
    return file.ReadAt(0, found.data(), found.size() * sizeof(char16_t)) && found == beginning;
}

// Opens the file in append mode, because another drive may be writing to the same log. If a file of that name
// is not a log, it is left alone and the next free name is used.
bool OpenToAppend(XFile &file, const XStr &path)
{
    if (!CreateFolderPath(GetParentFolder(path)) || !file.OpenAlways(path))
        return false;
    for (int number = 2; file.GetSize() > 0 && !IsLog(file); ++number)
        if (!file.OpenAlways(MakeNumberedPath(path, number)))
            return false;
    if (file.GetSize() == 0)
        return file.WriteUTF16BOM() && fcntl(file.Descriptor(), F_SETFL, O_APPEND) == 0;
    return fcntl(file.Descriptor(), F_SETFL, O_APPEND) == 0 &&
           file.WriteLineUTF16(L"\r\n\r\n====================\r\n\r\n", false);
}

}   // namespace

// A name without a folder means a file next to the ripped files.
XStr RipLog::GetLogFileName(const XStr &rippedTo) const
{
    NTag variables = NamingVariablesFromTags(rip_.Queue[0]->MetaData.Get());
    variables.SetValue(FolderVariable, rippedTo);
    variables.SetValue(L"cddb_id", XStr::Hex32(ComputeCDDBDiscId(rip_.TOCs.CDTocRawLBA)));
    XStr pattern = rip_.Settings.LogFileName;
    pattern.ReplacePrefix(FolderVariable, L"");
    // The folder exists already, so none of the characters of its path may be replaced.
    const XStr folder = IsNextToFiles()                     ? rippedTo
                        : pattern.ReplacePrefix(L"~/", L"") ? GetKnownFolder(KnownFolder::Home)
                                                            : XStr(L"/");
    return AppendSafePath(folder, ExpandNamingPattern(pattern, variables, {FolderVariable}, true),
                          FileNameReplacement());
}

bool RipLog::IsNextToFiles() const
{
    const XStr &pattern = rip_.Settings.LogFileName;
    return !pattern.StartsWith(L"/") && !pattern.StartsWith(L"~/");
}

void RipLog::Begin(bool verificationActive, const XStr &text)
{
    const std::vector<STTrackEncoder> &outputs = rip_.Queue[0]->lstTrackEncoders;
    if (outputs.empty())
        return;
    if (rip_.Settings.LogWriteToFile) {
        if (!WritesFile(outputs[0].OutputName) && IsNextToFiles())
            temporaryFolder_.emplace("log");
        const XStr path = temporaryFolder_ ? *temporaryFolder_ + L"Secure Ripping Log.txt"
                                           : GetLogFileName(GetParentFolder(outputs[0].OutputName));
        if (!OpenToAppend(file_, path)) {
            AddError(FormatOpenFileError(path));
            file_.Close();
        }
    }
    WriteText(MakeLogHeader(rip_, verificationActive).Join(L"\r\n") + L"\r\n" + text +
              L"Extraction Log\r\n--------------");
}

void RipLog::Write(const XStrList &lines)
{
    WriteText(lines.Join(L"\r\n"));
}

// A single write keeps the lines of two drives from mixing.
void RipLog::WriteText(const XStr &text)
{
    rip_.Debug(text);
    if (file_.IsOpen() && !file_.WriteLineUTF16(text + L"\r\n", false))
        ReportWriteError();
}

void RipLog::End(const XStr &firstRippedFile)
{
    if (file_.IsOpen() && !temporaryFolder_ && !file_.Sync())
        ReportWriteError();
    if (file_.IsOpen() && temporaryFolder_ && !firstRippedFile.IsEmpty()) {
        XMem text(static_cast<size_t>(std::max<int64_t>(file_.GetSize() - BOMSize, 0)));
        const XStr path = GetLogFileName(GetParentFolder(firstRippedFile));
        if (XFile log; !file_.ReadAt(BOMSize, text.data(), text.size()) || !OpenToAppend(log, path) ||
                       !log.Write(text.data(), text.size()) || !log.Sync()) {
            const XStr reason = GetLastErrorText();
            AddError(XStr::Printf(L"Could not write the log to '%s' (%s). It was kept as '%s'.", path, reason,
                                  KeepAfterExit(file_.Path())));
            temporaryFolder_->Keep();
        }
    }
    file_.Close();
}

void RipLog::Abandon(const XStr &firstRippedFile)
{
    WriteText(L"User Stopped Ripping");
    End(firstRippedFile);
}

// A full disk affects all later lines, too, so only the first error is listed.
void RipLog::ReportWriteError()
{
    if (!std::exchange(hasWriteError_, true))
        AddError(XStr::Printf(L"Could not write the log to '%s' (%s).", file_.Path(), GetLastErrorText()));
}

void RipLog::AddError(const XStr &line) const
{
    rip_.AddError({L"Secure Ripping Log", {}, {}, {line.c_str()}});
}
