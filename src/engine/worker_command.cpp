/*
 * Converts a WorkerCommand to named options and back, for the process that starts a worker and for
 * the worker itself. ForEachOption is the one table of names and members; OptionWriter,
 * OptionReader and IsOwnOption all go through it, so an option added there is written, read and
 * kept from the encoder at once. The last two functions make the command line and the wide text
 * file by which such options can reach a worker.
 */
#include "engine/worker_command.h"

#include "audio/speaker_layout.h"
#include "core/files/file.h"
#include "core/process/executable.h"

#include <algorithm>

namespace
{

// Calls the function with the name and the member of each option, in the order in which they are written.
template <class Command, class Function>
void ForEachOption(Command &command, Function function)
{
    // Command may be const, as for writing, or not, as for reading. The function must accept each
    // member type that occurs here, so a member of a new type needs an overload in both the writer
    // and the reader.
    function(L"infile", command.Source);
    function(L"outfile", command.Destination);
    function(L"literalpaths", command.HasLiteralPaths);
    function(L"mayreplace", command.Replaceable);
    function(L"freename", command.UsesFreeName);
    function(L"unfinishedtag", command.UnfinishedTag);
    function(L"mountpoint", command.MountPoint);
    function(L"removedvolume", command.RemovedVolumes);
    function(L"evtpause", command.PauseEvent);
    function(L"evtquit", command.QuitEvent);
    function(L"evtafterconvseterror", command.FailEvent);
    function(L"pauserfd", command.PauseDescriptor);
    function(L"quitterfd", command.QuitDescriptor);
    function(L"tmpfolder", command.TemporaryFolder);
    function(L"copiessource", command.CopiesSource);
    function(L"onlymeasures", command.OnlyMeasuresSource);
    function(L"albumfolder", command.AlbumFolder);
    function(L"deletessource", command.BatchDeletesSource);
    function(L"batchid", command.Batch);
    function(L"convert_to", command.Encoder);
    function(L"sourcefreq", command.InputRate);
    function(L"sourcebits", command.InputBits);
    function(L"sourcevalidbits", command.InputValidBits);
    function(L"sourcechannels", command.InputChannels);
    function(L"sourceisfloat", command.InputIsFloat);
    function(L"sourcespeakers", command.InputSpeakers);
    function(L"sourcelength", command.InputLengthMs);
    function(L"idtags", command.InputTags);
    function(L"fntousefortagloaddec", command.TagFormatFileName);
    function(L"application", command.Application);
    function(L"priority", command.Priority);
    function(L"errorfile", command.ErrorFile);
    function(L"dsppreset", command.EffectPreset);
    function(L"noidtag", command.WithoutTags);
    function(L"silent", command.IsSilent);
    function(L"help", command.WantsHelp);
}

// Options that are read elsewhere, or accepted without effect. They are no options of the encoder either.
constexpr const wchar_t *FurtherOptions[] = {L"coreconverter", L"qxcmd",          L"qxcmd8",
                                             L"tag",           L"DecoderSet",     L"evtwatchdog",
                                             L"processor",     L"shrbytesencoded"};

// Members that have their default value are not written.
struct OptionWriter {
    XListElementValue &Options;

    void operator()(const wchar_t *name, const XStr &text) const
    {
        if (!text.IsEmpty())
            Options.Add(name, text);
    }
    void operator()(const wchar_t *name, const std::vector<std::string> &paths) const
    {
        // The option is repeated for each path, and the reader collects the repetitions in the
        // same order.
        for (const std::string &path : paths)
            Options.Add(name, PathFromOS(path));
    }
    void operator()(const wchar_t *name, bool isSet) const
    {
        // A flag has no value: its presence means true, its absence false.
        if (isSet)
            Options.Add(name);
    }
    void operator()(const wchar_t *name, int64_t number) const
    {
        if (number != 0)
            Options.AddInt(name, number);
    }
    // Without this overload, a 32-bit member would be ambiguous, as it converts equally well to
    // bool and to int64_t.
    void operator()(const wchar_t *name, int32_t number) const { (*this)(name, int64_t{number}); }
    void operator()(const wchar_t *name, const ReplaceableFiles &files) const
    {
        if (!files.IsEmpty())
            Options.Add(name, files.ToText());
    }
};

// Values are assigned even if the option is missing, so a default in WorkerCommand other than
// empty, false or zero would not survive reading. Lists of paths are appended to instead and must
// start out empty.
struct OptionReader {
    const XListElementValue &Options;

    void operator()(const wchar_t *name, XStr &text) const { text = Options.Value(name); }
    void operator()(const wchar_t *name, std::vector<std::string> &paths) const
    {
        for (const auto &[option, value] : Options)
            if (option == name)
                paths.push_back(PathToOS(value));
    }
    void operator()(const wchar_t *name, bool &isSet) const { isSet = Options.Contains(name); }
    void operator()(const wchar_t *name, int64_t &number) const { number = Options.Value(name).ToInt64(); }
    void operator()(const wchar_t *name, int32_t &number) const { number = Options.IntValue(name); }
    void operator()(const wchar_t *name, ReplaceableFiles &files) const
    {
        files = ReplaceableFiles::FromText(Options.Value(name));
    }
};

}   // namespace

void WorkerCommand::SetInputFormat(const XWaveFormat &format)
{
    InputRate = static_cast<int32_t>(format->nSamplesPerSec);
    InputBits = format->wBitsPerSample;
    // Zero means that all bits are valid, and is then not written. 24 valid bits in 32 are stored
    // as 24, but 24 in 24 as 0.
    InputValidBits = format.ValidBits() < format->wBitsPerSample ? format.ValidBits() : 0;
    InputChannels = format->nChannels;
    InputIsFloat = format.IsFloat();
    // The channel mask exists only in the extensible form of the structure; reading it from a
    // shorter one would go past its end.
    InputSpeakers = format.IsExtensible() ? format->dwChannelMask : 0;
}

XWaveFormat WorkerCommand::GetInputFormat() const
{
    XWaveFormat format(static_cast<uint16_t>(InputChannels), static_cast<uint32_t>(InputRate),
                       static_cast<uint16_t>(InputBits));
    // The reverse of SetInputFormat: zero leaves all bits valid. The values may come from a
    // command line, so a number that is not below the sample size is ignored too.
    if (InputValidBits > 0 && InputValidBits < format->wBitsPerSample)
        format.SetValidBits(static_cast<uint16_t>(InputValidBits), format->wBitsPerSample);
    if (InputIsFloat)
        format.SetFormatTag(FormatTag::Float);
    if (InputSpeakers != 0)
        StateSpeakers(format, static_cast<uint32_t>(InputSpeakers));
    return format;
}

XListElementValue WorkerCommand::ToOptions() const
{
    XListElementValue options;
    ForEachOption(*this, OptionWriter{options});
    return options;
}

WorkerCommand WorkerCommand::FromOptions(const XListElementValue &options)
{
    WorkerCommand command;
    ForEachOption(command, OptionReader{options});
    // Whoever fills in paths that must stay exactly as they are has to set HasLiteralPaths, or
    // ShowQuotes is applied to these three when the worker reads them.
    if (!command.HasLiteralPaths)
        for (XStr *path : {&command.Source, &command.Destination, &command.TagFormatFileName})
            *path = ShowQuotes(*path);
    return command;
}

bool WorkerCommand::IsOwnOption(const XStr &name)
{
    // Built once, at the first call; C++ makes this initialization thread-safe. The empty command
    // merely supplies the names, and its values are ignored.
    static const XStrList names = [] {
        XStrList all;
        for (const wchar_t *other : FurtherOptions)
            all.Add(other);
        const WorkerCommand command;
        ForEachOption(command, [&all](const wchar_t *own, const auto &) { all.Add(own); });
        return all;
    }();
    // Case is ignored, so "-InFile" is not passed on to the encoder either.
    return std::ranges::any_of(names, [&name](const XStr &own) { return name.Equals(own, true); });
}

XStrList MakeWorkerArguments(std::wstring_view commandFile)
{
    XStrList arguments;
    // The first entry takes the place of the program name, which ReadArguments skips.
    arguments.Add(GetExecutablePath());
    arguments.Add(L"-coreconverter");
    // This name, unlike qxcmd8, makes the worker read the file as wide characters, the form that
    // WriteWideTextFile produces.
    arguments.Add(L"-qxcmd=" + XStr(commandFile));
    return arguments;
}

bool WriteWideTextFile(std::wstring_view path, std::wstring_view text)
{
    // The size is in bytes: "ab" takes 8 where wchar_t has 4. No terminating null is added, and
    // ReadQxCommandFile needs none, but it refuses an empty file.
    return XFile::WriteTemporaryFile(path, text.data(), text.size() * sizeof(wchar_t));
}
