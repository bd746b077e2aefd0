#include "effects/actions/failed_output.h"

#include "core/files/files.h"
#include "effects/bases/output_files.h"
#include "naming/pattern.h"
#include "naming/variables.h"

// An output that has taken the place of its source is all that is left of the music.
static bool HasFailedOutput(const STQxEncoderFluid &fluid)
{
    return fluid.Error && IsRealOutput(fluid.Destination) && FileExists(fluid.Destination) &&
           !IsSameFile(fluid.Destination, fluid.Source);
}

bool clDSP_MoveDestOnError::BeginConversion(STQxEncoderFluid &, const XStr &optionText)
{
    const XListElementValue options(optionText);
    root_ = options.Value(L"root");
    naming_ = options.Value(L"naming");
    if (root_.IsEmpty())
        root_ = L"[origpath]";
    if (naming_.IsEmpty() || naming_ == root_)
        naming_ = L"error/[origfilename]";
    return true;
}

bool clDSP_MoveDestOnError::AfterConversion(STQxEncoderFluid &fluid)
{
    if (!HasFailedOutput(fluid))
        return true;
    const XStr &output = IsRealOutput(fluid.FinalDestination) ? fluid.FinalDestination : fluid.Destination;
    const XStr target = BuildErrorDestinationPath(fluid, output);
    if (IsSameFile(target, output) || IsSameFile(target, fluid.Source))
        return true;
    return (CreateFolderPath(GetParentFolder(target)) && RenameFile(fluid.Destination, target)) ||
           Fail(L"Error moving the failed file to '" + target + L"' : " + GetLastErrorText());
}

XStr clDSP_MoveDestOnError::BuildErrorDestinationPath(const STQxEncoderFluid &fluid, const XStr &output) const
{
    NTag tags, properties;
    tags.FromRaw(fluid.TagData);
    properties.FromRaw(fluid.PropsData);
    NTag variables = NamingVariablesFromTags(tags);
    NamingAddUniqueVariable(variables);
    NamingAddLengthVariables(variables, fluid.Info->Lengthmsec);
    variables.Add(L"extension", GetFileExtension(output).Mid(2));
    NamingAddSourceFileVariables(variables, output);
    NamingAddDateVariables(variables, fluid.Source);
    NamingAddAudioInfoVariables(variables, *fluid.Info);
    NamingAddEncoderVariables(variables, properties);
    if (variables.GetValue(L"title").IsEmpty())
        variables.SetValue(L"Title", GetFileTitle(output));

    // The output's own folder and one that the user chose stay as they are called.
    const XStr root = EnsureTrailingSlash(root_);
    const XStr fixed = root.StartsWith(L"[origpath]/", true)
                           ? root.Left(11)
                           : GetParentFolder(root.Left((root + L"[").FindChar(L'[') - 1));
    XStr folder = fixed.StartsWith(L"[") ? GetParentFolder(output) : fixed.IsEmpty() ? XStr(L"/") : fixed;
    ExpandTildePath(folder);
    const XStr name = ExpandNamingPattern(root.Mid(fixed.Length() + 1) + naming_, variables, {}, true);
    return AppendSafePath(folder, name) + GetFileExtension(output);
}

bool clDSP_DeleteDestOnError::AfterConversion(STQxEncoderFluid &fluid)
{
    if (HasFailedOutput(fluid))
        DeleteFile(fluid.Destination);
    return true;
}
