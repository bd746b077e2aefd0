/*
 * Appends texts to one log file that stays open while the process runs, with a mutex that lets
 * threads write in turn. The file is created by the first text that arrives after SetAppFolder;
 * earlier ones are dropped.
 */
#include "core/app_log.h"

#include "core/application.h"
#include "core/desktop.h"
#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "platform/system.h"

#include <mutex>

#include <unistd.h>

void AppLogWrite(std::string_view utf8)
{
    static std::mutex mutex;
    static bool started = false;
    static XFile file;
    const std::lock_guard lock(mutex);
    if (GetAppFolder().IsEmpty())
        return;
    if (!started) {
        // Set before the attempt, so that a failure is not repeated with each text.
        started = true;
        // The old log must be renamed first, since the new file gets the same path.
        const XStr path = GetAppFolderPath(L"AppLog.txt");
        (void)RenameFile(path, GetAppFolderPath(L"AppLog-previous.txt"));
        if (file.Create(path))
            (void)file.Write("\xEF\xBB\xBF", 3);   // lets editors recognise UTF-8
    }
    (void)file.Write(utf8.data(), utf8.size());
}

void AppLogStartup(std::wstring_view application, std::wstring_view version)
{
    AppLogWriteF(L"%s starting up, PID: %u\n", application, getpid());
    AppLogWriteF(L"Version: %s\n", version);
    AppLogWriteF(L"Temp path: %s\n", GetTempFolder());
    AppLogWriteF(L"OS: %s\n", GetOSDescription());
    AppLogWriteF(L"CPU: %s\n", XStr::FromUTF8(ProcessorName));
}
