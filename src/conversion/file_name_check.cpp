#include "conversion/file_name_check.h"

#include "conversion/conditional_encoding.h"
#include "core/files/file_numbers.h"
#include "core/threads/abort.h"

#include <algorithm>
#include <utility>

void ZKTCheckFilenamesState::findExisting()
{
    alreadyExists.clear();
    FileNumbers numbers;
    std::map<size_t, std::wstring_view> planned;
    for (ZKTCheckFileNamesEntry &entry : entries) {
        KL::checkAbort();
        const XFileName &path = entry.destination;
        entry.existing = {};
        if (path.IsEmpty())
            continue;
        entry.existing.Add(path);
        const auto [first, isNew] = planned.emplace(numbers.Of(path), path);
        if (!isNew || FileExists(path))
            alreadyExists.insert({first->second, path});   // two ways to write the same name, perhaps
    }
}

size_t ZKTCheckFilenamesState::numItemsChecked() const
{
    return static_cast<size_t>(std::ranges::count(entries, true, &ZKTCheckFileNamesEntry::checked));
}

XStr ZKTCheckFilenamesState::listUnnamed() const
{
    constexpr size_t mostListed = 10;
    XStrList lines;
    for (size_t i = 0; i < std::min(unnamed.Count(), mostListed); ++i)
        lines.Add(unnamed[i]);
    if (unnamed.Count() > mostListed)
        lines.Add(XStr::Printf(L"... and %u more", unnamed.Count() - mostListed));
    return lines.Join(L"\n");
}

QXConversionSpec ZKTCheckFilenamesState::takeSpec()
{
    QXConversionSpec spec;
    spec.encoders = encoders;
    spec.entries.reserve(numItemsChecked());
    for (ZKTCheckFileNamesEntry &planned : std::exchange(entries, {})) {
        if (!planned.checked)
            continue;
        QXConversionEntry &entry = spec.entries.emplace_back();
        entry.convertFrom = std::move(planned.source2);
        entry.urlTo = std::move(planned.destination);
        entry.replaceable = std::move(planned.existing);
        entry.encoder = planned.encoder;
        entry.justCopy = planned.justCopy;
        entry.sourceSizeBytes = planned.sourceSizeBytes;
    }
    return spec;
}

namespace
{

bool WritesIntoFolder(const ZKTMultiEncEntry &output)
{
    return !output.encoderDesc() || !output.encoderDesc()->disableConvertToFolder;
}

// Empty for an encoder that writes no file; nothing when the naming gives no name.
std::optional<XFileName> FindDestination(ZKTMultiEncEntry &output, const SourceToName &source,
                                         const XStr &path, const QXMediaFileInfo *info)
{
    if (!WritesIntoFolder(output))
        return XFileName();
    if (source.destinationUser)
        return output.fileNaming.fullPathForSubPath(*source.destinationUser, path, output.outputExtension());
    return output.fileNaming.fullPathForSource(path, info, output.outputExtension());
}

void AddOutputs(ZKTCheckFilenamesState &state, const std::vector<QXConditionalEncoding> &rules,
                const SourceToName &source, size_t index, bool needsInfo)
{
    using Action = QXConditionalEncoding::Action;
    const XStr &path = source.namingURL.IsEmpty() ? source.source2.urlPerceived() : source.namingURL;
    std::shared_ptr<const QXMediaFileInfo> info = source.info;
    if (needsInfo && !info)
        info = std::make_shared<QXMediaFileInfo>(QXMediaFileInfo::readLiteInfoFromFile(path));
    const auto size = static_cast<uint64_t>(std::max<int64_t>(GetFileSize(path), 0));

    for (size_t encoder = 0; encoder < state.encoders.size(); ++encoder) {
        std::optional<XFileName> destination =
            FindDestination(state.encoders[encoder], source, path, info.get());
        if (!destination) {
            state.unnamed.Add(source.source2.perceivedFilename());
            return;
        }
        const Action action =
            rules[encoder].decide(source.source2.urlForConversion(), info.get(), *destination);
        if (action != Action::Skip)
            state.entries.push_back(
                {true, action == Action::Copy, source.source2, *destination, {}, size, encoder, index});
    }
}

}   // namespace

ZKTCheckFilenamesState CheckFileNames(const std::vector<SourceToName> &sources,
                                      std::vector<ZKTMultiEncEntry> encoders)
{
    ZKTCheckFilenamesState state;
    state.encoders = std::move(encoders);
    std::vector<QXConditionalEncoding> rules;
    bool needsInfo = false;
    for (ZKTMultiEncEntry &output : state.encoders) {
        output.updateNamingVariables();
        needsInfo |= rules.emplace_back(output.dspEffects).needMetaFromFiles();
        needsInfo |= WritesIntoFolder(output) && output.fileNaming.needsMetaFromFiles();
    }
    state.entries.reserve(sources.size() * state.encoders.size());
    for (size_t i = 0; i < sources.size(); ++i) {
        KL::checkAbort();
        AddOutputs(state, rules, sources[i], i, needsInfo);
    }
    state.findExisting();
    return state;
}
