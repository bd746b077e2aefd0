#include "engine/worker/job.h"

#include "core/application.h"
#include "core/files.h"
#include "core/folders.h"
#include "core/global_options.h"
#include "core/number_format.h"
#include "engine/worker/read_ahead.h"
#include "engine/worker/tag_assembly.h"
#include "platform/process.h"
#include "platform/volumes.h"

#include <algorithm>
#include <chrono>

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

// A finished file on its way to its place.
struct OutputFile : STQxEncoderFluid::Companion {
    bool Prepare()
    {
        Replaces = !Written.IsEmpty() && FileExists(Final);
        return !Replaces || PrepareReplacement(Written, Final);
    }
    bool Place() const
    {
        if (Written.IsEmpty())
            return !FileExists(Final) || DeleteFile(Final);
        if (Replaces)
            return PutPreparedInPlace(Written, Final);
        // Where nothing is lost if the power fails, nobody has to wait for the disk.
        return MoveFile(Written, Final) || PutInPlace(Written, Final);
    }

    bool Replaces = false;
};

}   // namespace

clCoreConverterJob::clCoreConverterJob() : control_(channel_), source_(options_, channel_.Report()) {}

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
        HearOfParentEnd();   // a worker that is killed leaves an unfinished file behind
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
    if (!options_.QuitEvent.IsEmpty())
        encoder_.Set(L"EventQuit", options_.QuitEvent);
    if (options_.Arguments.Contains(L"application"))
        encoder_.Set(L"CallingApplication", options_.Arguments.Value(L"application"));
    if (const XStr priority = options_.Arguments.Value(L"priority"); !priority.IsEmpty())
        encoder_.Set(L"Priority", priority);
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
        slot->Live = slot->Module.Asks(L"IsLive", effect.Options);
        keepReplayGain_ = keepReplayGain_ || slot->Module.Asks(L"SendOverReplayGainTags", effect.Options);
        if (options_.BatchId)
            SetBatch(slot->Module);
        if (!options_.QuitEvent.IsEmpty())
            slot->Module.Set(L"EventQuit", options_.QuitEvent);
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
    return encoder_.Get(L"SendRawUnCompressed", value);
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
    return source_.Close(nullptr) && encoder_.BeginConversion(fluid_);
}

bool clCoreConverterJob::Convert()
{
    if (!LoadEffects())
        return false;
    Communicate(L"BeforeOpen");
    if (!options_.FromStandardInput) {
        if (encoder_.Asks(L"NeedHQAudio", encoderOptions_))
            source_.Decoder.Set(L"Decode As", L"Highest Quality");
        ReadAhead(options_.Source);
    }
    STDecoderOpenRequest request;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo |
                    STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps;
    if (!source_.Open(request))
        return FailToOpen();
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
    AfterConversion();
    return !fluid_.Error;
}

void clCoreConverterJob::DescribeConversion(STDecoderOpenRequest &request)
{
    const bool keepReplayGain = keepReplayGain_ || encoder_.Asks(L"SendOverReplayGainTags", encoderOptions_);
    NTag properties;
    properties.FromRaw(request.PropsData);
    properties.Add(L"_encoder", options_.Encoder);
    sourceInfo_ = request.Info;
    currentInfo_ = request.Info;
    fluid_.Source = request.FileName;
    fluid_.FinalDestination = options_.Destination;
    fluid_.Args = encoderOptions_;
    fluid_.Info = &currentInfo_;
    fluid_.TagData =
        AssembleTags(options_, request.TagData, request.PropsData, keepReplayGain, encoderOptions_).ToRaw();
    fluid_.PropsData = properties.ToRaw();
}

// An old file stays what it is until the new one is complete, and a new name never shows half a file.
bool clCoreConverterJob::PlaceOutput()
{
    fluid_.Destination = options_.Destination;
    if (WritesNoFile())
        return true;
    const XStr folder = GetParentFolder(options_.Destination);
    if (!CreateFolderPath(folder))
        return Fail(L"Error: Unable to create output folder '" + folder + L"' : " + GetLastErrorText());
    // Whatever appears in that folder is taken away at once.
    written_ = IsInITunesAutoAddFolder(options_.Destination) ? CreateTemporaryFile(L"wtf")
                                                             : CreateOutputBeside(options_.Destination);
    if (written_.IsEmpty())
        return Fail(L"Error: Unable to create a file in '" + folder + L"' : " + GetLastErrorText());
    fluid_.Destination = written_;
    AnnounceUnfinished(written_);
    return true;
}

// Whoever started us removes it when we no longer can.
void clCoreConverterJob::AnnounceUnfinished(const XStr &path)
{
    if (!path.Contains(L"\r") && !path.Contains(L"\n"))
        channel_.SendStatus(L"Writing: " + path);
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

void clCoreConverterJob::LogFileSize(const wchar_t *when, const XStr &path) const
{
    StdReportDebug(
        XStr::Printf(L"File Size Check (%s): %lld bytes   Filename: %s", when, GetFileSize(path), path),
        channel_.Report());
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

// Tags go in before the file takes its place: a player may open it the moment it appears.
void clCoreConverterJob::FinishOutput()
{
    if (HasFailed() || WritesNoFile())
        return;
    const auto fail = [&](const wchar_t *what) { Fail(what + options_.Destination + L"'"); };
    if (!hadAudio_) {   // a file that was cut off behind its header
        Fail(L"No audio received from '" + options_.Source + L"'");
        return;
    }
    if (GetFileSize(written_) == 0)
        return fail(FileExists(written_) ? L"Encoder created an empty file '"
                                         : L"Encoder did not create file '");
    LogFileSize(L"before ID Tags Written", written_);
    if (writeTags_ && options_.WriteTags) {
        channel_.SendStatus(L"Action: Writing ID Tags '" + GetFileTitle(options_.Destination) + L"'");
        channel_.Print(L"Writing ID Tags: ", false);
        if (!WriteIDTags(written_, fluid_.TagData, options_.TagLoadName, channel_.Report()) || HasFailed())
            return fail(L"Unable to tag file '");
        channel_.Print(L"Done");
    }
    if (!PlaceFiles())
        return;
    LogFileSize(L"core converter exit", options_.Destination);
    fluid_.Companions.clear();
    written_.Clear();
    fluid_.Destination = options_.Destination;
}

// What belongs together stays together: the first file takes its place only when all that can still fail for
// any of them is done.
bool clCoreConverterJob::PlaceFiles()
{
    std::vector<OutputFile> files = {{{written_, options_.Destination}}};
    for (const auto &file : fluid_.Companions)
        files.push_back({file});
    auto failed = std::ranges::find_if_not(files, &OutputFile::Prepare);
    if (failed == files.end())
        failed = std::ranges::find_if_not(files, &OutputFile::Place);
    return failed == files.end() ||
           Fail(L"Error overwriting file '" + failed->Final + L"' : " + GetLastErrorText());
}

void clCoreConverterJob::AfterConversion()
{
    const XStrList files = OutputFiles();
    Communicate(L"AfterConversion");
    HasFailed();   // the effects must know
    for (const auto &slot : effects_) {
        for (const XStr &file : files) {
            STQxEncoderFluid finished = fluid_;
            finished.Destination = file;
            if (!slot->Module.AfterConversion(finished))
                Fail();
        }
    }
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
            if (!module.Get(L"Communicate", request))
                return;
            request.Number = answer(request);
            module.Set(L"CommunicateResult", request);
        }
    };
    serve(source_.Decoder);
    serve(encoder_);
}

bool clCoreConverterJob::WritesNoFile() const
{
    return GetFileExtension(options_.Destination).Equals(L".IGNORE", true);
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

// "song.mp3" is written as "song.mp3.tmp.mp3": programs tell the format by the ending.
XStr clCoreConverterJob::CreateOutputBeside(const XStr &destination)
{
    XStr extension = GetFileExtension(destination);
    if (extension == L".")
        extension.Clear();
    XStr name = GetFileName(destination);
    for (int attempt = 0; attempt < 1000; ++attempt) {
        const XStr path = GetParentFolder(destination) + name + L".tmp" +
                          (attempt ? L"-" + MakeUniqueTag() : XStr()) + extension;
        if (XFile().Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None))
            return path;
        if (errno == ENAMETOOLONG)
            name.RemoveRight(8);
        else if (errno != EEXIST)
            break;
    }
    return {};
}

// For whole decoded files: in the folder that the options name, else on a disk.
XStr clCoreConverterJob::CreateTemporaryFile(const wchar_t *prefix)
{
    XStr folder = options_.TemporaryFolder;
    if (folder.IsEmpty() || !CreateFolderPath(folder))
        folder = GetTempFolder();
    if (options_.TemporaryFolder.IsEmpty() && IsInMemory(PathToOS(folder)))
        folder = L"/var/tmp/";
    const XStr path = XStr::Printf(L"%s%s-%s.tmp", folder, prefix, MakeUniqueTag());
    XFile file;
    return file.Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None,
                     true, 0600)
               ? path
               : XStr();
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
