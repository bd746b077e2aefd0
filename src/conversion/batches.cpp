#include "conversion/batches.h"

#include "conversion/process.h"
#include "core/files/file_numbers.h"
#include "engine/queries/report_recorder.h"

#include <algorithm>
#include <set>

// Returns whether an output may replace a source or another output, or whether several entries read the same
// file, for example because one of them names a symbolic link to it.
static bool HaveCommonFiles(const std::vector<QXConversionEntry> &entries)
{
    FileNumbers numbers;
    std::set<size_t> outputs, sources;
    return std::ranges::any_of(entries, [&](const QXConversionEntry &entry) {
        return (!entry.urlTo.IsEmpty() &&
                (FileExists(entry.urlTo) || !outputs.insert(numbers.Of(entry.urlTo)).second)) ||
               std::ranges::any_of(entry.convertFrom.files(), [&](const XStr &path) {
                   return !sources.insert(numbers.Of(path)).second;
               });
    });
}

ZKTBatch::ZKTBatch(const QXConversionSpec &spec) : spec_(spec)
{
    const bool keepsSources = spec.encoders.size() > 1 || HaveCommonFiles(spec.entries);
    for (const ZKTMultiEncEntry &encoder : spec.encoders) {
        clsBatchConversion &batch = *batches_.emplace_back(std::make_unique<clsBatchConversion>());
        batch.BatchLevel = true;
        batch.DeletesSourcesAtEnd = keepsSources;
        for (const QXConversionEntry &entry : spec.entries)
            if (&spec.encoders[entry.encoder] == &encoder)
                batch.Replaceable.Add(entry.replaceable);
        batch.Begin(WriteDSPChain(encoder.dspEffects), encoder.encoder, encoder.encoderArgsV2.strArgs);
    }
}

std::optional<QXConversionSpec> ZKTBatch::getSecondPass(BatchPass kind, std::vector<size_t> &origins) const
{
    QXConversionSpec pass;
    std::map<size_t, size_t> passEncoders;   // maps the encoders of the request to those of the pass
    for (size_t i = 0; i < batches_.size(); ++i) {
        if (const auto batchPass = batches_[i]->GetPass(kind)) {
            passEncoders[i] = pass.encoders.size();
            ZKTMultiEncEntry &encoder = pass.encoders.emplace_back();
            encoder.encoder = batchPass->ConvertTo;
            encoder.encoderArgsV2.strArgs = batchPass->EncoderArgs;
        }
    }
    origins.clear();
    FileNumbers numbers;
    // Outputs may have replaced one another. No two workers may tag the same file.
    std::set<size_t> taggedFiles;
    for (size_t i = 0; i < spec_.entries.size(); ++i) {
        const QXConversionEntry &entry = spec_.entries[i];
        if (!passEncoders.contains(entry.encoder) || entry.hadErrors || entry.justCopy)
            continue;
        for (const XStr &file : entry.outputs) {
            if (!taggedFiles.insert(numbers.Of(file)).second)
                continue;
            QXConversionEntry &output = pass.entries.emplace_back();
            output.convertFrom = QXConvertSource::withURL(file);
            output.encoder = passEncoders[entry.encoder];
            output.sourceSizeBytes = static_cast<uint64_t>(GetFileSize(file));
            origins.push_back(i);
        }
    }
    return pass.entries.empty() ? std::nullopt : std::optional(std::move(pass));
}

// Returns the sources that must not be deleted: those that were replaced by an output or have changed since
// the conversion started, and those with an output that is missing or was replaced by another one.
static std::set<size_t> FindSourcesToKeep(const QXConversionSpec &spec, FileNumbers &numbers)
{
    std::multiset<size_t> outputs;
    for (const QXConversionEntry &entry : spec.entries)
        for (const XStr &path : entry.isDone ? entry.outputs : XStrList{entry.urlTo.c_str()})
            outputs.insert(numbers.Of(path));   // a failed conversion may have written its file

    std::set<size_t> sourcesToKeep;
    for (const QXConversionEntry &entry : spec.entries) {
        const bool isDone = entry.isDone && !entry.sourceIsFlawed &&
                            std::ranges::all_of(entry.outputs, [&](const XStr &path) {
                                return outputs.count(numbers.Of(path)) == 1 && GetFileSize(path) > 0;
                            });
        for (const XStr &path : entry.convertFrom.files())
            if (const size_t source = numbers.Of(path);
                !isDone || outputs.contains(source) || !entry.sources.Contains(path))
                sourcesToKeep.insert(source);
    }
    return sourcesToKeep;
}

// Some encoders write several files. If an effect has removed the output, an older file may still have its
// path, so that path is not listed.
static XStrList ListOutputs(const QXConversionEntry &entry)
{
    if (!entry.outputs.IsEmpty())
        return entry.outputs;
    const bool isMissing = entry.urlTo.IsEmpty() || (entry.isDone && WritesFile(entry.urlTo));
    return {isMissing ? L"-" : entry.urlTo.c_str()};
}

std::vector<STPassDSPListFiles> ZKTBatch::makeFileListFor(size_t encoder) const
{
    FileNumbers numbers;
    const std::set<size_t> sourcesToKeep = FindSourcesToKeep(spec_, numbers);
    std::vector<STPassDSPListFiles> files;
    for (const QXConversionEntry &entry : spec_.entries) {
        if (entry.encoder != encoder)
            continue;
        STPassDSPListFiles file;
        file.in = entry.convertFrom.urlForConversion();
        if (file.in.IsEmpty())
            file.in = L"-";
        file.conversionhaderrors = entry.hadErrors;
        // The list contains only the first of several joined files, so they are never deleted.
        file.sourceIsDone =
            entry.convertFrom.concatURLs().IsEmpty() && !sourcesToKeep.contains(numbers.Of(file.in));
        for (const XStr &output : ListOutputs(entry)) {
            file.out = output;
            files.push_back(file);
        }
    }
    return files;
}

XStrList ZKTBatch::finish(const XStr &quitEvent, XStrList &infos)
{
    StdReportRecorder recorder;
    for (size_t i = 0; i < batches_.size(); ++i) {
        // Only effects use the list, and creating it takes a while for a whole collection.
        const bool hasEffects = !spec_.encoders[i].dspEffects.empty() || !batches_[i]->DSPEffects.IsEmpty();
        batches_[i]->End(hasEffects ? makeFileListFor(i) : std::vector<STPassDSPListFiles>(),
                         recorder.Report(), quitEvent);
    }
    infos = recorder.GetInfos();
    return recorder.GetErrors();
}
