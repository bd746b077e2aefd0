/*
 * Runs an external encoder program for a conversion. Begin settles the command, format and output
 * file, and then either starts the program and pipes audio to it or, if the command names
 * "[infile]", opens a temporary audio file. In the second case Encode only fills that file, and
 * End completes its header and runs the program on it. An open audio_ marks this mode during
 * encoding, a non-empty audioPath_ at the end. End also checks the output, moves it to its
 * destination if it had another name, and clears the paths.
 */
#include "formats/cli/encoder.h"

#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/text/options.h"
#include "formats/cli/settings_markup.h"
#include "formats/cli/wave_header.h"
#include "naming/shell_command.h"
#include "naming/variables.h"

#include <algorithm>

// Both spellings count, because SetFileVariables gives them the same path.
static bool Names(const XStr &command, const wchar_t *file)
{
    return command.Contains(XStr(L"[") + file + L"]") || command.Contains(XStr(L"[") + file + L"_long]");
}

// Ignores case, so "enc.EXE" and "enc" lead to the same program.
static XStr WithoutExe(XStr program)
{
    if (program.EndsWith(L".exe", true))
        program.RemoveRight(4);
    return program;
}

// The registered name selects the description. about_ takes its extension from description_, which
// must therefore be constructed first.
clEncoder_CLI::clEncoder_CLI(const wchar_t *registeredName)
    : description_(registeredName), about_{.Extension = description_.Extension.c_str()}
{
}

bool clEncoder_CLI::Get(std::wstring_view name, STModuleValue &value)
{
    return name == Property::NoMultiCPU ? description_.Has(L"[nomulticpu]")
                                        : clProgramEncoder::Get(name, value);
}

// Takes the progress callback and the descriptor that EncodeAudioFile uses later. The result tells
// whether the program runs only at the end, which is known once Begin has opened the audio file.
bool clEncoder_CLI::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::EncodesAtEnd || !value.Data)
        return clProgramEncoder::Set(name, value);
    showProgress_ = *static_cast<ProgressCallback *>(value.Data);
    goOn_ = static_cast<int>(value.Number);
    return audio_.IsOpen();
}

bool clEncoder_CLI::NeedsHighQuality(const XListElementValue &options) const
{
    // Empty options give false, even if the description asks for the highest quality.
    return options.Count() &&
           (options.Contains(L"hi_quality") || description_.Has(L"[highestqualitydecode]"));
}

int64_t clEncoder_CLI::BitRateOf(const XStr &command, const XWaveFormat &) const
{
    return description_.BitRateOf(command);
}

int64_t clEncoder_CLI::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                                        int64_t milliseconds)
{
    XStr command;
    options.GetCLIVal(command);
    // Bits per second become bytes for the duration: 256000 for 180000 ms gives 5760000 bytes. An
    // unknown bit rate of 0 gives a size of 0.
    return BitRateOf(command, info) / 8 * milliseconds / 1000;
}

// Repeats the format steps of Begin on temporary copies, to learn the channels without starting
// anything. The sample rate and bits only fill out the format.
uint16_t clEncoder_CLI::EncodedChannels(const XListElementValue &options, uint16_t channels) const
{
    XWaveFormat format = ChooseFormat(options, XWaveFormat(channels, 44100, 16));
    XStr command;
    options.GetCLIVal(command);
    PrepareCommand(format, command);
    description_.Limit(format);
    return format->nChannels;
}

bool clEncoder_CLI::Begin(STQxEncoderFluid &conversion)
{
    if (!source_.IsSupportedSampleFormat() ||
        (source_.GetFormatTag() != FormatTag::PCM && !source_.IsFloat()))
        return Fail(L"Invalid input stream format.");
    // Must come before PrepareCommand, which may rewrite the chosen command_ to suit the format.
    if (!ChooseCommand())
        return false;
    XWaveFormat format = ChooseFormat(options_, source_.WithoutEmptyBytes());
    PrepareCommand(format, command_);
    // Comes after PrepareCommand, so that the limits of the description have the last word.
    description_.Limit(format);
    if (!description_.Has(L"[allowextensible]"))
        format.MakePlain();
    if (!SetOutputFormat(format))
        return Fail(L"Invalid input stream format.");
    if (!SetSpeakers(DefaultChannelMask(format->nChannels)))   // the WAV header states no speakers
        return false;

    hasWaveHeader_ = !options_.Contains(L"nowavehdr") && !description_.Has(L"[nowavehdr]");
    if (!ChooseOutputFile(conversion))
        return false;
    const bool readsFile = Names(command_, L"infile");
    if (readsFile && !OpenAudioFile(conversion))
        return false;
    // Needs the output and audio paths, so it follows the steps that choose them and precedes the
    // expansion of the arguments.
    SetVariables(conversion);
    TraceSettings(readsFile);
    if (readsFile)
        return true;
    // The header goes out before any audio, when the final length is not known yet.
    const XMem header = hasWaveHeader_ ? MakeWaveHeader(output_, UnknownSoundSize) : XMem();
    return StartProgram(Arguments(encoder_, command_), {.FeedInput = true}) &&
           Send(header.data(), header.size());
}

// Shows the command before its variables are replaced.
void clEncoder_CLI::TraceSettings(bool readsFile) const
{
    const auto trace = [this](const XStr &line) { StdReportDebug(line, report_); };
    const auto traceAnswer = [&](const XStr &question, bool yes) {
        trace(question + (yes ? L"Yes" : L"No"));
    };
    trace(L"Using Encoder '" + encoder_ + L"'");
    trace(L"Command Line '" + command_ + L"'");
    trace(L"Input Wave Format:" + source_.ToText());
    trace(L"Output Wave Format:" + output_.ToText());
    traceAnswer(L"Passing Wave Header: ", hasWaveHeader_);
    traceAnswer(L"Using StdInput Pipe: ", !readsFile);
    traceAnswer(L"Vellumsong Writing Tags: ", AllowsTags());
}

bool clEncoder_CLI::AllowsTags() const
{
    return !options_.Contains(L"noqxtag") && !description_.Has(L"[qxnotag]");
}

bool clEncoder_CLI::ChooseCommand()
{
    // An encoder set in the options replaces the program of the description and also its default
    // command line. The options must then supply a command line too, or the check for "[outfile]"
    // fails.
    encoder_ = options_.Value(L"cli_encoder");
    command_.Clear();
    if (encoder_.IsEmpty()) {
        encoder_ = description_.Program;
        command_ = BuildDefaultCommandLine(description_.Lines);
    }
    encoder_ = WithoutExe(encoder_);
    if (encoder_.IsEmpty()) {
        // A missing description explains why there is no program, so it is reported first.
        if (const XStr path = description_.Path(); !FileExists(path))
            Fail(L"Unable to open '" + path + L"'");
        return Fail(L"CLI Encoder is not specified.");
    }
    if (XStr chosen; options_.GetCLIVal(chosen))
        command_ = chosen;
    if (!Names(command_, L"outfile"))
        return Fail(L"Error [outfile] not specified on command line.");
    if (FileExists(FindHelperProgram(encoder_)))
        return true;
    Fail(L"Encoder binary not found:");
    return Fail(encoder_);
}

// Some programs choose the output format by the extension of the file.
bool clEncoder_CLI::ChooseOutputFile(const STQxEncoderFluid &conversion)
{
    using Disposition = XFile::Disposition;
    written_.Assign({});
    // With the extension ".m4a", "song.tmp" is written as "song.temp.m4a" and renamed by
    // TakeOutput.
    const bool renames = description_.Has(L"[forceextension]") &&
                         !GetFileExtension(conversion.Destination).Equals(description_.Extension, true);
    const XStr path = renames
                          ? RemoveFileExtension(conversion.Destination) + L".temp" + description_.Extension
                          : conversion.Destination;
    // Creates the file empty and closes it at once. This shows early whether it can be written,
    // and TakeOutput can later tell by the size whether the program wrote anything. A temporary
    // name must be new, so that no other file is overwritten.
    if (!XFile().Open(path, XFile::Access::ReadWrite,
                      renames ? Disposition::CreateNew : Disposition::CreateAlways))
        return Fail(L"Unable to open '" + path + L"'");
    if (renames)
        written_.Assign(path);
    return true;
}

// The program reads this file only in End, so its path stays in audioPath_ until then. CD audio
// has 176400 bytes per second and gets the large header above about 22675 seconds.
bool clEncoder_CLI::OpenAudioFile(const STQxEncoderFluid &conversion)
{
    XTempFile file("cli", ".wav");
    audioPath_.Assign(file);
    file.Keep();
    audioBytes_ = 0;
    // The limit is below 4 GiB, since the audio may become a little longer than stated.
    hasLargeHeader_ = conversion.Info->Lengthmsec * output_->nAvgBytesPerSec / 1000 > 4'000'000'000;
    // Reserves the place of the header; CompleteAudioFile writes the real size there.
    const XMem header = hasWaveHeader_ ? MakeWaveHeader(output_, 0, hasLargeHeader_) : XMem();
    if (!audio_.Create(audioPath_))
        return Fail(L"Unable to open '" + audioPath_ + L"'");
    return audio_.Write(header.data(), header.size()) || Fail(L"Unable to write '" + audioPath_ + L"'");
}

bool clEncoder_CLI::CompleteAudioFile()
{
    // Uses the same hasLargeHeader_ as OpenAudioFile, because a header of another length would
    // overwrite audio or leave a gap.
    const XMem header = hasWaveHeader_ ? MakeWaveHeader(output_, audioBytes_, hasLargeHeader_) : XMem();
    // The plain header has 32-bit sizes, so audio that outgrew the stated length cannot be
    // described by it.
    if (hasWaveHeader_ && !hasLargeHeader_ && audioBytes_ + header.size() > UINT32_MAX)
        return Fail(L"The audio became too long for a WAV file: '" + audioPath_ + L"'");
    const bool isWritten = audio_.WriteAt(0, header.data(), header.size());
    // Close comes first in the condition, so that the file is closed even after a failed write.
    return (audio_.Close() && isWritten) || Fail(L"Unable to write '" + audioPath_ + L"'");
}

void clEncoder_CLI::SetVariables(const STQxEncoderFluid &conversion)
{
    NTag tags;
    tags.FromRaw(conversion.TagData);
    variables_ = NamingVariablesFromTags(tags);
    // Keeps double quotes in tags from being taken for the quotes of the command line.
    for (STInternalTag &variable : variables_.Tags)
        variable.Value.Replace(L"\"", L"'");
    if (command_.Contains(L"[unique]", true))
        NamingAddUniqueVariable(variables_);
    // Positions count from 1, so this leaves out the dot.
    variables_.Add(L"extension", description_.Extension.Mid(2));
    NamingAddDateVariables(variables_, conversion.Source);
    STQxAudioInfo info;
    output_.CopyToExtensible(info.WFXEx);
    NamingAddAudioFormatVariables(variables_, info);
    // While the program runs, "[outfile]" is the temporary name, if there is one.
    // RunProgramAfterEncoding sets it to the destination.
    SetFileVariables(L"outfile", written_.IsEmpty() ? conversion.Destination : written_);
    SetFileVariables(L"infile", audioPath_);
}

void clEncoder_CLI::SetFileVariables(const XStr &name, const XStr &path)
{
    variables_.SetValue(L"[" + name + L"]", path);
    variables_.SetValue(L"[" + name + L"_long]", path);
}

XStrList clEncoder_CLI::Arguments(const XStr &program, const XStr &command) const
{
    // The program is an argument of its own, so spaces in its path do not split it.
    XStrList arguments{program.c_str()};
    arguments.Append(ExpandArguments(command, variables_,
                                     {L"[outfile]", L"[outfile_long]", L"[infile]", L"[infile_long]"}));
    return arguments;
}

// Without an open audio file, the base class handles the block.
bool clEncoder_CLI::Encode(XAudioBlock &audio, STQxAudioBlock &block)
{
    if (!audio_.IsOpen())
        return clProgramEncoder::Encode(audio, block);
    if (!audio_.Write(audio.Data(), audio.Used))
        return Fail(L"Unable to write '" + audioPath_ + L"'");
    audioBytes_ += audio.Used;
    if (block.Last)
        block.ActionText = L"Compressing audio with CLI encoder...";
    return true;
}

// After an earlier error this only cleans up, and returns true. TakeOutput must run before the
// program and paths are cleared, since it needs the error lines and written_.
bool clEncoder_CLI::End(STQxEncoderFluid &conversion)
{
    const bool isDone = !conversion.Error && FinishProgram() && TakeOutput(conversion);
    program_.Kill();
    (void)audio_.Close();   // still open only if the conversion failed
    audioPath_.Assign({});
    written_.Assign({});
    // Runs last, when the file already has its final name.
    if (isDone)
        RunProgramAfterEncoding(conversion);
    return isDone || conversion.Error;
}

bool clEncoder_CLI::FinishProgram()
{
    if (audioPath_.IsEmpty())
        return Finish();
    return CompleteAudioFile() && EncodeAudioFile();
}

// Starts the program on the completed file and checks on it every 200 ms until it exits.
bool clEncoder_CLI::EncodeAudioFile()
{
    constexpr uint32_t intervalMs = 200;
    if (!StartProgram(Arguments(encoder_, command_), {.LeadsGroup = true}))
        return false;
    while (!program_.WaitForExit(intervalMs)) {
        // A negative goOn_ means there is nothing to watch. Otherwise the program is suspended for
        // as long as the descriptor is not readable.
        if (goOn_ >= 0 && !IsReadableNow(goOn_))
            program_.SuspendUntilReadable(goOn_);
        const int64_t position = program_.GetReadPosition(audioPath_);
        // Progress is the part of the file read so far: 50 MB of 200 MB gives 25. The minimum of 1
        // prevents a division by zero.
        if (showProgress_ && position > 0)
            showProgress_(static_cast<int>(position * 100 / std::max<int64_t>(GetFileSize(audioPath_), 1)));
    }
    return Finish(WaitForever);
}

bool clEncoder_CLI::TakeOutput(const STQxEncoderFluid &conversion)
{
    const XStr &path = written_.IsEmpty() ? conversion.Destination : written_;
    const bool isThere = GetFileSize(path) > 0 || !WritesFile(path);
    // Programs also write ordinary messages to the error stream, so these lines count as errors
    // only when the output is absent.
    for (const XStr &line : program_.TakeErrorLines())
        (isThere ? StdReportInfo : StdReportError)(L"[encoder] " + line, report_, nullptr);
    if (!isThere)
        return Fail(L"No file was created by the encoder");
    return written_.IsEmpty() || RenameFile(written_, conversion.Destination) || Fail(GetLastErrorText());
}

void clEncoder_CLI::RunProgramAfterEncoding(const STQxEncoderFluid &conversion)
{
    // The two lines are a program in the description's folder and its command line. If either is
    // absent, nothing runs.
    const XStrList lines = description_.ValuesOf(L"[afterencoderun]", 2);
    if (lines.IsEmpty())
        return;
    SetFileVariables(L"outfile", conversion.Destination);
    const XStrList arguments = Arguments(AppendPathComponent(description_.Folder, lines[0]), lines[1]);
    StdReportDebug(L"Running program after conversion: " + arguments.ToCommandLine(), report_);
    HelperProgram program;
    if (program.Start(arguments, {.Folder = XFileName(description_.Folder)}))
        (void)program.Finish();   // the file is complete, even if this fails
    StdReportDebug(L"Program completed", report_);
}

bool clEncoder_CLI::EndConversion(STQxEncoderFluid &conversion, bool &writeTags)
{
    const bool isDone = clProgramEncoder::EndConversion(conversion, writeTags);
    // Can only turn tag writing off, never on.
    writeTags = writeTags && AllowsTags();
    return isDone;
}
