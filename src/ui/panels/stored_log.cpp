#include "ui/panels/stored_log.h"

#include "core/app_log.h"
#include "core/application.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/json.h"
#include "ui/models/text.h"
#include "ui/toolkit/panel_host.h"

namespace
{

using Entries = std::vector<ZKTStatusLogEntry>;

XStr logPath()
{
    return GetAppFolderPath(L"UnreadLog.json");
}

void writeEntries(XJSON::Array &list, const Entries &entries)
{
    for (const ZKTStatusLogEntry &entry : entries) {
        XJSON::Object &stored = list.AddObject();
        stored.Add(L"source", XStr(entry.source2.urlPerceived()));
        stored.Add(L"destination", entry.fnTo);
        stored.Add(L"encoder", entry.encoderName);
        stored.Add(L"isIncomplete", entry.isIncomplete);
        XJSON::Array &lines = stored.AddArray(L"lines");
        for (const XStr &line : entry.entries)
            lines.Add(line);
    }
}

Entries readEntries(const XJSON::AnyType &list)
{
    Entries entries;
    for (const XJSON::AnyType &value : list.AsArray()) {
        const XJSON::Object &stored = value.AsObject();
        ZKTStatusLogEntry &entry = entries.emplace_back();
        entry.source2 = QXConvertSource::withURL(stored.Get(L"source").AsString());
        entry.fnTo = stored.Get(L"destination").AsString();
        entry.encoderName = stored.Get(L"encoder").AsString();
        entry.isIncomplete = stored.Get(L"isIncomplete").AsBoolean();
        for (const XJSON::AnyType &line : stored.Get(L"lines").AsArray())
            entry.entries.Add(line.AsString());
    }
    return entries;
}

// A file that can't be read is renamed, since the next log would replace it.
ZKTStatusLogContext readLog()
{
    constexpr int64_t maxSize = 64 << 20;
    const std::optional<XJSON::AnyType> stored = XJSON::ReadFile(logPath(), maxSize);
    if (!stored && FileExists(logPath()) && !RenameFile(logPath(), logPath() + L".damaged"))
        AppLogWriteF(L"The damaged status log could not be renamed: %s\n", GetLastErrorText());
    const XJSON::AnyType document = stored.value_or(XJSON::AnyType());
    const XJSON::Object &members = document.AsObject();
    ZKTStatusLogContext log;
    log.titleActionOverride = toQ(members.Get(L"action").AsString());
    log.summary = toQ(members.Get(L"summary").AsString());
    log.errors = readEntries(members.Get(L"errors"));
    log.infos = readEntries(members.Get(L"information"));
    return log;
}

}   // namespace

void storeStatusLog(ZKTStatusLogContext log)
{
    // Appends to the stored log, since several drives can rip at once and each has a log.
    if (const ZKTStatusLogContext others = readLog(); !others.isEmpty()) {
        log.summary.clear();
        log.errors.insert(log.errors.begin(), others.errors.begin(), others.errors.end());
        log.infos.insert(log.infos.begin(), others.infos.begin(), others.infos.end());
    }
    XJSON::Object members;
    members.Add(L"action", toX(log.titleActionOverride));
    members.Add(L"summary", toX(log.summary));
    writeEntries(members.AddArray(L"errors"), log.errors);
    writeEntries(members.AddArray(L"information"), log.infos);
    if (!XJSON::WriteFile(logPath(), std::move(members)))
        AppLogWriteF(L"The status log could not be stored: %s\n", GetLastErrorText());
}

void showStoredStatusLog()
{
    if (ZKTStatusLogContext log = readLog(); !log.isEmpty())
        ZKTPanelHostBase::newWindow()->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(std::move(log)));
}

void deleteStoredStatusLog()
{
    (void)DeleteFile(logPath());   // the log is then shown once more
}
