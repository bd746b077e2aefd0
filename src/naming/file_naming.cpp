#include "naming/file_naming.h"

#include "core/application.h"
#include "core/files/files.h"
#include "core/settings/global_options.h"
#include "engine/queries/encoder_descriptor.h"
#include "naming/ascii_names.h"
#include "naming/example_tags.h"
#include "naming/friendly_names.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"
#include "naming/vocabulary.h"
#include "net/media_file.h"
#include "platform/volumes.h"

#include <algorithm>
#include <array>

namespace
{

// The start of patterns that keep the folder structure of the sources. These names are only changed if the
// disk refuses them.
constexpr std::wstring_view SourcePrefixes[] = {L"[origpath]/[origfilename]", L"[origpath]",
                                                L"[subpath]/[origfilename]"};

// Returns whether the pattern names files after their last folder.
bool EndsWithFolder(const XStr &pattern)
{
    return pattern.EndsWith(L"/") || pattern.EndsWith(L"\\") || pattern.EndsWith(L"[origpath]", true);
}

// Resolves "..", which could lead out of the destination.
XStr DirectPath(const XStr &path)
{
    return path.Contains(L"/../") ? MakeAbsolutePath(path) : path;
}

// Returns both paths of a folder that may be a link, each with a trailing "/".
std::array<XStr, 2> PathsOf(const XStr &folder)
{
    return {EnsureTrailingSlash(folder), EnsureTrailingSlash(MakeAbsolutePath(folder))};
}

// Returns the folder in which the user collects albums: the one for music, his home folder, or a whole disk.
XStr FindCollection(const XStr &path)
{
    const auto findIn = [&path](const XStr &folder) {
        const std::array<XStr, 2> paths = PathsOf(folder);
        const auto found =
            std::ranges::find_if(paths, [&](const XStr &start) { return path.StartsWith(start); });
        return found == paths.end() ? XStr() : *found;
    };
    for (const KnownFolder folder : {KnownFolder::Music, KnownFolder::Home})
        if (XStr collection = findIn(GetKnownFolder(folder)); !collection.IsEmpty())
            return collection;
    // Most songs don't get here, so that the list of disks is not read for each of them.
    const XStr disk = PathFromOS(MountedVolumes().FindPoint(PathToOS(path)));
    const XStr collection = disk.IsEmpty() ? XStr() : findIn(disk);
    return collection.IsEmpty() ? XStr(L"/") : collection;
}

// Returns a pattern that keeps the source's name and up to two of its folders: as many as the given pattern
// creates, so that "Album 1" of two artists stays apart. The user's own folders, such as "Music", are left
// out.
XStr PatternForUntagged(const XStr &pattern, const XStr &sourceFolder)
{
    const auto isUsersFolder = [](const XStr &folder) {
        return FindCollection(folder) == folder ||
               std::ranges::count(PathsOf(GetKnownFolder(KnownFolder::Movies)), folder) > 0;
    };
    if (isUsersFolder(sourceFolder))
        return L"/[origfilename]";
    const bool keepsTwo = std::ranges::count(pattern.Text(), L'/') > 1 &&
                          !isUsersFolder(GetParentFolder(RemoveTrailingSlashes(sourceFolder)));
    return XStr(keepsTwo ? L"[BACKFOLDER]3[]/" : L"") + L"[BACKFOLDER]2[]/[origfilename]";
}

XStr FoldersForUntagged(const XStr &pattern, const NTag &variables)
{
    return GetParentFolder(ExpandNamingPattern(PatternForUntagged(pattern, variables.GetValue(L"origpath")),
                                               variables, {}, true));
}

// Returns whether the tags have no value for any folder of the pattern. Albums would then be mixed.
bool HasOnlyEmptyFolders(const XStr &path)
{
    const XStr folders = GetParentFolder(path);
    return !folders.IsEmpty() && folders.Text().find_first_not_of(L'/') == std::wstring::npos;
}

}   // namespace

ZKTFileNaming::ZKTFileNaming()
    : destination(ZKTLocationDescriptor::withDefaultFolder()),
      characterReplacement(
          XRegistry::GetString(L"zKTFileNameChrReplace", SettingsHive, BuildSettingsKeyPath().c_str())),
      ansiOnly(XRegistry::GetDWORD(L"zKTFileNameANSIFilenameOnly", SettingsHive,
                                   BuildSettingsKeyPath().c_str()) != 0)
{
    if (characterReplacement.IsEmpty())
        characterReplacement = defaultReplacement;
}

ZKTFileNaming ZKTFileNaming::exampleNamingGen(std::wstring_view pattern, ExampleOf kind)
{
    ZKTFileNaming naming{Bare()};
    naming.fileNamingType = Dynamic;
    naming.dynamicFormat = pattern;
    naming.example_ = kind;
    return naming;
}

QXMediaFileInfo ZKTFileNaming::exampleMediaInfo(bool compilation, bool multiDisc)
{
    QXMediaFileInfo info;
    info.IDTags = QXTag(NamingExampleTags(compilation, multiDisc));
    return info;
}

ZKTFileNaming ZKTFileNaming::namingSameFolder()
{
    ZKTFileNaming naming;
    naming.convertToR16Dynamic();
    return naming;
}

ZKTFileNaming ZKTFileNaming::namingSingleFolderLoc(const ZKTLocationDescriptor &location)
{
    ZKTFileNaming naming;
    naming.fileNamingType = SingleFolder;
    naming.destination = location;
    naming.convertToR16Dynamic();
    return naming;
}

ZKTFileNaming ZKTFileNaming::namingPreservePath(std::wstring_view folder)
{
    ZKTFileNaming naming = namingSameFolder();
    naming.destination = ZKTLocationDescriptor::withURL(folder);
    return naming;
}

ZKTFileNaming ZKTFileNaming::namingPreserveSubfolders(std::wstring_view folder)
{
    ZKTFileNaming naming = namingPreservePath(folder);
    naming.dynamicFormat = SourcePrefixes[2];
    return naming;
}

void ZKTFileNaming::convertToR16Dynamic()
{
    if (fileNamingType == Dynamic)
        return;
    const bool inFolder = fileNamingType == SingleFolder;
    dynamicFormat = inFolder ? L"[origfilename]" : SourcePrefixes[0];
    if (!inFolder)
        destination = ZKTLocationDescriptor::root();
    fileNamingType = Dynamic;
}

std::optional<XStr> ZKTFileNaming::subPathForSource(const XStr &source, const QXMediaFileInfo *info) const
{
    if (fileNamingType == Parent || (needsMetaFromFiles() && !info))
        return std::nullopt;
    const XStr direct = DirectPath(localSource(source));
    if (fileNamingType != Dynamic)
        return GetFileTitle(direct);

    NTag variables = variablesFor(direct, info);
    const XStr pattern = direct.IsEmpty() ? patternWithoutMissingArtist(variables) : patternFor(variables);
    XStr path;
    std::wstring_view rest = pattern;
    for (const std::wstring_view prefix : SourcePrefixes) {
        if (WStrEqualNoCase(rest.substr(0, prefix.size()), prefix)) {
            path = ExpandNamingPattern(prefix, variables, {}, true);
            rest.remove_prefix(prefix.size());
            break;
        }
    }
    if (!rest.empty()) {
        // The remaining text continues a name. Leading blanks and dots are therefore not at the start of a
        // name, and must be kept.
        const XStr begun = path.IsEmpty() || path.EndsWith(L"/") ? L"" : L"x";
        XStr text = begun + ExpandNamingPath(rest, variables);
        if (!direct.IsEmpty() && path.IsEmpty() && !rest.starts_with(L'/') && HasOnlyEmptyFolders(text) &&
            variables.GetValue(L"artist").IsEmpty())
            text = FoldersForUntagged(pattern, variables) + GetFileName(text);
        // The file may have only tags for its folders. The last of them must not become its name.
        if (!EndsWithFolder(rest) && makeSafe(GetFileName(text)) == L"_") {
            const XStr name = variables.GetValue(L"origfilename");
            text = text.Left(text.ReverseFindChar(L'/')) + (name.IsEmpty() ? XStr(L"_") : name);
        }
        path += makeSafe(text).Mid(begun.Length() + 1);
    } else if (path.EndsWith(L"/") && pattern.EndsWith(L"[origfilename]", true)) {
        path += L"_";   // the source is named ".wav", for example
    }
    path.Replace(L"//", L"/");
    return RemoveTrailingSlashes(path);
}

XStr ZKTFileNaming::shownSubPath(const XStr &subPath) const
{
    const bool isBelowFolder = destination && destination->url() != L"/";
    return isBelowFolder && subPath.StartsWith(L"/") ? subPath.Mid(2) : subPath;
}

// A URL has no folder on this computer. If the output belongs beside the source, the default folder is used.
XStr ZKTFileNaming::localSource(const XStr &source) const
{
    if (!XMediaFile::IsURL(source))
        return source;
    const bool isBeside = fileNamingType == SameFolder || (destination && destination->url() == L"/");
    return AppendPathComponent(isBeside ? ZKTLocationDescriptor::withDefaultFolder().url() : XStr(L"/"),
                               makeSafe(NameOfURL(source)));
}

// Without an artist, "[track] [artist] - [title]" would give "01  - Song".
XStr ZKTFileNaming::patternWithoutMissingArtist(const NTag &variables) const
{
    XStr pattern = dynamicFormat;
    if (variables.GetValue(L"artist").IsEmpty())
        pattern.Replace(L"[artist] - ", L"", true);
    return pattern;
}

// Leaves out what the pattern puts before the title, or a file that it has named would get that twice.
XStr ZKTFileNaming::titleFromFileName(NTag variables) const
{
    constexpr std::wstring_view anyTitle = L"x";
    variables.SetValue(L"title", anyTitle);
    const XStr path = ExpandNamingPattern(patternWithoutMissingArtist(variables), variables, {}, true);
    XStr start = makeSafe(GetFileName(path)), title = variables.GetValue(L"origfilename");
    if (start.EndsWith(anyTitle, true)) {
        start.RemoveRight(anyTitle.size());
        title.ReplacePrefix(start, L"");
    }
    return title;
}

// Without tags, a pattern would give all files names such as " - ". A file that has none of the tags in the
// pattern keeps its name and that of its folder, and one without a title gets its name as the title.
XStr ZKTFileNaming::patternFor(NTag &variables) const
{
    XStr ofSource = dynamicFormat;   // the output's encoder says nothing about the file
    for (const wchar_t *name : {L"[encoder]", L"[encoder+]"})
        ofSource.Replace(name, L"", true);
    if (!dynamicFormat.Contains(L"[origfilename]", true) && !HasNamingValues(ofSource, variables))
        return dynamicFormat.StartsWith(SourcePrefixes[1], true)
                   ? XStr(SourcePrefixes[0])
                   : PatternForUntagged(dynamicFormat, variables.GetValue(L"origpath"));
    const bool replacesMissingTitle =
        dynamicFormat.Contains(L"[IFVALUE]title", true) || dynamicFormat.Contains(L"[IFVALUE][title]", true);
    XStr title = variables.GetValue(L"title");
    title.Trim();
    if (title.IsEmpty() || makeSafe(title) == L"_")   // it would make no name
        variables.SetValue(L"title", replacesMissingTitle ? XStr() : titleFromFileName(variables));
    return patternWithoutMissingArtist(variables);
}

NTag ZKTFileNaming::variablesFor(const XStr &source, const QXMediaFileInfo *info) const
{
    const bool usesExampleTags = example_ == ExampleOf::MediaInfo && info;
    NTag variables;
    if (usesExampleTags)
        variables = info->IDTags;
    else if (needsMetaFromFiles()) {
        variables = NamingVariablesFromTags(info->IDTags);
        variables.MergeFrom(NamingVariablesFromTags(info->MediaProps), false);
        NamingAddAudioInfoVariables(variables, info->AudioInfo);
        NamingAddEncoderVariables(variables, info->MediaProps);
    }
    if (!dspEffectsString.IsEmpty())
        NamingApplyTagEffects(variables, dspEffectsString, source);
    NamingAddDateVariables(variables, source);
    if (info)
        NamingAddLengthVariables(variables, info->lengthMS());
    // For disc tracks, the ripper provides the unique numbers. Those in the tags of a file are ignored.
    if (source.IsEmpty() && info && info->IDTags.Contains(L"discunique"))
        for (const wchar_t *name : {L"unique", L"discunique"})
            variables.SetValue(name, info->IDTags.GetValue(name));
    else if (dynamicFormat.Contains(L"[unique]", true))
        NamingAddUniqueVariable(variables, !example_);
    addEncoderVariables(variables, info);

    if (!source.IsEmpty()) {
        const XStr folder = GetParentFolder(source);
        variables.SetValue(L"origpath", folder);
        if (dynamicFormat.Contains(L"[subpath]", true))
            variables.SetValue(L"subpath", folder.Mid(FindCollection(folder).Length() + 1));
        variables.SetValue(L"origfilename", GetFileTitle(source));
        variables.SetValue(L"origext", GetFileExtension(source).Mid(2));
    } else if (info && !usesExampleTags) {
        XStr name =
            NamingNumberPart(info->IDTags.GetValue(L"track"), false) + L" " + info->IDTags.GetValue(L"title");
        name.Trim();
        for (const wchar_t *separator : {L"/", L"\\"})
            name.Replace(separator, L"-");   // this variable may otherwise create folders
        variables.SetValue(L"origfilename", name);
    }
    return variables;
}

void ZKTFileNaming::addEncoderVariables(NTag &variables, const QXMediaFileInfo *info) const
{
    if (encoderName.IsEmpty() && encoderExtra.IsEmpty())
        return;
    XStr withOptions = encoderName + L" " + encoderExtra;
    withOptions.Trim();
    variables.SetValue(L"encoder", encoderName);
    variables.SetValue(L"encoder+", withOptions);
    if (!encoderExtension.IsEmpty())
        variables.SetValue(L"extension", encoderExtension.Mid(2));
    else if (const QXEncoderDesc *const encoder = QXEncoderDesc::findEncoder(encoderName))
        variables.SetValue(L"extension", encoder->formatExtension.Mid(2));
    if (!info || !dynamicFormat.Contains(L"bitrate]", true))
        return;
    if (const int64_t kilobits = QXEncoderInstance(encoderName).kBitrateFor(*info, encoderExtra)) {
        variables.SetValue(L"k_bitrate", XStr::FromInt64(kilobits));
        variables.SetValue(L"bitrate", XStr::FromInt64(kilobits * 1000));
    }
}

// The conversion runs twice, because replacement characters may be non-ASCII as well.
XStr ZKTFileNaming::makeSafe(const XStr &name) const
{
    const auto fold = [this](const XStr &text) { return ansiOnly ? FoldToAnsiFileName(text) : text; };
    return RemoveLeadingDots(fold(MakeSafeFilePath(fold(name), false, characterReplacement, true, false)));
}

std::optional<XStr> ZKTFileNaming::fullPathForSubPath(const XStr &subPath, const XStr &source,
                                                      const XStr &extension)
{
    const bool hasName = !subPath.IsEmpty() && !subPath.EndsWith(L"/");
    const XStr name = subPath + (hasName ? L"" : L"_") + extension;
    if (fileNamingType == SameFolder && !source.IsEmpty())
        return AppendSafePath(GetParentFolder(localSource(source)), name);
    if (fileNamingType == SameFolder || fileNamingType == Parent || !destination ||
        !destination->resolveAndMount())
        return std::nullopt;
    // The names of the source's folders are kept, even if they contain unusual characters that the disk
    // allows.
    const XStr direct = DirectPath(localSource(source)), folders = name.Left(name.ReverseFindChar(L'/'));
    const XStr shared =
        GetParentFolder(direct).EndsWith(L"/" + folders) ? folders : GetSharedFolder(name, direct);
    const XStr folder = (L"/" + shared).Contains(L"/../") ? XStr() : shared;
    const XStr path =
        AppendSafePath(AppendPathComponent(destination->url(), folder), name.Mid(folder.Length() + 1));
    if (path == RemoveFileExtension(source) + extension)   // the disk allows the name of the source
        return path;
    return MakeValidOnDisk(path, [this](const XStr &text) { return makeSafe(text); });
}

std::optional<XStr> ZKTFileNaming::fullPathForSource(const XStr &source, const QXMediaFileInfo *info,
                                                     const XStr &extension)
{
    const std::optional<XStr> subPath = subPathForSource(source, info);
    return subPath ? fullPathForSubPath(*subPath, source, extension) : std::nullopt;
}

bool ZKTFileNaming::prepareFolder()
{
    return fileNamingType == SameFolder ||
           (fileNamingType != Parent && destination && destination->prepareFolder());
}

bool ZKTFileNaming::needsMetaFromFiles() const
{
    return fileNamingType == Dynamic && NamingPatternUsesTags(dynamicFormat);
}

bool ZKTFileNaming::isSameFolder() const
{
    return fileNamingType == SameFolder || (fileNamingType == Dynamic && dynamicFormat == SourcePrefixes[0] &&
                                            destination && destination->url() == L"/");
}

bool ZKTFileNaming::isOrigFileName() const
{
    return fileNamingType == SameFolder ||
           (fileNamingType == Dynamic && dynamicFormat.EndsWith(L"[origfilename]"));
}

bool ZKTFileNaming::usesEncoderInfo() const
{
    return dynamicFormat.Contains(L"[encoder]", true) || dynamicFormat.Contains(L"bitrate]", true) ||
           dynamicFormat.Contains(L"[encoder+]", true);
}

XStr ZKTFileNaming::descriptionRaw() const
{
    if (!destination)
        return dynamicFormat;
    ZKTLocationDescriptor present = *destination;
    present.resolve();
    return EnsureTrailingSlash(present.url()) + dynamicFormat;
}

void ZKTFileNaming::setLocation(const ZKTFileNaming &other)
{
    fileNamingType = other.fileNamingType;
    destination = other.destination;
    dynamicFormat = other.dynamicFormat;
}

bool ZKTFileNaming::operator==(const ZKTFileNaming &other) const
{
    return fileNamingType == other.fileNamingType && destination == other.destination &&
           dynamicFormat == other.dynamicFormat && ansiOnly == other.ansiOnly &&
           characterReplacement == other.characterReplacement;
}
