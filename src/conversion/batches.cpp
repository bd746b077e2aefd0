#include "conversion/batches.h"

#include "core/files.h"
#include "engine/report_recorder.h"

#include <algorithm>
#include <map>

ZKTBatch::ZKTBatch(const QXConversionSpec &spec) : spec_(spec)
{
    for (const QXConversionEntry &entry : spec.entries)
        if (!entry.urlTo.IsEmpty())
            places_.insert(entry.urlTo);
    const bool isContested = std::ranges::any_of(spec.entries, [this](const QXConversionEntry &entry) {
        return places_.count(entry.urlTo) > 1 || places_.contains(entry.convertFrom.urlForConversion);
    });
    for (const ZKTMultiEncEntry &encoder : spec.encoders) {
        clsBatchConversion &batch = *batches_.emplace_back(std::make_unique<clsBatchConversion>());
        batch.BatchLevel = true;
        batch.KeepsSources = spec.encoders.size() > 1 || isContested;
        batch.Begin(WriteDSPChain(encoder.dspEffects), encoder.encoder, encoder.encoderArgsV2.strArgs);
    }
}

std::optional<QXConversionSpec> ZKTBatch::getSecondPass(std::wstring_view codec,
                                                        std::vector<size_t> &origins) const
{
    QXConversionSpec pass;
    std::map<size_t, size_t> places;   // of the encoders that take part
    for (size_t i = 0; i < batches_.size(); ++i) {
        if (const auto wanted = batches_[i]->GetPass(codec)) {
            places[i] = pass.encoders.size();
            ZKTMultiEncEntry &encoder = pass.encoders.emplace_back();
            encoder.encoder = wanted->ConvertTo;
            encoder.encoderArgsV2.strArgs = wanted->EncoderArgs;
        }
    }
    origins.clear();
    for (size_t i = 0; i < spec_.entries.size(); ++i) {
        const QXConversionEntry &entry = spec_.entries[i];
        if (!places.contains(entry.encoder) || entry.hadErrors)
            continue;
        for (const XStr &file : entry.outputs) {
            QXConversionEntry &output = pass.entries.emplace_back();
            output.convertFrom = QXConvertSource::withURL(file);
            output.encoder = places[entry.encoder];
            output.sourceSizeBytes = static_cast<uint64_t>(GetFileSize(file));
            origins.push_back(i);
        }
    }
    return pass.entries.empty() ? std::nullopt : std::optional(std::move(pass));
}

std::vector<STPassDSPListFiles> ZKTBatch::makeFileListFor(size_t encoder) const
{
    std::map<XStr, bool> sourcesDone;
    for (const QXConversionEntry &entry : spec_.entries) {
        const XStr &path = entry.convertFrom.urlForConversion;
        const auto [source, isNew] = sourcesDone.emplace(path, !places_.contains(path));
        source->second = source->second && entry.isDone && places_.count(entry.urlTo) <= 1;
    }
    const auto orNone = [](const XStr &path) { return path.IsEmpty() ? XStr(L"-") : path; };
    std::vector<STPassDSPListFiles> files;
    for (const QXConversionEntry &entry : spec_.entries) {
        if (entry.encoder != encoder)
            continue;
        STPassDSPListFiles &file = files.emplace_back();
        file.in = orNone(entry.convertFrom.urlForConversion);
        file.out = orNone(entry.urlTo);
        file.conversionhaderrors = entry.hadErrors;
        // Of joined files the list knows only the first.
        file.sourceIsDone =
            entry.convertFrom.concatURLs.IsEmpty() && sourcesDone[entry.convertFrom.urlForConversion];
    }
    return files;
}

XStrList ZKTBatch::finish()
{
    StdReportRecorder recorder;
    for (size_t i = 0; i < batches_.size(); ++i)
        batches_[i]->End(makeFileListFor(i), recorder.Report());
    return recorder.GetErrors();
}
