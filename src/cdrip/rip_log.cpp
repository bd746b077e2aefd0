/*
 * Writes the text of a rip's log to the debug log and to one file per distinct log path. Begin has
 * to come first, because it fills files_, which Write, End and Abandon go through; the list stays
 * empty if no file is wanted. Each file is kept open and locked until Close. If no output has a
 * path yet, the log goes to a temporary folder, and Close appends it to its final place if a
 * ripped file exists by then. Errors with a file are added to the messages of the rip, and the
 * other files are still written.
 */
#include "cdrip/rip_log.h"

#include "cdrip/encoding/output_files.h"
#include "cdrip/finishing.h"
#include "cdrip/rip_log_header.h"
#include "core/application.h"
#include "engine/no_file.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace
{

constexpr const wchar_t *FolderVariable = L"[rippedtopath]";
constexpr int64_t BOMSize = 2;

// The text has to match the start of the title that MakeLogHeader puts first. If they differed, no
// earlier log would be recognised, and a later rip would start another numbered file instead of
// appending.
bool IsLog(XFile &file)
{
    constexpr std::u16string_view beginning = u"\uFEFFVellumsong ";
    std::u16string found(beginning.size(), u' ');
    return file.ReadAt(0, found.data(), found.size() * sizeof(char16_t)) && found == beginning;
}

// Opens the file to append a log. If the file is not a log, or another rip is writing to it, it is left alone
// and the next free name is used.
bool OpenToAppend(XFile &file, const XStr &path, const MountedVolumes &volumes)
{
    const auto open = [&](int number) {
        constexpr bool isLockShared = false;
        return file.Open(MakeNumberedPath(path, number), XFile::Access::ReadWrite,
                         XFile::Disposition::OpenAlways, XFile::Locking::Try, isLockShared);
    };
    // This comes before the folders are created, since they could otherwise end up on another
    // volume when this one is no longer mounted.
    if (!volumes.IsStillMounted(PathToOS(path))) {
        errno = ENODEV;
        return false;
    }
    if (!CreateFolderPath(GetParentFolder(path)))
        return false;
    // A file that is locked (EWOULDBLOCK) or holds something else leads to the next number. Other
    // errors end the search, as they could repeat for every number. An empty file is accepted like
    // a new one.
    for (int number = 1; !open(number) || (file.GetSize() > 0 && !IsLog(file)); ++number)
        if (!file.IsOpen() && errno != EWOULDBLOCK)
            return false;
    // Begin recognises a new log by its size after this, which is that of the BOM alone.
    if (file.GetSize() == 0)
        return file.WriteUTF16BOM();
    return file.Seek(file.GetSize()) && file.WriteLineUTF16(L"\r\n\r\n====================\r\n\r\n", false);
}

}   // namespace

// A name without a folder means a file next to the ripped files.
XStr RipLog::GetLogFileName(const XStr &rippedTo) const
{
    // The variables come from the first queued track, so the queue must not be empty, and a
    // variable that differs between tracks gets the value of that track.
    NTag variables = NamingVariablesFromTags(rip_.Queue[0]->MetaData.Get());
    variables.SetValue(FolderVariable, rippedTo);
    variables.SetValue(L"cddb_id", XStr::Hex32(ComputeCDDBDiscId(rip_.TOCs.CDTocRawLBA)));
    XStr pattern = rip_.Settings.LogFileName;
    pattern.ReplacePrefix(FolderVariable, L"");
    // The folder exists already, so none of the characters of its path may be replaced.
    const XStr folder = IsNextToFiles()                     ? rippedTo
                        : pattern.ReplacePrefix(L"~/", L"") ? GetKnownFolder(KnownFolder::Home)
                                                            : XStr(L"/");
    return AppendGeneratedPath(folder, ExpandNamingPattern(pattern, variables, {FolderVariable}, true));
}

bool RipLog::IsNextToFiles() const
{
    const XStr &pattern = rip_.Settings.LogFileName;
    return !pattern.StartsWith(L"/") && !pattern.StartsWith(L"~/");
}

// Returns the first output of each encoder.
static std::vector<const STTrackEncoder *> FindFirstOutputs(const RipContext &rip)
{
    // The map keeps the first output for each index, as emplace ignores later ones, and it sorts
    // the list by index.
    std::map<size_t, const STTrackEncoder *> outputs;
    for (const STCDTrack *const track : rip.Queue)
        for (const STTrackEncoder &output : track->lstTrackEncoders)
            outputs.emplace(output.EncoderIndex, &output);
    std::vector<const STTrackEncoder *> list;
    for (const auto &[encoder, output] : outputs)
        list.push_back(output);
    return list;
}

void RipLog::Begin(bool verificationActive, const XStr &text)
{
    const std::vector<const STTrackEncoder *> outputs = FindFirstOutputs(rip_);
    const auto makeHeader = [&](const std::vector<const STTrackEncoder *> &described) {
        return MakeLogHeader(rip_, verificationActive, described).Join(L"\r\n") + L"\r\n" + text +
               L"Extraction Log\r\n--------------";
    };
    rip_.Debug(makeHeader(outputs));
    if (!rip_.Settings.LogWriteToFile)
        return;
    ChooseFiles(outputs);
    for (LogFile &log : files_) {
        const XStr path = log.TemporaryFolder ? *log.TemporaryFolder + L"Secure Ripping Log.txt" : log.Path;
        // This has to be determined before OpenToAppend creates the folders, so that Close can
        // remove just the new ones.
        log.NewFolders = FindMissingFolders({path.c_str()});
        if (!OpenToAppend(log.File, path, rip_.Volumes)) {
            AddError(FormatOpenFileError(path));
            // WriteText and Close skip a file that is not open.
            log.File.Close();
        }
        log.IsNew = log.File.IsOpen() && log.File.GetSize() == BOMSize;
        std::vector<const STTrackEncoder *> described;
        std::ranges::copy_if(outputs, std::back_inserter(described), [&](const STTrackEncoder *output) {
            return std::ranges::count(log.Encoders, output->EncoderIndex) > 0;
        });
        WriteText(log, makeHeader(described));
    }
}

// Encoders whose logs would have the same path share one.
void RipLog::ChooseFiles(const std::vector<const STTrackEncoder *> &outputs)
{
    std::set<XStr> pathsWithFiles;
    for (const STTrackEncoder *const output : outputs) {
        const XStr path = GetLogFileName(GetParentFolder(FindFirstRippedFile(rip_, output->EncoderIndex)));
        if (WritesFile(output->OutputName) || !IsNextToFiles())
            pathsWithFiles.insert(path);
        auto log = std::ranges::find(files_, path, &LogFile::Path);
        if (log == files_.end()) {
            log = files_.emplace(log);
            log->Path = path;
        }
        // Each log thus has at least one encoder, which End and Abandon rely on when they take the
        // first.
        log->Encoders.push_back(output->EncoderIndex);
    }
    // This has to wait until all outputs were seen: encoders can share a log, and a single one
    // with a real path is enough to write it there at once.
    for (LogFile &log : files_)
        if (!pathsWithFiles.contains(log.Path))
            log.TemporaryFolder.emplace("log");
}

void RipLog::Write(const XStrList &lines)
{
    const XStr text = lines.Join(L"\r\n");
    rip_.Debug(text);
    for (LogFile &log : files_)
        WriteText(log, text);
}

void RipLog::WriteText(LogFile &log, const XStr &text)
{
    if (log.File.IsOpen() && !log.File.WriteLineUTF16(text + L"\r\n", false))
        ReportWriteError(log);
}

// Summarises the results of the tracks that have outputs of these encoders. A track that was read well may
// still have failed, for example on a full disk.
XStr RipLog::MakeSummary(const std::vector<size_t> &encoders,
                         const std::vector<std::optional<RipResult>> &results) const
{
    std::vector<std::optional<RipResult>> described;
    size_t skipped = 0;
    for (size_t i = 0; i < results.size(); ++i) {
        const STCDTrack &track = *rip_.Queue[i];
        size_t outputs = 0, complete = 0;
        for (const STTrackEncoder &output : track.lstTrackEncoders) {
            if (std::ranges::count(encoders, output.EncoderIndex) == 0)
                continue;
            ++outputs;
            // An earlier file that was kept counts as complete. If only 1 of 2 outputs is
            // complete, the track goes into the summary without a result, however well it was
            // read.
            complete += output.IsComplete || output.KeepsEarlierFile;
        }
        // A track without outputs of these encoders is left out altogether, and is not counted as
        // skipped either.
        if (outputs > 0 && track.Status == TrackStatus::Idle)
            ++skipped;
        else if (outputs > 0)
            described.push_back(complete == outputs ? results[i] : std::nullopt);
    }
    return MakeRipSummary(described, skipped);
}

void RipLog::End(const std::vector<std::optional<RipResult>> &results)
{
    std::vector<size_t> encoders;
    for (const STTrackEncoder *const output : FindFirstOutputs(rip_))
        encoders.push_back(output->EncoderIndex);
    rip_.Debug(MakeSummary(encoders, results));
    for (LogFile &log : files_) {
        WriteText(log, MakeSummary(log.Encoders, results));
        Close(log, FindFirstRippedFile(rip_, log.Encoders[0]));
    }
}

void RipLog::Abandon(bool byUser)
{
    Write({byUser ? L"User Stopped Ripping" : L"Ripping Stopped"});
    // The empty path tells Close not to move a temporary log, as no ripped files were kept.
    for (LogFile &log : files_)
        Close(log,
              WereFilesKept(rip_, log.Encoders[0]) ? FindFirstRippedFile(rip_, log.Encoders[0]) : XStr());
}

bool RipLog::WasAllCancelled(const LogFile &log) const
{
    return std::ranges::all_of(rip_.Queue,
                               [](const STCDTrack *track) { return track->ThisTrackUserCancelled.load(); }) &&
           std::ranges::none_of(log.Encoders,
                                [this](size_t encoder) { return WereFilesKept(rip_, encoder); });
}

void RipLog::Close(LogFile &log, const XStr &firstRippedFile)
{
    XFile &file = log.File;
    if (log.IsNew && WasAllCancelled(log)) {   // the log would be alone in its folder
        // The file is deleted while it is still locked, so that no other rip can append to it. The
        // folders come last, since the log was in them. Closing the file also makes both
        // conditions below false.
        DeleteFile(file.Path());
        file.Close();
        RemoveUnusedFolders(log.NewFolders);
    }
    if (file.IsOpen() && !log.TemporaryFolder && !file.Sync())
        ReportWriteError(log);
    if (file.IsOpen() && log.TemporaryFolder && !firstRippedFile.IsEmpty()) {
        // The BOM is left out, because OpenToAppend writes one to a new file and a separator to an
        // earlier log. A temporary log of 1002 bytes thus adds 1000.
        XMem text(static_cast<size_t>(std::max<int64_t>(file.GetSize() - BOMSize, 0)));
        const XStr path = GetLogFileName(GetParentFolder(firstRippedFile));
        if (XFile moved; !file.ReadAt(BOMSize, text.data(), text.size()) ||
                         !OpenToAppend(moved, path, rip_.Volumes) || !moved.Write(text.data(), text.size()) ||
                         !moved.Sync()) {
            // The reason is fetched first, as KeepAfterExit could change the last error.
            const XStr reason = GetLastErrorText();
            AddError(XStr::Printf(L"Could not write the log to '%s' (%s). It was kept as '%s'.", path, reason,
                                  KeepAfterExit(file.Path())));
            log.TemporaryFolder->Keep();
        }
    }
    file.Close();
}

// A full disk affects all later lines, too, so only the first error is listed.
void RipLog::ReportWriteError(LogFile &log)
{
    if (!std::exchange(log.HasWriteError, true))
        AddError(XStr::Printf(L"Could not write the log to '%s' (%s).", log.File.Path(), GetLastErrorText()));
}

void RipLog::AddError(const XStr &line) const
{
    rip_.AddError({L"Secure Ripping Log", {}, {}, {line.c_str()}});
}
