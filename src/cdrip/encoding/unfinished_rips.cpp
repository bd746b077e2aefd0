/*
 * Keeps a list on disk of the temporary files of a rip, so that a later FinishKilledRips can
 * settle what a killed process left behind. Record appends entries to a list that stays open and
 * locked while the rip runs, and the destructor deletes it. FinishKilledRips takes each list whose
 * lock it gets, and moves or discards the outputs in it.
 */
#include "cdrip/encoding/unfinished_rips.h"

#include "cdrip/encoding/output_files.h"
#include "core/app_log.h"
#include "core/application.h"
#include "core/files/folders.h"

#include <map>
#include <sstream>

static constexpr const wchar_t *ListPrefix = L"UnfinishedRip-";

UnfinishedRip::~UnfinishedRip()
{
    if (list_.HasPath())
        DeleteFile(list_.Path());
}

// An entry consists of the temporary path and the final one, which is empty while the output is incomplete.
// Both end with a zero byte.
void UnfinishedRip::Record(const STTrackEncoder &output)
{
    if (output.TemporaryName.IsEmpty() ||
        (!list_.IsOpen() &&
         !list_.Open(GetAppFolderPath(ListPrefix + MakeUniqueTag()), XFile::Access::ReadWrite,
                     XFile::Disposition::CreateNew, XFile::Locking::Try, false)))
        return;
    // An output is recorded as "tmp\0\0" first and as "tmp\0final\0" once complete, and the later
    // entry wins when the list is read into a map.
    const std::string entry =
        PathToOS(output.TemporaryName) + '\0' + (output.IsComplete ? PathToOS(output.OutputName) : "") + '\0';
    if (!list_.Write(entry.data(), entry.size()) || !list_.Sync())
        AppLogWriteF(L"Error writing '%s': %s\n", list_.Path(), GetLastErrorText());
}

// Returns false if a complete output could not be moved.
static bool FinishOutputs(const XMem &list)
{
    std::map<std::string, std::string> finalNames;
    std::istringstream entries(std::string(list.begin(), list.end()));
    // Reaching the end of the text before a closing zero byte means that the last entry was cut
    // off while being written, so it is dropped.
    for (std::string temporary, final;
         std::getline(entries, temporary, '\0') && std::getline(entries, final, '\0') && !entries.eof();)
        finalNames[temporary] = final;
    bool areAllMoved = true;
    for (const auto &[temporary, final] : finalNames) {
        STTrackEncoder output{PathFromOS(final), {}};
        output.TemporaryName = PathFromOS(temporary);
        // The rip had already moved or deleted this one before it was killed.
        if (!FileExists(output.TemporaryName))
            continue;
        if (final.empty()) {
            DiscardOutput(output);
        } else if (PlaceOutput(output)) {
            AppLogWriteF(L"Kept a track of an interrupted rip: %s\n", output.OutputName);
        } else {
            AppLogWriteF(L"Error renaming '%s' to '%s': %s\n", output.TemporaryName, output.OutputName,
                         GetLastErrorText());
            areAllMoved = false;
        }
    }
    return areAllMoved;
}

void FinishKilledRips()
{
    for (XFindFile path(XStr(ListPrefix) + L"*", GetAppFolder()); path.FindNext();) {
        XFile file;
        // A running rip has locked its list.
        if (!file.Open(path, XFile::Access::ReadWrite, XFile::Disposition::OpenExisting, XFile::Locking::Try,
                       false))
            continue;
        XMem list(static_cast<size_t>(std::max<int64_t>(file.GetSize(), 0)));
        // After a failed move the list stays, so that a later call tries again.
        if (file.ReadAt(0, list.data(), list.size()) && FinishOutputs(list))
            DeleteFile(path);
    }
}
