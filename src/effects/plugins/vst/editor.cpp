/*
 * Lets the user edit a plug-in's settings in its own window. One helper run asks whether there is
 * an editor, and a second one shows it, with the state passed in both directions through a
 * temporary file.
 */
#include "effects/plugins/vst/editor.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/process/helper_program.h"
#include "effects/plugins/protocol.h"

#include <fstream>
#include <iterator>

static VSTEditorResult FailureOf(const HelperProgram &helper)
{
    if (helper.WasStopped())
        return {VSTEditorResult::Cancelled};
    return {VSTEditorResult::Failed, helper.GetFailureText()};
}

VSTEditorResult RunVSTEditor(const QXVSTEffect &effect, const XStr &options, int cancelDescriptor)
{
    const HelperSetup setup = {.QuitDescriptor = cancelDescriptor};
    HelperProgram query;
    // A missing editor shows up as a failed run too, so the exit status has to be checked before
    // the general failure.
    if (!query.Start(effect.helperArguments({L"has-editor"}), setup) || !query.Finish())
        return query.ExitCode() == VSTNoEditorStatus ? VSTEditorResult{VSTEditorResult::NoEditor}
                                                     : FailureOf(query);

    std::string state;
    // Damaged options do not stop the editor; it then starts with an empty state file.
    if (!Base64Decode(options.ToUTF8(), state))
        state.clear();
    const XTempFile data;
    // The flush brings write errors to light here, and the temporary stream is closed before the
    // helper opens the file.
    if (!(std::ofstream(PathToOS(data), std::ios::binary) << state).flush())
        return {VSTEditorResult::Failed, FormatOpenFileError(data)};
    HelperProgram editor;
    if (!editor.Start(effect.helperArguments({L"configure", L"--data", data.c_str()}), setup) ||
        !editor.Finish())
        return FailureOf(editor);

    std::ifstream file(PathToOS(data), std::ios::binary);
    if (!file)
        return {VSTEditorResult::Failed, FormatOpenFileError(data)};
    state.assign(std::istreambuf_iterator<char>(file), {});
    return {VSTEditorResult::Saved, XStr::FromUTF8(Base64Encode(state.data(), state.size()))};
}
