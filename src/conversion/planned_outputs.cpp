#include "conversion/planned_outputs.h"

#include "conversion/conditional_encoding.h"
#include "conversion/process.h"
#include "core/files/files.h"
#include "engine/no_file.h"
#include "engine/unchanged_copy.h"
#include "naming/variables.h"

#include <algorithm>
#include <map>
#include <set>

PlannedOutputs::PlannedOutputs(const ZKTMultiEncEntry &output)
    : encoderOptions_(output.encoderArgsV2.strArgs), keepsLength_(KeepSound(output.dspEffects))
{
    (void)LoadEncoder(output.encoder, encoder_, {});   // without it, no files are planned
    if (!encoder_.Has(Property::SendRawUnCompressed))
        effectChain_ = WriteDSPChain(output.dspEffects);
    DSPChain previous;
    for (const ChainEffect &effect : output.dspEffects) {
        if (clQxDSP module; LoadDSP(effect.Path, module, {})) {
            // An effect that changes tags exports the picture before it applies its last rules.
            const bool exportsPicture = !effectChain_.IsEmpty() && module.Has(Property::ChangesOnlyTags);
            effects_.push_back(
                {std::move(module), effect.Options, exportsPicture ? WriteDSPChain(previous) : effectChain_});
        }
        previous.push_back(effect);
    }
}

void PlannedOutputs::AddFilesTo(ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo)
{
    if (entry.justCopy)   // no encoder runs
        entry.companions = ListCopiedCompanions(entry.source2.urlForConversion(), entry.destination);
    else
        ListOfEncoder(entry) = QueryFiles(encoder_, encoderOptions_, effectChain_, entry, getInfo);
    for (Effect &effect : effects_) {
        XStrList &files =
            effect.Module.Has(Property::WritesForWholeBatch) ? entry.batchFiles : entry.furtherFiles;
        const XStrList written = QueryFiles(effect.Module, effect.Options, effect.TagEffects, entry, getInfo);
        files.Append(written);
        if (effect.Module.Has(Property::WritesBesideSkipped))
            entry.folderFiles.Append(written);
    }
}

void PlannedOutputs::AddFolderFilesTo(ZKTCheckFileNamesEntry &entry)
{
    for (Effect &effect : effects_)
        if (effect.Module.Has(Property::WritesBesideSkipped))
            entry.folderFiles.Append(QueryFiles(effect.Module, effect.Options, {}, entry, nullptr));
    entry.furtherFiles = entry.folderFiles;
}

void PlannedOutputs::UpdateOwnFiles(ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo)
{
    if (entry.ownFiles.IsEmpty())
        return;
    const XStr first = entry.ownFiles[0];
    entry.ownFiles = QueryFiles(encoder_, encoderOptions_, effectChain_, entry, getInfo(), true);
    // The other image may have been made from the same disc with other effects.
    entry.avoidsOtherSong =
        !entry.ownFiles.Find(first) && FileExists(first) && !FileExists(entry.ownFiles[0]);
}

// Tasks that process the source itself only write pictures, or move files.
XStrList &PlannedOutputs::ListOfEncoder(ZKTCheckFileNamesEntry &entry)
{
    if (WritesFile(entry.destination))
        return entry.companions;
    return encoder_.Has(Property::SendRawUnCompressed) ? entry.furtherFiles : entry.ownFiles;
}

template <class Handle>
XStrList PlannedOutputs::QueryFiles(Handle &module, const XStr &options, const XStr &effectChain,
                                    ZKTCheckFileNamesEntry &entry, const QXMediaFileInfo *info,
                                    bool knowsAllSources) const
{
    STQxAudioInfo audio;
    STPlannedOutputs planned;
    planned.KnowsAllSources = knowsAllSources;
    STQxEncoderFluid &conversion = planned.Conversion;
    conversion.Source = entry.source2.urlForConversion();
    conversion.FinalDestination = entry.destination.IsEmpty() ? XStr(NoOutputPath) : entry.destination;
    conversion.Destination = conversion.FinalDestination;
    conversion.Args = options;
    if (info) {
        audio = info->AudioInfo;
        if (!keepsLength_ || !entry.source2.concatURLs().IsEmpty())
            audio.Lengthmsec = 0;   // that of the output is not known
        conversion.Info = &audio;
        NTag tags = info->IDTags;
        NamingApplyTagEffects(tags, effectChain, conversion.Source);
        conversion.TagData = tags.ToRaw();
        conversion.PropsData = info->MediaProps.ToRaw();
    }
    STModuleValue value;
    value.Text1 = options;
    value.Data = &planned;
    if (!module.Get(Property::PlannedOutputs, value))
        return {};
    entry.originals.merge(planned.Originals);
    if (!planned.NewPath.IsEmpty())
        entry.newPath = planned.NewPath;
    return planned.Files;
}

// Asks without the file's information first, because reading it takes time and most modules never write
// additional files.
template <class Handle>
XStrList PlannedOutputs::QueryFiles(Handle &module, const XStr &options, const XStr &effectChain,
                                    ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo) const
{
    const XStrList files = QueryFiles(module, options, effectChain, entry, nullptr);
    return files.IsEmpty() ? files : QueryFiles(module, options, effectChain, entry, getInfo());
}

// Each encoder writes its own playlist. If several want the same name, the later ones get numbers.
static void NumberPlaylists(ZKTCheckFilenamesState &state)
{
    std::map<XStr, std::set<size_t>> encoders;   // by the path of their playlists
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        for (const XStr &path : entry.batchFiles)
            encoders[path].insert(entry.encoder);
    for (ZKTCheckFileNamesEntry &entry : state.entries) {
        for (XStr &path : entry.batchFiles) {
            const std::set<size_t> &all = encoders[path];
            const auto number = std::distance(all.begin(), all.find(entry.encoder)) + 1;
            path = MakeNumberedPath(path, static_cast<int>(number));
        }
    }
}

void AddPlaylists(ZKTCheckFilenamesState &state, std::vector<PlannedOutputs> &planned)
{
    std::vector<bool> hasFirst(planned.size());
    for (ZKTCheckFileNamesEntry &entry : state.entries) {
        if (hasFirst[entry.encoder]) {
            entry.batchFiles.Clear();
            continue;
        }
        hasFirst[entry.encoder] = true;
        const auto skipped = std::ranges::find_if(state.skipped, [&](const ZKTSkippedSource &source) {
            return source.encoder == entry.encoder && !source.existingOutput.IsEmpty();
        });
        if (skipped == state.skipped.end() || skipped->userData > entry.userData)
            continue;
        ZKTCheckFileNamesEntry existing = {.source2 = skipped->source2,
                                           .destination = skipped->existingOutput};
        const QXMediaFileInfo info = QXMediaFileInfo::readLiteInfoFromOutput(
            skipped->existingOutput, skipped->source2.urlForConversion());
        planned[entry.encoder].AddFilesTo(existing, [&] { return &info; });
        entry.batchFiles = existing.batchFiles;
    }
    NumberPlaylists(state);
    for (ZKTCheckFileNamesEntry &entry : state.entries)
        entry.furtherFiles.Append(entry.batchFiles);
}
