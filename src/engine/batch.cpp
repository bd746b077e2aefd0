/*
 * Splits the effects of a batch between its workers, further passes and the time after the last
 * conversion. Begin creates the shared folder and prepares the chain; what PrepareDSPChain removes
 * is kept in members for GetPass and DeleteSources. CommandLine hands the remaining chain to the
 * workers, and End offers the list of files to those same effects. End also removes the folder, so
 * whatever the effects need from it has to be read before End returns.
 */
#include "engine/batch.h"

#include "core/clock.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/effect_context.h"
#include "engine/module_lookup.h"
#include "engine/worker_command.h"
#include "tags/tag.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <set>

#include <sys/stat.h>

namespace
{

// Removes the effects that have the property from the chain.
DSPChain TakeOut(DSPChain &chain, Property::Name property)
{
    // The partition is stable, so both the effects that stay and those returned keep their order
    // in the chain.
    const auto taken = std::stable_partition(chain.begin(), chain.end(), [&](const ChainEffect &effect) {
        return !GetEffectProperty(effect, property);
    });
    DSPChain effects(taken, chain.end());
    chain.erase(taken, chain.end());
    return effects;
}

// Takes the effect with this property out of the chain and returns the further pass that replaces it. Returns
// nothing if this batch already is that pass.
std::optional<STBatchPass> TakeOutPass(DSPChain &chain, Property::Name property, const XStr &convertTo)
{
    // TakeOut erases from the chain that this loop walks, so the function has to return at once.
    // Index 0 exists, since the current effect has the property. All effects with the property are
    // removed, but the pass gets the options of the first.
    for (const ChainEffect &effect : chain)
        if (const auto encoder = GetEffectProperty(effect, property);
            encoder && !convertTo.Equals(*encoder, true))
            return STBatchPass{*encoder, TakeOut(chain, property)[0].Options, false};
    return std::nullopt;
}

bool MeasuresAlbums(const DSPChain &chain)
{
    return std::ranges::any_of(chain, [](const ChainEffect &effect) {
        return GetEffectProperty(effect, Property::MeasuresAlbums).has_value();
    });
}

// Returns the effects that delete sources. They stay in the chain, but only the batch reports which sources
// were kept.
DSPChain ShareDeletion(DSPChain &chain)
{
    DSPChain effects;
    for (ChainEffect &effect : chain) {
        if (!GetEffectProperty(effect, Property::DeletesSource))
            continue;
        // The copy is made before the option is added, so the workers' effects are quiet and those
        // of the batch are not.
        effects.push_back(effect);
        effect.Options += L" -quiet";
    }
    return effects;
}

// Two files become file1_in, file1_out, file2_in, file2_out, with optional elements after them.
// FinishedBatch starts a new entry at each "_in", so that element has to come first. Flags have no
// value; their presence means true.
NTag ListFiles(const std::vector<STPassDSPListFiles> &files)
{
    NTag list;
    int number = 0;
    for (const STPassDSPListFiles &file : files) {
        const XStr name = XStr::Printf(L"file%d_", ++number);
        list.Add(name + L"in", file.in);
        list.Add(name + L"out", file.out);
        if (!file.outtmp.IsEmpty())
            list.Add(name + L"outtmp", file.outtmp);
        if (!file.planned.IsEmpty())
            list.Add(name + L"planned", file.planned);
        if (file.conversionhaderrors)
            list.Add(name + L"conversionhaderrors", {});
        if (file.isFromEarlierRun)
            list.Add(name + L"earlier", {});
        if (file.isOfRepeatedRun)
            list.Add(name + L"repeated", {});
    }
    return list;
}

}   // namespace

XStr GetBatchFolder(uint32_t batchId)
{
    return XStr::Printf(L"%sQx%u/", GetTempFolder(), batchId);
}

bool clsBatchConversion::Begin(const XStr &chain, const XStr &convertTo, const XStr &encoderArgs)
{
    // The error is stored at once and put back into errno at the end, because preparing the chain
    // can overwrite errno. The chain is prepared even without a folder, so that the files can
    // still be converted.
    folderError_ = CreateFolder() ? 0 : errno;
    DSPEffects = PrepareDSPChain(chain, convertTo, encoderArgs);
    ConvertTo = convertTo;
    EncoderArgs = encoderArgs;
    errno = folderError_;
    return folderError_ == 0;
}

bool clsBatchConversion::CreateFolder()
{
    RemoveFolder();
    for (uint32_t id = GetTickCountMs();; ++id) {
        // The mask keeps the id within 31 bits. A count of 0x80000000 would give 0, which becomes
        // 1.
        const uint32_t candidate = std::max(id & INT32_MAX, 1u);   // 0 means that there is no batch
        const XStr folder = GetBatchFolder(candidate);
        // Creating the folder is also the test whether the id is free: mkdir fails with EEXIST if
        // another batch has it, and the next id is tried. Checking first would let two processes
        // choose the same id. Other errors would recur with each id, so they end the search.
        if (mkdir(PathToOS(folder).c_str(), 0700) == 0) {
            BatchID = candidate;
            folder_ = folder;
            return true;
        }
        if (errno != EEXIST)
            return false;
    }
}

// Does nothing without a folder, so the destructor can call it after End.
void clsBatchConversion::RemoveFolder()
{
    if (!folder_.IsEmpty())
        DeleteFolderContents(folder_, true);
    folder_.Clear();
    BatchID = 0;
}

XStr clsBatchConversion::PrepareDSPChain(const XStr &text, const XStr &convertTo, const XStr &encoderArgs)
{
    clQxEncoder encoder;
    // Without the encoder its properties are unknown, so the chain stays as it is and no effect is
    // taken out.
    if (!LoadEncoder(convertTo, encoder, {}))
        return text;
    DSPChain chain = ParseDSPChain(text);
    const bool measuresAlbums = HasEarlierFiles && MeasuresAlbums(chain);
    // For a lossless encoder without copies or albums that have earlier files, the measuring
    // effect stays in the chain and no pass is made.
    if (BatchLevel && (HasCopies || measuresAlbums || !encoder.Has(Property::IsLossless, encoderArgs)))
        measuring_ = TakeOutPass(chain, Property::MeasuringPass, convertTo);
    if (measuring_)
        measuring_->MeasuresAlbums = measuresAlbums;
    if (BatchLevel)
        verifying_ = TakeOutPass(chain, Property::VerifyingPass, convertTo);
    // Three cases: the batch alone deletes after verifying or at the end, it shares the work with
    // the workers, or, without BatchLevel, the effects stay in the chain unchanged.
    if (verifying_ || DeletesSourcesAtEnd)
        deletingSources_ = TakeOut(chain, Property::DeletesSource);
    else if (BatchLevel)
        deletingSources_ = ShareDeletion(chain);

    STModuleValue required;
    required.Text1 = encoderArgs;
    // The encoder answers with text such as "path=options". This effect is added after the
    // removals above, so it reaches the workers whatever properties it has.
    if (encoder.Get(Property::RequiresDSP, required) && !required.Text2.IsEmpty()) {
        ChainEffect effect;
        ShowQuotes(required.Text2).SplitAt(L"=", effect.Path, effect.Options);
        chain.push_back(std::move(effect));
    }
    return WriteDSPChain(chain);
}

XStr clsBatchConversion::CommandLine() const
{
    WorkerCommand command;
    command.Batch = XStr::FromInt64(BatchID);
    command.Encoder = ConvertTo;
    command.BatchDeletesSource = DeletesSources();
    XListElementValue options = command.ToOptions();
    options.Append(XListElementValue(EncoderArgs));
    return options.ToCommandLine() + DSPEffects;
}

std::optional<STBatchPass> clsBatchConversion::GetPass(PassKind kind) const
{
    return kind == PassKind::Measure ? measuring_ : verifying_;
}

bool clsBatchConversion::AddsReplayGainAtEnd() const
{
    return measuring_ || MeasuresAlbums(ParseDSPChain(DSPEffects));
}

void clsBatchConversion::End(const std::vector<STPassDSPListFiles> &files, const STNStdReport &report,
                             const XStr &quitEvent, const XStr &pauseEvent)
{
    NTag listed = ListFiles(files);
    if (!Replaceable.IsEmpty())
        listed.Add(BatchReplaceableElement, Replaceable.ToText());
    // The modules get a pointer into this blob, so it has to outlive the loop.
    XMem list = listed.ToRaw();
    if (folderError_ && !DSPEffects.IsEmpty())
        StdReportError(L"The effects could not finish the batch, since no folder could be created in '" +
                           GetTempFolder() + L"' : " + GetErrnoText(folderError_),
                       report);
    for (const ChainEffect &effect : ParseDSPChain(DSPEffects)) {
        clQxDSP module;
        // BatchID is 0 if no folder could be created. The effects are then skipped, after the
        // single error above.
        if (BatchID == 0 || !LoadDSP(effect.Path, module, report))
            continue;
        module.Set(Property::EventQuit, quitEvent);
        module.Set(Property::EventPause, pauseEvent);
        STModuleValue moved;
        moved.Data = MovedFiles;
        module.Set(Property::MovedFiles, moved);
        STModuleValue value;
        // FinishedBatch reads these fields back: Number is the size of the blob, InValue the id
        // and Text1 the options of the effect.
        value.Number = static_cast<uint32_t>(list.size());
        value.InValue = BatchID;
        value.Text1 = effect.Options;
        value.Text2 = EncoderArgs;
        value.Text3 = ConvertTo;
        value.Data = list.data();
        module.Set(IsCancelled ? Property::BatchCancelled : Property::BatchEndConversion, value);
        Written |= value.OutValue;
    }
    RemoveFolder();
}

void clsBatchConversion::DeleteSources(const STNStdReport &report) const
{
    // Symbolic links are deleted first, because without their files they could not be checked.
    std::vector<FinishedSource> sources = FinishedSources;
    // The overload with an error code returns false for a missing file instead of throwing, and
    // sources may already have been deleted by workers.
    std::stable_partition(sources.begin(), sources.end(), [](const FinishedSource &source) {
        std::error_code error;
        return std::filesystem::is_symlink(PathToOS(source.Path), error);
    });
    // Workers could not remove folders that still had pictures.
    std::set<XStr> leftFolders;
    if (MovedFiles)
        for (const auto &[original, copy] : MovedFiles->Copies)
            if (!FileExists(original))
                leftFolders.insert(GetParentFolder(original));
    for (const ChainEffect &effect : deletingSources_) {
        for (const FinishedSource &source : sources) {
            clQxDSP module;
            // A source that still exists is handled unless the run was cancelled. One that is gone
            // is handled again if a moved file has since left its folder, even after cancelling,
            // since the folder may now be removable.
            const bool needsEffect =
                FileExists(source.Path) ? !IsCancelled : leftFolders.contains(GetParentFolder(source.Path));
            if (!needsEffect || !LoadDSP(effect.Path, module, report))
                continue;
            NTag properties;
            for (size_t i = 0; i < source.Outputs.Count(); ++i)
                properties.Add(XStr::Printf(L"FileName%u", i + 1), source.Outputs[i]);
            if (!source.WhyKept.IsEmpty())
                properties.Add(WhySourceIsKeptElement, source.WhyKept);
            STQxAudioInfo info;
            STQxEncoderFluid conversion;
            conversion.Source = source.Path;
            conversion.Destination = source.Outputs.IsEmpty() ? XStr(L"-") : source.Outputs[0];
            conversion.FinalDestination = conversion.Destination;
            conversion.Info = &info;
            conversion.PropsData = properties.ToRaw();
            // The module sees a conversion without audio: its end follows directly on its
            // beginning, and is left out if the beginning fails.
            if (module.BeginConversion(conversion, effect.Options))
                module.AfterConversion(conversion);
        }
    }
}
