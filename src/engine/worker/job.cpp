#include "engine/worker/job.h"

#include "core/application.h"
#include "core/files/files.h"
#include "core/settings/global_options.h"
#include "core/text/number_format.h"
#include "engine/effect_context.h"
#include "engine/worker/read_ahead.h"
#include "engine/worker/tag_assembly.h"
#include "platform/process.h"

#include <algorithm>
#include <chrono>
#include <filesystem>

namespace
{

constexpr wchar_t Ruler[] = L" 0%-----------25%-----------50%-----------75%-----------100%";

// How long the run took, and how many times faster than the music plays.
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

}   // namespace

clCoreConverterJob::clCoreConverterJob() : control_(channel_), source_(options_, channel_.DecoderReport()) {}

clCoreConverterJob::~clCoreConverterJob()
{
    if (!written_.IsEmpty())
        DeleteFile(written_);
    for (const auto &file : fluid_.Companions)
        DeleteFile(file.Written);
}

int clCoreConverterJob::Run(int argc, const char *const *argv)
{
    InstallFirstRunDefaults();
    if (!ReadOptions(argc, argv))
        return 1;
    PrintHeader();
    const auto begin = std::chrono::steady_clock::now();
    const bool converted = LoadModules() && (ReadsSourceItself() ? ConvertUndecoded() : Convert());
    const auto elapsed = std::chrono::steady_clock::now() - begin;
    bool failed = !converted || HasFailed();
    if (failed)
        ReportFullDisk();
    if (options_.OwnBatch.BatchID) {
        STPassDSPListFiles file;
        file.in = options_.Source;
        file.out = options_.Destination;
        file.conversionhaderrors = failed;
        options_.OwnBatch.End({file}, channel_.Report());
        failed = failed || HasFailed();
    }
    const XStr result = CompletionText(std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count(),
                                       sourceInfo_.Lengthmsec);
    StdReportDebug(result, channel_.Report());
    channel_.Print(failed ? XStr(L"Conversion Failed.") : result);
    return failed ? 1 : 0;
}

bool clCoreConverterJob::ReadOptions(int argc, const char *const *argv)
{
    if (!ReadArguments(argc, argv, options_, channel_.Report()))
        return false;
    if (options_.FromCommandFile) {
        channel_.ServeParent();
        RequestSigtermOnParentExit();   // a worker that is killed leaves an unfinished file behind
    }
    if (const XStr path = options_.Arguments.Value(L"errorfile");
        !path.IsEmpty() && !channel_.SendErrorsTo(path))
        return Fail(FormatOpenFileError(path), "ParseCommandLine");
    bool showUsage = false;
    const bool understood = ParseCommandLine(options_, channel_.Report(), showUsage);
    if (showUsage)
        channel_.Print(
            L"\r\nVellumsong conversion worker\r\n\r\nUsage: CoreConverter.exe -infile=\"filename\" "
            L"-outfile=\"filename\" -convert_to=\"codec\" [codec compression CLI]");
    if (options_.Silent)
        channel_.SetSilent();
    control_.OpenEvents(options_.Arguments);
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
    // Such an encoder names its files itself, whatever the command says.
    if (encoder_.GetText(Property::Extension).Equals(NoFileExtension, true) && !WritesNoFile())
        options_.Destination = RemoveFileExtension(options_.Destination) + NoFileExtension;
    if (!options_.QuitEvent.IsEmpty())
        encoder_.Set(Property::EventQuit, options_.QuitEvent);
    if (options_.Arguments.Contains(L"application"))
        encoder_.Set(Property::CallingApplication, options_.Arguments.Value(L"application"));
    if (const XStr priority = options_.Arguments.Value(L"priority"); !priority.IsEmpty())
        encoder_.Set(Property::Priority, priority);
    if (options_.BatchId) {
        SetBatch(source_.Decoder);
        SetBatch(encoder_);
    }
    return true;
}

bool clCoreConverterJob::LoadEffects()
{
    for (const ChainEffect &effect : options_.Effects) {
        auto slot = std::make_unique<EffectSlot>();
        slot->Effect = effect;
        if (!LoadDSP(effect.Path, slot->Module, channel_.Report()))
            return Fail(L"Error: Unable to load DSP Effect '" + effect.Path + L"'.", "LoadDSPEffects");
        slot->Live = slot->Module.Asks(Property::IsLive, effect.Options);
        keepReplayGain_ =
            keepReplayGain_ || slot->Module.Asks(Property::SendOverReplayGainTags, effect.Options);
        if (options_.BatchId)
            SetBatch(slot->Module);
        if (!options_.QuitEvent.IsEmpty())
            slot->Module.Set(Property::EventQuit, options_.QuitEvent);
        effects_.push_back(std::move(slot));
    }
    return true;
}

bool clCoreConverterJob::ReadsSourceItself()
{
    STModuleValue value;
    value.Text1 = options_.Source;
    value.Text2 = encoderOptions_;
    value.Text3 = options_.Destination;
    return encoder_.Get(Property::SendRawUnCompressed, value);
}

// The encoder's BeginConversion does the whole work; no audio is decoded for it.
bool clCoreConverterJob::ConvertUndecoded()
{
    STDecoderOpenRequest request;
    request.Flags =
        STDecoderOpenRequest::AudioInfo | STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps;
    if (!source_.Open(request))
        return FailToOpen();
    DescribeConversion(request);
    fluid_.PropsData = request.PropsData;
    fluid_.Destination = options_.Destination;
    return source_.Close(nullptr) && !HasFailed() && encoder_.BeginConversion(fluid_);
}

bool clCoreConverterJob::Convert()
{
    if (!LoadEffects())
        return false;
    Communicate(L"BeforeOpen");
    if (!options_.FromStandardInput) {
        if (encoder_.Asks(Property::NeedHQAudio, encoderOptions_))
            source_.Decoder.Set(Property::DecodeAs, L"Highest Quality");
        ReadAhead(options_.Source);
    }
    STDecoderOpenRequest request;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo |
                    STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps;
    if (!source_.Open(request))
        return FailToOpen();
    if (channel_.DecoderWarned() && IsSameFile(options_.Source, options_.Destination))
        return Fail(L"Error: '" + options_.Source +
                    L"' could not be read completely, so it is not replaced.");
    channel_.SendStatus(L"msLen: " + XStr::FromInt64(request.Info.Lengthmsec));
    DescribeConversion(request);
    if (!PlaceOutput() || !RenderForEffects() || HasFailed())
        return Fail();
    channel_.SendStatus(L"Action: Encoding '" + GetFileTitle(options_.Destination) + L"'");
    if (!BeginModules())
        return Fail();
    EncodeBlocks();
    EndModules();
    FinishOutput();
    NoteFlawedSource();
    AfterConversion();
    return !fluid_.Error;
}

void clCoreConverterJob::DescribeConversion(STDecoderOpenRequest &request)
{
    const bool keepReplayGain =
        keepReplayGain_ || encoder_.Asks(Property::SendOverReplayGainTags, encoderOptions_);
    NTag properties;
    properties.FromRaw(request.PropsData);
    properties.Add(L"_encoder", options_.Encoder);
    if (options_.TagLoadName != options_.Destination)
        properties.Add(L"_outputname", options_.TagLoadName);
    sourceInfo_ = request.Info;
    currentInfo_ = request.Info;
    fluid_.Source = request.FileName;
    fluid_.FinalDestination = options_.Destination;
    fluid_.Replaceable = options_.Replaceable;
    fluid_.Args = encoderOptions_;
    fluid_.Info = &currentInfo_;
    fluid_.TagData =
        AssembleTags(options_, request.TagData, request.PropsData, keepReplayGain, encoderOptions_).ToRaw();
    fluid_.PropsData = properties.ToRaw();
}

bool clCoreConverterJob::BeginModules()
{
    bool begun = true;
    for (const auto &slot : effects_)
        if (slot->Live && slot->InLoop)
            begun = slot->Module.BeginConversion(fluid_, slot->Effect.Options) && begun;
    if (!begun || !encoder_.BeginConversion(fluid_))
        return false;
    for (const auto &file : fluid_.Companions)
        AnnounceUnfinished(file.Written);
    Communicate(L"BeforeEncoding");
    LogSettings();
    return true;
}

void clCoreConverterJob::LogSettings() const
{
    const auto log = [&](const XStr &line) { StdReportDebug(line, channel_.Report()); };
    log(L"Encoding To: " + options_.Encoder);
    log(L"Encoder Cmd Line: " + encoderOptions_);
    if (!effects_.empty())
        log(L"DSP Effects:");
    for (const auto &slot : effects_)
        log(L"    " + slot->Effect.Path + (slot->Live ? L": " : L" (non-live): ") + slot->Effect.Options);
    log(L"");
}

void clCoreConverterJob::EndModules()
{
    Communicate(L"EndEncoding");
    if (!source_.Close(&fluid_) || control_.ShouldQuit() || control_.FailsAfterwards())
        Fail();
    for (const auto &slot : effects_)
        if (slot->Live && !slot->Module.EndConversion(fluid_))
            Fail();
    if (!encoder_.EndConversion(fluid_, writeTags_))
        Fail();
}

// Such a source is never deleted: neither here, nor by a batch that does so at its end.
void clCoreConverterJob::NoteFlawedSource()
{
    if (encodedAudio_ && !channel_.DecoderWarned())
        return;
    NTag properties;
    properties.FromRaw(fluid_.PropsData);
    properties.Add(FlawedSourceElement, L"1");
    fluid_.PropsData = properties.ToRaw();
    channel_.SendStatus(L"FlawedSource");
}

void clCoreConverterJob::AfterConversion()
{
    Communicate(L"AfterConversion");
    HasFailed();   // the effects must know
    if (fluid_.Error && control_.ShouldQuit())
        return;   // who cancels wants to keep nothing of it
    if (fluid_.DropsOutput && !fluid_.Error && !WritesNoFile())
        return DropOutput();
    const XStrList files = OutputFiles();
    for (const auto &slot : effects_) {
        for (const XStr &file : files) {
            STQxEncoderFluid finished = fluid_;
            finished.Destination = file;
            if (!slot->Module.AfterConversion(finished))
                Fail();
        }
    }
    for (const XStr &file : files)
        if (!fluid_.Error && !effects_.empty() && !FileExists(file))
            channel_.SendStatus(L"TakenAway: " + file);
}

// Encoders that write several files name them "FileName1", "FileName2", … in the properties.
XStrList clCoreConverterJob::OutputFiles()
{
    NTag properties;
    properties.FromRaw(fluid_.PropsData);
    XStrList files;
    for (int number = 1;; ++number) {
        const XStr file = properties.GetValue(XStr::Printf(L"FileName%d", number));
        if (file.IsEmpty())
            break;
        files.Add(file);
        channel_.SendStatus(L"FileName: " + file);
    }
    if (files.IsEmpty())
        files.Add(fluid_.Destination);
    return files;
}

// Lets the decoder and the encoder ask one another for a property. A module asks until it has no more
// questions.
void clCoreConverterJob::Communicate(const wchar_t *stage)
{
    const auto answer = [&](const STModuleValue &request) {
        auto *value = static_cast<STModuleValue *>(request.Data);
        const bool sets = request.Text2.Equals(L"set", true);
        if (!value || request.Text3.IsEmpty() || (!sets && !request.Text2.Equals(L"get", true)))
            return false;
        if (request.Text1.Equals(L"Decoder", true))
            return sets ? source_.Decoder.Set(request.Text3, *value)
                        : source_.Decoder.Get(request.Text3, *value);
        if (request.Text1.Equals(L"Encoder", true))
            return sets ? encoder_.Set(request.Text3, *value) : encoder_.Get(request.Text3, *value);
        return false;
    };
    const auto serve = [&](auto &module) {
        for (uint32_t answered = 0;; ++answered) {
            STModuleValue request;
            request.Index = answered;
            request.Number = fluid_.Error ? 0 : 1;
            request.Text1 = stage;
            if (!module.Get(Property::Communicate, request))
                return;
            request.Number = answer(request);
            module.Set(Property::CommunicateResult, request);
        }
    };
    serve(source_.Decoder);
    serve(encoder_);
}

// Few encoders say so, and programs that they run even less. The unfinished file still takes its space.
void clCoreConverterJob::ReportFullDisk()
{
    constexpr uintmax_t least = 1 << 20;   // more than any encoder writes at once
    std::error_code error;
    const XStr folder = GetParentFolder(written_);
    if (!folder.IsEmpty() && std::filesystem::space(PathToOS(folder), error).available < least && !error)
        Fail(L"The disk is full: '" + folder + L"'");
}

// The decoder has said why, but seldom of which file.
bool clCoreConverterJob::FailToOpen()
{
    return Fail(L"Error: cannot open source '" + options_.Source + L"'.");
}

bool clCoreConverterJob::Fail(std::wstring_view message, const char *function)
{
    StdReportError(message, channel_.Report(), function);
    return Fail();
}

bool clCoreConverterJob::HasFailed()
{
    if (channel_.HadErrors())
        fluid_.Error = true;
    return fluid_.Error;
}

int CoreConverterMain(int argc, char **argv)
try {
    SetThreadQosUtility();
    return clCoreConverterJob().Run(argc, argv);
} catch (const KL::user_abort &) {
    return 1;
} catch (const std::exception &error) {
    fprintf(stderr, "%s\r\n", error.what());
    return 1;
}
