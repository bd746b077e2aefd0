/*
 * Turns the worker's arguments into a checked WorkerOptions in two steps. ReadArguments stores the
 * raw options, or those of a command file, in Arguments. ParseCommandLine then derives the typed
 * members from them, resolves paths, reports what is missing and builds the effect chain last.
 * EncoderOptions depends on that order: it uses the number of effects to decide which numbered
 * options belong to the encoder. CreateTemporaryFile relies on the trailing slash that
 * ParseCommandLine gives to the folder.
 */
#include "engine/worker/worker_options.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/link_path.h"
#include "core/text/text_lines.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/properties.h"
#include "engine/trace.h"
#include "net/media_file.h"
#include "platform/volumes.h"

#include <algorithm>
#include <cerrno>

namespace
{

// Effects are numbered without gaps. An option with a higher number is no effect and belongs to the encoder.
bool IsForWorker(const XStr &name, size_t effectCount)
{
    if (name.StartsWith(L"dspeffect", true)) {
        // Positions count from 1, so this is the text after the nine letters of the prefix.
        // Converting the number back and comparing rejects forms such as "01" or "2x". With two
        // effects, "dspeffect2" is the worker's and "dspeffect3" goes to the encoder.
        const XStr number = name.Mid(10);
        const int64_t value = number.ToInt64();
        if (XStr::FromInt64(value) == number && value >= 1 && value <= static_cast<int64_t>(effectCount))
            return true;
    }
    return WorkerCommand::IsOwnOption(name);
}

// Reads the effect chain of a preset file, which is its first line. An empty path means no preset.
bool ReadPreset(const XStr &path, DSPChain &chain)
{
    XMem text;
    if (path.IsEmpty())
        return true;
    if (!XFile::LoadExistingFile(path, text))
        return false;
    // A file without lines is no error and leaves the chain as it was.
    if (const XStrList lines = DecodeTextLines(text); !lines.IsEmpty())
        chain = ParseDSPChain(lines[0]);
    return true;
}

// The effects of the preset come first, then those of the arguments. If this file is a batch of its own, the
// batch adds the effect that the encoder requires.
bool ReadEffects(WorkerOptions &options)
{
    if (!ReadPreset(options.EffectPreset, options.Effects))
        return false;
    for (ChainEffect &effect : ParseDSPChainFromOptions(options.Arguments))
        options.Effects.push_back(std::move(effect));
    // The preset and the arguments must be merged by now, since the batch starts from the whole
    // chain. Effects is then read back, as the batch may have extended it, and the batch's own
    // number replaces the one that ParseCommandLine took from the option.
    if (options.Batch.Equals(L"auto", true)) {
        // End reports a missing folder.
        (void)options.OwnBatch.Begin(WriteDSPChain(options.Effects), options.Encoder,
                                     options.EncoderOptions());
        options.OwnBatch.Replaceable = options.Replaceable;
        options.BatchId = options.OwnBatch.BatchID;
        options.Effects = ParseDSPChain(options.OwnBatch.DSPEffects);
    }
    // Both partitions are stable, so effects without a fixed place keep the user's order. With F
    // to run first and L to run last, the chain A, L, F, B becomes F, A, L, B here and F, A, B, L
    // after the next step. An effect with both properties ends up in the last group.
    std::ranges::stable_partition(options.Effects, [](const ChainEffect &effect) {
        return GetEffectProperty(effect, Property::RunsFirst).has_value();
    });
    std::ranges::stable_partition(options.Effects, [](const ChainEffect &effect) {
        return !GetEffectProperty(effect, Property::RunsLast);
    });
    return true;
}

bool NeedsDestination(const XStr &encoderName)
{
    clQxEncoder encoder;
    // An encoder that can't be loaded counts as one that needs a destination.
    return !LoadEncoder(encoderName, encoder, {}) || !encoder.Has(Property::DisableConvertToFolder);
}

// The extension decides on the format of a file. If that of a symbolic link is not that of its target, the
// link's counts, since the user chose the link.
XStr ResolvePath(const XStr &path)
{
    // For a link "song.flac" to "data.bin" the link's path is returned; for one to "data.FLAC" it
    // is the target's, since case doesn't matter.
    const XStr target = MakeAbsolutePath(path);
    return GetFileExtension(target).Equals(GetFileExtension(path), true) ? target
                                                                         : MakeAbsoluteLinkPath(path);
}

}   // namespace

XStr WorkerOptions::EncoderOptions() const
{
    XListElementValue options;
    for (const auto &[name, value] : Arguments)
        if (!IsForWorker(name, Effects.size()))
            options.Add(name, value);
    return options.ToCommandLine();
}

XStr WorkerOptions::CreateTemporaryFile(const wchar_t *prefix, const STNStdReport &report,
                                        const XStr &extension, int mode) const
{
    const auto createIn = [&](const XStr &folder) {
        // The folder is put directly before the prefix, so it must end with a slash. The file
        // object lasts only for this expression: the caller gets a path, not an open file.
        const XStr path = XStr::Printf(L"%s%s-%s.tmp%s", folder, prefix, MakeUniqueTag(), extension);
        return XFile().Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew,
                            XFile::Locking::None, true, mode)
                   ? path
                   : XStr();
    };
    if (!TemporaryFolder.IsEmpty()) {
        // Checked before the folder is created, which could otherwise appear on the disk below an
        // empty mount point.
        const bool isMounted = MountedVolumes().IsStillMounted(PathToOS(TemporaryFolder));
        // Set after the mount check, which might change errno. If the volume is gone, nothing else
        // runs before the message, which then has this reason; otherwise the failing call can put
        // its own in place.
        errno = ENODEV;
        const XStr path = isMounted && CreateFolderPath(TemporaryFolder) ? createIn(TemporaryFolder) : XStr();
        if (!path.IsEmpty())
            return path;
        StdReportInfo(L"The temporary folder '" + TemporaryFolder + L"' can't be used: " + GetLastErrorText(),
                      report);
    }
    return createIn(GetLargeTempFolder());
}

bool ReadArguments(int argc, const char *const *argv, WorkerOptions &options, const STNStdReport &report)
{
    options.Arguments.ParseArgs(argc, argv, 1);
    XStr path;
    // A qxcmd option with a value wins over qxcmd8; an empty one is passed over. Without either,
    // the arguments themselves are the command.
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
    // Must come before the conversion to size_t, which would turn a negative size into a huge one.
    // The limit is 256 MiB, and a file of exactly that size is still accepted.
    if (size < 0 || size > 0x10000000)
        return fail(L"Error allocating QxCmd File Buffer.");
    std::string bytes(static_cast<size_t>(size), '\0');
    if (!file.ReadExactly(bytes.data(), bytes.size()))
        return fail(L"Error reading QxCmd File.");
    if (utf8) {
        arguments.Parse(PathFromOS(bytes));   // paths may have other bytes
    } else {
        // The bytes are copied into the wide string because a byte buffer need not be aligned for
        // wchar_t. Text ends at the first null character: 12 bytes with 'a', 'b' and null give
        // "ab". Without a null, find returns npos and the whole text is used.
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

    // Assigns the base part alone, so that Arguments and FromCommandFile, set by ReadArguments,
    // are kept.
    static_cast<WorkerCommand &>(options) = WorkerCommand::FromOptions(arguments);
    options.FromStandardInput = options.Source == L"-";
    options.ChosenSource = options.Source;
    if (!options.FromStandardInput && !options.Source.IsEmpty() && !XMediaFile::IsURL(options.Source)) {
        // Taken before Source is overwritten with its resolved path, after which the name of the
        // link would be lost.
        options.ChosenSource = MakeAbsoluteLinkPath(options.Source);
        options.Source = ResolvePath(options.Source);
    }
    if (!options.Destination.IsEmpty())
        options.Destination = ResolvePath(options.Destination);
    // A user who types a command agrees to replace its destination. Programs that start a worker ask the user
    // first, and list the files in the command.
    if (!options.FromCommandFile && !options.UsesFreeName)
        options.Replaceable.Add(options.Destination);
    if (options.TagFormatFileName.IsEmpty())
        options.TagFormatFileName = options.Destination;

    // The result is false in both cases of missing usage, so the caller must look at showUsage to
    // tell a request for help from an error. With a command file there is also an error line.
    showUsage = options.WantsHelp ||
                (options.Encoder.IsEmpty() && options.Source.IsEmpty() && options.Destination.IsEmpty());
    if (showUsage)
        return options.FromCommandFile ? fail(L"Error missing infile & outfile & convert_to.") : false;
    if (options.Encoder.IsEmpty())
        return fail(L"Error no encoder specified.");
    if (options.Source.IsEmpty())
        return fail(L"Error no input file specified");
    // Encoders that write no file get a placeholder, so that an empty destination below is always
    // an error. The name of the encoder must have been checked before, as it is loaded here.
    if (options.Destination.IsEmpty() && !NeedsDestination(options.Encoder))
        options.Destination = NoFileExtension;
    if (options.Destination.IsEmpty())
        return fail(L"Error no ouput file specified");

    // With a command file, standard output belongs to the parent process.
    options.IsSilent = options.IsSilent || options.FromCommandFile;
    options.BatchId = static_cast<uint32_t>(options.Batch.ToInt64());
    if (!options.TemporaryFolder.IsEmpty())
        options.TemporaryFolder = EnsureTrailingSlash(options.TemporaryFolder);
    // Comes last because an own batch needs the encoder, the replaceable files and the final
    // arguments. An unreadable preset is the one failure that ReadEffects returns, hence the
    // message about that path.
    return ReadEffects(options) || fail(FormatOpenFileError(options.EffectPreset).c_str());
}
