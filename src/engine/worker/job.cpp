#include "engine/worker/job.h"

#include "core/application.h"
#include "core/files/creation_error.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/process/executable.h"
#include "core/settings/global_options.h"
#include "core/text/number_format.h"
#include "core/text/options.h"
#include "core/text/text_tools.h"
#include "engine/chunk_contents.h"
#include "engine/effect_context.h"
#include "engine/join_list.h"
#include "engine/no_file.h"
#include "engine/queries/audio_excerpt.h"
#include "engine/queries/audio_properties.h"
#include "engine/queries/media_file_info.h"
#include "engine/unchanged_copy.h"
#include "engine/worker/read_ahead.h"
#include "engine/worker/tag_assembly.h"
#include "engine/worker/wrong_extension.h"
#include "net/media_file.h"
#include "platform/process.h"
#include "tags/id3/further_frames.h"
#include "tags/timed_fields.h"

#include <algorithm>
#include <cerrno>
#include <chrono>

namespace
{

constexpr wchar_t Ruler[] = L" 0%-----------25%-----------50%-----------75%-----------100%";

// The duration of the conversion, and its speed as a multiple of the playing time.
XStr CompletionText(int64_t elapsedMs, int64_t lengthMs)
{
    XStr text = L"Conversion completed in " + FormatDuration(elapsedMs, 0);
    const double factor =
        static_cast<double>(lengthMs) / static_cast<double>(std::max<int64_t>(elapsedMs, 1));
    const XStr factorText = XStr::FromDouble(factor, factor >= 10 ? 0 : 1);
    if (factorText != L"0")
        text += L" x" + factorText + L" realtime encoding";
    return text;
}

XStrList ListFurtherContents(clQxDecoder &decoder)
{
    return XStrList(decoder.GetText(Property::FurtherContents), L"\r");
}

// Shops write the buyer's name and data of their own into MP4 files. The codes of other texts start with "©".
bool IsShopData(const XStr &contents)
{
    return contents.StartsWith(L"tag '") && !contents.StartsWith(L"tag '\u00A9");
}

bool KeepsSamples(const std::unique_ptr<RunningEffect> &effect)
{
    return effect->Module.Has(Property::KeepsContents) || effect->Module.Has(Property::ChangesOnlyTags);
}

}   // namespace

clCoreConverterJob::clCoreConverterJob()
    : control_(channel_), source_(options_, channel_.SourceReport()), output_(options_, conversion_, channel_)
{
}

int clCoreConverterJob::Run(int argc, const char *const *argv)
try {
    (void)InstallFirstRunDefaults();   // the next start tries again
    if (!ReadOptions(argc, argv))
        return 1;
    PrintHeader();
    const auto begin = std::chrono::steady_clock::now();
    const bool converted =
        options_.CopiesSource
            ? CopySource()
            : LoadModules() && (encoder_.Has(Property::SendRawUnCompressed) ? ConvertUndecoded() : Convert());
    const auto elapsed = std::chrono::steady_clock::now() - begin;
    bool failed = !converted || UpdateError();
    if (failed)
        output_.ReportDiskError();
    // After a cancellation, the effects would process an incomplete batch.
    if (options_.Batch.Equals(L"auto", true) && !control_.ShouldQuit()) {
        std::vector<STPassDSPListFiles> files;
        XStrList outputs = ListNamedOutputs();
        if (outputs.IsEmpty())
            outputs.Add(options_.Destination);
        for (const XStr &output : outputs) {
            STPassDSPListFiles &file = files.emplace_back();
            file.in = options_.ChosenSource;
            file.out = output;
            file.conversionhaderrors = failed;
        }
        options_.OwnBatch.End(files, channel_.Report());
        failed = failed || UpdateError();
    }
    const XStr result = CompletionText(std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count(),
                                       sourceInfo_.Lengthmsec);
    StdReportDebug(result, channel_.Report());
    channel_.Print(failed ? XStr(L"Conversion Failed.") : result);
    return failed ? 1 : 0;
} catch (const KL::user_abort &) {
    return 1;
} catch (const std::exception &error) {
    Fail(XStr::FromUTF8(error.what()));
    return 1;
}

bool clCoreConverterJob::ReadOptions(int argc, const char *const *argv)
{
    if (!ReadArguments(argc, argv, options_, channel_.Report()))
        return false;
    if (options_.FromCommandFile) {
        channel_.ConnectToParent();
        RequestSigtermOnParentExit();   // after SIGKILL, an unfinished file would remain
    }
    // The error file is opened before ParseCommandLine, so that errors in the command also go to it.
    if (const XStr path = WorkerCommand::FromOptions(options_.Arguments).ErrorFile;
        !path.IsEmpty() && !channel_.SendErrorsTo(path))
        return Fail(FormatOpenFileError(path), "ParseCommandLine");
    bool showUsage = false;
    const bool understood = ParseCommandLine(options_, channel_.Report(), showUsage);
    if (showUsage)
        channel_.Print(L"\r\nVellumsong conversion worker\r\n\r\nUsage: " + GetFileName(GetExecutablePath()) +
                       L" -coreconverter -infile=\"filename\" -outfile=\"filename\" "
                       L"-convert_to=\"codec\" [codec compression CLI]");
    if (options_.IsSilent)
        channel_.SetSilent();
    if (!options_.RemovedVolumes.empty())   // output_ has noted the mounted ones
        (void)RememberMountPoints(options_.RemovedVolumes);
    control_.OpenEvents(options_);
    encoderOptions_ = options_.EncoderOptions();
    return understood;
}

void clCoreConverterJob::PrintHeader()
{
    XStrList names;
    for (const ChainEffect &effect : options_.Effects)
        names.Add(effect.Path);
    channel_.Print(L"\r\nVellumsong conversion worker\r\n");
    channel_.Print(L"Encoding: " + options_.Encoder);
    channel_.Print(L"Audio Source: " +
                   (options_.FromStandardInput ? XStr(L"Standard Input") : options_.Source));
    if (WritesFile(options_.Destination))
        channel_.Print(L"Audio Destination: " + options_.Destination);
    if (!names.IsEmpty())
        channel_.Print(L"DSP Effects: " + names.Join(L", "));
    channel_.Print(L"");
    channel_.Print(Ruler);
    channel_.Print(L" ", false);
}

bool clCoreConverterJob::LoadModules()
{
    if (!source_.LoadDecoder())
        return false;
    if (!LoadEncoder(options_.Encoder, encoder_, channel_.Report()))
        return Fail(L"Error: Unable to load encoder '" + options_.Encoder + L"'.");
    options_.Encoder = encoder_.GetName();   // a typed name may differ in case
    if (IsNoFileExtension(encoder_.GetText(Property::Extension)) && WritesFile(options_.Destination))
        options_.Destination = RemoveFileExtension(options_.Destination) + NoFileExtension;
    if (!options_.QuitEvent.IsEmpty())
        encoder_.Set(Property::EventQuit, options_.QuitEvent);
    if (!options_.PauseEvent.IsEmpty())
        encoder_.Set(Property::EventPause, options_.PauseEvent);
    if (!options_.Application.IsEmpty())
        encoder_.Set(Property::CallingApplication, options_.Application);
    if (!options_.Priority.IsEmpty())
        encoder_.Set(Property::Priority, options_.Priority);
    if (options_.BatchId) {
        SetBatch(source_.Decoder);
        SetBatch(encoder_);
    }
    return true;
}

bool clCoreConverterJob::LoadEffects()
{
    for (const ChainEffect &listed : options_.Effects)
        if (!LoadEffect(listed, effects_.size()))
            return false;
    AnnounceEncodedChannels();
    FindEffectsInFloat();
    return true;
}

bool clCoreConverterJob::LoadEffect(const ChainEffect &listed, size_t place)
{
    auto effect = std::make_unique<RunningEffect>(listed);
    if (!LoadDSP(effect->Path, effect->Module, channel_.Report()))
        return Fail(L"Error: Unable to load DSP Effect '" + effect->Path + L"'.", "LoadDSPEffects");
    effect->IsLive = effect->Module.Has(Property::IsLive, effect->Options);
    keepReplayGain_ =
        keepReplayGain_ || effect->Module.Has(Property::SendOverReplayGainTags, effect->Options);
    if (options_.BatchId)
        SetBatch(effect->Module);
    if (!options_.QuitEvent.IsEmpty())
        effect->Module.Set(Property::EventQuit, options_.QuitEvent);
    effects_.insert(effects_.begin() + static_cast<std::ptrdiff_t>(place), std::move(effect));
    return true;
}

// An encoder may mix surround sound to stereo, or stereo to mono. That changes the level, so effects that set
// or measure it must know, unless a later effect needs the separate channels.
void clCoreConverterJob::AnnounceEncodedChannels()
{
    STModuleValue channels;
    channels.Text1 = encoderOptions_;
    if (!encoder_.Get(Property::EncodedChannels, channels))
        return;
    for (auto effect = effects_.rbegin(); effect != effects_.rend(); ++effect) {
        clQxDSP &module = (*effect)->Module;
        module.Set(Property::EncodedChannels, channels);
        if (module.Has(Property::NeedsAllChannels))
            break;
    }
}

// All effects up to the last one that sets the level, except those before the codes of a disc are read.
void clCoreConverterJob::FindEffectsInFloat()
{
    size_t begin = 0;
    bool keepsCodes = true;
    for (size_t i = 0; i < effects_.size(); ++i) {
        clQxDSP &module = effects_[i]->Module;
        if (keepsCodes && module.Has(Property::NeedsIntegers))
            begin = i + 1;
        const bool setsLevel = module.Has(Property::SetsLevel);
        keepsCodes = keepsCodes && !setsLevel && !module.Has(Property::ChangesLevel);
        if (setsLevel) {
            floatBegin_ = begin;
            floatEnd_ = i + 1;
        }
    }
}

// Integers would cut off the peaks that a lossy decoder or an effect raises above full scale, before another
// effect can lower them. After that effect, the audio gets its former sample type again, or the one that an
// effect in between has chosen.
bool clCoreConverterJob::KeepPeaks()
{
    const ChainEffect restoring = {L"Bit Depth", L"-restore"};
    if (floatEnd_ == 0)
        return true;
    if (XWaveFormat(sourceInfo_).IsFloat()) {
        conversion_.NarrowFormat = XWaveFormat(sourceInfo_);
        if (decodesForEffects_) {
            const STNStdReport silent;
            BlockSource usual(options_, silent);
            STDecoderOpenRequest request;
            request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
            if (!usual.LoadDecoder() || !usual.Open(request))
                return FailToOpen();
            conversion_.NarrowFormat = XWaveFormat(request.Info);
        }
        return LoadEffect(restoring, floatEnd_);
    }
    const auto first = effects_.begin() + static_cast<std::ptrdiff_t>(floatBegin_);
    const auto last = effects_.begin() + static_cast<std::ptrdiff_t>(floatEnd_ - 1);
    if (std::all_of(first, last, KeepsSamples)) {
        floatEnd_ = 0;
        return true;
    }
    // 32 bits hold 24-bit audio exactly enough, and long recordings need much room on the disk meanwhile.
    const bool isNarrow = floatBegin_ == 0 && sourceInfo_.WFXEx.wBitsPerSample <= 24;
    const wchar_t *const options = isNarrow ? L"-depth=32float -keeppeaks" : L"-depth=64float -keeppeaks";
    return LoadEffect(restoring, floatEnd_) && LoadEffect({L"Bit Depth", options}, floatBegin_);
}

// For encoders that read the source themselves: BeginConversion does the whole work.
bool clCoreConverterJob::ConvertUndecoded()
{
    STDecoderOpenRequest request;
    request.Flags =
        STDecoderOpenRequest::AudioInfo | STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps;
    if (!source_.Open(request))
        return FailToOpen();
    FillConversion(request);
    // [Audio Info] shows all properties, so it must not get those that FillConversion has added.
    conversion_.PropsData = request.PropsData;
    conversion_.Destination = options_.Destination;
    return source_.Close(nullptr) && !UpdateError() && encoder_.BeginConversion(conversion_);
}

// Warns if the end of a file that is copied is missing. Decodes nothing else, since copying shall be quick.
void clCoreConverterJob::CheckEndOfCopiedSource()
{
    constexpr int64_t decodedMs = 2000;
    STNStdReport report;
    report.hFileDamage = channel_.SourceReport().hFileDamage;   // errors don't prevent a copy
    BlockSource source(options_, report);
    STDecoderOpenRequest request;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
    if (!source.LoadDecoder())
        return;
    bool isRead = source.Open(request);
    const int64_t startMs = request.Info.Lengthmsec - decodedMs;
    if (isRead && startMs > 0)
        isRead = source.Decoder.SetPosition(startMs * request.Info.WFXEx.nSamplesPerSec / 1000);
    for (STQxAudioBlock block; isRead && !block.Last;)
        isRead = source.NextBlock(block);
    (void)source.Close(nullptr);
    if (isRead || channel_.IsSourceDamaged())
        return;
    const XStr reason = ExplainWrongExtension(options_.Source, source.Decoder.GetName());
    StdReportDamage(reason.IsEmpty()
                        ? XStr(L"Warning: the end of the file can't be read, so it may be missing.")
                        : L"Warning: the file can't be read." + reason,
                    report);
}

// Copies keep the time of their source. Another file of this name is none.
void clCoreConverterJob::RemoveCopy()
{
    const XStr &copy = options_.Destination;
    if (GetFileSize(copy) == GetFileSize(options_.Source) &&
        GetFileModificationTime(copy) == GetFileModificationTime(options_.Source))
        DeleteFile(copy);
}

// Also copies files that can't be decoded. Then the effects get no tags.
bool clCoreConverterJob::CopySource()
{
    if (!LoadEffects() || !output_.IsVolumeMounted())
        return false;
    if (!FileExists(options_.Source))
        return FailToOpen();
    if (GetFileSize(options_.Source) == 0)
        return Fail(L"Error: '" + options_.Source + L"' is empty.");
    const QXMediaFileInfo info = QXMediaFileInfo::infoForFile(options_.Source);
    STDecoderOpenRequest request;
    request.FileName = options_.Source;
    request.Info = info.AudioInfo;
    request.TagData = info.IDTags.ToRaw();
    request.PropsData = info.MediaProps.ToRaw();
    FillConversion(request);
    conversion_.Destination = options_.Destination;
    for (const auto &effect : effects_)
        if (!effect->Module.BeginConversion(conversion_, effect->Options))
            return Fail();
    CheckEndOfCopiedSource();
    if (channel_.IsSourceDamaged() && GetFileSize(options_.Destination) > GetFileSize(options_.Source))
        return Fail(L"Error: '" + options_.Destination +
                    L"' is not replaced, since it is larger than the source, which is damaged.");
    const bool needsCopy = !IsSameFile(options_.Source, options_.Destination);
    if (!output_.IsVolumeMounted())   // the disk may have disappeared while the source was checked
        return false;
    if (needsCopy && !CopyUnchanged(options_.Source, options_.Destination, options_.Replaceable)) {
        const bool isDiskFull = errno == ENOSPC;
        Fail(errno == EEXIST ? FormatPlacingError(options_.Destination)
                             : XStr::Printf(L"Could not copy to '%s': %s", options_.Destination,
                                            GetCreationErrorText(options_.Destination)));
        if (isDiskFull)
            output_.ReportFullDisk();
        conversion_.Destination.Clear();   // an older file may have that name
    } else if (needsCopy && !output_.IsVolumeMounted()) {
        RemoveCopy();   // otherwise its empty mount point keeps it, and the file counts
        return false;
    }
    AfterConversion();
    return !conversion_.Error;
}

// DSD over PCM is noise for everything that calculates with its samples.
bool clCoreConverterJob::WillChangeSamples()
{
    const XListElementValue options(encoderOptions_);
    // Tasks that use an encoder may convert the audio. Others take it as it is, for example for a checksum.
    if (!WritesFile(options_.Destination))
        return options.Contains(L"encoder") || encoder_.Has(Property::ScanningReplayGain);
    const auto isSet = [&](const wchar_t *name) { return options.Contains(name); };
    return IsJoinList(options_.Source) || !encoder_.Has(Property::IsLossless, encoderOptions_) ||
           (isSet(L"bits") && options.IntValue(L"bits") != 24) || isSet(L"freq") || isSet(L"channels") ||
           !std::ranges::all_of(effects_, KeepsSamples);
}

bool clCoreConverterJob::Convert()
{
    if (!LoadEffects())
        return false;
    if (!options_.FromStandardInput) {
        // To measure the gain, the decoder must not apply one.
        if (encoder_.Has(Property::ScanningReplayGain))
            source_.Decoder.Set(Property::ScanningReplayGain);
        const bool encoderNeedsBest = encoder_.Has(Property::NeedHQAudio, encoderOptions_);
        decodesForEffects_ = !encoderNeedsBest && floatEnd_ > 0 &&
                             GetFileSize(options_.Source) > 0;   // KeepPeaks opens it a second time
        if (encoderNeedsBest || decodesForEffects_)
            source_.Decoder.Set(Property::DecodeAs, L"Highest Quality");
        if (WillChangeSamples()) {
            source_.Decoder.Set(Property::ForceNoneDOP);
            source_.RefuseDTS();
        }
        ReadAhead(options_.Source);
    }
    STDecoderOpenRequest request;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo |
                    STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps;
    if (!source_.Open(request))
        return FailToOpen();
    channel_.SendStatus(WorkerStatus::LengthMs, XStr::FromInt64(request.Info.Lengthmsec));
    missingContents_ = ListFurtherContents(source_.Decoder);
    FillConversion(request);
    conversion_.Destination = options_.Destination;
    if (!KeepPeaks())
        return false;
    const bool canWrite = WritesFile(options_.Destination) ? output_.Create() : output_.IsVolumeMounted();
    if (!canWrite || !RenderForEffects() || UpdateError())
        return Fail();
    channel_.SendStatus(WorkerStatus::Action, L"Encoding '" + GetFileTitle(options_.Destination) + L"'");
    if (!BeginModules())
        return Fail();
    EncodeBlocks();
    EndModules();
    channel_.Print(L"\r\n");   // ends the line of the progress
    FinishOutput();
    ReportIncompleteSource();
    AfterConversion();
    return !conversion_.Error;
}

void clCoreConverterJob::FillConversion(STDecoderOpenRequest &request)
{
    const bool keepReplayGain =
        keepReplayGain_ || encoder_.Has(Property::SendOverReplayGainTags, encoderOptions_);
    NTag properties;
    properties.FromRaw(request.PropsData);
    properties.Add(L"_encoder", options_.Encoder);
    if (options_.TagFormatFileName != options_.Destination)
        properties.Add(L"_outputname", options_.TagFormatFileName);
    if (options_.OnlyMeasuresSource)
        properties.Add(OnlyMeasuredElement, L"1");
    if (!options_.AlbumFolder.IsEmpty())
        properties.Add(AlbumFolderElement, options_.AlbumFolder);
    sourceInfo_ = request.Info;
    currentInfo_ = request.Info;
    conversion_.Source = request.FileName;
    conversion_.FinalDestination = options_.Destination;
    conversion_.Replaceable = options_.Replaceable;
    conversion_.Args = encoderOptions_;
    conversion_.Info = &currentInfo_;
    conversion_.TagData =
        AssembleTags(options_, std::move(request.TagData), request.PropsData, keepReplayGain, encoderOptions_)
            .ToRaw();
    conversion_.PropsData = properties.ToRaw();
}

bool clCoreConverterJob::BeginModules()
{
    bool begun = true;
    for (const auto &effect : effects_)
        if (effect->IsLive && effect->GetsBlocks)
            begun = effect->Module.BeginConversion(conversion_, effect->Options) && begun;
    DropMovedMarkers();
    if (!begun || !encoder_.BeginConversion(conversion_))
        return false;
    output_.AnnounceCompanions();
    LogSettings();
    return true;
}

// Cue points are wrong if an effect has moved the audio. Cue sheets and the markers of Wave files also depend
// on its length, and the markers count frames of its rate.
void clCoreConverterJob::DropMovedMarkers()
{
    const STQxAudioInfo &info = *conversion_.Info;
    conversion_.MovesAudio =
        encoder_.Has(Property::MovesAudio) || std::ranges::any_of(effects_, [](const auto &effect) {
            return effect->Module.Has(Property::MovesAudio);
        });
    const bool keepsTimes =
        !conversion_.MovesAudio && std::abs(info.Lengthmsec - sourceInfo_.Lengthmsec) <= 1;
    const bool keepsFrames = keepsTimes && info.WFXEx.nSamplesPerSec == sourceInfo_.WFXEx.nSamplesPerSec;
    // Joined files have the sheet of the first one, whose last track would contain all others.
    const bool keepsSheet = keepsTimes && !IsJoinList(options_.Source);
    if (keepsFrames && keepsSheet)
        return;
    NTag tags = OutputTags();
    if (!keepsTimes)   // a ripper states the length of the track before the effects
        tags.RemoveByName(L"Length");
    if (conversion_.MovesAudio && RemoveCuePoints(tags))
        missingContents_.Append({ForeignCuePoints}, false);
    if (!keepsSheet && tags.Contains(L"cuesheet")) {   // a sheet in text form counts time, not frames
        tags.RemoveByName(L"cuesheet");
        missingContents_.Append({L"cue sheet"}, false);
    }
    const bool movesTimes =
        encoder_.Has(Property::MovesAudio) || std::ranges::any_of(effects_, [](const auto &effect) {
            return effect->Module.Has(Property::MovesAudio) &&
                   !effect->Module.Has(Property::MovesAudioSlightly);
        });
    // If only the end was cut off, the chapters before it still fit.
    const bool movesChapters = movesTimes || IsJoinList(options_.Source);
    if (!keepsSheet && RemoveChapters(tags, movesChapters ? 0 : info.Lengthmsec))
        missingContents_.Append({L"chapters"}, false);
    if (movesTimes && RemoveLyricsTimes(tags))
        missingContents_.Append({L"times of the lyrics"}, false);
    for (STInternalTag &element : tags.Tags) {
        const std::string_view chunk = AsText(element.Data);
        const bool countsFrames =
            chunk.starts_with("cue ") || chunk.starts_with("plst") || chunk.starts_with("smpl");
        if (!keepsFrames && element.Name.StartsWith(L"_riff_") && countsFrames)
            element.Data = {'J', 'U', 'N', 'K'};   // the numbers of the chunks have no gaps
    }
    conversion_.TagData = tags.ToRaw();
}

void clCoreConverterJob::LogSettings() const
{
    const auto log = [&](const XStr &line) { StdReportDebug(line, channel_.Report()); };
    log(L"Encoding To: " + options_.Encoder);
    log(L"Encoder Cmd Line: " + encoderOptions_);
    if (!effects_.empty())
        log(L"DSP Effects:");
    for (const auto &effect : effects_)
        log(L"    " + effect->Path + (effect->IsLive ? L": " : L" (non-live): ") + effect->Options);
    log(L"");
}

void clCoreConverterJob::EndModules()
{
    // A decoder may report only at the end that the audio was wrong. No module may keep its files then.
    if (!source_.Close(&conversion_) || UpdateError() || control_.ShouldQuit() || control_.MustFail())
        Fail();
    if (channel_.IsSourceDamaged())
        SetWhySourceIsKept();   // for encoders that report on the source
    // This includes effects without GetsBlocks, which EffectRendering::PassBlocks has begun.
    for (const auto &effect : effects_)
        if (effect->IsLive && !effect->Module.EndConversion(conversion_))
            Fail();
    if (!encoder_.EndConversion(conversion_, writeTags_)) {
        if (!conversion_.Error)   // otherwise the audio is incomplete
            output_.NoteWriteError();
        Fail();
    }
}

void clCoreConverterJob::SetWhySourceIsKept()
{
    NTag properties;
    properties.FromRaw(conversion_.PropsData);
    properties.SetValue(WhySourceIsKeptElement, L"the output does not hold all of it");
    conversion_.PropsData = properties.ToRaw();
}

// Marks a source whose contents are not all in the output. Such a source is never deleted, neither here nor
// at the end of a batch.
void clCoreConverterJob::ReportIncompleteSource()
{
    const bool isCut = std::ranges::any_of(
        effects_, [](const auto &effect) { return effect->Module.Has(Property::HasCutAudio); });
    const bool isClipped = HasClippedByEffects();
    const bool keepsSource = WillDeleteSource() && !source_.Reads(options_.Destination);
    if (isClipped && WillDeleteSource())
        StdReportInfo(L"An effect or mixing the channels made '" + DescribeSource(options_.Source) +
                          L"' too loud, so its loudest moments are distorted in the output." +
                          (keepsSource ? L" The source is kept for this reason." : L""),
                      channel_.Report());
    if (encodedAudio_ && !isCut && !isClipped && !channel_.IsSourceDamaged() && missingContents_.IsEmpty())
        return;
    SetWhySourceIsKept();
    if (channel_.IsSourceDamaged() && encodedAudio_)
        channel_.SendStatus(WorkerStatus::DamagedSource,
                            (WritesFile(options_.Destination) ? L"What could be read was converted: "
                                                              : L"What could be read: ") +
                                FormatDuration(source_.DecodedMs(), 1) + L" of audio.");
    channel_.SendStatus(WorkerStatus::IncompleteOutput);
    if (keepsSource)
        channel_.SendStatus(WorkerStatus::KeptSource);
}

bool clCoreConverterJob::HasClipped()
{
    return encoder_.Has(Property::HasClipped) || std::ranges::any_of(effects_, [](const auto &effect) {
               return effect->Module.Has(Property::HasClipped);
           });
}

// Integers are never beyond full scale before an effect or the encoder raises them. Floating-point samples of
// lossy files may be, and so may resampled ones: then an effect or the encoder must have changed their level.
bool clCoreConverterJob::HasClippedByEffects()
{
    const auto mayHaveRaised = [](const auto &effect) { return effect->Module.Has(Property::ChangesLevel); };
    const bool wasFloat = XWaveFormat(sourceInfo_).IsFloat() || floatEnd_ > 0;
    return HasClipped() && (!wasFloat || encoder_.Has(Property::ChangesLevel) ||
                            std::ranges::any_of(effects_, mayHaveRaised));
}

// Lossy files often decode to samples slightly above full scale, which nobody recorded.
bool clCoreConverterJob::HasClippedSource()
{
    return XWaveFormat(sourceInfo_).IsFloat() && HasExactSource() && HasClipped();
}

// Returns whether the samples are those that were recorded. Those of lossy files depend on the decoder.
bool clCoreConverterJob::HasExactSource() const
{
    NTag properties;
    properties.FromRaw(conversion_.PropsData);
    return IsLosslessQuality(properties.GetValue(L"Audio Quality")) ||
           properties.GetValue(L"Encoder").StartsWith(L"pcm_");   // FFmpeg's name for samples
}

// Nobody expects that a format which is lossless, or has surround sound, holds less than the source. That
// others are mono or stereo is known.
void clCoreConverterJob::FindReducedAudio()
{
    if (sourceInfo_.WFXEx.wBitsPerSample > 32 && encoder_.Has(Property::HasRounded))
        missingContents_.Add(L"precision beyond 32 bits");
    const auto hasRounded = [](const auto &effect) { return effect->Module.Has(Property::HasRounded); };
    // A task may use a lossless encoder.
    const bool mayBeLossless = encoder_.Has(Property::IsLossless, encoderOptions_) ||
                               XListElementValue(encoderOptions_).Contains(L"encoder");
    if (mayBeLossless && HasExactSource() && std::ranges::any_of(effects_, hasRounded))
        missingContents_.Add(L"the full quality of '" + GetFileName(DescribeSource(options_.Source)) + L"'");
    STModuleValue encoded;
    encoded.Text1 = encoderOptions_;
    const int64_t channels = std::min(sourceInfo_.WFXEx.nChannels, conversion_.Info->WFXEx.nChannels);
    if (encoder_.Get(Property::EncodedChannels, encoded) && encoded.OutValue > 2 &&
        encoded.OutValue < channels && !XListElementValue(encoded.Text1).Contains(L"channels"))
        missingContents_.Add(XStr::Printf(L"%lld of %lld channels", channels - encoded.OutValue, channels));
}

// It may be the only complete copy of the song. Some decoders give silence where a source is damaged.
bool clCoreConverterJob::ReplacesMoreAudio() const
{
    constexpr int64_t toleranceMs = 20;   // less than a frame of any format
    if (!FileExists(options_.Destination))
        return false;
    const auto lengthOf = [](const XStr &path) {
        return QXMediaFileInfo::readLiteInfoFromFile(path).lengthMS();
    };
    const int64_t lengthMs = lengthOf(options_.Destination), newMs = lengthOf(conversion_.Destination);
    // Encoders lengthen both files alike. Effects can make either of them shorter or longer than its source,
    // so that a shorter file may still be the complete song, and a longer one only a part of it.
    const bool isAsLong = std::abs(lengthMs - newMs) <= toleranceMs;
    if (!isAsLong && lengthMs > std::min(source_.DecodedMs(), newMs) + toleranceMs)
        return true;
    return AudioExcerpt(conversion_.Destination, 0, lengthMs)
               .GapMs(AudioExcerpt(options_.Destination, 0, lengthMs)) > 0;
}

NTag clCoreConverterJob::OutputTags() const
{
    NTag tags;
    tags.FromRaw(conversion_.TagData);
    return tags;
}

void clCoreConverterJob::FinishOutput()
{
    if (UpdateError())
        return;
    const XStrList carried = ListCarriedContents(OutputTags());
    missingContents_.Append(carried, false);
    if (HasClippedSource())
        missingContents_.Add(L"peaks above full scale");
    FindReducedAudio();
    for (const Property::Name flag : {Property::HasClipped, Property::ChangesLevel, Property::HasRounded})
        if (encoder_.Has(flag))
            channel_.SendStatus(WorkerStatus::EncoderFlag, flag);
    if (!WritesFile(options_.Destination)) {
        // Some tasks write other files.
        if (!conversion_.DropsOutput && XListElementValue(encoderOptions_).Contains(L"encoder"))
            WarnAboutMissingContents();
        return CheckFields();
    }
    if (!source_.HadAudio())   // for example a file that was truncated after its header
        Fail(L"No audio received from '" + DescribeSource(options_.Source) + L"'");
    else if (!conversion_.DropsOutput && !encodedAudio_)
        Fail(L"The effects leave no audio of '" + DescribeSource(options_.Source) + L"'");
    else if (conversion_.DropsOutput)
        return;
    else if (channel_.IsSourceDamaged() && source_.Reads(options_.Destination))
        Fail(L"Error: '" + options_.Destination +
             L"' is not replaced, since its audio could not be read completely.");
    else if (channel_.IsSourceDamaged() && ReplacesMoreAudio())
        Fail(L"Error: '" + options_.Destination +
             L"' is not replaced, since it may have more audio than could be read of the source.");
    else if (!CheckFurtherContents(carried) || !output_.Finish(writeTags_))
        Fail();
    else
        CheckFields();
}

bool clCoreConverterJob::WillDeleteSource()
{
    return options_.BatchDeletesSource || std::ranges::any_of(effects_, [](const auto &effect) {
               return effect->Module.Has(Property::DeletesSource);
           });
}

void clCoreConverterJob::CheckFields()
{
    const XStrList pieces = ListNamedOutputs();   // all have the same tags
    const XStr output = pieces.IsEmpty() ? options_.Destination : pieces[0];
    if (options_.WithoutTags || !WritesFile(output))
        return;
    NTag tags = OutputTags();
    if (WillDeleteSource()) {
        missingContents_.Append(ReportLostFields(output, std::move(tags), LostFields::All));
        CheckFieldsOfJoinedFiles(output);
    } else if (ExpectsFields(output)) {
        tags.RemoveInternal(NTag::KeepAlbumArt | NTag::KeepID3Frames);
        if (!ReportLostFields(output, std::move(tags), LostFields::OnlyMissed).IsEmpty())
            channel_.SendStatus(WorkerStatus::LostContents);
    }
}

// Returns the fields that the output's format can't hold.
XStrList clCoreConverterJob::ReportLostFields(const XStr &output, NTag tags, LostFields wanted)
{
    XStrList lost = FindLostUserFields(output, options_.Encoder, std::move(tags), wanted);
    if (!lost.IsEmpty())
        StdReportInfo(L"Warning: this file format cannot hold these fields as given: " + lost.Join(L", "),
                      channel_.Report());
    return lost;
}

// Returns whether the user would miss fields that the source has. Some formats have no tags at all.
bool clCoreConverterJob::ExpectsFields(const XStr &output) const
{
    clQxDecoder format;
    STModuleValue value;
    value.Text1 = output;
    return !options_.FromStandardInput && !XMediaFile::IsURL(options_.Source) &&
           LoadDecoderForOutput(output, options_.Encoder, format) &&
           (!format.Get(Property::CanWriteIDTags, value) || value.Number != 0);
}

// The output has the tags of the first file. What the others have besides would be lost with them.
void clCoreConverterJob::CheckFieldsOfJoinedFiles(const XStr &output)
{
    XStrList files, lost;
    if (!IsJoinList(options_.Source))
        return;
    if (!LoadJoinList(options_.Source, files))
        missingContents_.Add(L"the tags of the joined files");
    for (size_t i = 1; i < files.Count(); ++i) {
        const std::optional<NTag> tags = ReadFileTags(files[i]);
        lost.Append(tags ? FindLostUserFields(output, options_.Encoder, *tags) : XStrList{L"all tags"},
                    false);
    }
    if (!lost.IsEmpty())
        StdReportInfo(L"The output has the tags of the first file. These fields of the others differ: " +
                          lost.Join(L", "),
                      channel_.Report());
    missingContents_.Append(lost);
}

// Warns about further contents of the source that the output lacks. Returns false if it would replace them.
// The encoder got those in "carried" with the tags.
bool clCoreConverterJob::CheckFurtherContents(const XStrList &carried)
{
    if (missingContents_.IsEmpty())
        return true;
    clQxDecoder format;
    STDecoderOpenRequest request;
    request.FileName = conversion_.Destination;
    request.Flags = STDecoderOpenRequest::AudioInfo | STDecoderOpenRequest::IDTags;
    if (LoadDecoderForOutput(options_.Destination, options_.Encoder, format) && format.Open(request)) {
        XStrList written = ListFurtherContents(format);
        NTag tags;
        tags.FromRaw(request.TagData);
        if (HasCarriedChunks(tags))
            written.Append(carried);
        if (format.Has(Property::HasChapterComments) && !options_.WithoutTags && HasChapters(OutputTags()))
            written.Add(L"chapters");   // some encoders write the tags later
        for (const XStr &contents : written)
            missingContents_.RemoveAll(contents);
    }
    const XStr missing = missingContents_.Join(L", ");
    if (!missing.IsEmpty() && source_.Reads(options_.Destination))
        return Fail(L"Error: '" + options_.Destination + L"' is not replaced, since the output lacks: " +
                    missing + L". Convert into another folder to keep both files.");
    WarnAboutMissingContents();
    return true;
}

void clCoreConverterJob::WarnAboutMissingContents()
{
    XStrList missed;
    for (const XStr &contents : missingContents_)
        if (WillDeleteSource() || !IsShopData(contents))
            missed.Add(contents);
    // Whoever sends the audio knows what else there is.
    if (missed.IsEmpty() || XMediaFile::IsURL(options_.Source) || options_.FromStandardInput)
        return;
    StdReportInfo(L"The output lacks these contents of '" + DescribeSource(options_.Source) + L"': " +
                      missed.Join(L", "),
                  channel_.Report());
    if (missed != XStrList{L"video"})   // who converts a film wants its sound
        channel_.SendStatus(WorkerStatus::LostContents);
}

bool clCoreConverterJob::RenderForEffects()
{
    // The length that a file states may be an estimate or missing, but only live streams never end. A ripper
    // knows it exactly, until an effect changes it.
    const bool isFile = !options_.FromStandardInput && GetFileSize(options_.Source) > 0;
    const bool hasEnd = isFile || sourceInfo_.Lengthmsec > 0;
    bool mayBeInexact = hasEnd && !options_.FromStandardInput;
    if (std::ranges::all_of(effects_, [&](const auto &effect) {
            const bool needsLength =
                mayBeInexact && effect->Module.Has(Property::CountsFromEnd, effect->Options);
            mayBeInexact = mayBeInexact || (hasEnd && effect->Module.Has(Property::HasUnknownLength));
            return effect->IsLive && !needsLength;
        }))
        return true;
    const XTempFileNoCreate path(options_.CreateTemporaryFile(L"DSP", channel_.Report()));
    if (path.IsEmpty())
        return Fail(L"Error writing to temporary file, disk full?: '" + GetLargeTempFolder() + L"' " +
                        GetLastErrorText(),
                    "HandleNonLiveDSPs");
    channel_.SendStatus(WorkerStatus::TemporaryFile, path);
    const auto readBlock = [this](STQxAudioBlock &block) { return NextBlock(block); };
    constexpr int64_t renderingPercent = 30;   // encoding usually takes longer
    const auto showPercent = [this](int64_t percent) { ShowPercent(percent * renderingPercent / 100); };
    EffectRendering rendering(options_, control_, channel_, conversion_, showPercent);
    const bool rendered =
        rendering.Render(readBlock, effects_, path) && source_.OpenRendered(path, *conversion_.Info);
    if (rendered)
        sourceInfo_.Lengthmsec = rendering.SourceLengthMs();   // the stated one may be an estimate
    renderedPercent_ = renderingPercent;
    channel_.SendStatus(WorkerStatus::Action);
    return rendered;
}

void clCoreConverterJob::AfterConversion()
{
    UpdateError();
    if (conversion_.Error && control_.ShouldQuit())
        return;   // the user has cancelled
    if (conversion_.DropsOutput && !conversion_.Error && WritesFile(options_.Destination))
        return channel_.SendStatus(WorkerStatus::RemovedOutput, options_.Destination);
    XStrList files = ListNamedOutputs();
    for (const XStr &file : files)
        channel_.SendStatus(WorkerStatus::Output, file);
    if (files.IsEmpty())
        files.Add(conversion_.Destination);
    for (const auto &effect : effects_) {
        for (const XStr &file : files) {
            if (&file != &files[0] && effect->Module.Has(Property::DeletesSource))
                break;   // its first call has checked all outputs
            STQxEncoderFluid finished = conversion_;
            finished.Destination = file;
            if (effect->Module.Has(Property::DeletesSource))
                finished.Source = options_.ChosenSource;   // deletes a link, not the file that it points to
            if (!effect->Module.AfterConversion(finished))
                Fail();
            if (finished.KeepsSource)
                channel_.SendStatus(WorkerStatus::KeptSource);
        }
    }
    for (const XStr &file : files)
        if (!conversion_.Error && !effects_.empty() && !FileExists(file)) {
            if (output_.IsVolumeMounted())
                channel_.SendStatus(WorkerStatus::RemovedOutput, file);
            else   // no effect has moved it
                Fail(FormatUnmountedError(file));
        }
    if (!conversion_.Error && WritesFile(files[0]))
        CheckFolderCover(files[0]);
}

// Players show the picture of a folder as the cover of its songs, but it doesn't come along by itself. Who
// runs the workers looks for it, since once is enough for all songs of a folder, which may be on a slow
// share.
void clCoreConverterJob::CheckFolderCover(const XStr &output)
{
    const XStr folder = GetParentFolder(options_.Source);
    const bool isInFolder =
        !options_.FromStandardInput && !XMediaFile::IsURL(options_.Source) && !IsJoinList(options_.Source);
    const bool comesAlong = std::ranges::any_of(effects_, [](const auto &effect) {
        return effect->Path == std::wstring_view(L"Folder.jpg Preserve");
    });
    if (!isInFolder || comesAlong || options_.WithoutTags || folder == GetParentFolder(output))
        return;
    if (std::ranges::none_of(OutputTags().Tags, IsAlbumArtName, &STInternalTag::Name))
        channel_.SendStatus(WorkerStatus::FolderCover, folder);
}

// Encoders that write several files list them as "FileName1", "FileName2", … in the properties.
XStrList clCoreConverterJob::ListNamedOutputs() const
{
    NTag properties;
    properties.FromRaw(conversion_.PropsData);
    XStrList files;
    for (int number = 1;; ++number) {
        const XStr file = properties.GetValue(XStr::Printf(L"FileName%d", number));
        if (file.IsEmpty())
            break;
        files.Add(file);
    }
    return files;
}

// The decoder has reported the reason, but often without the name of the file.
bool clCoreConverterJob::FailToOpen()
{
    return Fail(L"Error: cannot open source '" + DescribeSource(options_.Source) + L"'." +
                ExplainWrongExtension(options_.Source, source_.Decoder.GetName()));
}

bool clCoreConverterJob::Fail(std::wstring_view message, const char *function)
{
    StdReportError(message, channel_.Report(), function);
    return Fail();
}

bool clCoreConverterJob::UpdateError()
{
    if (channel_.ForwardAndCheckErrors())
        conversion_.Error = true;
    return conversion_.Error;
}

int CoreConverterMain(int argc, char **argv)
try {
    SetThreadQosUtility();
    return clCoreConverterJob().Run(argc, argv);
} catch (const std::exception &error) {   // from the constructor, before there is a channel
    fprintf(stderr, "%s\r\n", error.what());
    return 1;
}
