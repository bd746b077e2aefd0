#include "effects/actions/run_external.h"

#include "core/desktop.h"
#include "core/files/files.h"
#include "core/threads/abort.h"
#include "effects/bases/output_files.h"
#include "naming/shell_command.h"
#include "naming/variables.h"

static void ExpandRunExternalCommandLine(ShellCommand &command, const XStr &pattern,
                                         const STQxEncoderFluid &conversion)
{
    NTag tags;
    tags.FromRaw(conversion.TagData);
    NTag variables = NamingVariablesFromTags(tags);
    for (STInternalTag &variable : variables.Tags)
        variable.Value.Replace(L"\"", L"'");
    // If an encoder writes several files, FinalDestination is only a placeholder. After an error, an older
    // file may have that name, which the command must not move or delete.
    const XStr &output = IsRealOutput(conversion.FinalDestination) && !conversion.Error
                             ? conversion.FinalDestination
                             : conversion.Destination;
    if (pattern.Contains(L"[unique]", true))
        NamingAddUniqueVariable(variables);
    variables.Add(L"extension", GetFileExtension(output).Mid(2));
    NamingAddDateVariables(variables, conversion.Source);
    NamingAddAudioInfoVariables(variables, *conversion.Info);
    const XStrList files = {L"[outfile]", L"[outfilelong]", L"[infile]", L"[infilelong]"};
    for (const XStr &name : files)
        variables.SetValue(name, name.StartsWith(L"[out") ? output : conversion.Source);
    command.AppendPattern(pattern, variables, files);
}

bool clDSP_RunExternal::Get(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::NeedsFinalName)
        return FileAction::Get(name, value);
    return XListElementValue(value.Text1).IntValue(L"when") != AfterBatch;
}

bool clDSP_RunExternal::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::EventQuit)
        return value.Text1.IsEmpty() || quit_.Open(value.Text1);
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    options_ = XListElementValue(value.Text1);
    return RunIfDue(AfterBatch, nullptr);
}

bool clDSP_RunExternal::BeginConversion(STQxEncoderFluid &conversion, const XStr &options)
{
    options_ = XListElementValue(options);
    return RunIfDue(BeforeFile, &conversion);
}

bool clDSP_RunExternal::AfterConversion(STQxEncoderFluid &conversion)
{
    return RunIfDue(AfterFile, &conversion);
}

// The exit status of the command is ignored, unless it says that the shell could not start the program.
bool clDSP_RunExternal::RunIfDue(When now, const STQxEncoderFluid *conversion) const
{
    const XStr program = options_.Value(L"prog"), line = ShowQuotes(options_.Value(L"cli"), L"{qtD}");
    if (options_.IntValue(L"when") != now || (program.IsEmpty() && line.IsEmpty()))
        return true;
    constexpr const wchar_t *timeNames[] = {L"After Conversion", L"After Batch", L"Before Conversion"};
    StdReportDebug(XStr::Printf(L"Run %s DSP Effect, running: %s", timeNames[now], program), report_);
    if (GetFileExtension(program).Equals(L".app", true))
        return OpenURL(program) || Fail(L"Could not open '" + program + L"'");
    ShellCommand command;
    command.AppendLiteral(program);
    command.AppendTyped(L" ");
    conversion ? ExpandRunExternalCommandLine(command, line, *conversion) : command.AppendTyped(line);
    StdReportDebug(L"Command Line: " + command.Line(), report_);

    XWorkerProcess shell;
    shell.m_env = command.Environment();
    shell.m_leadsGroup = true;
    if (!shell.Start({L"/bin/sh", L"-c", command.Line().c_str()}, 0))
        return Fail(L"Error starting the shell: " + GetLastErrorText());
    WaitFor(shell);
    constexpr int notExecutable = 126, notFound = 127;
    return (shell.ExitCode() != notExecutable && shell.ExitCode() != notFound) ||
           Fail(L"Run External: '" + (program.IsEmpty() ? line : program) + L"' could not be started.");
}

// If the run is cancelled, the command is terminated with all processes that it started.
void clDSP_RunExternal::WaitFor(XWorkerProcess &command) const
{
    constexpr uint32_t pollIntervalMs = 100;
    constexpr uint32_t graceMs = 1000;   // shorter than the grace period of this process
    while (!command.Wait(pollIntervalMs))
        if (IsReadableNow(quit_.Descriptor()) || IsReadableNow(KL::abortFd()))
            return command.Terminate(graceMs);
}
