#include "effects/actions/failed_output.h"

#include "core/files/creation_error.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "effects/bases/output_files.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"
#include "platform/volumes.h"

// An output that has replaced its source is the only copy of the music, so it is not touched.
static bool HasFailedOutput(const STQxEncoderFluid &conversion)
{
    return conversion.Error && IsRealOutput(conversion.Destination) && FileExists(conversion.Destination) &&
           !IsSameFile(conversion.Destination, conversion.Source);
}

// Removes the folder at the start of a pattern and returns it: the output's own folder, or one that the user
// chose. That name is used unchanged, even for a hidden folder. Only generated names are made safe.
static XStr ExtractFixedFolder(XStr &pattern, const XStr &output)
{
    if (pattern.ReplacePrefix(L"[origpath]/", L""))
        return GetParentFolder(output);
    const std::wstring_view text = pattern;
    XStr folder = text.substr(0, text.rfind(L'/', text.find(L'[')) + 1);
    pattern = pattern.Mid(folder.Length() + 1);
    ExpandTildePath(folder);
    return folder.IsEmpty() ? XStr(L"/") : folder;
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

bool clDSP_MoveDestOnError::AfterConversion(STQxEncoderFluid &conversion)
{
    if (!HasFailedOutput(conversion))
        return true;
    const XStr name = GetFinalOutputPath(conversion),
               &output = IsRealOutput(name) ? name : conversion.Destination;
    const XStr target = BuildErrorDestinationPath(conversion, output);
    if (IsSameFile(target, output) || IsSameFile(target, conversion.Source))
        return true;
    if (!MountedVolumes().IsStillMounted(PathToOS(target)))
        return Fail(FormatUnmountedError(target));
    return (CreateFolderPath(GetParentFolder(target)) &&
            !PlaceFileUnderFreeName(conversion.Destination, target).IsEmpty()) ||
           Fail(L"Error moving the failed file to '" + target + L"' : " + GetLastErrorText());
}

XStr clDSP_MoveDestOnError::BuildErrorDestinationPath(const STQxEncoderFluid &conversion,
                                                      const XStr &output) const
{
    NTag tags, properties;
    tags.FromRaw(conversion.TagData);
    properties.FromRaw(conversion.PropsData);
    const NTag variables =
        NamingVariablesToMoveFile(output, conversion.Source, tags, properties, *conversion.Info);
    XStr root = EnsureTrailingSlash(root_);
    const XStr folder = ExtractFixedFolder(root, output);
    XStr name = ExpandNamingPath(root + naming_, variables);
    if (name.IsEmpty() || name.EndsWith(L"/"))   // the pattern gives no file name
        name += GetFileTitle(output);
    return AppendGeneratedPath(folder, name, GetFileExtension(output));
}

bool clDSP_DeleteDestOnError::AfterConversion(STQxEncoderFluid &conversion)
{
    return !HasFailedOutput(conversion) || DeleteFile(conversion.Destination) ||
           Fail(L"Error deleting '" + conversion.Destination + L"' : " + GetLastErrorText());
}
