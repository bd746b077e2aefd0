#include "engine/worker/worker_options.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/text/text_lines.h"
#include "engine/module_lookup.h"
#include "engine/trace.h"
#include "net/media_file.h"

#include <algorithm>

namespace
{

// The worker's own options. "dspeffect" with a number is left out apart.
constexpr const wchar_t *OwnOptions[] = {L"coreconverter",
                                         L"infile",
                                         L"outfile",
                                         L"convert_to",
                                         L"qxcmd",
                                         L"qxcmd8",
                                         L"evtquit",
                                         L"evtpause",
                                         L"evtafterconvseterror",
                                         L"evtwatchdog",
                                         L"priority",
                                         L"silent",
                                         L"errorfile",
                                         L"processor",
                                         L"sourcefreq",
                                         L"sourcebits",
                                         L"sourcevalidbits",
                                         L"sourcechannels",
                                         L"sourcelength",
                                         L"sourceisfloat",
                                         L"pauserfd",
                                         L"quitterfd",
                                         L"help",
                                         L"idtags",
                                         L"noidtag",
                                         L"tag",
                                         L"shrbytesencoded",
                                         L"batchid",
                                         L"tmpfolder",
                                         L"fntousefortagloaddec",
                                         L"DecoderSet",
                                         L"dsppreset",
                                         L"application",
                                         L"literalpaths",
                                         L"mayreplace",
                                         L"freename"};

bool IsOwnOption(const XStr &name, size_t effects)
{
    if (name.StartsWith(L"dspeffect", true)) {
        const XStr number = name.Mid(10);
        const int64_t value = number.ToInt64();
        if (XStr::FromInt64(value) == number && value >= 1 && value <= static_cast<int64_t>(effects))
            return true;
    }
    return std::any_of(std::begin(OwnOptions), std::end(OwnOptions),
                       [&](const wchar_t *own) { return name.Equals(own, true); });
}

// The first line of the file is a chain.
bool ReadPreset(const XStr &path, DSPChain &chain)
{
    XMem text;
    if (!XFile::LoadFile(path, text))
        return false;
    if (const XStrList lines = SplitTextLines(text); !lines.IsEmpty())
        chain = ParseDSPChain(lines[0]);
    return true;
}

// The preset's, and those of the arguments. A file that is a batch of its own has what the batch leaves.
bool ReadEffects(WorkerOptions &options)
{
    const XListElementValue &arguments = options.Arguments;
    if (!ReadPreset(arguments.Value(L"dsppreset"), options.Effects))
        return false;
    for (ChainEffect &effect : ParseDSPChainFromOptions(arguments))
        options.Effects.push_back(std::move(effect));
    if (arguments.Value(L"batchid").Equals(L"auto", true)) {
        options.OwnBatch.Begin(WriteDSPChain(options.Effects), options.Encoder, options.EncoderOptions());
        options.OwnBatch.Replaceable = options.Replaceable;
        options.BatchId = options.OwnBatch.BatchID;
        options.Effects = ParseDSPChain(options.OwnBatch.DSPEffects);
    }
    std::ranges::stable_partition(
        options.Effects, [](const ChainEffect &effect) { return !AskEffect(effect, Property::RunsLast); });
    return true;
}

}   // namespace

XStr WorkerOptions::EncoderOptions() const
{
    XListElementValue options;
    for (const auto &[name, value] : Arguments)
        if (!IsOwnOption(name, Effects.size()))
            options.Add(name, value);
    return options.ToCommandLine();
}

bool ReadArguments(int argc, const char *const *argv, WorkerOptions &options, const STNStdReport &report)
{
    options.Arguments.ParseArgs(argc, argv, 1);
    XStr path;
    const bool wide = options.Arguments.GetValue(L"qxcmd", path) && !path.IsEmpty();
    if (!wide && (!options.Arguments.GetValue(L"qxcmd8", path) || path.IsEmpty()))
        return true;
    options.FromCommandFile = true;
    return ReadQxCommandFile(path, !wide, options.Arguments, report);
}

bool ReadQxCommandFile(const XStr &path, bool utf8, XListElementValue &arguments, const STNStdReport &report)
{
    const EntryTrace trace(report, "ReadQxCommandFile");
    const auto fail = [&](const wchar_t *message) {
        StdReportDebug(message, report, nullptr, false);
        return false;
    };
    XFile file;
    if (!file.OpenRead(path))
        return fail(L"Error opening QxCmd File.");
    const int64_t size = file.GetSize();
    if (size == 0)
        return fail(L"Error QxCmd File is Empty.");
    if (!utf8 && size % 4 != 0)
        return fail(L"Error QxCmd File is Corrupted.");
    if (size < 0 || size > 0x10000000)
        return fail(L"Error allocating QxCmd File Buffer.");
    std::string bytes(static_cast<size_t>(size), '\0');
    if (!file.ReadExactly(bytes.data(), bytes.size()))
        return fail(L"Error reading QxCmd File.");
    if (utf8) {
        arguments.Parse(XStr::FromUTF8(bytes));
    } else {
        std::wstring text(bytes.size() / 4, L'\0');
        std::copy(bytes.begin(), bytes.end(), reinterpret_cast<char *>(text.data()));
        arguments.Parse(text.substr(0, text.find(L'\0')));
    }
    return true;
}

bool ParseCommandLine(WorkerOptions &options, const STNStdReport &report, bool &showUsage)
{
    const XListElementValue &arguments = options.Arguments;
    const auto fail = [&](const wchar_t *message) {
        StdReportError(message, report, "ParseCommandLine");
        return false;
    };
    StdReportDebug(L"Command-line:", report);
    StdReportDebug(arguments.ToCommandLine(), report);

    // Older commands write double quotes as {qt}, which a name can hold, too.
    const bool literal = arguments.Contains(L"literalpaths");
    const auto path = [&](const wchar_t *name) {
        const XStr value = arguments.Value(name);
        return literal ? value : ShowQuotes(value);
    };
    options.Encoder = arguments.Value(L"convert_to");
    options.Source = path(L"infile");
    options.FromStandardInput = options.Source == L"-";
    if (!options.FromStandardInput && !options.Source.IsEmpty() && !XMediaFile::IsURL(options.Source))
        options.Source = MakeAbsolutePath(options.Source);
    if (const XStr destination = path(L"outfile"); !destination.IsEmpty())
        options.Destination = MakeAbsolutePath(destination);
    // Whoever types the name of an existing file means it. Programs ask first, and say what was answered.
    options.Replaceable = ReplaceableFiles::FromText(arguments.Value(L"mayreplace"));
    if (!options.FromCommandFile)
        options.Replaceable.Add(options.Destination);
    options.TakesFreeName = arguments.Contains(L"freename");
    options.TagLoadName = options.Destination;
    if (arguments.Contains(L"fntousefortagloaddec"))
        options.TagLoadName = path(L"fntousefortagloaddec");

    showUsage = arguments.Contains(L"help") ||
                (options.Encoder.IsEmpty() && options.Source.IsEmpty() && options.Destination.IsEmpty());
    if (showUsage)
        return options.FromCommandFile ? fail(L"Error missing infile & outfile & convert_to.") : false;
    if (options.Encoder.IsEmpty())
        return fail(L"Error no encoder specified.");
    if (options.Source.IsEmpty())
        return fail(L"Error no input file specified");
    if (options.Destination.IsEmpty())
        return fail(L"Error no ouput file specified");

    options.WriteTags = !arguments.Contains(L"noidtag");
    options.Silent = options.FromCommandFile || arguments.Contains(L"silent");
    options.QuitEvent = arguments.Value(L"evtquit");
    options.BatchId = static_cast<uint32_t>(arguments.Value(L"batchid").ToInt64());
    if (const XStr folder = arguments.Value(L"tmpfolder"); !folder.IsEmpty())
        options.TemporaryFolder = EnsureTrailingSlash(folder);
    return ReadEffects(options) || fail(FormatOpenFileError(arguments.Value(L"dsppreset")).c_str());
}
