#include "engine/batch.h"

#include "core/clock.h"
#include "core/files.h"
#include "core/folders.h"
#include "engine/module_lookup.h"
#include "tags/tag.h"

#include <algorithm>
#include <cerrno>

#include <sys/stat.h>

namespace
{

constexpr std::wstring_view ReplayGainPass = BatchPassCodecs[0];
constexpr std::wstring_view VerifyPass = BatchPassCodecs[1];

DSPChain TakeOut(DSPChain &chain, std::wstring_view name)
{
    DSPChain taken;
    std::ranges::copy_if(chain, std::back_inserter(taken),
                         [&](const ChainEffect &effect) { return effect.Path == name; });
    std::erase_if(chain, [&](const ChainEffect &effect) { return effect.Path == name; });
    return taken;
}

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
        if (file.conversionhaderrors)
            list.Add(name + L"conversionhaderrors", {});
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
    const bool hasFolder = CreateFolder();
    const int error = errno;
    DSPEffects = PrepareDSPChain(chain, convertTo, encoderArgs);
    ConvertTo = convertTo;
    EncoderArgs = encoderArgs;
    errno = error;
    return hasFolder;
}

bool clsBatchConversion::CreateFolder()
{
    RemoveFolder();
    for (uint32_t id = GetTickCountMs();; ++id) {
        const uint32_t candidate = std::max(id & 0x7fffffff, 1u);
        const XStr folder = GetBatchFolder(candidate);
        if (mkdir(PathToOS(folder).c_str(), 0700) == 0) {
            BatchID = candidate;
            folder_ = folder;
            return true;
        }
        if (errno != EEXIST)
            return false;
    }
}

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
    if (!LoadEncoder(convertTo, encoder, {}))
        return text;
    DSPChain chain = ParseDSPChain(text);
    if (BatchLevel && !convertTo.Equals(ReplayGainPass, true) && !encoder.Asks(L"IsLossless", encoderArgs))
        measuring_ = TakeOut(chain, L"ReplayGain");
    if (BatchLevel && convertTo != VerifyPass)
        verifying_ = TakeOut(chain, L"Verify Output Integrity");
    if (!verifying_.empty() || KeepsSources)
        deletingSources_ = TakeOut(chain, L"Delete Source File");

    STModuleValue required;
    required.Text1 = encoderArgs;
    if (encoder.Get(L"RequiresDSP", required) && !required.Text2.IsEmpty()) {
        ChainEffect effect;
        ShowQuotes(required.Text2).SplitAt(L"=", effect.Path, effect.Options);
        chain.push_back(std::move(effect));
    }
    return WriteDSPChain(chain);
}

XStr clsBatchConversion::CommandLine() const
{
    XListElementValue options;
    options.Add(L"batchid", XStr::FromInt64(BatchID));
    options.Add(L"convert_to", ConvertTo);
    options.Append(XListElementValue(EncoderArgs));
    return options.ToCommandLine() + DSPEffects;
}

std::optional<STBatchPass> clsBatchConversion::GetPass(std::wstring_view codec) const
{
    if (codec == ReplayGainPass && !measuring_.empty())
        return STBatchPass{codec, measuring_[0].Options};
    if (codec == VerifyPass && !verifying_.empty())
        return STBatchPass{codec, {}};
    return std::nullopt;
}

void clsBatchConversion::End(const std::vector<STPassDSPListFiles> &files, const STNStdReport &report)
{
    XMem list = ListFiles(files).ToRaw();
    for (const ChainEffect &effect : ParseDSPChain(DSPEffects)) {
        clQxDSP module;
        if (BatchID == 0 || !LoadDSP(effect.Path, module, report))
            continue;
        STModuleValue value;
        value.Number = static_cast<uint32_t>(list.size());
        value.InValue = BatchID;
        value.Text1 = effect.Options;
        value.Text2 = EncoderArgs;
        value.Text3 = ConvertTo;
        value.Data = list.data();
        module.Set(L"BatchEndConversion", value);
    }
    DeleteSources(files, report);
    RemoveFolder();
}

void clsBatchConversion::DeleteSources(const std::vector<STPassDSPListFiles> &files,
                                       const STNStdReport &report) const
{
    for (const ChainEffect &effect : deletingSources_) {
        for (const STPassDSPListFiles &file : files) {
            clQxDSP module;
            if (!file.sourceIsDone || !FileExists(file.in) || !LoadDSP(effect.Path, module, report))
                continue;
            STQxAudioInfo info;
            STQxEncoderFluid conversion;
            conversion.Source = file.in;
            conversion.Destination = file.out;
            conversion.FinalDestination = file.out;
            conversion.Info = &info;
            if (module.BeginConversion(conversion, effect.Options))
                module.AfterConversion(conversion);
        }
    }
}
