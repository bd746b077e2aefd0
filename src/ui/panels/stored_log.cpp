#include "ui/panels/stored_log.h"

#include "core/app_log.h"
#include "core/application.h"
#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/json.h"
#include "core/process/process_mutex.h"
#include "ui/models/formatters.h"
#include "ui/models/text.h"
#include "ui/toolkit/panel_host.h"

namespace
{

using Entries = std::vector<ZKTStatusLogEntry>;
// There is one log for each batch profile, since its files are converted again with its settings.
using Logs = std::vector<ZKTStatusLogContext>;
using SourcesByProfile = std::map<XStr, std::vector<QXFinishedSource>>;

XStr logPath()
{
    return GetAppFolderPath(L"UnreadLog.json");
}

void writeTexts(XJSON::Array &list, const XStrList &texts)
{
    for (const XStr &text : texts)
        list.Add(text);
}

XStrList readTexts(const XJSON::AnyType &list)
{
    XStrList texts;
    for (const XJSON::AnyType &text : list.AsArray())
        texts.Add(text.AsString());
    return texts;
}

void writeEntries(XJSON::Array &list, const Entries &entries)
{
    for (const ZKTStatusLogEntry &entry : entries) {
        XJSON::Object &stored = list.AddObject();
        stored.Add(L"source", XStr(entry.source2.urlPerceived()));
        writeTexts(stored.AddArray(L"joined"), entry.source2.concatURLs());
        if (const XStr *const typed = std::any_cast<XStr>(&entry.source2.userData))
            stored.Add(L"typedDestination", *typed);
        stored.Add(L"destination", entry.fnTo);
        stored.Add(L"encoder", entry.encoderName);
        stored.Add(L"isIncomplete", entry.isIncomplete);
        stored.Add(L"isAboutPlan", entry.isAboutPlan);
        writeTexts(stored.AddArray(L"outputs"), entry.outputs);
        writeTexts(stored.AddArray(L"lines"), entry.entries);
    }
}

Entries readEntries(const XJSON::AnyType &list)
{
    Entries entries;
    for (const XJSON::AnyType &value : list.AsArray()) {
        const XJSON::Object &stored = value.AsObject();
        ZKTStatusLogEntry &entry = entries.emplace_back();
        const XStrList joined = readTexts(stored.Get(L"joined"));
        entry.source2 = joined.IsEmpty() ? QXConvertSource::withURL(stored.Get(L"source").AsString())
                                         : QXConvertSource::joined(joined);
        if (const XStr &typed = stored.Get(L"typedDestination").AsString(); !typed.IsEmpty())
            entry.source2.userData = typed;
        entry.fnTo = stored.Get(L"destination").AsString();
        entry.encoderName = stored.Get(L"encoder").AsString();
        entry.isIncomplete = stored.Get(L"isIncomplete").AsBoolean();
        entry.isAboutPlan = stored.Get(L"isAboutPlan").AsBoolean();
        entry.outputs = readTexts(stored.Get(L"outputs"));
        entry.entries = readTexts(stored.Get(L"lines"));
    }
    return entries;
}

ZKTStatusLogContext readLog(const XJSON::Object &members)
{
    ZKTStatusLogContext log;
    log.titleActionOverride = toQ(members.Get(L"action").AsString());
    log.summary = toQ(members.Get(L"summary").AsString());
    log.batchProfile = members.Get(L"batchProfile").AsString();
    log.isStopped = members.Get(L"isStopped").AsBoolean();
    log.errors = readEntries(members.Get(L"errors"));
    log.infos = readEntries(members.Get(L"information"));
    log.unconverted = readEntries(members.Get(L"unconverted"));
    return log;
}

// A file that can't be read is renamed, since the next log would replace it.
Logs readLogs()
{
    constexpr int64_t maxSize = 64 << 20;
    const std::optional<XJSON::AnyType> stored = XJSON::ReadFile(logPath(), maxSize);
    if (!stored && FileExists(logPath()) && !RenameFile(logPath(), logPath() + L".damaged"))
        AppLogWriteF(L"The damaged status log could not be renamed: %s\n", GetLastErrorText());
    const XJSON::AnyType document = stored.value_or(XJSON::AnyType());
    Logs logs;
    if (document.GetType() == XJSON::Type::Object)   // earlier versions had a single log
        logs.push_back(readLog(document.AsObject()));
    for (const XJSON::AnyType &log : document.AsArray())
        logs.push_back(readLog(log.AsObject()));
    std::erase_if(logs, [](const ZKTStatusLogContext &log) { return log.isEmpty(); });
    return logs;
}

// The sources of a run can be a whole music collection. They have a file of their own, which is read only
// when files are converted again.
XStr sourcesPath()
{
    return GetAppFolderPath(L"UnreadLogSources.jsonl");
}

void writeLogs(const Logs &logs)
{
    XJSON::Array list;
    for (const ZKTStatusLogContext &log : logs) {
        if (log.isEmpty())
            continue;
        XJSON::Object &members = list.AddObject();
        members.Add(L"action", toX(log.titleActionOverride));
        members.Add(L"summary", toX(log.summary));
        members.Add(L"batchProfile", log.batchProfile);
        members.Add(L"isStopped", log.isStopped);
        writeEntries(members.AddArray(L"errors"), log.errors);
        writeEntries(members.AddArray(L"information"), log.infos);
        writeEntries(members.AddArray(L"unconverted"), log.unconverted);
    }
    if (list.Count() == 0) {
        (void)DeleteFile(logPath());       // the log is then shown once more
        (void)DeleteFile(sourcesPath());   // the next log with failures replaces it
    } else if (!XJSON::WriteFile(logPath(), std::move(list))) {
        AppLogWriteF(L"The status log could not be stored: %s\n", GetLastErrorText());
    }
}

// Namings are stored like those of profiles, with which they are compared.
constexpr const wchar_t *NamingKey = L"UnreadLog";

XJSON::Object describeKind(const QXFinishedSource::Output &output)
{
    XRegistryTransaction naming;
    output.settings->fileNaming.serializeToRegKey(NamingKey, naming);
    XJSON::Object kind;
    kind.Add(L"naming", *naming.ApplyTo(XJSON::Object()));
    kind.Add(L"encoder", output.settings->encoder);
    kind.Add(L"options", output.settings->encoderArgsV2.strArgs);
    kind.Add(L"effects", WriteDSPChain(output.settings->dspEffects));
    kind.Add(L"index", output.encoder);
    kind.Add(L"isNew", output.isNew);
    return kind;
}

QXFinishedSource::Output readKind(const XJSON::Object &kind)
{
    XRegistryTransaction naming;   // is not saved
    naming.AddEdits(XJSON::Object(), kind.Get(L"naming"));
    const auto settings = std::make_shared<ZKTMultiEncEntry>();
    settings->encoder = kind.Get(L"encoder").AsString();
    settings->encoderArgsV2.strArgs = kind.Get(L"options").AsString();
    settings->dspEffects = ParseDSPChain(kind.Get(L"effects").AsString());
    settings->fileNaming = ZKTFileNaming::fromRegKey(NamingKey);
    return {{}, static_cast<size_t>(kind.Get(L"index").AsNumber()), settings, kind.Get(L"isNew").AsBoolean()};
}

// Each line is a JSON value, which is much faster than a single large one. Arrays are sources: the path, and
// then the path and the kind of each output. Unsafe outputs have no kind, a replaceable source has its state
// instead, and a former file "true". Objects describe the kinds. A text is the batch profile of the sources
// below it.
void writeSources(const SourcesByProfile &sources)
{
    std::string text;
    const auto addLine = [&](const XJSON::AnyType &value) { text += value.ToString().ToUTF8() + '\n'; };
    std::map<std::pair<std::shared_ptr<const ZKTMultiEncEntry>, bool>, size_t> kinds;
    for (const auto &[profile, ofProfile] : sources) {
        addLine(profile);
        for (const QXFinishedSource &source : ofProfile) {
            XJSON::Array line;
            line.Add(XStr(source.source.urlPerceived()));
            for (const QXFinishedSource::Output &output : source.outputs) {
                const auto [kind, isFirst] = kinds.try_emplace({output.settings, output.isNew}, kinds.size());
                if (isFirst)
                    addLine(describeKind(output));
                line.Add(output.path);
                line.Add(kind->second);
            }
            for (const XStr &path : source.unsafeOutputs) {
                line.Add(path);
                line.Add({});
            }
            if (!source.formerFile.IsEmpty()) {
                line.Add(source.formerFile);
                line.Add(true);
            }
            if (!source.replaceable.IsEmpty()) {
                line.Add(XStr(source.source.urlPerceived()));
                line.Add(source.replaceable.ToText());
            }
            addLine(std::move(line));
        }
    }
    if (!XFile::WriteFileAtomic(sourcesPath(), text.data(), text.size()))
        AppLogWriteF(L"The sources of the run could not be stored: %s\n", GetLastErrorText());
}

// Adds what a later run has made of the source. Files that it skipped keep their state.
void addOutputs(QXFinishedSource &source, const QXFinishedSource &later)
{
    const auto remove = [&](const XStr &path) {
        std::erase_if(source.outputs, [&](const auto &output) { return output.path == path; });
        source.unsafeOutputs.RemoveAll(path);
    };
    for (const QXFinishedSource::Output &output : later.outputs) {
        const bool isKnown = source.unsafeOutputs.Find(output.path) ||
                             std::ranges::find(source.outputs, output.path,
                                               &QXFinishedSource::Output::path) != source.outputs.end();
        if (isKnown && !output.isNew)
            continue;
        remove(output.path);
        source.outputs.push_back(output);
    }
    for (const XStr &path : later.unsafeOutputs) {
        remove(path);
        source.unsafeOutputs.Add(path);
    }
    source.replaceable.Add(later.replaceable);
    source.formerFile = later.formerFile;
}

// Several runs can have had the same source. It is returned once, with the outputs of all of them: what one
// has finished in place must not be changed again for another.
SourcesByProfile readSources()
{
    constexpr bool isUTF16 = false, isUTF8 = true;
    SourcesByProfile sources;
    std::map<std::pair<XStr, XStr>, size_t> positions;   // by profile and path
    XStr profile;
    std::vector<QXFinishedSource::Output> kinds;
    XFile file;
    file.OpenRead(sourcesPath());   // logs of earlier versions have none
    for (XStr text; file.ReadLine(text, isUTF16, isUTF8);) {
        const XJSON::AnyType value = XJSON::Parse(text).value_or(XJSON::AnyType());
        if (value.GetType() == XJSON::Type::Object) {
            kinds.push_back(readKind(value.AsObject()));
            continue;
        }
        if (value.GetType() == XJSON::Type::String) {
            profile = value.AsString();
            continue;
        }
        const XJSON::Array &line = value.AsArray();
        QXFinishedSource source{QXConvertSource::withURL(line.At(0).AsString()), {}};
        for (int64_t i = 1; i < static_cast<int64_t>(line.Count()); i += 2) {
            const XStr &path = line.At(i).AsString();
            const XJSON::AnyType &kind = line.At(i + 1);
            if (kind.GetType() == XJSON::Type::Null)
                source.unsafeOutputs.Add(path);
            else if (kind.GetType() == XJSON::Type::Boolean)
                source.formerFile = path;
            else if (kind.GetType() == XJSON::Type::String)
                source.replaceable = ReplaceableFiles::FromText(kind.AsString());
            else if (const auto number = static_cast<size_t>(kind.AsNumber()); number < kinds.size())
                source.outputs.emplace_back(kinds[number]).path = path;
        }
        std::vector<QXFinishedSource> &ofProfile = sources[profile];
        const auto [position, isFirst] =
            positions.try_emplace({profile, source.source.urlPerceived()}, ofProfile.size());
        if (isFirst)
            ofProfile.push_back(std::move(source));
        else
            addOutputs(ofProfile[position->second], source);
    }
    return sources;
}

size_t removeSeen(Entries &entries, const Entries &seen)
{
    const auto textOf = [](const ZKTStatusLogEntry &entry) {
        XStrList texts = entry.entries;
        texts.RemoveAll(ReconvertMessage);
        texts.Append(entry.source2.concatURLs());
        texts.Append({entry.source2.urlPerceived().c_str(), entry.fnTo.c_str(), entry.encoderName.c_str()});
        return texts.Join(L"\n");
    };
    std::set<XStr> texts;
    for (const ZKTStatusLogEntry &entry : seen)
        texts.insert(textOf(entry));
    return std::erase_if(entries,
                         [&](const ZKTStatusLogEntry &entry) { return texts.contains(textOf(entry)); });
}

// Returns how many entries were removed.
size_t removeSeen(ZKTStatusLogContext &log, const ZKTStatusLogContext &seen)
{
    return removeSeen(log.errors, seen.errors) + removeSeen(log.infos, seen.infos) +
           removeSeen(log.unconverted, seen.unconverted);
}

template <class List>
void append(List &list, const List &added)
{
    list.insert(list.end(), added.begin(), added.end());
}

void addMessages(ZKTStatusLogContext &log, const ZKTStatusLogContext &added)
{
    append(log.errors, added.errors);
    append(log.infos, added.infos);
    append(log.unconverted, added.unconverted);
    log.isStopped = log.isStopped || added.isStopped;
}

// Held while the files are changed, since a logout ends several processes at once. A window that is closing
// must not wait for long, so the files are then changed without it.
class ChangeLock
{
public:
    ChangeLock() : isHeld_(mutex_.LockWithin(2)) {}
    ~ChangeLock()
    {
        if (isHeld_)
            mutex_.Unlock();
    }
    ChangeLock(const ChangeLock &) = delete;
    ChangeLock &operator=(const ChangeLock &) = delete;

private:
    XProcessMutex mutex_{L"UnreadLog"};
    const bool isHeld_;
};

// Deletes what is not left to do any more, since the run has written it. After a complete run, that may be
// under another name, and what it tried again or skipped is left to its own log: pass its destinations.
void removeOutdated(Logs &logs, const std::vector<QXFinishedSource> &run,
                    const XStrList *destinations = nullptr)
{
    std::set<XStr> written, tried;
    std::set<std::tuple<XStr, XStr, XStr>> songs;   // source, encoder and folder
    bool skippedSome = false;
    if (destinations)
        tried.insert(destinations->begin(), destinations->end());
    for (const QXFinishedSource &source : run) {
        for (const QXFinishedSource::Output &output : source.outputs) {
            skippedSome = skippedSome || !output.isNew;
            if (output.isNew)
                written.insert(output.path);
            else if (destinations)
                tried.insert(output.path);
            if (output.isNew && destinations)
                songs.emplace(source.source.urlPerceived(), output.settings->encoder,
                              GetParentFolder(output.path));
        }
    }
    for (std::set<XStr> *const paths : {&written, &tried})
        paths->erase(XStr());   // messages about a whole batch have no output
    const auto wasWritten = [&](const XStr &path) { return written.contains(path); };
    const auto isOutdated = [&](const ZKTStatusLogEntry &entry) {
        return wasWritten(entry.fnTo) ||
               (!entry.outputs.IsEmpty() && std::ranges::all_of(entry.outputs, wasWritten)) ||
               (!entry.isIncomplete && tried.contains(entry.fnTo)) ||
               songs.contains({entry.source2.urlPerceived(), entry.encoderName, GetParentFolder(entry.fnTo)});
    };
    for (ZKTStatusLogContext &log : logs) {
        if (std::erase_if(log.errors, isOutdated) + std::erase_if(log.unconverted, isOutdated) == 0)
            continue;
        std::erase_if(log.infos, isOutdated);
        log.summary.clear();
        if (!log.errors.empty() || !log.unconverted.empty())
            continue;
        // Skipped files may still lack what the stopped run would have added at its end.
        if (!skippedSome || !log.hasNewsForNextStart())
            log.infos.clear();
    }
}

// Adds the sources to those of the profile, and to the others that have them, too.
void addSources(SourcesByProfile &all, const std::vector<QXFinishedSource> &run,
                const std::optional<XStr> &ofProfile = {})
{
    if (ofProfile)
        all.try_emplace(*ofProfile);
    for (auto &[profile, sources] : all) {
        std::set<XStr> known;
        for (const QXFinishedSource &source : sources)
            known.insert(source.source.urlPerceived());
        std::ranges::copy_if(run, std::back_inserter(sources), [&](const QXFinishedSource &source) {
            return profile == ofProfile || known.contains(source.source.urlPerceived());
        });
    }
}

// Another conversion may have finished some of the files while the log was shown.
void removeConverted(std::vector<QXConvertSource> &failed, const XStr &batchProfile)
{
    std::set<XStr> left;
    for (const ZKTStatusLogContext &log : readLogs())
        if (log.batchProfile == batchProfile)
            for (const ZKTStatusLogEntry *const entry : log.entriesToReconvert())
                left.insert(entry->source2.urlPerceived());
    std::erase_if(failed,
                  [&](const QXConvertSource &source) { return !left.contains(source.urlPerceived()); });
}

// Says what "Re-Convert" is about, since the user may have forgotten the run: "3 songs to FLAC in ~/Music".
QString describeOffer(const ZKTStatusLogContext &log)
{
    struct Songs {
        std::set<XStr> sources;
        std::optional<XStr> folder;
    };
    std::map<XStr, Songs> byEncoder;
    for (const ZKTStatusLogEntry *const entry : log.entriesToReconvert()) {
        Songs &songs = byEncoder[entry->encoderName];
        songs.sources.insert(entry->source2.urlPerceived());
        if (WritesFile(entry->fnTo))
            songs.folder = GetSharedFolder(songs.folder.value_or(GetParentFolder(entry->fnTo)), entry->fnTo);
    }
    QStringList offers;
    for (const auto &[encoder, songs] : byEncoder) {
        QString offer = formatCount(std::ssize(songs.sources), "song");
        if (!encoder.IsEmpty())
            offer += (songs.folder ? " to " : " with ") + toQ(encoder);
        if (songs.folder)
            offer += " in " + toQ(HomeRelativeDisplayPath(RemoveTrailingSlashes(*songs.folder)));
        offers << offer;
    }
    return offers.isEmpty() ? QString() : "Left to do: " + offers.join(", ");
}

}   // namespace

void storeStatusLog(ZKTStatusLogContext log, const std::vector<QXFinishedSource> &sources)
{
    const ChangeLock lock;
    Logs logs = readLogs();
    if (logs.empty() && log.isEmpty())
        return;
    SourcesByProfile allSources = logs.empty() ? SourcesByProfile() : readSources();
    removeOutdated(logs, sources);
    std::erase_if(logs, &ZKTStatusLogContext::isEmpty);
    const auto earlier = std::ranges::find(logs, log.batchProfile, &ZKTStatusLogContext::batchProfile);
    if (earlier == logs.end())
        allSources.erase(log.batchProfile);
    const bool canContinue = !log.errors.empty() || !log.unconverted.empty();
    addSources(allSources, sources, canContinue ? std::optional(log.batchProfile) : std::nullopt);
    if (earlier == logs.end()) {
        logs.push_back(std::move(log));
    } else if (!log.isEmpty()) {
        // Appends to the stored log, since several drives can rip at once and each has a log.
        earlier->summary.clear();
        addMessages(*earlier, log);
    }
    writeSources(allSources);
    writeLogs(logs);
}

void replaceStoredStatusLog(const ZKTStatusLogContext &stored, const ZKTStatusLogContext &log,
                            const std::vector<QXFinishedSource> &sources)
{
    const ChangeLock lock;
    Logs logs = readLogs();
    const auto changed = std::ranges::find(logs, stored.batchProfile, &ZKTStatusLogContext::batchProfile);
    if (changed == logs.end() || removeSeen(*changed, stored) == 0)
        return;
    removeOutdated(logs, sources);
    if (changed->summary == stored.summary)
        changed->summary = log.summary;
    addMessages(*changed, log);
    SourcesByProfile allSources = readSources();
    addSources(allSources, sources, stored.batchProfile);
    writeSources(allSources);
    writeLogs(logs);
}

void showStoredStatusLog(StoredReconvertCommand reconvert)
{
    for (ZKTStatusLogContext &log : readLogs()) {
        if (reconvert) {
            log.reconvert = [reconvert, profile = log.batchProfile](std::vector<QXConvertSource> failed,
                                                                    const PanelPtr &panel) {
                removeConverted(failed, profile);
                reconvert(std::move(failed), panel, readSources()[profile], profile);
            };
            log.summary = (log.summary + '\n' + describeOffer(log)).trimmed();
        }
        log.explainReconvert();
        ZKTPanelHostBase *const window = ZKTPanelHostBase::newWindow();
        window->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(std::move(log)));
        window->bringToFront();   // the main window has just been opened, too
    }
}

void deleteFromStoredStatusLog(const ZKTStatusLogContext &seen)
{
    const ChangeLock lock;
    Logs logs = readLogs();
    for (ZKTStatusLogContext &log : logs)
        if (log.batchProfile == seen.batchProfile)   // messages about a whole run are often the same
            removeSeen(log, seen);
    writeLogs(logs);
}

void deleteErrorsOfReplacedFiles(const XStrList &written)
{
    const ChangeLock lock;
    Logs logs = readLogs();
    QXFinishedSource files;
    for (const XStr &path : written)
        files.outputs.push_back({path, 0, nullptr, true});
    removeOutdated(logs, {files});
    writeLogs(logs);
}

void deleteOutdatedStatusLogs(const std::vector<QXFinishedSource> &run, const XStrList &destinations)
{
    const ChangeLock lock;
    Logs logs = readLogs();
    removeOutdated(logs, run, &destinations);
    std::set<XStr> converted;
    for (const QXFinishedSource &source : run)
        converted.insert(source.source.urlPerceived());
    const bool offersSomeAgain = std::ranges::any_of(logs, [&](const ZKTStatusLogContext &log) {
        return std::ranges::any_of(log.entriesToReconvert(), [&](const ZKTStatusLogEntry *entry) {
            return converted.contains(entry->source2.urlPerceived());
        });
    });
    if (offersSomeAgain) {   // for another format or folder
        SourcesByProfile sources = readSources();
        addSources(sources, run);
        writeSources(sources);
    }
    writeLogs(logs);
}
