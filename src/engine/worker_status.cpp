/*
 * Turns the reports of a worker into single lines of text and back. WorkerStatusLine::Format puts
 * the common prefix and the name of the kind before the text, and Parse takes both off again in
 * that order. Both use the same two tables, so a change to either table changes what is written
 * and what is recognised together. Line breaks within a text are exchanged for escapes, so that
 * one report stays one line.
 */
#include "engine/worker_status.h"

#include "core/files/creation_error.h"

#include <algorithm>

namespace
{

// Each name ends with a colon and a space, so none is the beginning of another: "Action: " does
// not match a line with "ActionInput: ".
constexpr struct {
    WorkerStatus Status;
    const wchar_t *Name;
} Names[] = {
    {WorkerStatus::LengthMs, L"msLen: "},
    {WorkerStatus::PercentDone, L"PCDone: "},
    {WorkerStatus::Action, L"Action: "},
    {WorkerStatus::InputAction, L"ActionInput: "},
    {WorkerStatus::OutputAction, L"ActionOutput: "},
    {WorkerStatus::TemporaryFile, L"Writing: "},
    {WorkerStatus::Output, L"FileName: "},
    {WorkerStatus::RemovedOutput, L"TakenAway: "},
    {WorkerStatus::DamagedSource, L"DamagedSource: "},
    {WorkerStatus::IncompleteOutput, L"IncompleteOutput: "},
    {WorkerStatus::LostContents, L"LostContents: "},
    {WorkerStatus::FolderCover, L"FolderCover: "},
    {WorkerStatus::KeptSource, L"KeptSource: "},
    {WorkerStatus::WriteError, L"WriteError: "},
    {WorkerStatus::EncoderFlag, L"EncoderFlag: "},
};

// Stand for the line breaks of a file name, as bytes that no valid text contains.
constexpr struct {
    const wchar_t *Break, *Escaped;
} LineBreaks[] = {{L"\r", L"\xDCED\xDCB0\xDC8D"}, {L"\n", L"\xDCED\xDCB0\xDC8A"}};

}   // namespace

bool IsDiskError(const XStr &line)
{
    return line.StartsWith(FullDiskMessage) || line.StartsWith(UnmountedMessage);
}

XStr WorkerStatusLine::Format() const
{
    XStr text = Text;
    for (const auto &[lineBreak, escaped] : LineBreaks)
        text.Replace(lineBreak, escaped);
    // The result of the search is used without a check, so each WorkerStatus needs its entry in
    // Names. PercentDone with the text "50 %" gives "MSGTO: zKT: PCDone: 50 %".
    return XStr(Prefix) +
           std::ranges::find(Names, Status, [](const auto &entry) { return entry.Status; })->Name + text;
}

std::optional<WorkerStatusLine> WorkerStatusLine::Parse(const XStr &line)
{
    XStr text = line;
    for (const auto &[lineBreak, escaped] : LineBreaks)
        text.Replace(escaped, lineBreak);
    if (text.ReplacePrefix(Prefix, L""))
        for (const auto &[status, name] : Names)
            if (text.ReplacePrefix(name, L""))
                return WorkerStatusLine{status, text};
    return std::nullopt;
}
