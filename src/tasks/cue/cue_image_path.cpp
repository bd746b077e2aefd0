/*
 * Builds the path of an image from the options and the tags of one track. It is used to plan the
 * outputs, with the audio information of a single track, and again to create the image, with the
 * total length. A name that contains the length can therefore differ between the two calls.
 */
#include "tasks/cue/cue_image_path.h"

#include "core/files/paths.h"
#include "engine/module_lookup.h"
#include "naming/chosen_folder.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"
#include "tasks/chosen_encoder.h"

NTag MakeCueImageTags(NTag trackTags)
{
    // With these fields, a pattern that uses them would give each track of a disc its own image
    // name.
    trackTags.RemoveByName(L"Track");
    trackTags.RemoveByName(L"title");
    return trackTags;
}

static XStr GetOption(const XListElementValue &options, const wchar_t *name)
{
    return ShowQuotes(options.Value(name), L"{qtcue}");
}

XStr GetCueImageFolder(const XListElementValue &options)
{
    return FindChosenFolder(GetOption(options, L"path"), options, L"pathbookmark");
}

XStr FormatMissingImageFolder(const XListElementValue &options)
{
    return FormatMissingFolderError(GetOption(options, L"path"), options, L"pathbookmark");
}

XStr GetCueImagePath(const XListElementValue &options, const NTag &trackTags, const STQxAudioInfo &info,
                     CommonSpelling &spelling)
{
    const XStr folder = GetCueImageFolder(options);
    if (folder.IsEmpty())
        return {};
    const XStr extension = GetEncoderExtension(ChosenEncoder(options).Name);
    const XStr pattern = GetOption(options, L"filename");
    NTag variables = NamingVariablesFromTags(MakeCueImageTags(trackTags));
    for (const auto &[field, unknown] :
         {std::pair(L"artist", L"Unknown Artist"), {L"album", L"Unknown Album"}})
        if (variables.GetValue(field).IsEmpty())
            variables.SetValue(field, unknown);
    if (pattern.Contains(L"[unique]", true))
        NamingAddUniqueVariable(variables);
    NamingAddLengthVariables(variables, info.Lengthmsec);
    NamingAddEncoderVariables(variables, {});
    // Mid counts from 1, so this drops the dot: ".flac" becomes "flac".
    variables.Add(L"extension", extension.Mid(2));
    NamingAddDateVariables(variables, L"-");
    NamingAddAudioInfoVariables(variables, info);
    XStr name = ExpandNamingPath(pattern, variables);
    // A pattern that is empty or ends with a folder has no file name: "Album/" becomes
    // "Album/CDImage".
    if (name.IsEmpty() || name.EndsWith(L"/"))
        name += L"CDImage";
    // MakeLine would replace them in the sheet anyway, and its FILE line would then name a file
    // that doesn't exist.
    name.Replace(L"\"", L"'");   // names in a CUE sheet can't contain double quotes
    return spelling.Find(AppendGeneratedPath(folder, name, extension));
}
