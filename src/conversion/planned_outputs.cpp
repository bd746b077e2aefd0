/*
 * Finds out which files a conversion will write besides its destination by describing the
 * conversion to the encoder and effect modules without running it. The constructor loads the
 * modules of one output; AddFilesTo then asks them for each entry and sorts the answers into the
 * lists of that entry. UpdateOwnFiles and AddPlaylists need the results for all entries and so
 * come afterwards. AddPlaylists and NumberPlaylists use the encoder number of an entry as the
 * index into the planned outputs.
 */
#include "conversion/planned_outputs.h"

#include "conversion/conditional_encoding.h"
#include "conversion/process.h"
#include "core/files/files.h"
#include "engine/no_file.h"
#include "engine/unchanged_copy.h"
#include "naming/variables.h"

#include <algorithm>
#include <set>

PlannedOutputs::PlannedOutputs(const ZKTMultiEncEntry &output)
    : encoderOptions_(output.encoderArgsV2.strArgs), keepsLength_(KeepSound(output.dspEffects))
{
    (void)LoadEncoder(output.encoder, encoder_, {});   // without it, no files are planned
    // For an encoder with this property the chain stays empty, so the tags in its queries are left
    // unchanged. Its effects are still loaded and asked below.
    if (!encoder_.Has(Property::SendRawUnCompressed))
        effectChain_ = WriteDSPChain(output.dspEffects);
    // The effects before the current one, including those whose module could not be loaded.
    DSPChain previous;
    for (const ChainEffect &effect : output.dspEffects) {
        if (clQxDSP module; LoadDSP(effect.Path, module, {})) {
            // An effect that changes tags exports the picture before it applies its last rules.
            const bool exportsPicture = !effectChain_.IsEmpty() && module.Has(Property::ChangesOnlyTags);
            // For a chain A, B, C in which only B changes just tags, B is asked with the tags
            // after A, while A and C are asked with those after the whole chain.
            effects_.push_back(
                {std::move(module), effect.Options, exportsPicture ? WriteDSPChain(previous) : effectChain_});
        }
        previous.push_back(effect);
    }
}

void PlannedOutputs::AddFilesTo(ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo)
{
    // A plain copy skips the query to the encoder, but the effects below are still asked.
    if (entry.justCopy)   // no encoder runs
        entry.companions = ListCopiedCompanions(entry.source2.urlForConversion(), entry.destination);
    else
        ListOfEncoder(entry) = QueryFiles(encoder_, encoderOptions_, effectChain_, entry, getInfo);
    for (Effect &effect : effects_) {
        XStrList &files =
            effect.Module.Has(Property::WritesForWholeBatch) ? entry.batchFiles : entry.furtherFiles;
        const XStrList written = QueryFiles(effect.Module, effect.Options, effect.TagEffects, entry, getInfo);
        files.Append(written);
        // Such files are in two lists: the one chosen above and folderFiles.
        if (effect.Module.Has(Property::WritesBesideSkipped))
            entry.folderFiles.Append(written);
    }
}

void PlannedOutputs::AddFolderFilesTo(ZKTCheckFileNamesEntry &entry)
{
    // The null pointer selects the overload that asks once, without tags or audio information.
    for (Effect &effect : effects_)
        if (effect.Module.Has(Property::WritesBesideSkipped))
            entry.folderFiles.Append(QueryFiles(effect.Module, effect.Options, {}, entry, nullptr));
    // This replaces the list, so that an entry for a skipped source has no other further files.
    entry.furtherFiles = entry.folderFiles;
}

void PlannedOutputs::UpdateOwnFiles(ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo)
{
    if (entry.ownFiles.IsEmpty())
        return;
    // The query below replaces the list, so the old first name is kept for the comparison. The
    // flag becomes true only if that file exists, is no longer among the names, and the new first
    // name is still free.
    const XStr first = entry.ownFiles[0];
    entry.ownFiles = QueryFiles(encoder_, encoderOptions_, effectChain_, entry, getInfo(), true);
    // The other image may have been made from the same disc with other effects.
    entry.avoidsOtherSong =
        !entry.ownFiles.Find(first) && FileExists(first) && !FileExists(entry.ownFiles[0]);
}

// Tasks that process the source itself only write pictures, or move files.
XStrList &PlannedOutputs::ListOfEncoder(ZKTCheckFileNamesEntry &entry)
{
    // The list depends on what the encoder does: files beside a written destination are
    // companions, those of a task on the source are further files, and the rest are the entry's
    // own.
    if (WritesFile(entry.destination))
        return entry.companions;
    return encoder_.Has(Property::SendRawUnCompressed) ? entry.furtherFiles : entry.ownFiles;
}

template <class Handle>
XStrList PlannedOutputs::QueryFiles(Handle &module, const XStr &options, const XStr &effectChain,
                                    ZKTCheckFileNamesEntry &entry, const QXMediaFileInfo *info,
                                    bool knowsAllSources) const
{
    // The conversion refers to this variable by address, so it must live until the module has
    // answered.
    STQxAudioInfo audio;
    STPlannedOutputs planned;
    planned.KnowsAllSources = knowsAllSources;
    STQxEncoderFluid &conversion = planned.Conversion;
    conversion.Source = entry.source2.urlForConversion();
    // The worker gets the same placeholder for an empty destination, so modules see the same path
    // here as in the real run.
    conversion.FinalDestination = entry.destination.IsEmpty() ? XStr(NoOutputPath) : entry.destination;
    conversion.Destination = conversion.FinalDestination;
    conversion.Args = options;
    if (info) {
        audio = info->AudioInfo;
        // The source's length holds only if the effects keep the sound and no files are joined.
        // Otherwise 0 stands for unknown.
        if (!keepsLength_ || !entry.source2.concatURLs().IsEmpty())
            audio.Lengthmsec = 0;   // that of the output is not known
        conversion.Info = &audio;
        // The effects change a copy, because the caller's information is used again for other
        // modules.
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
    // Besides returning its files, a module can add originals and a new path. An empty path leaves
    // the one from an earlier module in place.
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
    // The second answer replaces the first, since names can depend on tags. Only here is getInfo
    // called.
    return files.IsEmpty() ? files : QueryFiles(module, options, effectChain, entry, getInfo());
}

void PlannedOutputs::FindBatchFileName(STBatchFileName &file)
{
    // The module answers by changing the caller's structure. The first effect that knows the
    // property decides, and the rest aren't asked.
    STModuleValue value;
    value.Data = &file;
    for (Effect &effect : effects_)
        if (effect.Module.Get(Property::BatchFileName, value))
            return;
}

// An existing playlist may list other files, and each encoder writes its own. Then they get numbers.
static void NumberPlaylists(ZKTCheckFilenamesState &state, std::vector<PlannedOutputs> &planned)
{
    // Shared by all encoders: Outputs is filled anew for each, while Taken grows with the names
    // chosen so far.
    STBatchFileName file;
    for (size_t encoder = 0; encoder < planned.size(); ++encoder) {
        file.Outputs.Clear();
        for (const ZKTCheckFileNamesEntry &entry : state.entries)
            if (entry.encoder == encoder && WritesFile(entry.destination))
                file.Outputs.Add(entry.destination);
        // Existing outputs of skipped sources count as well, because the playlist lists them
        // together with the new files.
        for (const ZKTSkippedSource &source : state.skipped)
            if (source.encoder == encoder && !source.existingOutput.IsEmpty())
                file.Outputs.Add(source.existingOutput);
        // Collected separately and merged into Taken after the loop, so these names are passed on
        // to later encoders but not to this one.
        std::set<XStr> own;
        for (ZKTCheckFileNamesEntry &entry : state.entries) {
            if (entry.encoder != encoder)
                continue;
            if (file.Outputs.IsEmpty())   // a task that writes no song
                entry.batchFiles.Clear();
            for (XStr &path : entry.batchFiles) {
                file.Path = path;
                planned[encoder].FindBatchFileName(file);
                // A note appears only if an existing playlist is the reason for the new name and
                // the new name is free. A change because of another encoder's playlist stays
                // silent.
                if (file.Path != path && FileExists(path) && !FileExists(file.Path))
                    state.notes.Add(L"'" + path + L"' lists other files, so the new playlist is '" +
                                    GetFileName(file.Path) + L"'.");
                path = file.Path;
                own.insert(path);
            }
        }
        file.Taken.merge(own);
    }
}

void AddPlaylists(ZKTCheckFilenamesState &state, std::vector<PlannedOutputs> &planned)
{
    std::vector<bool> hasFirst(planned.size());
    for (ZKTCheckFileNamesEntry &entry : state.entries) {
        // Only the first entry of each encoder keeps its playlists; later ones would name the same
        // playlist after a different song.
        if (hasFirst[entry.encoder]) {
            entry.batchFiles.Clear();
            continue;
        }
        hasFirst[entry.encoder] = true;
        const auto skipped = std::ranges::find_if(state.skipped, [&](const ZKTSkippedSource &source) {
            return source.encoder == entry.encoder && !source.existingOutput.IsEmpty();
        });
        // A skipped source with a higher userData comes after this entry, so the playlist is still
        // named after the entry.
        if (skipped == state.skipped.end() || skipped->userData > entry.userData)
            continue;
        ZKTCheckFileNamesEntry existing = {.source2 = skipped->source2,
                                           .destination = skipped->existingOutput};
        const QXMediaFileInfo info = QXMediaFileInfo::readLiteInfoFromOutput(
            skipped->existingOutput, skipped->source2.urlForConversion());
        planned[entry.encoder].AddFilesTo(existing, [&] { return &info; });
        entry.batchFiles = existing.batchFiles;
    }
    // This must precede the loop below, which copies the names into furtherFiles; later changes to
    // batchFiles would not reach them.
    NumberPlaylists(state, planned);
    for (ZKTCheckFileNamesEntry &entry : state.entries)
        entry.furtherFiles.Append(entry.batchFiles);
}
